#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/skinning.hpp"
#include "physics/engine/vector_tree.hpp"
#include "samples/physics/body.hpp"

#include <cstring>
#include <mutex>

namespace orvan::simulator
{

namespace geometry = numeric::geometry;
using geometry::kPositions;
using numeric::Matrix34;

namespace
{

class Solid : public Body
{
public:
    Solid(World& world, const TagTree& mesh) : world_(world)
    {
        const auto& positions = Fetch(mesh, kPositions);
        positions_.assign(positions.begin(), positions.end());
        if (const Matrix34* const transformation = TryFetch(mesh, geometry::kSolidTransformation))
            transformation_ = *transformation;
        body_ = &world_.solver->AddCollider(Place(positions_, transformation_),
                                            Fetch(mesh, geometry::kTriangles));
    }

    const physics::solver::Shape& GetShape() const override { return *body_; }

    void Perform(std::string_view command, const TagTree& content) override
    {
        using Function = void (Solid::*)(const TagTree&);
        static constexpr NamedValue<Function> kCommands[] = {
            {"Animate", &Solid::Animate},           {"Morph", &Solid::Morph},
            {"MoveParticle", &Solid::MoveParticle}, {"PullParticle", &Solid::Ignore},
            {"SetProperties", &Solid::Ignore},      {"SetupAnimation", &Solid::SetupAnimation},
            {"SetupLayers", &Solid::Ignore},        {"Stop", &Solid::Stop},
            {"Transform", &Solid::Transform},       {"UpdateMesh", &Solid::UpdateMesh},
        };
        (this->*CoerceName(command, kCommands, "invalid command"))(content);
    }

    std::optional<TagTree> Report(const TagTree&) override
    {
        return std::nullopt; // the module has put it where it is
    }

private:
    /// A solid has no layers and no cloth's properties, and no push moves it.
    void Ignore(const TagTree&) {}

    void Stop(const TagTree&) { body_->Stop(); }

    void Morph(const TagTree& content)
    {
        const float seconds = FetchOr(content, "Seconds", 0.0f);
        if (const TagTree* const mesh = Find(content, "Mesh"))
            MoveVertices(Fetch(*mesh, kPositions), seconds);
        else
            MoveVertices(ReadRegion(), seconds);
    }

    void UpdateMesh(const TagTree& content)
    {
        if (const auto* const positions = TryFetch(Resolve(content, "Mesh"), kPositions))
            MoveVertices(*positions, 0);
    }

    void MoveParticle(const TagTree& content)
    {
        std::vector<Vector3> positions = positions_;
        const auto particle = Fetch<unsigned>(content, "Particle");
        rt::bits::CheckIndex(particle, positions.size());
        positions[particle] += physics::ReadVectorTree(Resolve(content, "Displacement"));
        MoveVertices(positions, 0);
    }

    void Transform(const TagTree& content)
    {
        const auto& given = Fetch<const Matrix34&>(content, "Transformations");
        const Matrix34 transformation = Find(content, "Relative") ? Compose(given, transformation_) : given;
        body_->Move(Place(positions_, transformation), Find(content, "Teleport") ? 0 : world_.timeStep);
        transformation_ = transformation;
    }

    void SetupAnimation(const TagTree& content)
    {
        skin_ = Resolve(content, "Mesh");
        MoveWithBones(0);
    }

    /// Whoever is to move the vertices with the bones, it is done here.
    void Animate(const TagTree& content)
    {
        Merge(skin_, geometry::kPose, Resolve(content, Tag("Mesh") / geometry::kPose), Combiner::ReplaceRoot);
        MoveWithBones(world_.timeStep);
    }

    void MoveWithBones(float seconds)
    {
        TagTree posed;
        FetchResized(posed, kPositions, positions_.size());
        geometry::Pose(posed, skin_);
        MoveVertices(Fetch(posed, kPositions), seconds);
    }

    void MoveVertices(std::span<const Vector3> positions, float seconds)
    {
        body_->Move(Place(positions, transformation_), seconds);
        positions_.assign(positions.begin(), positions.end());
    }

    static std::vector<Vector3> Place(std::span<const Vector3> positions, const Matrix34& transformation)
    {
        std::vector<Vector3> placed(positions.size());
        std::ranges::transform(positions, placed.begin(),
                               [&](const Vector3& position)
                               { return TransformPoint(transformation, position); });
        return placed;
    }

    std::vector<Vector3> ReadRegion() const
    {
        std::vector<Vector3> positions(region.bytes.size() / sizeof(Vector3));
        const std::lock_guard lock(world_.outputMutex);
        std::memcpy(positions.data(), region.bytes.data(), positions.size() * sizeof(Vector3));
        return positions;
    }

    World& world_;
    physics::solver::Collider* body_;
    /// Before the transformation.
    std::vector<Vector3> positions_;
    Matrix34 transformation_ = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}};
    /// The skeleton, and the positions that were bound to it.
    TagTree skin_;
};

} // namespace

std::unique_ptr<Body> CreateSolid(World& world, const TagTree& mesh)
{
    return std::make_unique<Solid>(world, mesh);
}

} // namespace orvan::simulator

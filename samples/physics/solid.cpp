#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/skinning.hpp"
#include "physics/engine/engine.hpp"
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

    void PrepareStep() override
    {
        if (plannedStep_ != 0 && plannedStep_ != world_.timeStep)
            body_->Move(Place(positions_, transformation_), world_.timeStep);
        plannedStep_ = 0;
    }

    std::optional<TagTree> Report(const TagTree&) override
    {
        return std::nullopt; // the module has put it where it is
    }

private:
    /// A solid has no layers and no cloth's properties, and no push moves it.
    void Ignore(const TagTree&) {}

    void Stop(const TagTree&)
    {
        body_->Stop();
        plannedStep_ = 0;
    }

    void Morph(const TagTree& content)
    {
        const auto seconds = FetchOptional<float>(content, "Seconds");
        if (const TagTree* const mesh = Find(content, "Mesh"))
            MoveVertices(Fetch(*mesh, kPositions), seconds);
        else
            MoveVertices(ReadRegion(), seconds);
    }

    /// With a skeleton, positions are those that it moves.
    void UpdateMesh(const TagTree& content)
    {
        const TagTree& mesh = Resolve(content, "Mesh");
        if (skin_.Size() > 0)
            SetSkin(mesh);
        else if (const auto* const positions = TryFetch(mesh, kPositions))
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
        Move(positions_, transformation, Find(content, "Teleport") ? std::optional(0.0f) : std::nullopt);
        transformation_ = transformation;
    }

    void SetupAnimation(const TagTree& content) { SetSkin(Resolve(content, "Mesh")); }

    /// Whoever is to move the vertices with the bones, it is done here.
    void Animate(const TagTree& content)
    {
        if (skin_.Size() == 0)
            ORVAN_RAISE(physics::EngineError, "number of bones is invalid", rt::diag::SizeInfo(0));
        Merge(skin_, geometry::kPose, Resolve(content, Tag("Mesh") / geometry::kPose), Combiner::ReplaceRoot);
        MoveVertices(PosedBy(skin_), std::nullopt);
    }

    /// Replaces what there is in an update.
    void SetSkin(const TagTree& update)
    {
        static const rt::bits::ttree::Path kStreams[] = {kPositions,
                                                         geometry::kBoneIndices,
                                                         geometry::kBoneWeights,
                                                         geometry::kBoneParents,
                                                         geometry::kPoseAdjustments,
                                                         geometry::kInverseBindPose,
                                                         geometry::kPose};
        if (skin_.Size() > 0 &&
            std::ranges::none_of(kStreams, [&](const auto& path) { return Find(update, path); }))
            return;
        TagTree skin = skin_;
        for (const rt::bits::ttree::Path& path : kStreams)
        {
            if (const TagTree* const stream = Find(update, path))
                Merge(skin, path, *stream, Combiner::ReplaceRoot);
        }
        MoveVertices(PosedBy(skin), 0);
        skin_ = std::move(skin);
    }

    Array<Vector3> PosedBy(const TagTree& skin) const
    {
        const std::size_t particlesNum =
            std::min({Fetch(skin, kPositions).size(), Fetch(skin, geometry::kBoneIndices).size(),
                      Fetch(skin, geometry::kBoneWeights).size()});
        if (particlesNum < positions_.size())
            ORVAN_RAISE(physics::EngineError, "number of particles is invalid",
                        rt::diag::ValueInfo<std::uint64_t>(particlesNum));
        TagTree posed;
        FetchResized(posed, kPositions, positions_.size());
        geometry::Pose(posed, skin);
        const auto& positions = Fetch(posed, kPositions);
        return {positions.begin(), positions.end()};
    }

    /// Without seconds, it is there at the end of the next step.
    void MoveVertices(std::span<const Vector3> positions, std::optional<float> seconds)
    {
        Move(positions, transformation_, seconds);
        positions_.assign(positions.begin(), positions.end());
    }

    void Move(std::span<const Vector3> positions, const Matrix34& transformation,
              std::optional<float> seconds)
    {
        body_->Move(Place(positions, transformation), seconds.value_or(world_.timeStep));
        plannedStep_ = seconds ? 0 : world_.timeStep;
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
    /// How long the step is, in seconds, after which it is where it belongs; 0 if steps don't matter.
    float plannedStep_ = 0;
    /// The skeleton, and the positions that were bound to it.
    TagTree skin_;
};

} // namespace

std::unique_ptr<Body> CreateSolid(World& world, const TagTree& mesh)
{
    return std::make_unique<Solid>(world, mesh);
}

} // namespace orvan::simulator

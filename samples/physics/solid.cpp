/*
 * Simulates a body that things collide with and whose vertices move only as commands say. A
 * command either puts vertices somewhere at once or starts a journey, on which each call of
 * PrepareStep moves them on by one time step. Meanwhile the solver's collider holds where the
 * vertices are, and the mesh with its transformation where they will arrive. Positions that
 * commands bring are already transformed and go back through the inverse, whereas the
 * constructor's mesh isn't transformed yet.
 */
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/skinning.hpp"
#include "physics/common/journey.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/engine.hpp"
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

// Place(mesh_, transformation_) is where the body rests or will arrive, unless the transformation
// flattens it. Whatever moves the vertices has to keep this true, or the next Transform, which
// starts from the mesh, would undo the movement.
class Solid : public Body
{
public:
    Solid(World& world, const TagTree& mesh) : world_(world)
    {
        const auto& positions = Fetch(mesh, kPositions);
        mesh_.assign(positions.begin(), positions.end());
        if (const Matrix34* const transformation = TryFetch(mesh, geometry::kSolidTransformation))
            SetTransformation(*transformation);
        // Needs the mesh and the transformation to be set: the solver gets the vertices where they
        // are placed, not as they were given.
        body_ = &world_.solver->AddCollider(Place(mesh_, transformation_), Fetch(mesh, geometry::kTriangles));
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
        if (!journey_)
            return;
        const float formerSeconds = journey_->GetSeconds();
        if (journey_->Plan(world_.timeStep))
        {
            // Velocity times seconds has to stay the same, or the vertices would miss their
            // destination: if 0.2 seconds become 0.25, each velocity is multiplied by 0.8.
            for (Vector3& velocity : velocities_)
                velocity = velocity * (formerSeconds / journey_->GetSeconds());
        }
        // Starts from where the collider is now, so that what MoveParticle has shifted on the way
        // stays shifted.
        std::vector<Vector3> positions = GetPositions();
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            positions[vertex] += velocities_[vertex] * world_.timeStep;
        body_->Move(positions, world_.timeStep);
        journey_->MakeStep();
        if (journey_->IsOver())
            journey_.reset();
    }

    /// The module knows where it has put it, and seldom asks.
    std::optional<TagTree> Report(const TagTree& request) override
    {
        if (!Find(request, Tag("MeshFilter") / kPositions))
            return std::nullopt;
        TagTree report;
        body_->GetPositions(FetchResized(Merge(report, "Mesh"), kPositions, mesh_.size()));
        return report;
    }

private:
    /// A solid has no layers and no cloth's properties, and no push moves it.
    void Ignore(const TagTree&) {}

    void Stop(const TagTree&)
    {
        // During a journey the mesh already describes the destination, so it has to go back to
        // where the vertices have stopped. Without a journey it is left alone.
        body_->Stop();
        if (std::exchange(journey_, std::nullopt))
            SetMesh(GetPositions());
    }

    void Morph(const TagTree& content)
    {
        // Without a mesh in the command, the destination is read from the body's region of memory.
        const float seconds = FetchOr(content, "Seconds", 0.0f);
        if (const TagTree* const mesh = Find(content, "Mesh"))
            Lead(Fetch(*mesh, kPositions), seconds);
        else
            Lead(ReadRegion(), seconds);
    }

    /// With a skeleton, positions are those that it moves.
    void UpdateMesh(const TagTree& content)
    {
        const TagTree& mesh = Resolve(content, "Mesh");
        if (skin_.Size() > 0)
            SetSkin(mesh);
        else if (const auto* const positions = TryFetch(mesh, kPositions))
            Put(*positions);
    }

    void MoveParticle(const TagTree& content)
    {
        const auto particle = Fetch<unsigned>(content, "Particle");
        rt::bits::CheckIndex(particle, mesh_.size());
        const Vector3 displacement = physics::ReadVectorTree(Resolve(content, "Displacement"));
        // Shifts both the present position and the destination, so that a journey goes on with the
        // velocities it has. A vertex at 0 on its way to 10 that is displaced by 2 goes on from 2
        // and arrives at 12.
        std::vector<Vector3> positions = GetPositions();
        positions[particle] += displacement;
        body_->Move(positions, 0);
        std::vector<Vector3> target = Place(mesh_, transformation_);
        target[particle] += displacement;
        SetMesh(target);
    }

    void Transform(const TagTree& content)
    {
        const auto& given = Fetch<const Matrix34&>(content, "Transformations");
        const Matrix34 transformation = Find(content, "Relative") ? Compose(given, transformation_) : given;
        // Computed from the mesh and not from the present positions, so that a journey under way
        // doesn't distort the result.
        const std::vector<Vector3> positions = Place(mesh_, transformation);
        if (Find(content, "Teleport"))
            Jump(positions);
        else
            Travel(positions, 0);
        // Comes last, so that the old transformation stays in force if the solver refuses the
        // positions.
        SetTransformation(transformation);
    }

    void SetupAnimation(const TagTree& content) { SetSkin(Resolve(content, "Mesh")); }

    /// Whoever is to move the vertices with the bones, it is done here.
    void Animate(const TagTree& content)
    {
        if (skin_.Size() == 0)
            ORVAN_RAISE(physics::EngineError, "number of bones is invalid", rt::diag::SizeInfo(0));
        Merge(skin_, geometry::kPose, Resolve(content, Tag("Mesh") / geometry::kPose), Combiner::ReplaceRoot);
        Lead(PosedBy(skin_), 0);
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
        // An update that touches nothing of the skin leaves the body where it is, and its journey
        // too.
        if (skin_.Size() > 0 &&
            std::ranges::none_of(kStreams, [&](const auto& path) { return Find(update, path); }))
            return;
        // Works on a copy, which becomes the skin only after the vertices have been put there: if
        // posing or moving them raises an error, the former skin stays whole.
        TagTree skin = skin_;
        for (const rt::bits::ttree::Path& path : kStreams)
        {
            if (const TagTree* const stream = Find(update, path))
                Merge(skin, path, *stream, Combiner::ReplaceRoot);
        }
        Put(PosedBy(skin));
        skin_ = std::move(skin);
    }

    Array<Vector3> PosedBy(const TagTree& skin) const
    {
        // The shortest stream counts: with 100 positions and bone indices but 90 weights, 90
        // vertices can be posed, too few for a mesh of 95. A surplus is allowed, since the result
        // has the size of the mesh.
        const std::size_t particlesNum =
            std::min({Fetch(skin, kPositions).size(), Fetch(skin, geometry::kBoneIndices).size(),
                      Fetch(skin, geometry::kBoneWeights).size()});
        if (particlesNum < mesh_.size())
            ORVAN_RAISE(physics::EngineError, "number of particles is invalid",
                        rt::diag::ValueInfo<std::uint64_t>(particlesNum));
        TagTree posed;
        FetchResized(posed, kPositions, mesh_.size());
        geometry::Pose(posed, skin);
        const auto& positions = Fetch(posed, kPositions);
        return {positions.begin(), positions.end()};
    }

    /// Puts the vertices there at once.
    void Put(std::span<const Vector3> positions)
    {
        Jump(positions);
        SetMesh(positions);
    }

    /// Lets the vertices arrive there after some seconds, and not before the end of the next step.
    void Lead(std::span<const Vector3> positions, float seconds)
    {
        // Comes first, since the mesh has to stay as it was if the solver refuses the positions.
        Travel(positions, seconds);
        SetMesh(positions);
    }

    void Jump(std::span<const Vector3> positions)
    {
        body_->Move(positions, 0);
        journey_.reset();
    }

    void Travel(std::span<const Vector3> positions, float seconds)
    {
        const physics::Journey journey(seconds, world_.timeStep);
        body_->Move(positions, journey.GetSeconds()); // refuses what can't be
        // Holds the starting positions until the loop turns them into velocities: from 1 to 3 in
        // 0.5 seconds makes (3 - 1) / 0.5 = 4.
        velocities_ = GetPositions();
        for (std::size_t vertex = 0; vertex < velocities_.size(); ++vertex)
            velocities_[vertex] = (positions[vertex] - velocities_[vertex]) / journey.GetSeconds();
        journey_ = journey;
    }

    std::vector<Vector3> GetPositions() const
    {
        std::vector<Vector3> positions(body_->GetVerticesNum());
        body_->GetPositions(positions);
        return positions;
    }

    /// Makes the mesh what the transformation brings to these positions. One that flattens the body brings
    /// none to any positions: the mesh stays as it was.
    void SetMesh(std::span<const Vector3> positions)
    {
        if (std::isnormal(Determinant(Linear(transformation_))))
            mesh_ = Place(positions, inverse_);
    }

    void SetTransformation(const Matrix34& transformation)
    {
        // Solves y = L * x + t for x, which gives inverse(L) * y - inverse(L) * t. With a scale of
        // 2 and a translation of 6, 2 goes to 10; the inverse has 0.5 and -3 and brings 10 back to
        // 5 - 3 = 2.
        const auto linear = Inverse(Linear(transformation));
        transformation_ = transformation;
        inverse_ = {{linear.columns[0], linear.columns[1], linear.columns[2],
                     linear * transformation.columns[3] * -1}};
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
        // Bytes that don't fill a whole Vector3 are left out. The space is allocated before
        // locking, so that the mutex is held just for the copy.
        std::vector<Vector3> positions(region.bytes.size() / sizeof(Vector3));
        const std::lock_guard lock(world_.outputMutex);
        std::memcpy(positions.data(), region.bytes.data(), positions.size() * sizeof(Vector3));
        return positions;
    }

    World& world_;
    physics::solver::Collider* body_;
    /// The vertices before the transformation, as they are once the body has arrived.
    std::vector<Vector3> mesh_;
    Matrix34 transformation_ = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}};
    // The identity is its own inverse. This reads the member above, which has to stay declared
    // first.
    Matrix34 inverse_ = transformation_;
    std::optional<physics::Journey> journey_;
    /// On the journey.
    std::vector<Vector3> velocities_;
    /// The skeleton, and the positions that were bound to it.
    TagTree skin_;
};

} // namespace

std::unique_ptr<Body> CreateSolid(World& world, const TagTree& mesh)
{
    return std::make_unique<Solid>(world, mesh);
}

} // namespace orvan::simulator

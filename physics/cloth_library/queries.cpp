// Dumps, messages, and what is asked without a status.

#include "physics/cloth_library/library.hpp"
#include "physics/common/vector_tree.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"

namespace orvan::physics::rir
{

Status Library::QV_DumpMaterials(unsigned material, unsigned count, std::span<char> chunk)
{
    return Try(
        [&]
        {
            Check(count == 1, "materials are dumped one by one");
            // Capture and not GetState, because a dump needs the present positions and velocities.
            // The chunk is checked against the size that GetMaterialsDumpSize reports for the same
            // body.
            const Array<char> saved = SaveBody(At(material).Capture());
            CheckSize(chunk.size(), saved.size());
            std::ranges::copy(saved, chunk.begin());
        });
}

Status Library::QV_Dump(std::span<char> dump)
{
    return Try(
        [&]
        {
            const std::string state = Describe();
            CheckSize(dump.size(), state.size());
            std::ranges::copy(state, dump.begin());
        });
}

std::string Library::Describe() const
{
    TagTree state;
    DocComposer{state}("Steps", stepsNum_)("TimeStep", timeStep_)("Iterations", parameters_.iterations)(
        "FreeIterations", freeIterations_)("FrictionIterations",
                                           frictionIterations_)("VelocityLimit", parameters_.velocityLimit)(
        "ButtonVelocityLimit", buttonVelocityLimit_)("Gravity", MakeVectorTree(parameters_.gravity))(
        "Wind", MakeVectorTree(parameters_.wind))("Drag", parameters_.drag)("Lift", lift_)(
        "SelfCollision", parameters_.selfCollision)("Snapping", parameters_.snapping)("Materials");
    // Bodies are appended without names in the order of bodies_, so the place in the list is what
    // tells the material's number.
    for (const RestoredBody& body : bodies_)
        Assign(Resolve(state, "Materials").Append("").tree, SaveBody(body.Capture()));
    return std::move(rt::CreateDocSerializer()->Save(state, rt::DocFormat::Binary));
}

Status Library::QV_DumpGPU(std::span<char>)
{
    return FailWithoutDevice();
}

Status Library::FailWithoutDevice()
{
    // A check that can't succeed, so that the caller gets its status in the same way as from any
    // other failed check.
    return Try([] { Check(false, "there is no graphics device"); });
}

void Library::AddMessage(std::string message)
{
    constexpr std::size_t kMostMessages = 100; // for nobody may read them
    // When the queue is full the new message is dropped and the older ones stay. The 101st is lost
    // unless one was read before it.
    if (messages_.size() < kMostMessages)
        messages_.push_back(std::move(message));
}

// Returns how many messages are left after this one, so 0 doesn't mean that none was given. With
// two waiting, the calls return 1 and 0 with a text each, then 0 with an empty text.
unsigned Library::GetNextMessage(std::string& message)
{
    message.clear();
    if (messages_.empty())
        return 0;
    message = std::move(messages_.front());
    messages_.pop_front();
    return static_cast<unsigned>(messages_.size());
}

// Both spans cover the vertices of all bodies, and Cut finds each body's part. They must be as
// long as the total number of vertices, because neither Cut nor the copying checks it.
void Library::GetVerticesSnaps(std::span<SnapRecord> snaps, std::span<float> heights) const
{
    for (unsigned material = 0; material < bodies_.size(); ++material)
    {
        const SavedBody& state = bodies_[material].GetState();
        std::ranges::copy(state.snaps, numbering_.Cut(snaps, material, &Counts::vertices).begin());
        std::ranges::transform(state.materials, numbering_.Cut(heights, material, &Counts::vertices).begin(),
                               &MaterialProperties::snappingHeight);
    }
}

void Library::GetButtonsStates(std::span<unsigned char> states) const
{
    for (unsigned material = 0; material < bodies_.size(); ++material)
        std::ranges::copy(bodies_[material].GetState().fastenersStates,
                          numbering_.Cut(states, material, &Counts::buttons).begin());
}

std::optional<Library::Hit> Library::CastRay(const Vector3& origin, const Vector3& direction) const
{
    constexpr float kFarthest = 1e6f; // beyond which the solver takes no ray
    // The negated comparison turns away NaN too, which would pass a plain test for being too far.
    if (!(Length(origin) < kFarthest && Length(direction) < kFarthest))
        return std::nullopt;
    std::optional<Hit> nearest;
    for (unsigned material = 0; material < bodies_.size(); ++material)
    {
        const auto hit = bodies_[material].GetShape().CastRay(origin, direction);
        // At equal distances the body with the lower number stays, so the result doesn't vary
        // between calls.
        if (hit && (!nearest || hit->distance < nearest->hit.distance))
            nearest = {material, *hit};
    }
    return nearest;
}

unsigned Library::FindFace(unsigned, const Vector3& origin, const Vector3& direction) const
{
    const auto nearest = CastRay(origin, direction);
    // The solver numbers triangles within a body. If the bodies before it have 200 faces, its
    // triangle 5 is face 205.
    return nearest ? GetFaces(nearest->material).first + static_cast<unsigned>(nearest->hit.triangle) : kNone;
}

unsigned Library::FindVertex(unsigned face, const Vector3& origin, const Vector3& direction) const
{
    const auto nearest = CastRay(origin, direction);
    // The vertex counts only if the given face is the first that the ray meets. A face behind
    // another one gives kNone.
    if (!nearest || GetFaces(nearest->material).first + static_cast<unsigned>(nearest->hit.triangle) != face)
        return kNone;
    // The hit names a vertex by the solver's number, so GetVertex has to turn it into the body's
    // own before the offset is added.
    return GetVertices(nearest->material).first + bodies_[nearest->material].GetVertex(nearest->hit.vertex);
}

// Serializes the whole body just to measure it, which costs as much as the dump itself. An unknown
// material has size 0.
std::size_t Library::GetMaterialsDumpSize(unsigned material, unsigned) const
{
    return material < bodies_.size() ? SaveBody(bodies_[material].Capture()).size() : 0;
}

namespace
{

std::unique_ptr<ClothSimLibInterface> CreateLibrary()
{
    return std::make_unique<Library>();
}

} // namespace

// A variable that holds a function, so the factory itself can stay local to this namespace. Each
// call makes a new library, which the caller owns.
std::unique_ptr<ClothSimLibInterface> (*createClothSimLib)() = CreateLibrary;

} // namespace orvan::physics::rir

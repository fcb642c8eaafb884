/*
 * Simulates one garment of a scene: it turns a garment document into a cloth of the solver, lets
 * commands change it, and reports its positions, tensions and pressures. Commands arrive at
 * Perform, which hands them to a private method by name. Those that change the garment's
 * description first bring the stored document up to date and then derive pleats, fasteners or
 * materials from it again. Results leave through Report, either in shared memory or in the answer.
 * All garments also meet in the world's list of layers, which decides how they lie on each other.
 */
#include "numeric/geometry/schema.hpp"
#include "physics/common/blur.hpp"
#include "physics/common/garment_cloth.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/ray.hpp"
#include "physics/tailor/fasteners.hpp"
#include "runtime/model/data/object.hpp"
#include "samples/physics/body.hpp"

#include <mutex>

namespace orvan::simulator
{

namespace geometry = numeric::geometry;
namespace solver = physics::solver;
using geometry::kPositions;
using numeric::Matrix34;
using physics::MaterialProperties;
using physics::ReadVectorTree;

namespace
{

/// Brings the parts of a garment up to date. They are known by their positions, as not all have tags. New
/// properties take the place of all former ones.
void CombineParts(TagTree& garment, const TagTree& update, const rt::bits::ttree::Path& path,
                  const rt::bits::ttree::Path& properties)
{
    const TagTree* const source = Find(update, path);
    if (!source)
        return;
    TagTree& parts = Merge(garment, path);
    // The position decides, not the tag: if the garment has two parts and the update three, the
    // first two are combined and the third is appended.
    for (std::int64_t ordinal = 0; const auto& [tag, part] : *source)
    {
        auto* const present = parts.FindNth(ordinal++);
        TagTree& target = present ? present->tree : parts.Append(tag).tree;
        // Combining would keep those former properties that the update doesn't mention, so they
        // are erased first. A part that is updated without properties keeps its own.
        if (Find(part, properties) && Find(target, properties))
            Erase(target, properties);
        Combine(target, part, Combiner::ReplaceRecursive);
    }
}

/// A list of positions in a command, where negative ones count from the end.
std::optional<std::vector<int>> ReadOrdinals(const TagTree& content, const char* tag, std::size_t count)
{
    // A missing tag gives nullopt, which stays distinct from a list that is there but empty.
    const TagTree* const node = Find(content, tag);
    if (!node)
        return std::nullopt;
    std::vector<int> positions;
    for (const int position : Fetch<Array<int>>(*node))
        positions.push_back(position < 0 ? position + static_cast<int>(count) : position);
    // Sorted only after the conversion, since -1 is less than 0 but may stand for the last
    // position.
    std::ranges::sort(positions);
    return positions;
}

// A garment as the solver has it, next to the document that describes it. The order of the members
// matters: materials_ is made from the vertices of cloth_, so cloth_ has to be declared before it.
class Cloth : public Body
{
public:
    Cloth(World& world, const Body* wearer, const TagTree& garment)
        : world_(world),
          garment_(garment),
          cloth_(*world.solver, physics::SewnVertices(garment), Fetch(garment, kPositions),
                 Fetch(garment, geometry::kTriangles)),
          materials_(cloth_.GetVertices()),
          layer_(world.layers.size()),
          blur_(physics::CreateBlurAlgorithm(world.objects))
    {
        // The cast to a reference raises std::bad_cast if the wearer's shape is no collider.
        if (wearer)
            wearer_ = {&dynamic_cast<const solver::Collider&>(wearer->GetShape())};
        // layer_ was set from the size before this entry was added, so it is the entry's index: 2
        // if two garments came earlier. The list holds a plain pointer and doesn't own the cloth.
        world_.layers.push_back({&cloth_.Get()});
        if (Find(garment_, geometry::kEdgesLengths))
            cloth_.Get().SetEdgeLengths(Fetch(garment_, geometry::kEdgesLengths));
        cloth_.SetPleats(physics::ReadPleats(garment_));
        cloth_.SetFasteners(physics::FindFastenedPairs(garment_));
        PassClothProperties(materials_, garment_, {}, true);
        SetMaterials();
    }

    const solver::Shape& GetShape() const override { return cloth_.Get(); }

    std::optional<solver::RayHit> CastRay(const Vector3& origin, const Vector3& direction) const override
    {
        return cloth_.CastRay(origin, direction);
    }

    void Perform(std::string_view command, const TagTree& content) override
    {
        using Function = void (Cloth::*)(const TagTree&);
        // A new command needs an entry here and a method of the same signature. Names that aren't
        // in the table are refused with "invalid command".
        static constexpr NamedValue<Function> kCommands[] = {
            {"CreateGrip", &Cloth::CreateGrip},     {"MoveParticle", &Cloth::MoveParticle},
            {"PullParticle", &Cloth::PullParticle}, {"SetProperties", &Cloth::SetProperties},
            {"SetupLayers", &Cloth::SetupLayers},   {"Stop", &Cloth::Stop},
            {"Transform", &Cloth::Transform},       {"UpdateGrip", &Cloth::UpdateGrip},
            {"UpdateMesh", &Cloth::UpdateMesh},     {"UpdateProperties", &Cloth::UpdateProperties},
        };
        (this->*CoerceName(command, kCommands, "invalid command"))(content);
    }

    std::optional<TagTree> Report(const TagTree& request) override
    {
        const TagTree& filter = FindOr(request, "MeshFilter");
        // Only the presence of a node counts here, not its value. The same goes for the blur
        // requests below.
        const bool withTensions = Find(filter, geometry::kTensions);
        const bool withPressures = Find(filter, geometry::kPressures);
        const std::size_t count = cloth_.GetVertices().GetNumbers().size();
        TagTree report;
        // Positions alone go to the shared region, and the empty report still tells the caller
        // that there is one. Tensions, pressures or a missing region lead to a mesh in the answer,
        // which then carries the positions too.
        if (!withTensions && !withPressures && !region.bytes.empty())
        {
            // Keeps the module from reading positions that are half written.
            const std::lock_guard lock(world_.inputMutex);
            cloth_.Read(&solver::Shape::GetPositions,
                        std::span(reinterpret_cast<Vector3*>(region.bytes.data()), count));
            return report;
        }

        // With a mesh, the module doesn't look at the region.
        TagTree& mesh = Merge(report, "Mesh");
        cloth_.Read(&solver::Shape::GetPositions, std::span<Vector3>(FetchResized(mesh, kPositions, count)));
        const auto read = [&](const auto& path, auto get, const char* blur)
        {
            const std::span<float> values = FetchResized(mesh, path, count);
            cloth_.Read(get, values);
            if (Find(request, blur))
                Blur(values);
        };
        if (withTensions)
            read(geometry::kTensions, &solver::Cloth::GetTensions, "BlurTensions");
        if (withPressures)
            read(geometry::kPressures, &solver::Cloth::GetPressures, "BlurPressures");
        return report;
    }

private:
    void Stop(const TagTree&) { cloth_.Get().Stop(); }

    void MoveParticle(const TagTree& content)
    {
        cloth_.Get().MoveVertex(FetchParticle(content), ReadVectorTree(Resolve(content, "Displacement")));
    }

    void PullParticle(const TagTree& content)
    {
        cloth_.Get().PushVertex(FetchParticle(content), ReadVectorTree(Resolve(content, "Force")));
    }

    void Transform(const TagTree& content)
    {
        const auto& transformation = Fetch<const Matrix34&>(content, "Transformations");
        std::vector<Vector3> positions(cloth_.GetVertices().GetNumbers().size());
        // A relative transformation starts from where the cloth is now, any other from the
        // positions in the document, which no command changes. Shifting twice by 1 thus moves the
        // cloth by 2 if relative, and by 1 otherwise.
        if (Find(content, "Relative"))
            cloth_.Read<Vector3>(&solver::Shape::GetPositions, positions);
        else
            std::ranges::copy(Fetch(garment_, kPositions), positions.begin());
        for (Vector3& position : positions)
            position = TransformPoint(transformation, position);
        cloth_.SetPositions(positions);
    }

    void SetupLayers(const TagTree& content)
    {
        // Only the first entry is looked at. Without "InvertedRepulsion" in it, the command
        // changes nothing.
        const auto* const own = Resolve(content, "Layers").FindNth(0);
        if (!own || !Find(own->tree, "InvertedRepulsion"))
            return;
        world_.layers[layer_].isTurned = true;
        // Turning one garment affects its relation to every other, so each pair is arranged again,
        // the inner one first. Three layers give the pairs 0-1, 0-2 and 1-2.
        for (std::size_t later = 0; later < world_.layers.size(); ++later)
            for (std::size_t earlier = 0; earlier < later; ++earlier)
                physics::ArrangeLayers(*world_.layers[earlier].cloth, world_.layers[earlier].isTurned,
                                       *world_.layers[later].cloth, world_.layers[later].isTurned);
    }

    void UpdateMesh(const TagTree& content)
    {
        const TagTree& mesh = Resolve(content, "Mesh");
        if (Find(mesh, geometry::kEdgesLengths))
        {
            cloth_.Get().SetEdgeLengths(Fetch(mesh, geometry::kEdgesLengths));
            // The blur runs on the garment's document, whose edge lengths are about to change, so
            // what it holds for the former ones must go.
            blur_->Reset();
        }
        if (Find(mesh, kPositions))
            cloth_.SetPositions(Fetch(mesh, kPositions));
        // Keeps the document in step with the solver. Positions are left out on purpose of this,
        // so that Transform can still start from the first ones.
        Replace(mesh, {geometry::kEdgesLengths});
        // Pleats are read from the whole document, so the update has to be in there first. The
        // same holds for the fasteners.
        if (Replace(mesh, {geometry::kPleatSets}))
            cloth_.SetPleats(physics::ReadPleats(garment_));
        if (Replace(mesh, {geometry::kButtonSets, geometry::kZipperSets}))
            cloth_.SetFasteners(physics::FindFastenedPairs(garment_));
    }

    void SetProperties(const TagTree& content)
    {
        // Starts from a fresh set, not from what the cloth has now, and then replaces the material
        // of every entry. The document doesn't get these properties, so a later UpdateProperties
        // works from what it held before.
        MaterialProperties properties;
        ReadProperties(properties, Resolve(content, "Properties"));
        std::ranges::fill(materials_.materials, properties);
        SetMaterials();
    }

    void UpdateProperties(const TagTree& content)
    {
        const TagTree& mesh = Resolve(content, "Mesh");
        Replace(mesh, {geometry::kSnapBarycentrics, geometry::kSnapHeights, geometry::kSnapIndices,
                       geometry::kSeams, geometry::kElastics, geometry::kButtonSets, geometry::kZipperSets});
        CombineParts(garment_, mesh, geometry::kComponents, geometry::kPhysicalProperties);
        CombineParts(garment_, mesh, geometry::kPhysicsDomains, geometry::tags::kPhysicalProperties);
        CombineParts(garment_, mesh, geometry::kPhysicsRegions, geometry::tags::kPhysicalProperties);

        // Counted in the garment after the update was combined, so that -1 means the last part
        // even if the update has just appended it.
        const auto read = [&](const char* tag, const rt::bits::ttree::Path& path)
        { return ReadOrdinals(content, tag, FindOr(garment_, path).Size()); };
        const auto components = read("Components", geometry::kComponents);
        const auto domains = read("Domains", geometry::kPhysicsDomains);
        const auto regions = read("Regions", geometry::kPhysicsRegions);
        PassClothProperties(materials_, garment_, {components, domains, regions},
                            Find(content, "Overridden"));
        SetMaterials();
    }

    void CreateGrip(const TagTree& content)
    {
        // Forgets where the pointer held the cloth before, so that pointer updates do nothing
        // until one comes with "Setup".
        grabPoint_.reset();
        if (!Find(content, "Particle"))
            return cloth_.Get().ReleaseGrip();
        gripped_ = FetchParticle(content);
        const auto profile = Fetch<const_string>(content, "Profile");
        // Taken from the configuration of the process, by the profile that the command names. What
        // isn't set there falls back to 3 rings and strengths from 0.1 to 0.7.
        const TagTree& settings =
            FindOr(Fetch<TagTree>(world_.objects), Tag("Physics") / "Rir" / "Grip" / profile);
        cloth_.Get().Grip(gripped_, {.rings = FetchOr(settings, "BraceDistance", 3),
                                     .minimumStrength = FetchOr(settings, "BraceMinRatio", 0.1f),
                                     .maximumStrength = FetchOr(settings, "BraceMaxRatio", 0.7f)});
    }

    void UpdateGrip(const TagTree& content)
    {
        // A given position moves the grip directly and leaves grabPoint_ alone. Otherwise the
        // pointer's ray decides, by where it meets a plane at the last grab point.
        if (const TagTree* const position = Find(content, "Position"))
            return cloth_.Get().MoveGrip(ReadVectorTree(*position));
        const TagTree& pointer = Resolve(content, "Pointer");
        if (Find(content, "Setup"))
        {
            std::vector<Vector3> positions(cloth_.Get().GetVerticesNum());
            cloth_.Get().GetPositions(positions);
            rt::bits::CheckIndex(gripped_, positions.size()); // The cloth may have no vertices.
            // Dragging begins at the depth of the gripped vertex as it is now, not where it was
            // when the grip was made.
            grabPoint_ = positions[gripped_];
        }
        else if (!grabPoint_)
            return;
        const auto place = physics::MeetPlane({.origin = ReadVectorTree(FindOr(pointer, "Origin")),
                                               .direction = ReadVectorTree(FindOr(pointer, "Direction"))},
                                              *grabPoint_);
        if (!place)
            return;
        // Remembered for the next update, which measures from here. With "Setup" this is all that
        // happens, so the cloth doesn't jump when the drag begins.
        grabPoint_ = place;
        if (!Find(content, "Setup"))
            cloth_.Get().MoveGrip(*grabPoint_);
    }

    // Has to follow every change of materials_, as the solver's cloth gets to know of it only
    // through this call.
    void SetMaterials() { cloth_.SetMaterials(materials_.GetInRange(), materials_.places, wearer_); }

    /// Takes over what an update has at some paths. Returns whether there was anything.
    bool Replace(const TagTree& update, std::initializer_list<rt::bits::ttree::Path> paths)
    {
        bool hasReplaced = false;
        // Goes through all paths even after one was found, so that an update with both buttons and
        // zippers has both taken over.
        for (const rt::bits::ttree::Path& path : paths)
        {
            if (const TagTree* const node = Find(update, path))
            {
                Merge(garment_, path, *node, Combiner::ReplaceRoot);
                hasReplaced = true;
            }
        }
        return hasReplaced;
    }

    void Blur(std::span<float> values)
    {
        // Configured before each run, since the scene's parameters may have changed in the
        // meantime.
        blur_->Configure(world_.parameters);
        blur_->Run(values, garment_);
    }

    /// The number of the "Particle" that a command is about.
    int FetchParticle(const TagTree& command) const
    {
        // Commands count the vertices of the document, while the solver has its own numbers for
        // them. The index is checked before it is used to look one up.
        const auto particle = Fetch<unsigned>(command, "Particle");
        const std::span<const int> numbers = cloth_.GetVertices().GetNumbers();
        rt::bits::CheckIndex(particle, numbers.size());
        return numbers[particle];
    }

    World& world_;
    std::optional<physics::Wearer> wearer_;
    TagTree garment_;
    physics::GarmentCloth cloth_;
    physics::GarmentMaterials materials_;
    const std::size_t layer_;
    const std::unique_ptr<physics::BlurAlgorithm> blur_;
    int gripped_ = 0;
    /// Where the pointer has last held the cloth.
    std::optional<Vector3> grabPoint_;
};

} // namespace

std::unique_ptr<Body> CreateCloth(World& world, const Body* wearer, const TagTree& garment)
{
    return std::make_unique<Cloth>(world, wearer, garment);
}

} // namespace orvan::simulator

#include "numeric/geometry/schema.hpp"
#include "physics/common/blur.hpp"
#include "physics/common/garment_cloth.hpp"
#include "physics/engine/ray.hpp"
#include "physics/engine/vector_tree.hpp"
#include "physics/tailor/fasteners.hpp"
#include "runtime/model/data/object.hpp"
#include "samples/physics/body.hpp"

#include <mutex>
#include <numeric>

namespace orvan::simulator
{

namespace geometry = numeric::geometry;
namespace solver = physics::solver;
using geometry::kPositions;
using numeric::Edge;
using numeric::Matrix34;
using numeric::Triangle;
using physics::MaterialProperties;
using physics::ReadVectorTree;

namespace
{

/// Brings the parts of a garment up to date. They are known by their positions, as not all have tags.
void CombineParts(TagTree& garment, const TagTree& update, const rt::bits::ttree::Path& path)
{
    const TagTree* const source = Find(update, path);
    if (!source)
        return;
    TagTree& parts = Merge(garment, path);
    for (std::int64_t ordinal = 0; const auto& [tag, part] : *source)
    {
        auto* const present = parts.FindNth(ordinal++);
        Combine(present ? present->tree : parts.Append(tag).tree, part, Combiner::ReplaceRecursive);
    }
}

/// A list of positions in a command, where negative ones count from the end.
std::optional<std::vector<int>> ReadOrdinals(const TagTree& content, const char* tag, std::size_t count)
{
    const TagTree* const node = Find(content, tag);
    if (!node)
        return std::nullopt;
    std::vector<int> positions;
    for (const int position : Fetch<Array<int>>(*node))
        positions.push_back(position < 0 ? position + static_cast<int>(count) : position);
    std::ranges::sort(positions);
    return positions;
}

class Cloth : public Body
{
public:
    Cloth(World& world, const Body* wearer, const TagTree& garment)
        : world_(world),
          wearer_(wearer),
          garment_(garment),
          vertices_(garment),
          materials_(vertices_),
          layer_(world.layers.size()),
          blur_(physics::CreateBlurAlgorithm(world.objects))
    {
        std::vector<Triangle> triangles;
        for (const Triangle& triangle : Fetch(garment_, geometry::kTriangles))
            triangles.push_back(vertices_(triangle));
        cloth_ = &world_.solver->AddCloth(vertices_.Gather<Vector3>(Fetch(garment_, kPositions)), triangles);
        world_.layers.push_back({cloth_});
        if (const auto* const lengths = TryFetch(garment_, geometry::kEdgesLengths))
            cloth_->SetEdgeLengths(*lengths);
        SetPleats();
        SetFasteners();
        PassClothProperties(materials_, garment_, {}, true);
        SetMaterials();
    }

    const solver::Shape& GetShape() const override { return *cloth_; }

    std::optional<solver::RayHit> CastRay(const Vector3& origin, const Vector3& direction) const override
    {
        auto hit = cloth_->CastRay(origin, direction);
        if (hit)
            hit->vertex = vertices_.GetSources()[hit->vertex];
        return hit;
    }

    void Perform(std::string_view command, const TagTree& content) override
    {
        using Function = void (Cloth::*)(const TagTree&);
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
        const bool withTensions = Find(filter, geometry::kTensions);
        const bool withPressures = Find(filter, geometry::kPressures);
        const std::size_t count = vertices_.GetNumbers().size();
        TagTree report;
        if (!withTensions && !withPressures && !region.bytes.empty())
        {
            const std::span shared(reinterpret_cast<Vector3*>(region.bytes.data()), count);
            const std::lock_guard lock(world_.inputMutex);
            if (vertices_.GetSources().size() == count)
                cloth_->GetPositions(shared); // nothing is welded
            else
                vertices_.Scatter<Vector3>(GetPositions(), shared);
            return report;
        }

        // With a mesh, the module doesn't look at the region.
        const std::vector<Vector3> positions = GetPositions();
        TagTree& mesh = Merge(report, "Mesh");
        vertices_.Scatter<Vector3>(positions, FetchResized(mesh, kPositions, count));
        std::vector<float> values(positions.size());
        if (withTensions)
        {
            cloth_->GetTensions(values);
            vertices_.Scatter<float>(values, FetchResized(mesh, geometry::kTensions, count));
            if (Find(request, "BlurTensions"))
                Blur(Fetch(mesh, geometry::kTensions));
        }
        if (withPressures)
        {
            cloth_->GetPressures(values);
            vertices_.Scatter<float>(values, FetchResized(mesh, geometry::kPressures, count));
            if (Find(request, "BlurPressures"))
                Blur(Fetch(mesh, geometry::kPressures));
        }
        return report;
    }

private:
    void Stop(const TagTree&) { cloth_->Stop(); }

    void MoveParticle(const TagTree& content)
    {
        cloth_->MoveVertex(FetchParticle(content), ReadVectorTree(Resolve(content, "Displacement")));
    }

    void PullParticle(const TagTree& content)
    {
        cloth_->PushVertex(FetchParticle(content), ReadVectorTree(Resolve(content, "Force")));
    }

    void Transform(const TagTree& content)
    {
        const auto& transformation = Fetch<const Matrix34&>(content, "Transformations");
        std::vector<Vector3> positions = Find(content, "Relative")
                                             ? GetPositions()
                                             : vertices_.Gather<Vector3>(Fetch(garment_, kPositions));
        for (Vector3& position : positions)
            position = TransformPoint(transformation, position);
        cloth_->SetPositions(positions);
    }

    void SetupLayers(const TagTree& content)
    {
        const auto* const own = Resolve(content, "Layers").FindNth(0);
        world_.layers[layer_].isTurned = own && Find(own->tree, "InvertedRepulsion");
        for (std::size_t outer = 0; outer < world_.layers.size(); ++outer)
        {
            for (std::size_t inner = 0; inner < outer; ++inner)
            {
                const auto& [outerCloth, isOuterTurned] = world_.layers[outer];
                const auto& [innerCloth, isInnerTurned] = world_.layers[inner];
                if (isOuterTurned == isInnerTurned)
                    outerCloth->PutOver(*innerCloth);
                else
                    innerCloth->PutOver(*outerCloth);
            }
        }
    }

    void UpdateMesh(const TagTree& content)
    {
        const TagTree& mesh = Resolve(content, "Mesh");
        if (const auto* const lengths = TryFetch(mesh, geometry::kEdgesLengths))
        {
            cloth_->SetEdgeLengths(*lengths);
            blur_->Reset();
        }
        if (const auto* const positions = TryFetch(mesh, kPositions))
            cloth_->SetPositions(vertices_.Gather<Vector3>(*positions));
        Replace(mesh, {geometry::kEdgesLengths});
        if (Replace(mesh, {geometry::kPleatSets}))
            SetPleats();
        if (Replace(mesh, {geometry::kButtonSets, geometry::kZipperSets}))
            SetFasteners();
    }

    void SetProperties(const TagTree& content)
    {
        std::ranges::fill(materials_.materials, MaterialProperties());
        std::vector<int> all(materials_.materials.size());
        std::iota(all.begin(), all.end(), 0);
        ChangeMaterials(materials_.materials, all, Resolve(content, "Properties"));
        SetMaterials();
    }

    void UpdateProperties(const TagTree& content)
    {
        const TagTree& mesh = Resolve(content, "Mesh");
        Replace(mesh, {geometry::kSnapBarycentrics, geometry::kSnapHeights, geometry::kSnapIndices,
                       geometry::kSeams, geometry::kElastics, geometry::kButtonSets, geometry::kZipperSets});
        CombineParts(garment_, mesh, geometry::kComponents);
        CombineParts(garment_, mesh, geometry::kPhysicsDomains);
        CombineParts(garment_, mesh, geometry::kPhysicsRegions);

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
        grabPoint_.reset();
        if (!Find(content, "Particle"))
            return cloth_->ReleaseGrip();
        gripped_ = FetchParticle(content);
        const auto profile = Fetch<const_string>(content, "Profile");
        const TagTree& settings =
            FindOr(Fetch<TagTree>(world_.objects), Tag("Physics") / "Rir" / "Grip" / profile);
        cloth_->Grip(gripped_, {.rings = FetchOr(settings, "BraceDistance", 3),
                                .minimumStrength = FetchOr(settings, "BraceMinRatio", 0.1f),
                                .maximumStrength = FetchOr(settings, "BraceMaxRatio", 0.7f)});
    }

    void UpdateGrip(const TagTree& content)
    {
        if (const TagTree* const position = Find(content, "Position"))
            return cloth_->MoveGrip(ReadVectorTree(*position));
        const TagTree& pointer = Resolve(content, "Pointer");
        if (Find(content, "Setup"))
            grabPoint_ = GetPositions()[gripped_];
        else if (!grabPoint_)
            return;
        const auto place = physics::MeetPlane({.origin = ReadVectorTree(FindOr(pointer, "Origin")),
                                               .direction = ReadVectorTree(FindOr(pointer, "Direction"))},
                                              *grabPoint_);
        if (!place)
            return;
        grabPoint_ = place;
        if (!Find(content, "Setup"))
            cloth_->MoveGrip(*grabPoint_);
    }

    void SetMaterials()
    {
        std::vector<solver::Material> materials(materials_.materials.size());
        std::ranges::transform(materials_.materials, materials.begin(), physics::MakeSolverMaterial);
        cloth_->SetMaterials(materials);
        if (!wearer_)
            return;
        std::vector<solver::Snap> snaps;
        for (const solver::Snap& place : materials_.places)
        {
            const MaterialProperties& material = materials_.materials[place.vertex];
            if (IsHeld(material) && materials_.IsInRange(place))
                snaps.push_back(MakeSnap(place, material));
        }
        cloth_->SetSnaps(dynamic_cast<const solver::Collider&>(wearer_->GetShape()), snaps);
    }

    void SetPleats()
    {
        std::vector<solver::Pleat> pleats = physics::ReadPleats(garment_);
        for (auto& [start, end, firstApex, secondApex, angle] : pleats)
        {
            for (int* const vertex : {&start, &end, &firstApex, &secondApex})
                *vertex = vertices_(*vertex);
        }
        cloth_->SetPleats(pleats);
    }

    void SetFasteners()
    {
        std::vector<Edge> pairs = physics::FindFastenedPairs(garment_);
        for (Edge& pair : pairs)
            pair = vertices_(pair);
        cloth_->SetFasteners(pairs);
    }

    /// Takes over what an update has at some paths. Returns whether there was anything.
    bool Replace(const TagTree& update, std::initializer_list<rt::bits::ttree::Path> paths)
    {
        bool hasReplaced = false;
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
        blur_->Configure(world_.parameters);
        blur_->Run(values, garment_);
    }

    std::vector<Vector3> GetPositions() const
    {
        std::vector<Vector3> positions(cloth_->GetVerticesNum());
        cloth_->GetPositions(positions);
        return positions;
    }

    /// The number of the "Particle" that a command is about.
    int FetchParticle(const TagTree& command) const
    {
        const auto particle = Fetch<unsigned>(command, "Particle");
        rt::bits::CheckIndex(particle, vertices_.GetNumbers().size());
        return vertices_.GetNumbers()[particle];
    }

    World& world_;
    const Body* const wearer_;
    TagTree garment_;
    const physics::SewnVertices vertices_;
    solver::Cloth* cloth_;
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

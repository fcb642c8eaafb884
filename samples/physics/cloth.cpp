#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/common/blur.hpp"
#include "physics/common/cloth_properties.hpp"
#include "physics/common/material_properties.hpp"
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
using geometry::IsInside;
using geometry::kPositions;
using numeric::Edge;
using numeric::Matrix34;
using numeric::Triangle;
using physics::MaterialProperties;
using physics::ReadVectorTree;

namespace
{

/// The numbers that vertices of a garment have in the solver: those that are welded together share one.
class Numbers
{
public:
    explicit Numbers(const TagTree& garment) : numbers_(Fetch(garment, kPositions).size())
    {
        std::iota(numbers_.begin(), numbers_.end(), 0);
        if (const auto* const weldings = TryFetch(garment, geometry::kWeldingMapping))
        {
            for (std::size_t vertex = 0; vertex < std::min(weldings->size(), numbers_.size()); ++vertex)
            {
                if (IsInside((*weldings)[vertex], numbers_.size()))
                    numbers_[vertex] = (*weldings)[vertex];
            }
        }
        vertices_ = numbers_;
        std::ranges::sort(vertices_);
        vertices_.erase(std::unique(vertices_.begin(), vertices_.end()), vertices_.end());
        for (int& number : numbers_)
            number = static_cast<int>(std::ranges::lower_bound(vertices_, number) - vertices_.begin());
    }

    /// -1 for a vertex that isn't there.
    int operator()(int vertex) const { return IsInside(vertex, numbers_.size()) ? numbers_[vertex] : -1; }

    /// That of the "Particle" that a command is about.
    int Of(const TagTree& command) const
    {
        const auto particle = Fetch<unsigned>(command, "Particle");
        rt::bits::CheckIndex(particle, numbers_.size());
        return numbers_[particle];
    }

    /// One vertex for each number.
    std::span<const int> Vertices() const { return vertices_; }

    /// Of all vertices.
    std::span<const int> All() const { return numbers_; }

private:
    std::vector<int> numbers_;
    std::vector<int> vertices_;
};

/// Usual cloth in documents is usual cloth for the solver, and what differs from it does so by the same
/// factor.
solver::Material MakeMaterial(const MaterialProperties& properties)
{
    constexpr MaterialProperties usual;
    constexpr solver::Material material;
    const auto scale = [&](float value, float MaterialProperties::*property)
    { return value * std::max(properties.*property / usual.*property, 0.0f); };
    return {
        .inverseMass = scale(material.inverseMass, &MaterialProperties::inverseMass),
        .stretchStiffness = properties.stretchStiffness,
        .bendingStiffness = properties.bendingStiffness,
        .thickness = std::max(properties.thickness, 0.0f),
        .dynamicFriction = scale(scale(material.dynamicFriction, &MaterialProperties::frictionDynamic),
                                 &MaterialProperties::frictionDynamicAmplify),
        .staticFriction = scale(scale(material.staticFriction, &MaterialProperties::frictionStatic),
                                &MaterialProperties::frictionStaticAmplify),
        .airFriction = scale(material.airFriction, &MaterialProperties::spaceFriction),
        .damping = scale(material.damping, &MaterialProperties::damping),
    };
}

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

class Cloth : public Body, private physics::ClothPropertiesTarget
{
public:
    Cloth(World& world, const Body* wearer, const TagTree& garment)
        : world_(world),
          wearer_(wearer),
          garment_(garment),
          numbers_(garment),
          materials_(numbers_.Vertices().size()),
          layer_(world.layers.size()),
          blur_(physics::CreateBlurAlgorithm(world.objects))
    {
        std::vector<Triangle> triangles;
        for (const auto& [a, b, c] : Fetch(garment_, geometry::kTriangles))
            triangles.push_back({numbers_(a), numbers_(b), numbers_(c)});
        cloth_ = &world_.solver->AddCloth(Gather(Fetch(garment_, kPositions)), triangles);
        world_.layers.push_back({cloth_});
        if (const auto* const lengths = TryFetch(garment_, geometry::kEdgesLengths))
            cloth_->SetEdgeLengths(*lengths);
        SetPleats();
        SetFasteners();
        PassClothProperties(*this, garment_, {}, true);
        SetMaterials();
    }

    const solver::Shape& GetShape() const override { return *cloth_; }

    std::optional<solver::RayHit> CastRay(const Vector3& origin, const Vector3& direction) const override
    {
        auto hit = cloth_->CastRay(origin, direction);
        if (hit)
            hit->vertex = numbers_.Vertices()[hit->vertex];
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
        const std::size_t count = numbers_.All().size();
        TagTree report;
        if (!withTensions && !withPressures && !region.bytes.empty())
        {
            const std::span shared(reinterpret_cast<Vector3*>(region.bytes.data()), count);
            const std::lock_guard lock(world_.inputMutex);
            if (numbers_.Vertices().size() == count)
                cloth_->GetPositions(shared); // nothing is welded
            else
                Scatter<Vector3>(GetPositions(), shared);
            return report;
        }

        // With a mesh, the module doesn't look at the region.
        const std::vector<Vector3> positions = GetPositions();
        TagTree& mesh = Merge(report, "Mesh");
        Scatter<Vector3>(positions, FetchResized(mesh, kPositions, count));
        std::vector<float> values(positions.size());
        if (withTensions)
        {
            cloth_->GetTensions(values);
            Scatter<float>(values, FetchResized(mesh, geometry::kTensions, count));
            if (Find(request, "BlurTensions"))
                Blur(Fetch(mesh, geometry::kTensions));
        }
        if (withPressures)
        {
            cloth_->GetPressures(values);
            Scatter<float>(values, FetchResized(mesh, geometry::kPressures, count));
            if (Find(request, "BlurPressures"))
                Blur(Fetch(mesh, geometry::kPressures));
        }
        return report;
    }

private:
    void Stop(const TagTree&) { cloth_->Stop(); }

    void MoveParticle(const TagTree& content)
    {
        cloth_->MoveVertex(numbers_.Of(content), ReadVectorTree(Resolve(content, "Displacement")));
    }

    void PullParticle(const TagTree& content)
    {
        cloth_->PushVertex(numbers_.Of(content), ReadVectorTree(Resolve(content, "Force")));
    }

    void Transform(const TagTree& content)
    {
        const auto& transformation = Fetch<const Matrix34&>(content, "Transformations");
        std::vector<Vector3> positions =
            Find(content, "Relative") ? GetPositions() : Gather(Fetch(garment_, kPositions));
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
            cloth_->SetPositions(Gather(*positions));
        Replace(mesh, {geometry::kEdgesLengths});
        if (Replace(mesh, {geometry::kPleatSets}))
            SetPleats();
        if (Replace(mesh, {geometry::kButtonSets, geometry::kZipperSets}))
            SetFasteners();
    }

    void SetProperties(const TagTree& content)
    {
        materials_.assign(materials_.size(), {});
        std::vector<int> all(materials_.size());
        std::iota(all.begin(), all.end(), 0);
        ChangeMaterials(materials_, all, Resolve(content, "Properties"));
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
        PassClothProperties(*this, garment_, {components, domains, regions}, Find(content, "Overridden"));
        SetMaterials();
    }

    void CreateGrip(const TagTree& content)
    {
        grabPoint_.reset();
        if (!Find(content, "Particle"))
            return cloth_->ReleaseGrip();
        gripped_ = numbers_.Of(content);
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
        const Vector3 origin = ReadVectorTree(FindOr(pointer, "Origin"));
        const Vector3 direction = ReadVectorTree(FindOr(pointer, "Direction"));
        if (Find(content, "Setup"))
            grabPoint_ = GetPositions()[gripped_];
        else if (!grabPoint_)
            return;

        // The point on the ray that is as far away as the one held before.
        const float square = Dot(direction, direction);
        const float distance = square > 1e-7f ? Dot(direction, *grabPoint_ - origin) / square : 0;
        if (!(distance >= 0))
            return;
        grabPoint_ = origin + direction * distance;
        if (!Find(content, "Setup"))
            cloth_->MoveGrip(*grabPoint_);
    }

    void SetupLayeredSnapping(std::span<const Vector3> barycentrics, std::span<const float> heights,
                              std::span<const int> triangles) override
    {
        places_.clear();
        const std::size_t count = std::min({barycentrics.size(), heights.size(), triangles.size()});
        for (int number = 0; const int vertex : numbers_.Vertices())
        {
            if (IsInside(vertex, count) && triangles[vertex] >= 0)
                places_.push_back({.vertex = number,
                                   .triangle = triangles[vertex],
                                   .weights = barycentrics[vertex],
                                   .height = heights[vertex],
                                   .strength = 0,
                                   .distance = 0});
            ++number;
        }
    }

    void SetVerticesProperties(std::span<const int> vertices, const TagTree& properties, bool) override
    {
        std::vector<int> numbers(vertices.size());
        std::ranges::transform(vertices, numbers.begin(), std::cref(numbers_));
        ChangeMaterials(materials_, numbers, properties);
    }

    void SetConnectionsStiffness(std::span<const Edge>, std::span<const float>) override
    {
        // They are where more than two triangles meet, and the solver has no bonds there.
    }

    void SetMaterials()
    {
        std::vector<solver::Material> materials(materials_.size());
        std::ranges::transform(materials_, materials.begin(), MakeMaterial);
        cloth_->SetMaterials(materials);
        if (!wearer_)
            return;
        std::vector<solver::Snap> snaps;
        for (solver::Snap snap : places_)
        {
            const MaterialProperties& material = materials_[snap.vertex];
            snap.strength = std::clamp(material.snappingCoefficient, 0.0f, 1.0f);
            snap.distance = std::max(material.snappingDistance, 0.0f);
            const bool isHeld = snap.strength > 0.01f || snap.distance < 999;
            if (isHeld && std::abs(snap.height) <= material.snappingHeight)
                snaps.push_back(snap);
        }
        cloth_->SetSnaps(dynamic_cast<const solver::Body&>(wearer_->GetShape()), snaps);
    }

    void SetPleats()
    {
        std::vector<solver::Pleat> pleats;
        for (const auto& [tag, set] : FindOr(garment_, geometry::kPleatSets))
        {
            const auto* const angles = TryFetch(set, geometry::kPleatsAngles);
            const auto* const shapes = TryFetch<Array<numeric::sda::Vector<4, int>>>(set, "Shapes");
            for (std::size_t hinge = 0; angles && shapes && hinge < std::min(angles->size(), shapes->size());
                 ++hinge)
            {
                const auto& [start, end, firstApex, secondApex] = (*shapes)[hinge];
                pleats.push_back({numbers_(start), numbers_(end), numbers_(firstApex), numbers_(secondApex),
                                  (*angles)[hinge]});
            }
        }
        cloth_->SetPleats(pleats);
    }

    void SetFasteners()
    {
        std::vector<Edge> pairs = physics::FindFastenedPairs(garment_);
        for (Edge& pair : pairs)
            pair = {numbers_(pair.x), numbers_(pair.y)};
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
        std::vector<Vector3> positions(materials_.size());
        cloth_->GetPositions(positions);
        return positions;
    }

    /// The solver's vertices out of those of the document.
    std::vector<Vector3> Gather(std::span<const Vector3> positions) const
    {
        geometry::CheckLength(positions.size(), numbers_.All().size());
        std::vector<Vector3> gathered;
        for (const int vertex : numbers_.Vertices())
            gathered.push_back(positions[vertex]);
        return gathered;
    }

    /// All vertices of the document out of the solver's.
    template <typename T>
    void Scatter(std::span<const T> values, std::span<T> all) const
    {
        std::ranges::transform(numbers_.All(), all.begin(), [&](int number) { return values[number]; });
    }

    World& world_;
    const Body* const wearer_;
    TagTree garment_;
    const Numbers numbers_;
    solver::Cloth* cloth_;
    std::vector<MaterialProperties> materials_;
    /// Where each vertex belongs on the wearer, if it is held.
    std::vector<solver::Snap> places_;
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

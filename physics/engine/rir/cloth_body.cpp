/*
 * Simulates cloth as one material of the kernel, adding to the polyhedral body what cloth needs
 * beyond it: properties, grips, tensions, pressures, edge lengths, buttons, zippers and pleats.
 * UpdateProperties() passes the body itself to PassClothProperties(), and the private overrides at
 * the end take what comes back to the kernel, together with this body's material. Meshes are read
 * and written in two steps, the base class first and the cloth's own streams after it; computed
 * tensions rely on the positions that the first step has yielded.
 */
#include "numeric/geometry/schema.hpp"
#include "physics/common/cloth_properties.hpp"
#include "physics/engine/cloth_body_base.hpp"
#include "physics/engine/rir/body.hpp"
#include "physics/engine/rir/grip.hpp"
#include "runtime/model/data/object.hpp"

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kPositions;
using geometry::kPressures;
using geometry::kTensions;

namespace
{

class RirClothBodyImpl : public ClothBodyBase, public RirPolyhedralBodyImpl, private ClothPropertiesTarget
{
public:
    using RirPolyhedralBodyImpl::RirPolyhedralBodyImpl;

    void UpdateProperties(const TagTree& mesh, const Indices& components, const Indices& domains,
                          const Indices& regions, bool overridden) override
    {
        PassClothProperties(*this, mesh, {components, domains, regions}, overridden);
    }

    std::unique_ptr<Grip> CreateGrip(unsigned particle, const_string profile) override
    {
        const auto [first, count] = GetVertices();
        rt::bits::CheckIndex(particle, count); // or it would be one of another body
        // The grip gets an index that counts from the kernel's first particle: with first 100 and
        // count 50, particle 10 is 110, while 50 would be 150, behind this body's last.
        return CreateRirGrip(kernel_, first + particle,
                             FindOr(Fetch<TagTree>(objects_), Tag("Physics") / "Rir" / "Grip" / profile));
    }

    using RirPolyhedralBodyImpl::YieldMesh;

    // Tensions come from one of two places: computed here from the yielded mesh, or cut out of the
    // kernel's array by the body's run. Computing them leaves positions in the mesh, requested or
    // not.
    void YieldMesh(TagTree& mesh, const TagTree& request) override
    {
        const bool withTensions = Find(request, kTensions);
        TagTree rest = request;
        if (withTensions && computesTensions_)
            Merge(rest, kPositions); // of which they are made
        RirPolyhedralBodyImpl::YieldMesh(mesh, rest);

        const auto [first, count] = GetVertices();
        if (withTensions && computesTensions_)
        {
            auto& tensions = FetchResized(mesh, kTensions, count);
            tension_->Run(tensions, mesh);
            // Scaled first, so that the blur, if there is one, works on scaled values.
            kernel_.ScaleVerticesMap(material_, tensions);
            if (blursTensions_)
                kernel_.BlurVerticesMap(material_, tensions);
        }
        else if (withTensions)
            std::ranges::copy(kernel_.GetVerticesTensions(blursTensions_).subspan(first, count),
                              FetchResized(mesh, kTensions, count).begin());
        if (Find(request, kPressures))
            std::ranges::copy(kernel_.GetVerticesPressures(blursPressures_).subspan(first, count),
                              FetchResized(mesh, kPressures, count).begin());
    }

    void UpdateMesh(const TagTree& mesh, const TagTree& request) override
    {
        RirPolyhedralBodyImpl::UpdateMesh(mesh, request);
        if (Find(request, geometry::kEdgesLengths))
        {
            const auto* const triangles = TryFetch(mesh, geometry::kTriangles);
            // Without triangles in the mesh, the lengths are taken to belong to those that the
            // simulator has.
            kernel_.SetConnectionsLengths(material_, triangles ? *triangles : GetTriangles(),
                                          Fetch(mesh, geometry::kEdgesLengths));
            tension_->Reset();
        }
        const auto hasChanged = [&](const auto& details, const auto& sets)
        { return Find(request, details) && Find(mesh, sets); };
        // One call sets both, so the mesh's sets of buttons and zippers are passed together even
        // if just one kind was requested. Nothing is sent if the mesh lacks the sets of what was
        // requested.
        if (hasChanged(geometry::kButtons, geometry::kButtonSets) ||
            hasChanged(geometry::kZippers, geometry::kZipperSets))
            kernel_.SetButtonsStates(material_, FindOr(mesh, geometry::kButtonSets),
                                     FindOr(mesh, geometry::kZipperSets));
        if (hasChanged(geometry::kPleats, geometry::kPleatSets))
            kernel_.SetPleatsAngles(material_, Resolve(mesh, geometry::kPleatSets));
    }

private:
    void SetupLayeredSnapping(std::span<const Vector3> barycentrics, std::span<const float> heights,
                              std::span<const int> triangles) override
    {
        kernel_.SetupLayeredSnapping(material_, barycentrics, heights, triangles);
    }

    // The flag at the end makes no difference here: the properties are passed on in the same way.
    void SetVerticesProperties(std::span<const int> vertices, const TagTree& properties, bool) override
    {
        kernel_.SetVerticesProperties(material_, vertices, properties);
    }

    void SetConnectionsStiffness(std::span<const numeric::Edge> pairs,
                                 std::span<const float> stiffness) override
    {
        kernel_.SetConnectionsStiffness(material_, pairs, stiffness);
    }
};

} // namespace

std::unique_ptr<RirPolyhedralBodyImpl> CreateRirClothBody(const ObjectTree& objects, RirKernel& kernel,
                                                          TagTree shape)
{
    return std::make_unique<RirClothBodyImpl>(objects, kernel, std::move(shape));
}

} // namespace orvan::physics

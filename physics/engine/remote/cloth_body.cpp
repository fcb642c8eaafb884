/*
 * Stands in for a garment that another process simulates, and turns what is asked of it into
 * commands sent through the base class. The first UpdateProperties sends a full description of the
 * garment, later ones the names of its parts along with the listed properties. Where tensions are
 * computed here, ComposeStep asks for positions instead, and YieldMesh makes the tensions from
 * them afterwards. UpdateMesh resets those computations when edge lengths are updated. Grips send
 * their commands through the body too, and keep a reference to it.
 */
#include "physics/engine/remote/cloth_body.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/common/blur.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/cloth_body_base.hpp"
#include "physics/engine/grip.hpp"
#include "physics/engine/remote/request.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kComponents;
using geometry::kPhysicalProperties;
using geometry::kPhysicsDomains;
using geometry::kPhysicsRegions;
using geometry::kPositions;
using geometry::kPressures;
using geometry::kTensions;
using rt::bits::ttree::PathExpr;

namespace
{

TagTree MakeRayTree(const Ray& ray)
{
    TagTree tree;
    DocComposer{tree}("Origin", MakeVectorTree(ray.origin))("Direction", MakeVectorTree(ray.direction));
    return tree;
}

// Its commands carry the body but no mark of the grip, so they suit one grip at a time on a body.
class RemoteGripImpl : public Grip
{
public:
    RemoteGripImpl(RemotePolyhedralBodyImpl& body, unsigned particle, const const_string& profile)
        : body_(body)
    {
        TagTree content;
        DocComposer{content}("Particle", particle)("Profile", profile);
        body_.Send("CreateGrip", std::move(content));
    }

    ~RemoteGripImpl() override
    {
        try
        {
            RemoteGripImpl::Release();
        }
        catch (...)
        {
            // Without a link to the other process there is nothing to let go of.
        }
    }

    // The same slot as in the constructor, but with neither particle nor profile, ends the hold.
    void Release() override { body_.Send("CreateGrip"); }

    void DragByPointer(const Ray& pointer) override
    {
        TagTree content;
        content.Append("Pointer", MakeRayTree(pointer));
        body_.Send("UpdateGrip", std::move(content));
    }

    void Move(const Vector3& position) override
    {
        TagTree content;
        content.Append("Position", MakeVectorTree(position));
        body_.Send("UpdateGrip", std::move(content));
    }

    bool SetupPointer(const Ray& pointer) override
    {
        TagTree content;
        content.Append("Pointer", MakeRayTree(pointer));
        // This empty node is all that tells the command from the one of DragByPointer.
        content.Append("Setup");
        body_.Send("UpdateGrip", std::move(content));
        return true; // as far as can be known here
    }

private:
    // Not owned: the body must outlive the grip, whose destructor still sends through it.
    RemotePolyhedralBodyImpl& body_;
};

/// Makes an empty child in the target for each child of the source.
void CopyTags(TagTree& target, const TagTree& source)
{
    for (const auto& child : source)
        target.Append(child.tag);
}

/// All that the simulation needs of a garment, but for the physical properties of its components.
void Describe(TagTree& description, const TagTree& mesh)
{
    static const TagTree request = geometry::MakeMask(
        {geometry::kSnapBarycentrics, geometry::kSnapHeights, geometry::kSnapIndices, kPhysicsDomains,
         kPhysicsRegions, geometry::kSeams, geometry::kElastics, geometry::kButtonSets, geometry::kZipperSets,
         geometry::kConnections, geometry::kConnectionsStiffness});
    static const TagTree componentRequest =
        geometry::MakeMask({geometry::kVertexMapping, geometry::kOrderedIndices});
    CopyFiltered(description, request, mesh);
    TagTree& components = Merge(description, kComponents);
    // Each component gets its child in the order of the mesh, since AddProperties finds parts by
    // position: Nth(2) must lead to the same component in the mesh and in the description.
    for (const auto& component : Resolve(mesh, kComponents))
        CopyFiltered(components.Append(component.tag).tree, componentRequest, component.tree);
}

/// The names of what a garment consists of, so that single parts can be put in their places.
void DescribeBriefly(TagTree& description, const TagTree& mesh)
{
    // Here the tags alone are enough to keep those positions.
    CopyTags(Merge(description, kComponents), Resolve(mesh, kComponents));
    for (const auto& sets : {kPhysicsDomains, kPhysicsRegions})
    {
        if (const TagTree* const source = Find(mesh, sets))
            CopyTags(Merge(description, sets), *source);
    }
}

class RemoteClothBodyImpl : public ClothBodyBase, public RemotePolyhedralBodyImpl
{
public:
    RemoteClothBodyImpl(const ObjectTree& objects, RemoteSession& session, TagTree& node)
        : RemotePolyhedralBodyImpl(session, node), blur_(CreateBlurAlgorithm(objects))
    {
    }

    // Sends the properties of the listed parts. A null list leaves its kind out altogether, while
    // an empty one still goes out as an empty array.
    void UpdateProperties(const TagTree& mesh, const Indices& components, const Indices& domains,
                          const Indices& regions, bool overridden) override
    {
        TagTree content;
        TagTree& description = Merge(content, "Mesh");
        if (isDescribed_)
            DescribeBriefly(description, mesh);
        else
            Describe(description, mesh);

        // Domains are there already when the whole description is.
        AddProperties(content, "Components", components, mesh, kComponents, kPhysicalProperties,
                      Combiner::TrapRoot);
        AddProperties(content, "Domains", domains, mesh, kPhysicsDomains, geometry::tags::kPhysicalProperties,
                      Combiner::ReplaceRoot);
        AddProperties(content, "Regions", regions, mesh, kPhysicsRegions, geometry::tags::kPhysicalProperties,
                      Combiner::TrapRoot);
        if (overridden)
            content.Append("Overridden");
        Send("UpdateProperties", std::move(content));
        // Set only after sending, so that if Send raises, the next call gives the full description
        // again.
        isDescribed_ = true;
    }

    std::unique_ptr<Grip> CreateGrip(unsigned particle, const_string profile) override
    {
        return std::make_unique<RemoteGripImpl>(*this, particle, profile);
    }

    TagTree ComposeStep() override
    {
        TagTree step = RemotePolyhedralBodyImpl::ComposeStep();
        // With tensions computed here, the step need only bring positions, and the blur is left to
        // YieldMesh as well. Otherwise the other process is asked to blur them, provided that the
        // mesh has tensions at all.
        if (computesTensions_)
            ReplaceRequest(Resolve(step, "MeshFilter"), kTensions, kPositions);
        else if (blursTensions_ && Find(GetMesh(), kTensions))
            step.Append("BlurTensions");
        if (blursPressures_ && Find(GetMesh(), kPressures))
            step.Append("BlurPressures");
        return step;
    }

    using RemotePolyhedralBodyImpl::YieldMesh;

    // Splits the request: the base class delivers all but the tensions, which are then computed
    // from the positions in the mesh. Those must be there by then, either from before or through
    // the rest of the request.
    void YieldMesh(TagTree& mesh, const TagTree& request) override
    {
        if (!computesTensions_ || !Find(request, kTensions))
            return RemotePolyhedralBodyImpl::YieldMesh(mesh, request);
        TagTree rest = request;
        EraseRequest(rest, kTensions);
        // Tensions alone leave an empty rest, which would stand for the whole mesh.
        if (rest.Size() > 0)
            RemotePolyhedralBodyImpl::YieldMesh(mesh, rest);
        // One tension for each position: 500 positions give 500 tensions. The blur works on that
        // same array, so it has to come second.
        auto& tensions = FetchResized(mesh, kTensions, Fetch(mesh, kPositions).size());
        tension_->Run(tensions, mesh);
        if (blursTensions_)
            blur_->Run(tensions, mesh);
    }

    void UpdateMesh(const TagTree& mesh, const TagTree& request) override
    {
        // The simulation knows details by the vertices that they are made of.
        TagTree sets = request;
        // A request for buttons becomes one for button sets, and likewise with zippers and pleats.
        // The extending source raises if both forms are requested, so callers must choose one.
        ReplaceRequest(sets, geometry::kButtons, geometry::kButtonSets, ExtendEmptySource());
        ReplaceRequest(sets, geometry::kZippers, geometry::kZipperSets, ExtendEmptySource());
        ReplaceRequest(sets, geometry::kPleats, geometry::kPleatSets, ExtendEmptySource());
        // Reset so that nothing kept from the former lengths goes into later tensions.
        if (Find(request, geometry::kEdgesLengths))
        {
            tension_->Reset();
            blur_->Reset();
        }
        RemotePolyhedralBodyImpl::UpdateMesh(mesh, sets);
    }

private:
    /// Puts the listed parts' properties where they are in the mesh, and the list itself beside it.
    template <std::size_t PartsSize, std::size_t PropertiesSize>
    static void AddProperties(TagTree& content, const char* tag, const Indices& indices, const TagTree& mesh,
                              const PathExpr<PartsSize>& parts, const PathExpr<PropertiesSize>& properties,
                              Combiner combiner)
    {
        if (!indices)
            return;
        for (const int index : *indices)
        {
            const auto path = parts / Nth(index) / properties;
            Merge(Resolve(content, "Mesh"), path, Resolve(mesh, path), combiner);
        }
        MergeAssign(content, tag, Array<int>(indices->begin(), indices->end()));
    }

    const std::unique_ptr<BlurAlgorithm> blur_;
    bool isDescribed_ = false; ///< to the other process
};

} // namespace

std::unique_ptr<RemotePolyhedralBodyImpl> CreateRemoteClothBody(const ObjectTree& objects,
                                                                RemoteSession& session, TagTree& node)
{
    return std::make_unique<RemoteClothBodyImpl>(objects, session, node);
}

} // namespace orvan::physics

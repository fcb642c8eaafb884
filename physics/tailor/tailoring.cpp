/*
 * Completes a garment's components one by one, then derives what concerns the garment as a whole:
 * edge lengths, boundary topology, pleats and connections. The seams are checked in between,
 * before anything is built on them. Each step writes its results into the document, where later
 * ones can find them.
 */
#include "physics/tailor/tailoring.hpp"

#include "physics/tailor/boundary_topology.hpp"
#include "physics/tailor/common.hpp"
#include "physics/tailor/edges_lengths.hpp"
#include "physics/tailor/pleats.hpp"
#include "physics/tailor/unwelding.hpp"

namespace orvan::physics
{

namespace
{

void CompleteComponent(TagTree& component, const TagTree& garment)
{
    const Array<Matrix23> identity = {kIdentityFrame};
    const auto& mapping = Fetch(component, kVertexMapping);
    const DocComposer compose(component);
    compose(kPositions, GatherPositions(garment, component));
    const TagTree& uvs = Resolve(component, kUv0s);
    compose(kUv1s, uvs);
    compose(kOrderedIndices);
    Store(component, kOrderedIndices, SortUnique({mapping.begin(), mapping.end()}));
    compose(kPlanarTransformation, identity)(kInverseReferenceFrame, identity);
    // Must be there before UnweldComponents, which tells the sides of its cuts by these positions.
    if (!Find(component, kPlanarPositions))
        compose(kPlanarPositions, uvs);
    UnweldComponents(component);
}

/// Where a seam names vertices that aren't there, the garment would just stay open.
void CheckSeams(const TagTree& garment)
{
    const auto check = [&](const auto& seam)
    {
        if (const auto* const line = TryFetch<Indices>(seam.tree, "Indices"))
            CheckIndices(*line, Fetch(garment, kPositions).size(), "Indices");
        for (const auto& [_, path] : FindOr(seam.tree, "Paths"))
        {
            // MapPath is called only for the errors it raises; its result isn't used.
            if (Find(path, "Pattern") && Find(path, "Indices"))
                MapPath(garment, path);
        }
    };
    ForEachPart(FindOr(garment, kSeams), kSeams, check);
}

} // namespace

void TailorGarment(TagTree& garment)
{
    // The steps write into the garment one after another, so a failure halfway can only be undone
    // from a full copy.
    TagTree before = garment;
    try
    {
        ForEachPart(Resolve(garment, kComponents), kComponents,
                    [&](auto& component) { CompleteComponent(component.tree, garment); });
        CheckSeams(garment);
        FetchTopologyDigest(garment, false);
        MakeEdgesLengths(garment);
        MakeBoundaryTopology(garment);
        MakePleatsAndConnections(garment);
    }
    catch (...)
    {
        garment = std::move(before);
        throw;
    }
}

void MakeWeldedIndices(TagTree& mesh)
{
    const auto& mapping = Fetch(mesh, kWeldingMapping);
    Indices welded = Fetch(mesh, kIndices);
    // Guards the lookup below. With the mapping 0, 1, 2, 0, the corners 3, 1, 2 become 0, 1, 2,
    // while a corner 4 is refused.
    CheckIndices(welded, mapping.size(), kIndices);
    for (int& corner : welded)
        corner = mapping[corner];
    MergeAssign(mesh, kWeldedIndices, std::move(welded));
}

} // namespace orvan::physics

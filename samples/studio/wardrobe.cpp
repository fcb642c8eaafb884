#include "samples/studio/wardrobe.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/tailor/tailoring.hpp"

#include <algorithm>
#include <numeric>

namespace orvan::studio
{

using namespace numeric::geometry;

namespace
{

template <typename Path, typename Elements>
void Store(TagTree& tree, const Path& path, const Elements& elements)
{
    std::ranges::copy(elements, FetchResized(tree, path, elements.size()).begin());
}

/// A piece as a component of the garment, whose triangles begin at `firstFace`.
TagTree MakeComponent(const Garment& garment, const Piece& piece, std::size_t firstFace)
{
    TagTree component;
    Store(component, kUv0s, piece.sheet.points);
    Store(component, kVertexMapping, piece.vertices);
    std::vector<Triangle> triangles = piece.sheet.triangles;
    for (std::size_t face = 0; face < triangles.size(); ++face)
    {
        // A piece that is seen from its inner side here has its triangles turned in the garment.
        if (piece.vertices[triangles[face].y] != garment.triangles[firstFace + face].y)
            std::swap(triangles[face].y, triangles[face].z);
    }
    Store(component, kTriangles, triangles);
    auto& faces = FetchResized(component, kFaceMapping, triangles.size());
    std::iota(faces.begin(), faces.end(), static_cast<int>(firstFace));

    TagTree& outline = Merge(component, kPatternsPolylines).Append("").tree;
    MergeAssign(outline, "Kind", "Hull");
    auto& indices = FetchResized<Array<int>>(outline, "Indices", piece.outlineSize);
    std::iota(indices.begin(), indices.end(), 0);

    Assign(Merge(component, kMaterial), garment.design.name);
    return component;
}

TagTree MakeFabric(const Fabric& fabric)
{
    TagTree document;
    for (const auto& [name, value] : fabric.properties)
        MergeAssign(document, Tag("PhysicalProperties") / Dotted(name), value);
    MergeAssign(document, Tag("VisualProperties") / "Thickness", 0.12f);
    return document;
}

TagTree MakeButton(const std::array<Place, 2>& places)
{
    TagTree button;
    MergeAssign(button, "Fastened", true);
    for (const auto& [piece, point] : places)
        DocComposer{Merge(button, "Points").Append("").tree}("Pattern", piece)("Index", point);
    return button;
}

} // namespace

TagTree MakeGarmentDocument(const Garment& garment)
{
    TagTree document;
    Store(document, kPositions, garment.positions);
    Store(document, kTriangles, garment.triangles);
    std::size_t facesNum = 0;
    for (std::size_t piece = 0; piece < garment.pieces.size(); ++piece)
    {
        Merge(document, kComponents)
            .Append(garment.design.patterns[piece].name,
                    MakeComponent(garment, garment.pieces[piece], facesNum));
        facesNum += garment.pieces[piece].sheet.triangles.size();
    }
    Merge(document, kFabrics / garment.design.name, MakeFabric(garment.design.fabric));
    for (const std::array<Place, 2>& places : garment.buttons)
        Merge(document, kButtons).Append("", MakeButton(places));
    physics::TailorGarment(document);
    // Waistbands are drawn together, which their patterns don't tell.
    Store(document, kEdgesLengths, garment.edgeLengths);

    if (!garment.held.empty())
    {
        TagTree& region = Merge(document, kPhysicsRegions).Append("").tree;
        Store(region, kSetVertices, garment.held);
        TagTree& snapping = Merge(region, rt::bits::ttree::Tag("PhysicalProperties") / "Snapping");
        MergeAssign(snapping, "Coefficient", 0.3f);
        MergeAssign(snapping, "Height", 10.f);
    }
    return document;
}

TagTree CombineGarments(std::span<const TagTree* const> garments)
{
    std::vector<Vector3> positions;
    TagTree all;
    Assign(Merge(all, kComments).Append("").tree,
           " Centimetres, y up. Texture coordinates are metres of cloth.");
    for (const TagTree* const garment : garments)
    {
        const auto first = static_cast<int>(positions.size());
        const auto& own = Fetch(*garment, kPositions);
        positions.insert(positions.end(), own.begin(), own.end());
        for (const auto& [name, component] : Resolve(*garment, kComponents))
        {
            const std::string material(Text(Resolve(component, kMaterial)));
            TagTree& piece = Merge(all, kComponents).Append(material + "_" + std::string(name)).tree;
            Assign(Merge(piece, kMaterial), material);
            MergeAssign(piece, kTriangles, Fetch(component, kTriangles));
            Store(piece, kVertexMapping, Fetch(component, kVertexMapping));
            for (int& vertex : Fetch(piece, kVertexMapping))
                vertex += first;
            Store(piece, kUv0s, Fetch(component, kUv0s));
            for (Vector2& uv : Fetch(piece, kUv0s))
                uv = uv / 100;
        }
    }
    Store(all, kPositions, positions);
    return all;
}

} // namespace orvan::studio

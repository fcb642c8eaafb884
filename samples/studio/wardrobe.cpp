#include "samples/studio/wardrobe.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/tailor/svg_diagnostics.hpp"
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

    TagTree& look = Merge(component, kVisualProperties);
    MergeAssign(look, "Thickness", 0.12f);
    MergeAssign(look, "Bias", 0.f);
    return component;
}

} // namespace

TagTree MakeGarmentDocument(const Garment& garment)
{
    TagTree document;
    Store(document, kPositions, garment.positions);
    Store(document, kTriangles, garment.triangles);
    std::size_t facesNum = 0;
    for (const Piece& piece : garment.pieces)
    {
        Merge(document, kComponents).Append("", MakeComponent(garment, piece, facesNum));
        facesNum += piece.sheet.triangles.size();
    }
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

void SavePatterns(std::span<const TagTree> garments, const boost::filesystem::path& path)
{
    constexpr float kGap = 10;
    TagTree all;
    TagTree sketch;
    float right = 0;
    for (const TagTree& garment : garments)
    {
        for (const auto& [_, component] : Resolve(garment, kComponents))
        {
            const auto& points = Fetch(component, kPlanarPositions);
            const auto [first, last] = std::ranges::minmax(points, {}, &Vector2::x);
            const float top = std::ranges::max(points, {}, &Vector2::y).y;
            TagTree& pattern = Merge(sketch, "Patterns").Append("").tree;
            MergeAssign(pattern, "ReferenceFrame",
                        Array<numeric::Matrix23>{{{{1, 0}, {0, 1}, {right - first.x, -top}}}});
            right += last.x - first.x + kGap;
            Merge(all, kComponents).Append("", component);
        }
    }
    physics::SaveGarmentDiagnostics(all, sketch, path);
}

} // namespace orvan::studio

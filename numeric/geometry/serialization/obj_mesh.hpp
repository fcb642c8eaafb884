#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace orvan::numeric::geometry
{

/// References as an OBJ file has them: 1 is the first element of its kind, -1 the last one so far.
struct ObjCorner
{
    int position = 0;
    std::optional<int> texcoord;
    std::optional<int> normal;
};

/// Gathers the statements of an OBJ text, which must outlive it, and makes a mesh document of them.
///
/// Each corner of a face refers to a position, texture coordinates and a normal of its own choice, but a
/// vertex of a mesh has one of each. So the mesh has a vertex for each position, and texture coordinates or
/// normals only if all corners have them in the order of the positions. Where they don't, a component has
/// vertices of its own if all its corners have texture coordinates: one for each pair of those and a
/// position.
class ObjMesh
{
public:
    explicit ObjMesh(const TagTree& options);

    std::vector<Vector3> positions;
    std::vector<Vector2> texcoords;
    std::vector<Vector3> normals;
    std::vector<std::string_view> comments;
    std::vector<std::string_view> libraries;

    /// Adds a face of three or more corners as the triangles around its first one. Raises diag::ParseError
    /// for a reference that leads astray.
    void AddFace(std::span<const ObjCorner> corners);

    /// Lets the faces that follow belong to another component, if components are asked for. An empty text
    /// stands for a default; what isn't given stays as it was.
    void BeginComponent(std::optional<std::string_view> name, std::optional<std::string_view> material);

    /// To be called once, at the end.
    TagTree Build();

private:
    static constexpr std::string_view kDefaultName = "default";
    static constexpr std::string_view kDefaultMaterial = "white";

    struct Component
    {
        std::size_t firstCorner = 0;
        std::string_view name = kDefaultName;
        std::string_view material = kDefaultMaterial;
        bool hasTexcoords = true; ///< at each corner
        bool normalsFollowTexcoords = true;
    };

    struct Vertex
    {
        int texcoord;
        int position;

        auto operator<=>(const Vertex&) const = default;
    };

    void AddCorner(const ObjCorner& corner);
    int Resolve(int reference, std::size_t size) const;
    void BuildComponents(TagTree& mesh);
    void AddVertices(TagTree& document, const Component& component, std::size_t cornersEnd);
    std::vector<Vertex> FindVertices(std::size_t cornersBegin, std::size_t cornersEnd);

    Vertex VertexAt(std::size_t corner) const { return {cornerTexcoords_[corner], cornerPositions_[corner]}; }

    const bool isStrict_;
    const bool hasComponents_;
    const bool hasLibraries_;
    const bool dropsOrphans_;

    // An index for each corner of each triangle, or kNone. Only components need the second ones.
    std::vector<int> cornerPositions_;
    std::vector<int> cornerTexcoords_;
    // How many elements there are up to the last one that a corner refers to.
    int positionsUsed_ = 0;
    int texcoordsUsed_ = 0;
    int normalsUsed_ = 0;
    bool texcoordsFollowPositions_ = true;
    bool normalsFollowPositions_ = true;

    std::vector<int> texcoordPositions_; // the position that each was used with, or kNone; if strict
    std::vector<int> texcoordVertices_;  // a component's vertex for each, or kNone; for AddVertices only
    std::vector<Component> components_ = std::vector<Component>(1); // the last one is open
};

} // namespace orvan::numeric::geometry

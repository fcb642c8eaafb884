#pragma once

#include "numeric/geometry/matrix.hpp"
#include "physics/common/garment_cloth.hpp"

// A chunk is a header and a binary document. The header holds some spare words, which whoever signs a chunk
// fills with random bytes, and behind them the length and a checksum of the document.

namespace orvan::physics::rir
{

using numeric::Bytes4;
using numeric::Edge;
using numeric::Triangle;
using numeric::Vector3;
using numeric::Vector4;
/// The ends of a folded edge, and the corners opposite of it.
using Corners = numeric::sda::Vector<4, int>;

/// All that the cloth library keeps of a body, and saves. Arrays for what such a body doesn't have are empty.
struct SavedBody
{
    /// Of whatever is here, or in what the arrays hold.
    static constexpr std::uint32_t kVersion = 3;

    bool IsCloth() const { return BodyType::IsCloth(properties.bodyType); }

    bool IsGuided() const { return BodyType::IsGuided(properties.bodyType); }

    /// Of the body as a whole.
    MaterialProperties properties;
    Array<Triangle> triangles;

    // An element for each vertex
    Array<Vector3> positions;
    /// Where a body was when its surface was examined.
    Array<Vector3> firstPositions;
    Array<Vector3> velocities;
    Array<int> weldings;
    Array<MaterialProperties> materials;
    Array<SnapRecord> snaps;
    Array<unsigned> braceDistances;
    Array<float> braceCoefficients;
    Array<Bytes4> boneIndices;
    Array<Vector4> boneWeights;
    /// Where vertices are that their bones haven't moved.
    Array<Vector3> sourcePositions;

    /// Three for each triangle.
    Array<float> lengths;
    /// Buttons and elements of zippers: what each joins, and whether it is closed.
    Array<Edge> fasteners;
    Array<unsigned char> fastenersStates;
    Array<Corners> pleats;
    Array<float> pleatsAngles;
    /// What it carries where it touches cloth.
    Array<solver::Load> loads;
};

static_assert(sizeof(solver::Load) == 16, "saved bodies hold these bytes: raise their version, too");

Array<char> SaveBody(const SavedBody& body);

/// Raises an error for anything but a whole chunk of this version.
SavedBody LoadBody(std::span<const char> chunk);

/// Fills the spare words of a chunk.
void Salt(std::span<char> chunk);

/// The part of a chunk, from its start, that a signature is for.
std::size_t GetSignedSize(std::size_t chunkSize);

} // namespace orvan::physics::rir

#pragma once

#include "physics/common/rir/simulator.hpp"
#include "physics/solver/solver.hpp"
#include "physics/tailor/fasteners.hpp"

// Saved materials, of which a scene is built.
//
// A chunk is a header and a binary document. The header holds some spare words, which whoever signs a chunk
// fills with random bytes, and behind them the length and a checksum of the document.

namespace orvan::physics::rir
{

/// All that the simulator keeps of a body. Arrays for what such a body doesn't have are empty.
struct Material
{
    /// The kinds of bodies are bits.
    static constexpr unsigned kWorld = 1;
    static constexpr unsigned kGuided = 2;
    static constexpr unsigned kRigid = 1 | 4;
    static constexpr unsigned kCloth = 8 | 16;

    bool IsCloth() const { return properties.bodyType & kCloth; }

    bool IsGuided() const { return !IsCloth() && (properties.bodyType & kGuided); }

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
    Array<Fastener> fasteners;
    Array<solver::Pleat> pleats;
};

Array<char> SaveMaterial(const Material& material);

/// Raises an error for anything but a whole chunk of this version.
Material LoadMaterial(std::span<const char> chunk);

/// Makes the material of a body that was never simulated, from its mesh or garment document.
Material MakeMaterial(unsigned bodyType, const TagTree& mesh);

/// What GetShape of such a body would return. The document's payload names its kind, and a scene that another
/// process simulates takes the same one.
TagTree MakeShape(const TagTree& mesh);

/// The name that a shape has for its kind. Raises diag::CastError "shape type coercion failed".
const_string CoerceShapeType(unsigned bodyType);

/// Fills the spare words of a chunk.
void Salt(std::span<char> chunk);

/// The part of a chunk, from its start, that a signature is for.
std::size_t GetSignedSize(std::size_t chunkSize);

} // namespace orvan::physics::rir

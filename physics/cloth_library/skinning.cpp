/*
 * Blends the sources by their bones into a scratch array, then copies back just the vertices that
 * have weights.
 */
#include "physics/cloth_library/skinning.hpp"

#include <limits>
#include <vector>

namespace orvan::physics::rir
{

using numeric::Matrix34;
using numeric::Vector3;

void MoveWithBones(std::span<Vector3> positions, std::span<const Vector3> sources,
                   const numeric::geometry::BoneInfluences& influences, std::span<const Matrix34> palette)
{
    // Every byte then names a bone.
    constexpr std::size_t kBytes = std::numeric_limits<unsigned char>::max() + 1;
    std::vector<Matrix34> bones(palette.begin(), palette.end());
    // A palette of 40 gets empty matrices from 40 to 255, so an index beyond it stays inside the
    // array.
    bones.resize(std::max(bones.size(), kBytes), Matrix34{});

    const auto& [indices, weights] = influences;
    const std::size_t count = std::min({positions.size(), sources.size(), indices.size(), weights.size()});
    std::vector<Vector3> moved(count);
    numeric::geometry::SkinPositions({moved, sources.first(count)},
                                     {indices.first(count), weights.first(count)}, bones);
    for (std::size_t vertex = 0; vertex < count; ++vertex)
    {
        // Without weights the blend adds up to nothing, which would put the vertex at the origin.
        if (weights[vertex] != numeric::Vector4{})
            positions[vertex] = moved[vertex];
    }
}

} // namespace orvan::physics::rir

#pragma once

#include "runtime/model/data/document.hpp"
#include "samples/studio/design_check.hpp"

namespace orvan::studio
{

// Clothes for the figure.
Garment MakeBlouse(float spacing);
Garment MakeSkirt(float spacing);
Garment MakeDress(float spacing);

/// What is worn together, from the body outwards.
using Outfit = std::vector<Garment> (*)(float spacing);

template <Garment (*... makers)(float)>
std::vector<Garment> Wear(float spacing)
{
    std::vector<Garment> garments = {makers(spacing)...};
    CheckNames(garments);
    return garments;
}

/// By the names that ./run knows.
inline constexpr NamedValue<Outfit> kOutfits[] = {
    {"blouse", Wear<MakeBlouse, MakeSkirt>},
    {"dress", Wear<MakeDress>},
};

} // namespace orvan::studio

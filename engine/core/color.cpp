/*
 * Reads a colour from text into bytes, leaving the target untouched unless all four channels lie
 * within 0 to 255.
 */
#include "engine/core/color.hpp"

#include "engine/core/text.hpp"

bool ParseText(std::string_view text, FColor& color)
{
    float channels[4] = {};
    if (!ParseFields(text, "RGBA", channels) ||
        !std::ranges::all_of(channels, [](float channel) { return channel >= 0 && channel <= 255; }))
        return false;
    // Fractions are cut off: 127.9 becomes 127.
    const auto get = [&](int index) { return static_cast<std::uint8_t>(channels[index]); };
    color = {get(2), get(1), get(0), get(3)};
    return true;
}

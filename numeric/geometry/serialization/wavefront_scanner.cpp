/*
 * Reads a float in two steps, the second for numbers that the first doesn't take or makes
 * infinite, and refuses text with zero bytes.
 */
#include "numeric/geometry/serialization/wavefront_scanner.hpp"

#include <charconv>
#include <cmath>
#include <limits>

namespace orvan::numeric::geometry
{

using namespace rt;

std::optional<float> WavefrontScanner::TakeFloat()
{
    SkipBlanks();
    const std::string_view text = rest;
    const auto usual = bits::str::TakeNumber<float>(rest);
    if (usual && !std::isinf(*usual)) [[likely]]
        return usual;

    const bool isNegative = text.starts_with('-');
    const std::string_view digits = text.substr(isNegative || text.starts_with('+'));
    // Stops a second sign too, as in "--1", which from_chars would otherwise accept.
    if (digits.substr(0, 1).find_first_of(".0123456789") != 0)
        return usual; // the word for infinity, or no number

    double number;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (error == std::errc::invalid_argument)
        return std::nullopt;
    // Here from_chars leaves number unset but sets end behind the digits, so 1e-400 becomes 0 and
    // 1e400 infinity, which raises below.
    if (error == std::errc::result_out_of_range)
        number = std::find(digits.data(), end, '-') != end ? 0 : HUGE_VAL; // by the exponent's sign
    // The sign is off, so -1e39 is refused like 1e39; 1e-50 passes and becomes 0 in the cast.
    if (number > std::numeric_limits<float>::max())
        ORVAN_RAISE(diag::ParseError, "wavefront number is out of range",
                    diag::MakeSourceInfo({text.data(), end}));
    rest = text.substr(end - text.data());
    return static_cast<float>(isNegative ? -number : number);
}

void CheckIsText(std::string_view text)
{
    if (const std::size_t zero = text.find('\0'); zero != std::string_view::npos)
        ORVAN_RAISE(diag::ParseError, "wavefront parsing incomplete",
                    diag::PositionInfo(static_cast<std::ptrdiff_t>(zero)));
}

} // namespace orvan::numeric::geometry

#pragma once

#include "numeric/geometry/cuboid.hpp"

#include <iosfwd>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvan::physics
{

/// An area with holes.
struct SvgRegion
{
    std::vector<numeric::Vector2> outline;
    std::vector<std::vector<numeric::Vector2>> holes;
};

/// Writes a drawing, one element after another. Its failures are those of the stream.
class SvgWriter
{
public:
    /// Begins a drawing that shows the bounds with a margin, which is a share of their size.
    SvgWriter(std::ostream& stream, const numeric::Cuboid2& bounds, float margin);

    /// Defines a dot that lines can have at their points.
    void Marker(std::string_view id, float radius, std::string_view style);

    void Polyline(std::span<const numeric::Vector2> points, std::string_view style);
    void Polygon(std::span<const numeric::Vector2> points, std::string_view style);
    void Path(const SvgRegion& region, std::string_view style);

    /// Ends the drawing. Without it the file is not complete.
    void Finish();

private:
    void Write(std::string_view text);

    std::ostream& stream_;
};

} // namespace orvan::physics

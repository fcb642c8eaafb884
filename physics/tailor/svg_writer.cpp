/*
 * Turns points into SVG text and sends it straight to a stream. The constructor writes the header
 * and opens the root element, the drawing calls add one complete element each, and Finish closes
 * the root, so the calls must come in that order. What was written before an error isn't taken
 * back.
 */
#include "physics/tailor/svg_writer.hpp"

#include "runtime/bits/container/string/format.hpp"

#include <charconv>
#include <ostream>

namespace orvan::physics
{

using namespace numeric;
using rt::bits::str::CoerceFmt;

namespace
{

/// Up to six digits, whatever the locale.
std::string ToText(float number)
{
    // Six digits with sign, point and exponent take at most 12 characters, as in -1.23457e-05, so
    // the conversion can't run out of room.
    char text[16];
    number += 0.f; // There is no need for a negative zero.
    return {text, std::to_chars(text, std::end(text), number, std::chars_format::general, 6).ptr};
}

std::string ToText(const Vector2& point)
{
    return ToText(point.x) + "," + ToText(point.y);
}

std::string JoinPoints(std::span<const Vector2> points)
{
    std::string text;
    for (const Vector2& point : points)
        text.append(text.empty() ? "" : " ").append(ToText(point));
    return text;
}

void AppendRing(std::string& path, std::span<const Vector2> ring)
{
    // The first point starts a new ring and the others draw lines from it, as in "M 0,0 L 1,0 L
    // 1,1".
    for (const Vector2& point : ring)
        path.append(&point == ring.data() ? "M " : " L ").append(ToText(point));
}

} // namespace

SvgWriter::SvgWriter(std::ostream& stream, const Cuboid2& bounds, float margin) : stream_(stream)
{
    const Vector2 minimum = bounds.minimum - (bounds.maximum - bounds.minimum) * margin;
    // Measured from the lowered minimum, so the far margin is slightly wider: for bounds from 0 to
    // 100 and a margin of 0.1, the view begins at -10 and is 110 * 1.1 = 121 long.
    const Vector2 size = (bounds.maximum - minimum) * (1 + margin);
    Write("<?xml version=\"1.0\" standalone=\"no\"?>\n"
          "<!DOCTYPE svg PUBLIC \"-//W3C//DTD SVG 1.1//EN\" "
          "\"http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd\">\n");
    Write(CoerceFmt("<svg version=\"1.1\" xmlns=\"http://www.w3.org/2000/svg\" "
                    "xmlns:xlink=\"http://www.w3.org/1999/xlink\" viewBox=\"{} {} {} {}\">\n",
                    ToText(minimum.x), ToText(minimum.y), ToText(size.x), ToText(size.y)));
}

void SvgWriter::Marker(std::string_view id, float radius, std::string_view style)
{
    Write(CoerceFmt(
        "<defs><marker id=\"{0}\" markerWidth=\"{1}\" markerHeight=\"{1}\" refX=\"{2}\" refY=\"{2}\">"
        "<circle cx=\"{2}\" cy=\"{2}\" r=\"{2}\" style=\"{3}\"/></marker></defs>\n",
        id, ToText(2 * radius), ToText(radius), style));
}

void SvgWriter::Polyline(std::span<const Vector2> points, std::string_view style)
{
    // The fill stands last so that it wins over one in the given style.
    Write(CoerceFmt("<polyline points=\"{}\" style=\"{};fill:none\"/>\n", JoinPoints(points), style));
}

void SvgWriter::Polygon(std::span<const Vector2> points, std::string_view style)
{
    Write(CoerceFmt("<polygon points=\"{}\" style=\"{}\"/>\n", JoinPoints(points), style));
}

void SvgWriter::Path(const SvgRegion& region, std::string_view style)
{
    std::string path;
    AppendRing(path, region.outline);
    for (const std::vector<Vector2>& hole : region.holes)
        AppendRing(path, hole);
    // Even-odd leaves out what lies inside two rings, so a hole stays empty whichever way it runs.
    Write(CoerceFmt("<g fill-rule=\"evenodd\"><path d=\"{} z \" style=\"{}\"/></g>\n", path, style));
}

void SvgWriter::Finish()
{
    Write("</svg>");
}

void SvgWriter::Write(std::string_view text)
{
    stream_ << text;
}

} // namespace orvan::physics

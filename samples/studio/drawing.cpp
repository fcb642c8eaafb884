#include "samples/studio/drawing.hpp"

#include "numeric/geometry/cuboid.hpp"
#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"

#include <ranges>

namespace orvan::studio
{

namespace
{

using rt::bits::str::CoerceFmt;

void Write(const std::string& text, const boost::filesystem::path& path)
{
    rt::bits::fs::ofstream file(path, std::ios::failbit | std::ios::badbit,
                                std::ios::trunc | std::ios::binary);
    file << text;
    file.close();
}

/// What is drawn, in centimetres. The y axis points downwards there.
class Drawing
{
public:
    void AddPolygon(const Path& points)
    {
        std::string text;
        for (const Vector2& point : points)
            text += CoerceFmt("{},{} ", point.x, -point.y);
        content_ +=
            CoerceFmt("<polygon points=\"{}\" fill=\"#eee\" stroke=\"#000\" stroke-width=\"0.3\"/>\n", text);
    }

    void AddText(const std::string& text, const Vector2& middle, float size)
    {
        content_ += CoerceFmt("<text x=\"{}\" y=\"{}\" font-size=\"{}\">{}</text>\n", middle.x,
                              size / 3 - middle.y, size, text);
    }

    void AddCircle(const Vector2& middle, float radius)
    {
        content_ += CoerceFmt("<circle cx=\"{}\" cy=\"{}\" r=\"{}\"/>\n", middle.x, -middle.y, radius);
    }

    void Save(const boost::filesystem::path& path, const Vector2& size) const
    {
        Write(CoerceFmt("<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"0 0 {} {}\" "
                        "font-family=\"sans-serif\" text-anchor=\"middle\">\n",
                        size.x, size.y) +
                  content_ + "</svg>\n",
              path);
    }

private:
    std::string content_;
};

void Draw(Drawing& drawing, const Pattern& pattern, const Vector2& offset)
{
    Path outline;
    for (const Path& edge : pattern.edges)
        for (const Vector2& point : edge)
            outline.push_back(point + offset);
    drawing.AddPolygon(outline);
    Vector2 sum = {};
    for (std::size_t number = 0; number < pattern.edges.size(); ++number)
    {
        constexpr float kInwards = 3;
        const Path& edge = pattern.edges[number];
        const Vector2 way = edge.back() - edge.front();
        const Vector2 inwards = Vector2{-way.y, way.x} * (kInwards / std::hypot(way.x, way.y));
        const Vector2 middle = (edge[(edge.size() - 1) / 2] + edge[edge.size() / 2]) / 2;
        drawing.AddText(std::to_string(number), middle + inwards + offset, 3);
        sum += middle;
    }
    drawing.AddText(pattern.name, sum / static_cast<float>(pattern.edges.size()) + offset, 3);
}

} // namespace

void SavePatterns(std::span<const Garment> garments, const boost::filesystem::path& path)
{
    constexpr float kGap = 8;
    Drawing drawing;
    Vector2 size = {0, kGap};
    for (const Garment& garment : garments)
    {
        float right = kGap;
        float bottom = size.y;
        drawing.AddText(garment.design.name, {2 * kGap, kGap / 2 - size.y}, 4);
        std::vector<Vector2> offsets;
        for (const Pattern& pattern : garment.design.patterns)
        {
            const auto [minimum, maximum] = numeric::sda::BoundsOf<2>(pattern.edges | std::views::join);
            const Vector2 offset = {right - minimum.x, -size.y - maximum.y};
            offsets.push_back(offset);
            Draw(drawing, pattern, offset);
            right += maximum.x - minimum.x + kGap;
            bottom = std::max(bottom, size.y + maximum.y - minimum.y);
        }
        for (const auto& [pattern, point, holePattern, hole] : garment.design.buttons)
        {
            drawing.AddCircle(point + offsets[pattern], 0.7f);
            drawing.AddCircle(hole + offsets[holePattern], 0.4f);
        }
        size = {std::max(size.x, right), bottom + kGap};
    }
    drawing.Save(path, size);
}

void SaveColors(std::span<const Garment> garments, const boost::filesystem::path& path)
{
    std::string library;
    for (const Garment& garment : garments)
    {
        Vector3 sum = {};
        float count = 0;
        for (const Piece& piece : garment.pieces)
            for (const Vector2& point : piece.sheet.points)
            {
                sum += garment.design.fabric.color(point);
                ++count;
            }
        const Vector3 color = sum / count;
        library += CoerceFmt("newmtl {}\nKd {} {} {}\n", garment.design.name, color.x, color.y, color.z);
    }
    Write(library, path);
}

} // namespace orvan::studio

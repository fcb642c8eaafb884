#include "samples/studio/design_check.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/cuboid.hpp"
#include "physics/common/material_properties.hpp"
#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/error/error.hpp"

#include <boost/algorithm/string/predicate.hpp>

#include <algorithm>
#include <cctype>
#include <map>

namespace orvan::studio
{

using numeric::geometry::IsInside;

namespace
{

/// In centimetres.
constexpr float kNear = 0.1f;
/// In square centimetres. Beyond these, lengths are in other units, and the simulator may not get ready in
/// time.
constexpr float kSmallest = 1;
constexpr float kLargest = 100'000;

Path MakeOutline(const Pattern& pattern)
{
    Path outline;
    for (const Path& edge : pattern.edges)
        outline.insert(outline.end(), edge.begin(), edge.end() - 1);
    return outline;
}

bool IsClockwise(const Path& outline)
{
    float area = 0;
    Vector2 start = outline.back();
    for (const Vector2& end : outline)
    {
        area += start.x * end.y - start.y * end.x;
        start = end;
    }
    return area < 0;
}

class Inspector
{
public:
    explicit Inspector(const Design& design) : design_(design) {}

    void Inspect() const
    {
        CheckName(design_.name);
        Require(!design_.patterns.empty(), "it has no patterns");
        std::ranges::for_each(design_.patterns, [this](const Pattern& pattern) { CheckPattern(pattern); });
        CheckSeams();
        for (std::size_t ordinal = 0; const auto& [pattern, edge, tightness] : design_.waistbands)
            CheckEdge("waistband", ordinal++, pattern, edge);
        for (std::size_t ordinal = 0; const auto& [pattern, point, holePattern, hole] : design_.buttons)
        {
            CheckPoint(ordinal, pattern, point);
            CheckPoint(ordinal++, holePattern, hole);
        }
        CheckFabric();
    }

private:
    template <typename... Arguments>
    void Require(bool isMet, const const_string& format, const Arguments&... arguments) const
    {
        if (!isMet)
            ORVAN_RAISE(rt::diag::ArgumentError, "garment can't be sewn",
                        rt::diag::MakeSourceInfo(design_.name + ": " +
                                                 rt::bits::str::CoerceFmt(format, arguments...)));
    }

    /// Names become those of folders, of nodes in documents, and of groups in mesh files.
    void CheckName(const std::string& name) const
    {
        const auto isUsual = [](unsigned char character)
        { return character < 128 && std::isalnum(character); };
        Require(!name.empty() && std::ranges::all_of(name, isUsual),
                "a name is of letters and digits, and not \"{}\"", name);
    }

    void CheckPattern(const Pattern& pattern) const
    {
        const auto& [name, edges, place, isTurned] = pattern;
        CheckName(name);
        Require(place != nullptr, "{} has no place", name);
        Require(!edges.empty(), "{} has no edges", name);
        for (std::size_t number = 0; number < edges.size(); ++number)
            Require(Measure(edges[number]) > 0, "edge {} of {} has no length", number, name);
        for (std::size_t number = 0; number < edges.size(); ++number)
        {
            const std::size_t next = (number + 1) % edges.size();
            Require(Measure({edges[number].back(), edges[next].front()}) < kNear,
                    "edge {} of {} doesn't begin where edge {} ends", next, name, number);
        }
        const Path outline = MakeOutline(pattern);
        if (const std::optional<Vector2> crossing = FindCrossing(outline))
            Require(false, "the outline of {} crosses or touches itself at {}, {}", name,
                    std::lround(crossing->x), std::lround(crossing->y));
        Require(!IsClockwise(outline), "the edges of {} go round it clockwise", name);
        const auto [minimum, maximum] = numeric::sda::BoundsOf<2>(outline);
        const Vector2 size = maximum - minimum;
        Require(size.x * size.y > kSmallest && size.x * size.y < kLargest,
                "{} is {} by {} cm, which is no size for clothes", name, std::lround(size.x),
                std::lround(size.y));
    }

    void CheckSeams() const
    {
        std::map<std::pair<int, int>, std::size_t> sewn;
        for (std::size_t ordinal = 0; ordinal < design_.seams.size(); ++ordinal)
        {
            const auto& [firstPattern, firstEdge, secondPattern, secondEdge] = design_.seams[ordinal];
            for (const auto& [pattern, edge] :
                 {std::pair(firstPattern, firstEdge), std::pair(secondPattern, secondEdge)})
            {
                CheckEdge("seam", ordinal, pattern, edge);
                const auto [former, isNew] = sewn.try_emplace({pattern, edge}, ordinal);
                Require(isNew, "seam {} names edge {} of {}, which is in seam {} already", ordinal, edge,
                        design_.patterns[pattern].name, former->second);
            }
        }
    }

    void CheckFabric() const
    {
        Require(design_.fabric.color != nullptr, "its fabric has no color");
        for (const auto& [name, value] : design_.fabric.properties)
            Require(std::ranges::any_of(physics::kMaterialProperties,
                                        [&](const physics::MaterialProperty& property)
                                        { return std::string_view(property.path) == name; }),
                    "its fabric has a property {}, which doesn't exist", name);
    }

    void CheckPatternNumber(const char* user, std::size_t ordinal, int pattern) const
    {
        Require(IsInside(pattern, design_.patterns.size()), "{} {} names pattern {} of {}", user, ordinal,
                pattern, design_.patterns.size());
    }

    void CheckEdge(const char* user, std::size_t ordinal, int pattern, int edge) const
    {
        CheckPatternNumber(user, ordinal, pattern);
        const auto& [name, edges, place, isTurned] = design_.patterns[pattern];
        Require(IsInside(edge, edges.size()), "{} {} names edge {} of {}, which has {}", user, ordinal, edge,
                name, edges.size());
    }

    void CheckPoint(std::size_t button, int pattern, const Vector2& point) const
    {
        CheckPatternNumber("button", button, pattern);
        Require(MeasureDepth(MakeOutline(design_.patterns[pattern]), point) > 0,
                "button {} is outside of {}, at {}, {}", button, design_.patterns[pattern].name, point.x,
                point.y);
    }

    const Design& design_;
};

} // namespace

void Check(const Design& design)
{
    Inspector(design).Inspect();
}

void CheckNames(std::span<const Garment> outfit)
{
    for (std::size_t later = 0; later < outfit.size(); ++later)
        for (std::size_t earlier = 0; earlier < later; ++earlier)
            if (boost::iequals(outfit[later].design.name, outfit[earlier].design.name))
                ORVAN_RAISE(rt::diag::ArgumentError, "garments of an outfit need names of their own",
                            rt::diag::MakeSourceInfo(outfit[later].design.name));
}

} // namespace orvan::studio

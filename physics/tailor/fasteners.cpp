/*
 * Keeps two things for buttons and zippers: sets of vertices, made from the first point or path,
 * and states that say what is closed. Sets are made before states, which are stored beside them.
 * States follow the order of the buttons, or of the vertices along a zipper's path, and
 * FindFasteners relies on that order to join them with the vertices on both sides.
 * FindFastenedPairs then picks the closed ones.
 */
#include "physics/tailor/fasteners.hpp"

#include "physics/tailor/common.hpp"

namespace orvan::physics
{

namespace
{

constexpr auto kFirstPoint = Tag("Points") / Nth(0);
constexpr auto kFirstPath = Tag("Paths") / Nth(0);

/// The garment's vertex at a point of one of its components.
int MapPoint(const TagTree& garment, const TagTree& point)
{
    const Indices& mapping = FetchPathMapping(garment, point);
    const int index = Fetch<int>(point, "Index");
    CheckIndices({&index, 1}, mapping.size(), "Index");
    return mapping[index];
}

void MakeButtonSet(TagTree& garment)
{
    // Vertices that are there already are kept, even if the buttons have changed since.
    if (Find(garment, kButtonSets / kSetVertices))
        return;
    std::vector<int> vertices;
    ForEachPart(FindOr(garment, kButtons), kButtons,
                [&](const auto& button)
                { vertices.push_back(MapPoint(garment, Resolve(button.tree, kFirstPoint))); });
    // Sorting loses the order of the buttons and any repeats, so these vertices can't be matched
    // with the states by index.
    Store(garment, kButtonSets / kSetVertices, SortUnique(std::move(vertices)));
}

void MakeZipperSets(TagTree& garment)
{
    TagTree& sets = Merge(garment, kZipperSets);
    std::int64_t ordinal = 0;
    const auto makeSet = [&](const auto& zipper)
    {
        // Zippers and their sets are paired by position, so a missing set is appended in its
        // zipper's turn.
        auto* const present = sets.FindNth(ordinal++);
        TagTree& set = (present ? *present : sets.Append(zipper.tag)).tree;
        if (!Find(set, kSetVertices))
            Store(set, kSetVertices, SortUnique(MapPath(garment, Resolve(zipper.tree, kFirstPath))));
    };
    ForEachPart(FindOr(garment, kZippers), kZippers, makeSet);
}

void MakeOpenStates(TagTree& set, std::size_t count)
{
    Store(set, kFastenersStates, std::vector<unsigned char>(count));
}

} // namespace

void MakeFastenerSets(TagTree& garment)
{
    MakeButtonSet(garment);
    MakeZipperSets(garment);
}

void UpdateFastenersStates(TagTree& garment)
{
    MakeFastenerSets(garment);

    const TagTree& buttons = FindOr(garment, kButtons);
    TagTree& buttonSet = Resolve(garment, kButtonSets);
    // States that are present keep their number. If there are more buttons than that, the index
    // check below fails.
    if (!Find(buttonSet, kFastenersStates))
        MakeOpenStates(buttonSet, buttons.Size());
    auto& buttonStates = Fetch(buttonSet, kFastenersStates);
    std::size_t ordinal = 0;
    const auto fasten = [&](const auto& button)
    {
        const bool isFastened = Fetch<bool>(button.tree, "Fastened");
        rt::bits::CheckIndex(ordinal, buttonStates.size());
        buttonStates[ordinal++] = isFastened;
    };
    ForEachPart(buttons, kButtons, fasten);

    ordinal = 0;
    const auto zip = [&](const auto& zipper)
    {
        TagTree& set = Resolve(garment, kZipperSets / Nth(ordinal++));
        // There is one element for each vertex on the first path, repeats included, unlike in the
        // sorted set.
        if (!Find(set, kFastenersStates))
            MakeOpenStates(set, Fetch<Indices>(zipper.tree, kFirstPath / "Indices").size());
        auto& states = Fetch(set, kFastenersStates);
        const std::size_t fastenedNum = CountFastened(zipper.tree, states.size());
        // Both parts are written, so that a zipper opens again when its share goes down.
        std::fill(states.begin(), states.begin() + fastenedNum, 1);
        std::fill(states.begin() + fastenedNum, states.end(), 0);
    };
    ForEachPart(FindOr(garment, kZippers), kZippers, zip);
}

std::size_t CountFastened(const TagTree& zipper, std::size_t elementsNum)
{
    const float share = rt::bits::str::Coerce<float>(Text(Resolve(zipper, "Fastened")));
    // The result is rounded down later: 7 elements at a share of 0.5 give 3.5, so 3 are closed. A
    // negative share or NaN closes none, and one above 1 closes all.
    const float fastened = static_cast<float>(elementsNum) * (share >= 0 ? std::min(share, 1.f) : 0);
    // A float may round a very large count up, so the result is limited once more.
    return std::min(static_cast<std::size_t>(fastened), elementsNum);
}

std::vector<Fastener> FindFasteners(const TagTree& garment)
{
    std::vector<Fastener> fasteners;
    const auto join = [&](const TagTree& set, std::span<const int> first, std::span<const int> second)
    {
        const auto* const states = TryFetch(set, kFastenersStates);
        for (std::size_t element = 0; states && element < states->size(); ++element)
        {
            // With 5 states and paths of 5 and 3 vertices, the last two elements get -1 on both
            // sides. They are still listed, to keep one entry for each state.
            const bool hasTwo = element < first.size() && element < second.size();
            fasteners.push_back(
                {hasTwo ? Edge{first[element], second[element]} : Edge{-1, -1}, (*states)[element] != 0});
        }
    };

    std::vector<int> firstPoints;
    std::vector<int> secondPoints;
    const auto addButton = [&](const auto& button)
    {
        const TagTree& points = FindOr(button.tree, "Points");
        const bool hasTwo = points.Size() >= 2;
        // A button without two points puts -1 in its place, or the later buttons would be joined
        // with the wrong states.
        firstPoints.push_back(hasTwo ? MapPoint(garment, points.at(0).tree) : -1);
        secondPoints.push_back(hasTwo ? MapPoint(garment, points.at(1).tree) : -1);
    };
    ForEachPart(FindOr(garment, kButtons), kButtons, addButton);
    join(FindOr(garment, kButtonSets), firstPoints, secondPoints);

    std::int64_t ordinal = 0;
    const auto addZipper = [&](const auto& zipper)
    {
        // The count goes on for zippers with a single path as well, to stay in step with the sets.
        const TagTree& set = FindOr(garment, kZipperSets / Nth(ordinal++));
        const TagTree& paths = FindOr(zipper.tree, "Paths");
        if (paths.Size() >= 2)
            join(set, MapPath(garment, paths.at(0).tree), MapPath(garment, paths.at(1).tree));
        else
            join(set, {}, {});
    };
    ForEachPart(FindOr(garment, kZippers), kZippers, addZipper);
    return fasteners;
}

std::vector<Edge> FindFastenedPairs(const TagTree& garment)
{
    std::vector<Edge> pairs;
    for (const auto& [vertices, isClosed] : FindFasteners(garment))
    {
        // Comparing the two vertices also drops fasteners with a single side, since both of theirs
        // are -1.
        if (isClosed && vertices.x != vertices.y)
            pairs.push_back(vertices);
    }
    return pairs;
}

} // namespace orvan::physics

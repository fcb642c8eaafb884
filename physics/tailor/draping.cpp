/*
 * Takes a garment through its draping stages by moving data between arrays in its tree.
 * PrepareDrapingStages comes first: it measures the arranged shape, sets the cloth's own lengths
 * and the pleats' angles aside, and opens stitches and fasteners. ApplyDrapingStage then brings
 * back what is due at a stage, and at the last one drops what was set aside. What has to last from
 * one stage to the next is kept in the garment, so a Stage serves for one call.
 */
#include "physics/tailor/draping.hpp"

#include "numeric/geometry/mesh.hpp"
#include "physics/tailor/common.hpp"
#include "physics/tailor/fasteners.hpp"

namespace orvan::physics
{

namespace
{

using Lengths = Array<float, EdgesLengthsTag>;

std::uint32_t CountStages(const TagTree& garment)
{
    return rt::bits::ttree::FetchOr(garment, kDrapingStages, std::uint32_t{1});
}

void EraseIfPresent(TagTree& tree, const rt::bits::ttree::Path& path)
{
    if (Find(tree, path))
        Erase(tree, path);
}

// Gives one length for each corner, from it to the next in its triangle, so a side that two
// triangles share is there twice. The lengths set aside are laid out alike, which lets ShapeCloth
// choose between them corner by corner.
Lengths MeasureSides(const TagTree& garment)
{
    const auto& positions = Fetch(garment, kPositions);
    const Indices& corners = FetchCorners(garment, positions.size());
    Lengths lengths(corners.size());
    for (int corner = 0; corner < static_cast<int>(corners.size()); ++corner)
        lengths[corner] = Length(positions[corners[NextCorner(corner)]] - positions[corners[corner]]);
    return lengths;
}

/// Sets the angles of all pleats aside, and holds them flat.
void FlattenPleats(TagTree& garment)
{
    TagTree& drapedSets = Merge(garment, kDrapedPleatSets);
    TagTree* const sets = Find(garment, kPleatSets);
    if (!sets)
        return;
    for (auto& [tag, set] : *sets)
    {
        auto& angles = Fetch(set, kPleatsAngles);
        // The angles have to be saved before the fill overwrites them. Sets are appended in their
        // own order, because FoldPleats pairs them by position.
        MergeAssign(drapedSets.Append(tag).tree, kPleatsAngles, angles);
        std::ranges::fill(angles, kFlatAngle);
    }
}

void OpenFasteners(TagTree& garment)
{
    if (Find(garment, kButtonSets / kFastenersStates))
        std::ranges::fill(Resolve(garment, kButtonSets / kFastenersStates).payload, 0);
    if (TagTree* const zippers = Find(garment, kZipperSets))
    {
        for (auto& [_, zipper] : *zippers)
            std::ranges::fill(Fetch(zipper, kFastenersStates), 0);
    }
}

/// One stage of a garment.
class Stage
{
public:
    // The sum has 64 bits so that the highest number doesn't wrap to 0. Of 3 stages, 0 and 1 are
    // held back and 2 is the last. If either array of lengths is missing, there is nothing to
    // choose between, and the stage counts as the last. This is settled once, since FinishLengths
    // erases those arrays while the stage is still in use.
    Stage(TagTree& garment, std::uint32_t number)
        : garment_(garment),
          number_(number),
          isLast_(!(number + std::uint64_t{1} < CountStages(garment) &&
                    Find(garment, kUndrapedEdgesLengths) && Find(garment, kDrapedEdgesLengths)))
    {
    }

    bool IsLast() const { return isLast_; }

    /// Lets the cloth take its own size around the seams and elastics in effect, and closes those seams.
    void ShapeCloth() const
    {
        auto& stitches = Fetch(garment_, kStitches);
        std::vector<bool> isFree(stitches.size());
        const auto free = [&](int vertex)
        {
            rt::bits::CheckIndex(static_cast<std::size_t>(vertex), stitches.size());
            isFree[vertex] = true;
        };
        // An elastic frees the cloth along its one path but closes no stitches.
        const auto freeElastic = [&](const auto& elastic)
        {
            if (IsInEffect(elastic.tree))
                std::ranges::for_each(MapPath(garment_, Resolve(elastic.tree, "Path")), free);
        };
        ForEachPart(FindOr(garment_, kElastics), kElastics, freeElastic);
        const auto closeSeam = [&](const auto& seam)
        {
            if (!IsInEffect(seam.tree))
                return;
            for (const auto& [_, path] : FindOr(seam.tree, "Paths"))
            {
                for (const int vertex : MapPath(garment_, path))
                {
                    free(vertex);
                    // Nothing here sets a stitch back to 0, so seams closed in earlier stages stay
                    // closed.
                    stitches[vertex] = 1;
                }
            }
        };
        ForEachPart(FindOr(garment_, kSeams), kSeams, closeSeam);

        const Indices& corners = FetchCorners(garment_, stitches.size());
        const Lengths& draped = Fetch(garment_, kDrapedEdgesLengths);
        const Lengths& undraped = Fetch(garment_, kUndrapedEdgesLengths);
        Lengths& lengths = Fetch(garment_, kEdgesLengths);
        CheckLength(std::min({draped.size(), undraped.size(), lengths.size()}), corners.size());
        for (int corner = 0; corner < static_cast<int>(corners.size()); ++corner)
        {
            // One free end is enough, so the cloth's own size reaches one side beyond the seam or
            // elastic.
            const bool isDraped = isFree[corners[corner]] || isFree[corners[NextCorner(corner)]];
            lengths[corner] = isDraped ? draped[corner] : undraped[corner];
        }
    }

    /// Folds the pleats in effect, each set once.
    void FoldPleats() const
    {
        TagTree* const drapedSets = Find(garment_, kDrapedPleatSets);
        TagTree* const sets = Find(garment_, kPleatSets);
        if (!drapedSets || !sets)
            return;
        std::int64_t ordinal = 0;
        const auto fold = [&](auto& set)
        {
            // Counted before anything is skipped, or the later sets would get the angles of
            // others.
            auto* const drapedSet = drapedSets->FindNth(ordinal++);
            const auto* const folded = drapedSet ? TryFetch(drapedSet->tree, kPleatsAngles) : nullptr;
            if (!IsInEffect(set.tree) || !folded)
                return;
            auto& angles = Fetch(set.tree, kPleatsAngles);
            std::copy_n(folded->begin(), std::min(folded->size(), angles.size()), angles.begin());
            // With its saved angles gone, the set is passed over in later stages, and changes made
            // to its angles since then last.
            Erase(drapedSet->tree, kPleatsAngles);
        };
        ForEachPart(*sets, kPleatSets, fold);
    }

    // A button that isn't in effect is written as open, while a zipper that isn't is left alone.
    // For a zipper in effect just the closed elements are written; the others keep the state they
    // had, which PrepareDrapingStages made open if there are several stages.
    void Fasten() const
    {
        std::size_t ordinal = 0;
        const auto fasten = [&](const auto& button)
        {
            auto& states = Fetch<Array<unsigned char>>(garment_, kButtonSets / kFastenersStates);
            const bool isFastened = IsInEffect(button.tree) && Fetch<bool>(button.tree, "Fastened");
            rt::bits::CheckIndex(ordinal, states.size());
            states[ordinal++] = isFastened;
        };
        ForEachPart(FindOr(garment_, kButtons), kButtons, fasten);

        ordinal = 0;
        const auto zip = [&](const auto& zipper)
        {
            const auto set = kZipperSets / Nth(static_cast<std::int64_t>(ordinal++));
            if (!IsInEffect(zipper.tree))
                return;
            auto& states = Fetch<Array<unsigned char>>(garment_, set / kFastenersStates);
            std::fill_n(states.begin(), CountFastened(zipper.tree, states.size()), 1);
        };
        ForEachPart(FindOr(garment_, kZippers), kZippers, zip);
    }

private:
    bool IsInEffect(const TagTree& item) const
    {
        // Among 3 stages, a precedence of 1 keeps an item out of stage 0 and in effect at 1 and 2.
        // The last stage doesn't read the precedence.
        return isLast_ || Fetch<std::uint32_t>(item, "Precedence") <= number_;
    }

    TagTree& garment_;
    const std::uint32_t number_;
    const bool isLast_;
};

/// Gives the cloth its own size.
void FinishLengths(TagTree& garment)
{
    if (auto* const draped = TryFetch(garment, kDrapedEdgesLengths))
        MergeAssign(garment, kEdgesLengths, std::move(*draped));
    EraseIfPresent(garment, kUndrapedEdgesLengths);
    EraseIfPresent(garment, kDrapedEdgesLengths);
}

} // namespace

void GatherComponentsPositions(TagTree& garment)
{
    auto& positions = Fetch(garment, kPositions);
    // Kept to put back the vertices that no component has, whatever the averaging makes of them.
    const auto before = positions;
    AverageComponentsPositions(garment);
    std::vector<bool> isMapped(positions.size());
    for (const auto& [_, component] : Resolve(garment, kComponents))
    {
        const std::size_t verticesNum = Fetch(component, kPositions).size();
        // The mapping may be longer than the component's positions but not shorter, as first()
        // needs that many entries.
        for (const int vertex : std::span(Fetch(component, kVertexMapping)).first(verticesNum))
            isMapped[vertex] = true;
    }
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        if (!isMapped[vertex])
            positions[vertex] = before[vertex];
    }
}

// Positions are gathered first because the arranged lengths are measured from them. With fewer
// than two stages nothing is set aside, and ApplyDrapingStage finds stage 0 to be the last.
std::uint32_t PrepareDrapingStages(TagTree& garment)
{
    GatherComponentsPositions(garment);
    const std::uint32_t stagesNum = CountStages(garment);
    if (stagesNum < 2)
        return stagesNum;
    const Lengths& lengths = Fetch(garment, kEdgesLengths);
    MergeAssign(garment, kUndrapedEdgesLengths, MeasureSides(garment));
    MergeAssign(garment, kDrapedEdgesLengths, lengths);
    Store(garment, kStitches, std::vector<unsigned char>(Fetch(garment, kPositions).size()));
    FlattenPleats(garment);
    OpenFasteners(garment);
    return stagesNum;
}

bool ApplyDrapingStage(TagTree& garment, std::uint32_t number, TagTree& changes)
{
    const Stage stage(garment, number);
    const auto name = [&](const rt::bits::ttree::Path& path) { Merge(changes, path, ExtendEmptySource()); };
    const auto nameDetails = [&](const rt::bits::ttree::Path& path)
    {
        if (FindOr(garment, path).Size() > 0)
            name(path);
    };

    if (stage.IsLast())
        FinishLengths(garment);
    else
        stage.ShapeCloth();
    // A garment without stages was never held back.
    if (!stage.IsLast() || number > 0)
    {
        // This closes the whole array, not just the vertices on seams as ShapeCloth does.
        if (stage.IsLast())
            std::ranges::fill(Fetch(garment, kStitches), 1);
        stage.FoldPleats();
        stage.Fasten();
        name(kEdgesLengths);
        name(kStitches);
        nameDetails(kPleats);
    }
    // This has to follow FoldPleats, which takes the angles from there.
    if (stage.IsLast())
        EraseIfPresent(garment, kDrapedPleatSets);
    nameDetails(kButtons);
    nameDetails(kZippers);
    return stage.IsLast();
}

} // namespace orvan::physics

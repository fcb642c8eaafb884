/*
 * Turns a Bgra8 image into at most 256 colours and one index per pixel. Opaque pixels are first
 * gathered into groups of equal masked colour, then the groups are divided into boxes by repeated
 * halving, and each box gives one colour, the mean of its pixels. The boxes are views into one
 * shared vector of groups, which is reordered in place and must outlive them. The mask that made
 * the groups must also be used to look the pixels up again.
 */
#include "codec/palette.hpp"

#include <algorithm>
#include <array>
#include <span>
#include <unordered_map>

namespace orvan::codec
{

namespace
{

/// Pixels whose colours are the same, as far as a mask tells them apart.
struct Group
{
    std::uint32_t key;
    std::uint64_t count = 0;
    std::array<std::uint64_t, 3> sums{}; // blue, green, red

    // Rounded to the nearest: a sum of 5 over 2 pixels gives (5 + 1) / 2 = 3. The count must not
    // be 0.
    std::uint64_t GetMean(std::size_t channel) const { return (sums[channel] + count / 2) / count; }
};

bool IsTransparent(const std::uint8_t* pixel)
{
    return pixel[3] < 128;
}

std::uint32_t GetKey(const std::uint8_t* pixel, std::uint32_t mask)
{
    return (pixel[0] | std::uint32_t{pixel[1]} << 8 | std::uint32_t{pixel[2]} << 16) & mask;
}

/// Stops once there are more groups than asked for.
std::vector<Group> FindGroups(const Image& image, std::uint32_t mask, std::size_t maxCount)
{
    std::vector<Group> groups;
    std::unordered_map<std::uint32_t, std::size_t> places;
    for (const std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
    {
        if (IsTransparent(pixel))
            continue;
        const std::uint32_t key = GetKey(pixel, mask);
        const auto [place, isNew] = places.try_emplace(key, groups.size());
        if (isNew)
        {
            // A new colour beyond maxCount + 1 groups ends the search. The caller sees from the
            // size that there were too many, and the counts are then incomplete.
            if (groups.size() == maxCount + 1)
                break;
            groups.push_back({key});
        }
        Group& group = groups[place->second];
        ++group.count;
        for (std::size_t i = 0; i < 3; ++i)
            group.sums[i] += pixel[i];
    }
    return groups;
}

/// Groups that share one colour in the end.
struct Box
{
    std::span<Group> groups;
    std::size_t widestChannel = 0;
    /// How much the colours in it differ, and for how many pixels.
    std::uint64_t weight = 0;

    // The weight is 0 for a single group or for groups with equal means, and such a box is not
    // worth splitting.
    explicit Box(std::span<Group> content) : groups(content)
    {
        std::uint64_t count = 0, width = 0;
        for (const Group& group : groups)
            count += group.count;
        for (std::size_t i = 0; i < 3; ++i)
        {
            const auto [least, greatest] =
                std::ranges::minmax(groups, {}, [i](const Group& group) { return group.GetMean(i); });
            const std::uint64_t difference = greatest.GetMean(i) - least.GetMean(i);
            if (difference > width)
                widestChannel = i;
            width = std::max(width, difference);
        }
        weight = width * count;
    }

    /// Leaves half of the pixels here.
    Box Split()
    {
        // Sorts only this box's part of the shared vector, so the views of the other boxes stay
        // valid.
        std::ranges::sort(groups, {}, [this](const Group& group) { return group.GetMean(widestChannel); });
        std::uint64_t rest = 0, taken = groups.front().count;
        for (const Group& group : groups)
            rest += group.count;
        // Both sides get at least one group. With counts 2, 3, 4, 1 the half is 5: the first two
        // groups are taken, and the third would make 9.
        std::size_t size = 1;
        while (size + 1 < groups.size() && taken + groups[size].count <= rest / 2)
            taken += groups[size++].count;
        // Must be taken before the next line replaces the groups of this box.
        const Box other(groups.subspan(size));
        *this = Box(groups.first(size));
        return other;
    }
};

std::vector<Box> MakeBoxes(std::span<Group> groups, std::size_t maxCount)
{
    std::vector<Box> boxes;
    if (!groups.empty())
        boxes.emplace_back(groups);
    while (!boxes.empty() && boxes.size() < maxCount)
    {
        // A box heavier than 0 has at least two groups, as Split needs.
        const auto heaviest = std::ranges::max_element(boxes, {}, &Box::weight);
        if (heaviest->weight == 0)
            break;
        boxes.push_back(heaviest->Split());
    }
    return boxes;
}

IndexedImage::Color GetMean(std::span<const Group> groups)
{
    Group all{0};
    for (const Group& group : groups)
    {
        all.count += group.count;
        for (std::size_t i = 0; i < 3; ++i)
            all.sums[i] += group.sums[i];
    }
    const auto get = [&](std::size_t channel) { return static_cast<std::uint8_t>(all.GetMean(channel)); };
    return {get(0), get(1), get(2)};
}

} // namespace

IndexedImage MakeIndexed(const Image& image)
{
    IndexedImage indexed;
    // Index 255 is kept for transparent pixels if there are any, so that the colours then end at
    // 254.
    std::size_t maxColors = 256;
    for (const std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
        if (IsTransparent(pixel))
        {
            maxColors = 255;
            indexed.transparentIndex = 255;
            break;
        }

    constexpr std::uint32_t kAllBits = 0xffffff, kUpperBits = 0xfcfcfc;
    std::uint32_t mask = kAllBits;
    // If the exact colours fit, splitting goes on until each group is alone in its box, and no
    // colour changes.
    std::vector<Group> groups = FindGroups(image, mask, maxColors);
    if (groups.size() > maxColors)
    {
        mask = kUpperBits;
        // Six bits of each channel make at most 262144 groups, so this limit is not reached and no
        // pixel lacks a group.
        groups = FindGroups(image, mask, kAllBits);
    }

    std::unordered_map<std::uint32_t, std::uint8_t> indices;
    for (const Box& box : MakeBoxes(groups, maxColors))
    {
        for (const Group& group : box.groups)
            indices[group.key] = static_cast<std::uint8_t>(indexed.colors.size());
        indexed.colors.push_back(GetMean(box.groups));
    }
    indexed.pixels.reserve(image.pixels.size() / 4);
    // The lookup finds every opaque pixel, since the groups kept were gathered from all of them
    // with this mask.
    for (const std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
        indexed.pixels.push_back(IsTransparent(pixel) ? *indexed.transparentIndex
                                                      : indices.find(GetKey(pixel, mask))->second);
    return indexed;
}

} // namespace orvan::codec

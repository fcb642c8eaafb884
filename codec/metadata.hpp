#pragma once

#include "codec/budget.hpp"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvan::codec
{

/// What a frame's file says of it beside its pixels, by the queries that ask for it:
///
///     /tEXt/{str=Title}           a text of a PNG file
///     /ifd/{ushort=270}           a tag of a TIFF file; /app1/ifd/... in a JPEG file
///     /ifd/exif/{ushort=36867}    what the camera says, such as when; /app1/ifd/exif/... in a JPEG file
///     /xmp/dc:title               a property; /ifd/xmp/... in a TIFF file
///     /grctlext/Delay             how long a frame of a GIF file is shown, in hundredths of a second
///
/// What is no text has a place, but no value.
using Metadata = std::map<std::string, std::optional<std::string>, std::less<>>;

/// A text to be stored, and the query that finds it again. There is none without both.
struct MetadataItem
{
    std::string_view query;
    std::string_view text;

    /// The item with what its query has between two texts, or none if these aren't there.
    std::optional<MetadataItem> Inside(std::string_view begin, std::string_view end = {}) const;
};

/// For an item that the written file has no place for.
[[noreturn]] void RaiseUnknownItem(const MetadataItem& item);

/// Left free behind an item, as other programs do it, so that later changes needn't move the pixels.
inline constexpr std::size_t kPaddingSize = 2048;

/// An XMP packet with one property of a well-known schema, such as "dc:title".
std::string WriteProperty(const MetadataItem& item);

/// A directory of a TIFF structure, which describes a page, or what has to do with it.
struct TiffDirectory
{
    struct Tag
    {
        std::uint32_t number;
        std::uint32_t type;
        /// Where the value stands, in bytes. It may be behind the end.
        std::uint64_t offset;
        std::uint64_t size;
    };

    std::vector<Tag> tags;
    /// Where the next one stands; 0 for the last.
    std::uint64_t next;

    TiffDirectory(std::string_view tiff, std::uint64_t offset);

    static std::uint64_t FindFirst(std::string_view tiff);
};

/// Adds the tags of one directory of a TIFF structure and of the camera's directory below it, and the
/// properties that one of them may hold. What is malformed is left out.
void ReadTiffTags(Metadata& metadata, std::string_view prefix, std::string_view tiff, std::uint64_t offset,
                  Budget& budget);

/// Adds the properties of an XMP packet.
void ReadProperties(Metadata& metadata, std::string_view prefix, std::string_view packet);

} // namespace orvan::codec

#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace orvan::codec
{

/// What a frame's file says of it beside its pixels, by the queries that ask for it:
///
///     /tEXt/{str=Title}      a text of a PNG file
///     /ifd/{ushort=270}      a tag of a TIFF file; /app1/ifd/... in a JPEG file
///     /xmp/dc:title          a property; /ifd/xmp/... in a TIFF file
///
/// What is no text has a place, but no value.
using Metadata = std::map<std::string, std::optional<std::string>, std::less<>>;

/// Adds the tags of one directory of a TIFF structure, and the properties that one of them may hold. What is
/// malformed is left out.
void ReadTiffTags(Metadata& metadata, std::string_view prefix, std::string_view tiff, std::uint64_t offset);

/// The same for the first directory.
void ReadTiffTags(Metadata& metadata, std::string_view prefix, std::string_view tiff);

/// Adds the properties of an XMP packet.
void ReadProperties(Metadata& metadata, std::string_view prefix, std::string_view packet);

} // namespace orvan::codec

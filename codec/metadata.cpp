/*
 * Reads TIFF tags and XMP properties into a map from query paths to texts, and writes a single
 * property as an XMP packet. ReadTiffTags goes through one directory, as parsed by TiffDirectory,
 * passes an embedded packet on to ReadProperties and calls itself for the camera's directory. On
 * the way back, Inside strips the outer part of a query and WriteProperty takes what remains. A
 * broken packet costs only the properties behind the break, whereas an item that can't be written
 * raises an error.
 */
#include "codec/metadata.hpp"

#include "codec/bytes.hpp"
#include "runtime/bits/container/ttree/serialization/xml_scanner.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>

namespace orvan::codec
{

namespace
{

/// The name of the schema that a property belongs to, by its prefix. Empty for an unknown one.
std::string_view GetSchema(std::string_view prefix)
{
    static constexpr struct
    {
        std::string_view prefix, name;
    } kSchemas[] = {
        {"Iptc4xmpCore", "http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/"},
        {"MicrosoftPhoto", "http://ns.microsoft.com/photo/1.0/"},
        {"dc", "http://purl.org/dc/elements/1.1/"},
        {"exif", "http://ns.adobe.com/exif/1.0/"},
        {"pdf", "http://ns.adobe.com/pdf/1.3/"},
        {"photoshop", "http://ns.adobe.com/photoshop/1.0/"},
        {"tiff", "http://ns.adobe.com/tiff/1.0/"},
        {"xmp", "http://ns.adobe.com/xap/1.0/"},
        {"xmpMM", "http://ns.adobe.com/xap/1.0/mm/"},
        {"xmpRights", "http://ns.adobe.com/xap/1.0/rights/"},
    };

    // The prefix must match exactly, upper and lower case included.
    const auto* const schema =
        std::ranges::find(kSchemas, prefix, [](const auto& candidate) { return candidate.prefix; });
    return schema != std::end(kSchemas) ? schema->name : std::string_view();
}

bool IsLetterOrDigit(char character)
{
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z') ||
           (character >= '0' && character <= '9');
}

/// A text as the value of an XML attribute, which keeps spaces and ends of lines if they are written so.
std::string Escape(const MetadataItem& item)
{
    constexpr std::string_view kSpaces = "\t\n\r", kMarkup = "&<>\"";
    std::string escaped;
    for (const char character : item.text)
    {
        // Unsigned, since bytes above 127 may be negative as char and would count as control
        // characters below. So UTF-8 passes through unchanged.
        const auto code = static_cast<std::uint8_t>(character);
        // Written by number, so & becomes &#38; and a line break &#10;. A parser would turn a
        // plain line break in an attribute into a space.
        if (kMarkup.find(character) != kMarkup.npos || kSpaces.find(character) != kSpaces.npos)
            escaped.append("&#").append(std::to_string(code)).append(";");
        else if (code < ' ')
            RaiseUnknownItem(item); // XML has no place for it
        else
            escaped += character;
    }
    return escaped;
}

struct TiffReader : ByteReader
{
    /// Whether the file may have more than 4 GB.
    bool isBig;

    // A TIFF begins with MM if its numbers are big-endian. The number at offset 2 is 43 for
    // BigTIFF, whose counts and offsets have 64 bits.
    explicit TiffReader(std::string_view tiff)
        : ByteReader{tiff, tiff.starts_with('M')}, isBig(Get16(2) == 43)
    {
    }

    /// A number that can be as large as the file.
    std::uint64_t GetWord(std::uint64_t offset) const { return isBig ? Get64(offset) : Get32(offset); }
};

} // namespace

std::optional<MetadataItem> MetadataItem::Inside(std::string_view begin, std::string_view end) const
{
    // The size is compared first so that begin and end can't share characters. For the query ab,
    // begin ab and end b both match, but the length left over would be negative. A query of just
    // begin and end gives an item with an empty query, not none.
    if (query.size() < begin.size() + end.size() || !query.starts_with(begin) || !query.ends_with(end))
        return {};
    return MetadataItem{query.substr(begin.size(), query.size() - begin.size() - end.size()), text};
}

void RaiseUnknownItem(const MetadataItem& item)
{
    ORVAN_RAISE(rt::diag::OsError, "IWICMetadataQueryWriter::SetMetadataByName",
                rt::diag::MakeDetailsInfo("item not found"), rt::diag::MakeNameInfo(item.query));
}

// For dc:title the prefix is dc and the name title. Without a colon the whole query is the prefix
// and the name is empty, which raises.
std::string WriteProperty(const MetadataItem& item)
{
    const std::size_t colon = std::min(item.query.find(':'), item.query.size());
    const std::string_view prefix = item.query.substr(0, colon), schema = GetSchema(prefix);
    const std::string_view name = item.query.substr(std::min(colon + 1, item.query.size()));
    // The query is put into the XML as it stands, so a character such as a quote or a space in the
    // name would break the markup.
    if (schema.empty() || name.empty() || !std::ranges::all_of(name, IsLetterOrDigit))
        RaiseUnknownItem(item);
    return std::string("<?xpacket begin=\"\xef\xbb\xbf\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>"
                       "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
                       "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">"
                       "<rdf:Description rdf:about=\"\" xmlns:")
        .append(prefix)
        .append("=\"")
        .append(schema)
        .append("\" ")
        .append(item.query)
        .append("=\"")
        .append(Escape(item))
        .append("\"/></rdf:RDF></x:xmpmeta>")
        .append(kPaddingSize, ' ')
        .append("<?xpacket end=\"w\"?>");
}

// An entry has a number and a type of 2 bytes each, then a count and a value of one word each: 12
// bytes, or 20 in a BigTIFF.
TiffDirectory::TiffDirectory(std::string_view tiff, std::uint64_t offset)
{
    static constexpr std::uint8_t kTypeSizes[] = {1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 1, 1, 8, 8, 8};
    const TiffReader reader(tiff);
    const std::uint64_t wordSize = reader.isBig ? 8 : 4, entrySize = 4 + 2 * wordSize;
    const std::uint64_t count = reader.isBig ? reader.Get64(offset) : reader.Get16(offset);
    offset += reader.isBig ? 8 : 2;
    // A count larger than the file allows does no harm, as the loop ends with the last entry that
    // fits.
    for (std::uint64_t i = 0; i < count && offset + entrySize <= tiff.size(); ++i, offset += entrySize)
    {
        const std::uint32_t type = reader.Get16(offset + 2);
        // The limit keeps the product below from overflowing, yet still leaves a size beyond the
        // end of the file.
        const std::uint64_t valueCount = std::min<std::uint64_t>(reader.GetWord(offset + 4), tiff.size() + 1);
        // A type beyond the table counts as one byte per value.
        const std::uint64_t size = valueCount * (type < std::size(kTypeSizes) ? kTypeSizes[type] : 1);
        const std::uint64_t place = offset + 4 + wordSize;
        // A value that fits into a word stands in the entry itself, a longer one where that word
        // points. With type 2 in a classic file, 3 characters are found at offset + 8, but 20 at
        // the offset read from there.
        tags.push_back({reader.Get16(offset), type, size > wordSize ? reader.GetWord(place) : place, size});
    }
    // With all entries read, offset is right behind them, where the file gives the next directory.
    next = reader.GetWord(offset);
}

std::uint64_t TiffDirectory::FindFirst(std::string_view tiff)
{
    const TiffReader reader(tiff);
    // BigTIFF has the size of its offsets at 4, so the first offset comes later.
    return reader.GetWord(reader.isBig ? 8 : 4);
}

void ReadTiffTags(Metadata& metadata, std::string_view prefix, std::string_view tiff, std::uint64_t offset,
                  Budget& budget)
{
    constexpr std::uint32_t kAscii = 2, kProperties = 700, kCamera = 34665;
    constexpr std::string_view kCameraFolder = "exif/";
    // The camera's folder is entered only from outside it. That limits the recursion to one level,
    // even if a directory refers to itself.
    const bool isCamera = prefix.ends_with(kCameraFolder);
    const ByteReader reader{tiff, tiff.starts_with('M')};
    // The temporary directory lives as long as the loop, because tags is a member of it.
    for (const TiffDirectory::Tag& tag : TiffDirectory(tiff, offset).tags)
    {
        const std::string_view bytes = reader.GetBytes(tag.offset, tag.size);
        constexpr std::uint64_t kEntrySize = 200; // with its query
        // Taken for every tag before it is stored, so many small tags use up the budget as well.
        budget.TakeMemory(kEntrySize + bytes.size());
        if (tag.number == kProperties && !isCamera)
        {
            ReadProperties(metadata, std::string(prefix) + "xmp/", bytes);
            continue;
        }
        // Creates the entry even if the type isn't text. It then has no value, but shows that the
        // tag is there, as in /app1/ifd/{ushort=271}.
        std::optional<std::string>& value =
            metadata[std::string(prefix) + "{ushort=" + std::to_string(tag.number) + "}"];
        // Text ends at the first zero, or with the bytes if there is none.
        if (tag.type == kAscii)
            value = bytes.substr(0, bytes.find('\0'));
        if (tag.number == kCamera && !isCamera)
            ReadTiffTags(metadata, std::string(prefix).append(kCameraFolder), tiff,
                         tag.size == 8 ? reader.Get64(tag.offset) : reader.Get32(tag.offset), budget);
    }
}

// Properties can be attributes of rdf:Description or elements in it. With xmp:Rating="3" as an
// attribute, the entry xmp:Rating gets 3 at once. An element dc:title gets an entry without a
// value, which the first text inside fills, however deep it stands in lists.
void ReadProperties(Metadata& metadata, std::string_view prefix, std::string_view packet)
{
    using rt::bits::ttree::XmlScanner;
    using Part = XmlScanner::Part;
    try
    {
        XmlScanner scanner(packet, rt::bits::ttree::args::XmlWhitespaces::Trim);
        std::size_t descriptionDepth = 0; // of the element whose attributes and children are properties
        std::string property;
        for (Part part = scanner.Next(); part != Part::TextEnd; part = scanner.Next())
        {
            const std::size_t depth = scanner.Depth();
            if (part == Part::Element && scanner.Name() == "rdf:Description" && descriptionDepth == 0)
                descriptionDepth = depth;
            else if (part == Part::Element && descriptionDepth != 0 && depth == descriptionDepth + 1)
            {
                property = std::string(prefix).append(scanner.Name());
                metadata[property];
            }
            else if (part == Part::Attribute && depth == descriptionDepth)
                metadata[std::string(prefix).append(scanner.Name())] = scanner.Decode();
            else if (part == Part::Text && !property.empty() && !metadata[property])
                metadata[property] = scanner.Decode(); // the first one of several
            else if (part == Part::ElementEnd && depth <= descriptionDepth)
            {
                // Text behind the end of a property must not count as its value.
                property.clear();
                // The description itself has ended, so a later rdf:Description can be taken up in
                // the same way.
                if (depth < descriptionDepth)
                    descriptionDepth = 0;
            }
        }
    }
    catch (const rt::diag::Error&)
    {
        // A picture is worth having without them.
    }
}

} // namespace orvan::codec

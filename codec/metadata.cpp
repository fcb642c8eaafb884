#include "codec/metadata.hpp"

#include "codec/bytes.hpp"
#include "runtime/bits/container/ttree/serialization/xml_scanner.hpp"

namespace orvan::codec
{

void ReadTiffTags(Metadata& metadata, std::string_view prefix, std::string_view tiff, std::uint64_t offset)
{
    constexpr std::uint32_t kAscii = 2, kProperties = 700;
    const ByteReader reader{tiff, tiff.starts_with('M')};
    const std::uint32_t count = reader.Get16(offset);
    for (std::uint32_t i = 0; i < count; ++i)
    {
        const std::uint64_t entry = offset + 2 + std::uint64_t{i} * 12;
        if (entry + 12 > tiff.size())
            return;
        const std::uint32_t tag = reader.Get16(entry), type = reader.Get16(entry + 2);
        const std::uint32_t size = reader.Get32(entry + 4);
        const std::string_view bytes = reader.GetBytes(size > 4 ? reader.Get32(entry + 8) : entry + 8, size);
        if (tag == kProperties)
        {
            ReadProperties(metadata, std::string(prefix) + "xmp/", bytes);
            continue;
        }
        std::optional<std::string>& value =
            metadata[std::string(prefix) + "{ushort=" + std::to_string(tag) + "}"];
        if (type == kAscii)
            value = bytes.substr(0, bytes.find('\0'));
    }
}

void ReadTiffTags(Metadata& metadata, std::string_view prefix, std::string_view tiff)
{
    ReadTiffTags(metadata, prefix, tiff, ByteReader{tiff, tiff.starts_with('M')}.Get32(4));
}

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
                property.clear();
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

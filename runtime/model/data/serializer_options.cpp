/*
 * Turns the settings of one format into the option structures that its reader or writer takes.
 * Each function begins with a structure's own defaults, or with defaults written here for
 * archives, and replaces those that the settings name. Names of enumerators go through the tables,
 * numbers through a fetch that warns and falls back. The order of the fetches matters only where
 * one default is derived from another option, as in an archive's frameless limit.
 */
#include "runtime/model/data/serializer_options.hpp"

#include "runtime/bits/container/ttree/serialization/archive.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <algorithm>

namespace orvan::rt
{

using namespace bits::ttree;
using namespace bits::ttree::args;

namespace
{

// The names on the left are what a configuration may say, so a change there breaks existing ones.
// An enumerator without a row can't be chosen.
constexpr NamedValue<BinaryTagStyle> kBinaryTagStyles[] = {
    {"Unfolded", BinaryTagStyle::Unfolded},
    {"Folded", BinaryTagStyle::Folded},
};

constexpr NamedValue<JsonSequenceStyle> kJsonSequenceStyles[] = {
    {"Array", JsonSequenceStyle::Array},
    {"Object", JsonSequenceStyle::Object},
};

constexpr NamedValue<YamlSequenceStyle> kYamlSequenceStyles[] = {
    {"Indented", YamlSequenceStyle::Indented},
    {"Indentless", YamlSequenceStyle::Indentless},
    {"Mapping", YamlSequenceStyle::Mapping},
};

constexpr NamedValue<XmlPayloadStyle> kXmlPayloadStyles[] = {
    {"Attribute", XmlPayloadStyle::Attribute},
    {"Element", XmlPayloadStyle::Element},
};

constexpr NamedValue<XmlWhitespaces> kXmlWhitespaces[] = {
    {"Trim", XmlWhitespaces::Trim},
    {"Preserve", XmlWhitespaces::Preserve},
};

constexpr NamedValue<XmlPiNodes> kXmlPiNodes[] = {
    {"Expand", XmlPiNodes::Expand},
    {"Ignore", XmlPiNodes::Ignore},
};

constexpr NamedValue<XmlDataNodes> kXmlDataNodes[] = {
    {"Concatenate", XmlDataNodes::Concatenate},
    {"Expand", XmlDataNodes::Expand},
    {"Select", XmlDataNodes::Select},
    {"Ignore", XmlDataNodes::Ignore},
};

constexpr NamedValue<XmlAttributes> kXmlAttributes[] = {
    {"Expand", XmlAttributes::Expand},
    {"Isolate", XmlAttributes::Isolate},
    {"Ignore", XmlAttributes::Ignore},
};

constexpr NamedValue<XmlElements> kXmlElements[] = {
    {"Expand", XmlElements::Expand},
    {"Isolate", XmlElements::Isolate},
};

template <typename Number>
Number FetchNumber(const FormatSettings& settings, const char* name, Number fallback)
{
    const std::optional<Number> number = FetchOptional<Number>(settings.options, name);
    if (!number)
    {
        // A number that is missing and one that can't be read both come back empty. Only the
        // second has a node in the settings, and gets a warning, which for the indent of a JSON
        // saver names "Formats.Json.Saver.Indent".
        if (const TagTree* const option = Find(settings.options, name))
            diag::log::WarnOfSetting(settings.logger, settings.place + '.' + name, Text(*option),
                                     std::to_string(fallback));
    }
    return number.value_or(fallback);
}

// The value that is already in the option is its default, so the structure must be initialised
// before.
void FetchTo(std::uint64_t& option, const FormatSettings& settings, const char* name)
{
    option = FetchNumber(settings, name, option);
}

// Here too the present value is the default. Count is deduced from the table, so rows can be added
// without a change here. The phrase goes along with the table, as each option has its own.
template <typename Enum, std::size_t Count>
void FetchTo(Enum& option, const FormatSettings& settings, const char* name,
             const NamedValue<Enum> (&names)[Count], const const_string& phrase)
{
    option = FetchNameOr(settings.options, name, names, phrase, option);
}

/// An archive's limit, which the compression must be able to reach.
std::uint64_t FetchArchiveLimit(const FormatSettings& settings, const char* name, std::uint64_t fallback)
{
    // The default is checked like a configured number. A limit that is too large raises instead of
    // being cut down, while 0 passes.
    const std::uint64_t limit = FetchNumber(settings, name, fallback);
    if (limit > kMaxArchiveBlockSize)
        ORVAN_RAISE(diag::ArgumentError, "archive limit is out of range", diag::MakeNameInfo(name),
                    diag::SizeInfo(limit));
    return limit;
}

} // namespace

WriterBuffers ReadWriterBuffers(const FormatSettings& settings)
{
    WriterBuffers buffers;
    buffers.memory = FetchNumber(settings, "InitialPayloadBuffer", buffers.memory);
    buffers.file = FetchNumber(settings, "FileBuffer", buffers.file);
    return buffers;
}

// Serves binary, YAML and JSON as their whole options, and archives and XML as a part. So the two
// names stand directly in each "Loader", beside the format's own.
ParserLimits ReadParserLimits(const FormatSettings& settings)
{
    ParserLimits limits;
    FetchTo(limits.depth, settings, "DepthLimit");
    FetchTo(limits.nodeNumber, settings, "NodeNumberLimit");
    return limits;
}

ArchiveLoadOptions ReadArchiveLoadOptions(const FormatSettings& settings)
{
    diag::log::Ignore(settings.options, {"InitialDecompressionBuffer"}); // which has the size that it needs
    // These numbers hold only when there is a "Loader" for archives; without one, MakeReader takes
    // ArchiveLoadOptions() and doesn't come here.
    return {
        .limits = ReadParserLimits(settings),
        .framelessDecompressionLimit = FetchArchiveLimit(settings, "FramelessDecompressionLimit", 65536),
        .decompressionBlockSizeLimit = FetchArchiveLimit(settings, "DecompressionBlockSizeLimit", 32768),
    };
}

XmlLoadOptions ReadXmlLoadOptions(const FormatSettings& settings)
{
    XmlLoadOptions options;
    FetchTo(options.whitespaces, settings, "WhitespacesHandling", kXmlWhitespaces,
            "xml whitespaces handling coercion failed");
    FetchTo(options.piNodes, settings, "PiNodesHandling", kXmlPiNodes,
            "xml PI nodes handling coercion failed");
    FetchTo(options.dataNodes, settings, "DataNodesHandling", kXmlDataNodes,
            "xml data nodes handling coercion failed");
    FetchTo(options.attributes, settings, "AttributesHandling", kXmlAttributes,
            "xml attributes handling coercion failed");
    FetchTo(options.elements, settings, "ElementsHandling", kXmlElements,
            "xml elements handling coercion failed");
    options.limits = ReadParserLimits(settings);
    return options;
}

// Archives call this too, with their own settings, so both names work in either "Saver".
BinarySaveOptions ReadBinarySaveOptions(const FormatSettings& settings)
{
    BinarySaveOptions options;
    FetchTo(options.charPayloadLimit, settings, "CharPayloadLimit");
    FetchTo(options.tagStyle, settings, "TagStyle", kBinaryTagStyles, "binary tag style coercion failed");
    return options;
}

ArchiveSaveOptions ReadArchiveSaveOptions(const FormatSettings& settings)
{
    // These have the size that they need.
    diag::log::Ignore(settings.options, {"InitialCompressionBuffer", "InitialCompressionBlockBuffer"});
    // Fetched first, as the default of the frameless limit is derived from it.
    const std::uint64_t blockSize = FetchArchiveLimit(settings, "CompressionBlockSize", 16384);
    // The frameless limit is twice the block size by default: 32768 for 16384. The minimum keeps a
    // block size above half of kMaxArchiveBlockSize from making a default that FetchArchiveLimit
    // refuses. Acceleration is signed, so it names its type.
    return {
        .binary = ReadBinarySaveOptions(settings),
        .acceleration = FetchNumber<std::int32_t>(settings, "Acceleration", 1),
        .compressionBlockSize = blockSize,
        .framelessCompressionLimit = FetchArchiveLimit(settings, "FramelessCompressionLimit",
                                                       std::min(2 * blockSize, kMaxArchiveBlockSize)),
    };
}

YamlSaveOptions ReadYamlSaveOptions(const FormatSettings& settings)
{
    YamlSaveOptions options;
    FetchTo(options.payloadLineWidth, settings, "PayloadLineWidth");
    FetchTo(options.charPayloadLimit, settings, "CharPayloadLimit");
    FetchTo(options.sequenceStyle, settings, "SequenceStyle", kYamlSequenceStyles,
            "yaml sequence style coercion failed");
    FetchTo(options.indent, settings, "Indent");
    return options;
}

XmlSaveOptions ReadXmlSaveOptions(const FormatSettings& settings)
{
    XmlSaveOptions options;
    FetchTo(options.payloadLineWidth, settings, "PayloadLineWidth");
    FetchTo(options.charPayloadLimit, settings, "CharPayloadLimit");
    FetchTo(options.payloadStyle, settings, "PayloadStyle", kXmlPayloadStyles,
            "xml payload style coercion failed");
    FetchTo(options.indent, settings, "Indent");
    return options;
}

JsonSaveOptions ReadJsonSaveOptions(const FormatSettings& settings)
{
    // As with YAML and XML, these are the defaults that MakeWriters takes when there are no
    // settings, so an empty "Saver" changes nothing in the output.
    JsonSaveOptions options;
    FetchTo(options.charPayloadLimit, settings, "CharPayloadLimit");
    FetchTo(options.sequenceStyle, settings, "SequenceStyle", kJsonSequenceStyles,
            "json sequence style coercion failed");
    FetchTo(options.indent, settings, "Indent");
    return options;
}

} // namespace orvan::rt

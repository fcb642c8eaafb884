#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/bits/container/ttree/serialization/byte_sink.hpp"

#include <cstdint>
#include <iosfwd>
#include <string_view>

// Every document format is a reader and a writer: a function from bytes to a tree and one from a tree to a
// sink, each with its options. The values here hold where no configuration says otherwise.

namespace orvan::rt::bits::ttree
{

/// What a reader accepts; 0 is no limit. How each format counts is its own matter.
struct ParserLimits
{
    std::uint64_t depth = 50;
    std::uint64_t nodeNumber = 10000;
    std::uint64_t unpackedSize = 0; ///< of an archive's content, in bytes
    /// A document ends where it can't be read any further, and that is no error.
    bool takesBeginning = false;
};

namespace args
{

enum class BinaryTagStyle
{
    Unfolded,
    Folded, ///< a chain of single children is one dotted tag
};

enum class JsonSequenceStyle
{
    Array, ///< children without tags are an array
    Object,
};

enum class XmlPayloadStyle
{
    Attribute, ///< short leaves are attributes of their parent
    Element,
};

enum class YamlSequenceStyle
{
    Indented,
    Indentless,
    Mapping,
};

enum class XmlElements
{
    Expand,
    Isolate, ///< below "$elements"
};

enum class XmlAttributes
{
    Isolate, ///< below "$attributes"
    Expand,
    Ignore,
};

enum class XmlDataNodes
{
    Concatenate,
    Expand,
    Select,
    Ignore,
};

enum class XmlPiNodes
{
    Expand,
    Ignore,
};

enum class XmlWhitespaces
{
    Trim,
    Preserve,
};

} // namespace args

struct BinarySaveOptions
{
    args::BinaryTagStyle tagStyle = args::BinaryTagStyle::Unfolded;
    std::uint64_t charPayloadLimit = 15;
};

struct ArchiveSaveOptions
{
    BinarySaveOptions binary{};
    std::int32_t acceleration = 1;
    std::uint64_t compressionBlockSize = 8192;
    std::uint64_t framelessCompressionLimit = 16384;
};

struct ArchiveLoadOptions
{
    ParserLimits limits{};
    std::uint64_t framelessDecompressionLimit = 32768;
    /// What a configured saver writes by default must load here.
    std::uint64_t decompressionBlockSizeLimit = 32768;
};

struct JsonSaveOptions
{
    std::uint64_t indent = 4;
    args::JsonSequenceStyle sequenceStyle = args::JsonSequenceStyle::Array;
    std::uint64_t charPayloadLimit = 64;
};

struct XmlSaveOptions
{
    std::uint64_t indent = 4;
    args::XmlPayloadStyle payloadStyle = args::XmlPayloadStyle::Attribute;
    std::uint64_t charPayloadLimit = 64;
    std::uint64_t payloadLineWidth = 76;
};

struct XmlLoadOptions
{
    ParserLimits limits{};
    args::XmlElements elements = args::XmlElements::Expand;
    args::XmlAttributes attributes = args::XmlAttributes::Expand;
    args::XmlDataNodes dataNodes = args::XmlDataNodes::Concatenate;
    args::XmlPiNodes piNodes = args::XmlPiNodes::Ignore;
    args::XmlWhitespaces whitespaces = args::XmlWhitespaces::Trim;
};

struct YamlSaveOptions
{
    std::uint64_t indent = 4;
    args::YamlSequenceStyle sequenceStyle = args::YamlSequenceStyle::Indented;
    std::uint64_t charPayloadLimit = 64;
    std::uint64_t payloadLineWidth = 76;
};

TagTree LoadBinary(std::string_view bytes, const ParserLimits& limits = {});
void SaveBinary(ByteSink& sink, const TagTree& document, const BinarySaveOptions& options = {});

TagTree LoadJson(std::string_view text, const ParserLimits& limits = {});
void SaveJson(ByteSink& sink, const TagTree& document, const JsonSaveOptions& options = {});

TagTree LoadXml(std::string_view text, const XmlLoadOptions& options = {});
void SaveXml(ByteSink& sink, const TagTree& document, const XmlSaveOptions& options = {});

TagTree LoadYaml(std::string_view text, const ParserLimits& limits = {});
void SaveYaml(ByteSink& sink, const TagTree& document, const YamlSaveOptions& options = {});
/// With text payloads of any length as they are. The stream is left bad if it doesn't take all.
std::ostream& WriteYaml(std::ostream& stream, const TagTree& document);

/// The characters that every format accepts in a tag: letters, digits, "-" and "_".
constexpr bool IsTagCharacter(char character)
{
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z') ||
           (character >= '0' && character <= '9') || character == '-' || character == '_';
}

} // namespace orvan::rt::bits::ttree

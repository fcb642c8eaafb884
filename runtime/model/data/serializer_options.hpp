#pragma once

#include "runtime/bits/container/ttree/serialization/formats.hpp"
#include "runtime/model/diagnostics/logger.hpp"

// The options of the document formats, read from the configuration. What is absent, or no number where one is
// due, has its default, the latter with a warning; an unknown name raises diag::CastError.

namespace orvan::rt
{

/// The options of one reader or writer.
struct FormatSettings
{
    const TagTree& options;
    std::string place; ///< as warnings name it: "Formats.Json.Saver"
    const std::unique_ptr<diag::log::Logger>& logger;
};

/// The buffers of any writer, in bytes.
struct WriterBuffers
{
    std::int64_t file = 4096;
    std::uint64_t memory = 0; ///< at first
};

WriterBuffers ReadWriterBuffers(const FormatSettings& settings);

bits::ttree::ParserLimits ReadParserLimits(const FormatSettings& settings);
bits::ttree::ArchiveLoadOptions ReadArchiveLoadOptions(const FormatSettings& settings);
bits::ttree::XmlLoadOptions ReadXmlLoadOptions(const FormatSettings& settings);

bits::ttree::BinarySaveOptions ReadBinarySaveOptions(const FormatSettings& settings);
bits::ttree::ArchiveSaveOptions ReadArchiveSaveOptions(const FormatSettings& settings);
bits::ttree::YamlSaveOptions ReadYamlSaveOptions(const FormatSettings& settings);
bits::ttree::XmlSaveOptions ReadXmlSaveOptions(const FormatSettings& settings);
bits::ttree::JsonSaveOptions ReadJsonSaveOptions(const FormatSettings& settings);

} // namespace orvan::rt

#pragma once

#include "runtime/bits/container/ttree/serialization/formats.hpp"

// The options of the document formats, read from the configuration. What is absent, or no number where one is
// due, has its default; an unknown name raises diag::CastError.

namespace orvan::rt
{

bits::ttree::ParserLimits ReadParserLimits(const TagTree& settings);
bits::ttree::ArchiveLoadOptions ReadArchiveLoadOptions(const TagTree& settings);
bits::ttree::XmlLoadOptions ReadXmlLoadOptions(const TagTree& settings);

bits::ttree::BinarySaveOptions ReadBinarySaveOptions(const TagTree& settings);
bits::ttree::ArchiveSaveOptions ReadArchiveSaveOptions(const TagTree& settings);
bits::ttree::YamlSaveOptions ReadYamlSaveOptions(const TagTree& settings);
bits::ttree::XmlSaveOptions ReadXmlSaveOptions(const TagTree& settings);
bits::ttree::JsonSaveOptions ReadJsonSaveOptions(const TagTree& settings);

} // namespace orvan::rt

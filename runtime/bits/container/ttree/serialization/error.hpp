#pragma once

#include "runtime/bits/error/error.hpp"

// Some names speak of a parser that isn't used here. As every error's, they stay as they are.

namespace orvan::rt::bits::ttree
{

// clang-format off
struct BinarySerializationError : virtual diag::SerializationError {};
struct BinaryLoadError : virtual BinarySerializationError, virtual diag::ParseError {};
struct BinarySaveError : virtual BinarySerializationError {};

struct JsonSerializationError : virtual diag::SerializationError {};
struct JsonLoadError : virtual JsonSerializationError, virtual diag::ParseError {};
struct JsonSaveError : virtual JsonSerializationError {};

struct XmlSerializationError : virtual diag::SerializationError {};
struct XmlLoadError : virtual XmlSerializationError, virtual diag::ParseError {};
struct XmlSaveError : virtual XmlSerializationError {};
/// The text is no well-formed XML, as opposed to XML that is no document.
struct RapidxmlError : virtual diag::RuntimeError {};
struct RapidxmlLoadError : virtual XmlLoadError, virtual RapidxmlError {};
struct RapidxmlLogicError : virtual diag::LogicError {};

struct YamlSerializationError : virtual diag::SerializationError {};
struct YamlLoadError : virtual YamlSerializationError, virtual diag::ParseError {};
struct YamlSaveError : virtual YamlSerializationError {};
/// Reported by the YAML library itself.
struct LibyamlError : virtual diag::RuntimeError {};
struct LibyamlLoadError : virtual YamlLoadError, virtual LibyamlError {};
struct LibyamlSaveError : virtual YamlSaveError, virtual LibyamlError {};
struct LibyamlLogicError : virtual diag::LogicError {};

struct ExtractionError : virtual diag::SerializationError, virtual diag::ParseError {};

// clang-format on

} // namespace orvan::rt::bits::ttree

namespace orvan::rt
{

// clang-format off
struct ArchiveSerializationError : virtual diag::SerializationError {};
struct ArchiveLoadError : virtual ArchiveSerializationError, virtual diag::ParseError {};
struct ArchiveSaveError : virtual ArchiveSerializationError, virtual diag::ParseError {};

// clang-format on

} // namespace orvan::rt

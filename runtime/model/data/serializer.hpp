#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <boost/filesystem/path.hpp>

#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace orvan::rt
{

/// The numbers are known to scripts.
enum class DocFormat
{
    Binary = 0,
    Archive, ///< binary, compressed
    Yaml,
    Xml,
    Json,
};

/// Turns documents into bytes and bytes into documents, with the options of the configuration for each
/// format.
///
/// An object serves one thread at a time. Where no format is given, a path's extension names it on saving,
/// and the first byte of the content on loading, whatever the file is called. If that names none, or a
/// format's number is none of the above, diag::ArgumentError "invalid document serialization format" is
/// raised. What a format can't read or write raises a diag::SerializationError, and files raise
/// diag::IoError.
class DocSerializer
{
public:
    DocSerializer() = default;
    DocSerializer(const DocSerializer&) = delete;

    virtual ~DocSerializer() = default;

    /// Replaces all options: those of a format are in "Formats.<name>.Saver" and "Formats.<name>.Loader", and
    /// a format that isn't there has its built-in ones. A number that can't be read has its default, with a
    /// warning if there is a logger. After a failure the former options hold.
    virtual void Setup(const TagTree& settings,
                       const std::unique_ptr<diag::log::Logger>& logger = nullptr) = 0;

    /// Replaces the file as a whole, or leaves it as it was. Warns of a document with more nodes than
    /// "Loader" takes.
    virtual void Save(const boost::filesystem::path& path, const TagTree& document,
                      std::optional<DocFormat> format = {}) = 0;

    /// A stream that doesn't take all bytes is left bad.
    virtual void Save(std::ostream& stream, const TagTree& document, DocFormat format) = 0;

    /// Returns memory that is used again by the next save in the same format. Copy the bytes to keep them, or
    /// move them out.
    virtual std::string& Save(const TagTree& document, DocFormat format) = 0;

    virtual TagTree Load(const boost::filesystem::path& path, std::optional<DocFormat> format = {}) = 0;

    /// Reads the stream to its end.
    virtual TagTree Load(std::istream& stream, std::optional<DocFormat> format = {}) = 0;

    /// The limit, in bytes, bounds about what the document takes in memory. A stranger's few bytes may else
    /// become very many.
    virtual TagTree Load(std::string_view bytes, std::optional<DocFormat> format = {},
                         std::optional<std::uint64_t> limit = {}) = 0;

    /// What can be read of the first 64 KB or so of a document, without an error. The last node of each level
    /// may be incomplete.
    virtual TagTree LoadBeginning(std::string_view bytes, DocFormat format) = 0;

    /// Loads a file whose extension may be missing: if there is none of exactly this name, the first one that
    /// exists with an extension of an archive, a binary, a YAML or an XML document in place of its own.
    virtual TagTree Seek(const boost::filesystem::path& path) = 0;
};

/// A serializer with built-in options. Without a logger, its warnings go to the standard log stream.
std::unique_ptr<DocSerializer> CreateDocSerializer(std::unique_ptr<diag::log::Logger> logger = nullptr);

/// Seeks or saves one document with built-in options.
TagTree SeekDocument(const boost::filesystem::path& path);
void SaveDocument(const boost::filesystem::path& path, const TagTree& document);

/// The format that a configuration names: "Binary" or "binary", and so on. Raises diag::CastError "document
/// format coercion failed".
DocFormat CoerceDocFormat(std::string_view name);

/// The extension that documents of a format usually have, without a dot. Raises diag::CastError "document
/// extension coercion failed" for a number that is no format.
const_string CoerceDocExtension(DocFormat format);

/// The format that a path's extension names, in letters of any case.
std::optional<DocFormat> DocFormatFromExtension(const boost::filesystem::path& path);

/// The format that the first byte of a content tells. No content at all is an empty binary document.
std::optional<DocFormat> DetectDocFormat(std::string_view bytes);

} // namespace orvan::rt

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<DocSerializer>
{
    static constexpr auto kPath = Tag("Runtime") / "Serialization" / "Document";
};

} // namespace orvan::rt::bits::ttree

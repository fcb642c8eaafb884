/*
 * Saves and loads documents in the formats of one table, which gives each its names, extensions
 * and factories. A factory reads the options from the settings and binds them into function
 * objects, so that later calls need no settings. The serializer keeps these in a map for savers
 * and one for loaders, filled by Setup or, with built-in options, on first use. Loading settles
 * the format and calls its reader with the bounds of the call; saving runs a writer into a sink
 * over a file, a stream or memory.
 */
#include "runtime/model/data/serializer.hpp"

#include "runtime/bits/container/ttree/serialization/archive.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_mapping.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer_options.hpp"

#include <boost/algorithm/string/predicate.hpp>
#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <array>
#include <functional>
#include <iostream>
#include <map>
#include <vector>

namespace orvan::rt
{

using namespace bits;
using namespace bits::ttree;
namespace log = diag::log;

namespace
{

/// What a document may take in memory, and whether it may end early.
struct Bounds
{
    std::optional<std::uint64_t> size;
    bool takesBeginning = false;
};

struct Reader
{
    // Holds its options by value, so it may outlive the settings it was made from.
    std::function<TagTree(std::string_view bytes, const Bounds& bounds)> read;
    // The limit without the bounds of a call, for the check after saving to a file; 0 is none.
    std::uint64_t nodeNumberLimit;
};

using Writer = std::function<void(ByteSink& sink, const TagTree& document)>;

// Only archives have two different ones: SaveFramedArchive for files and streams, SaveArchive for
// memory.
struct Writers
{
    Writer toStream;
    Writer toMemory;
};

ParserLimits& LimitsOf(ParserLimits& limits)
{
    return limits;
}

ParserLimits& LimitsOf(auto& options)
{
    return options.limits;
}

void Restrict(ParserLimits& limits, const Bounds& bounds)
{
    limits.takesBeginning = bounds.takesBeginning;
    if (!bounds.size)
        return;
    // Each node takes at least its own entry, so the size bounds their number. The 1 keeps a small
    // size from giving 0, which is no limit: if an entry took 64 bytes, a size of 65536 would
    // allow 1025 nodes, and 10 would allow 1.
    const std::uint64_t nodeNumber = *bounds.size / sizeof(TagTree::Tagged) + 1;
    // A configured 0 must stay out of the minimum, or it would win and lift the bound.
    limits.nodeNumber = limits.nodeNumber > 0 ? std::min(limits.nodeNumber, nodeNumber) : nodeNumber;
    limits.unpackedSize = *bounds.size + 1; // as 0 is no limit
}

/// A reader with the options from settings, or with its built-in ones when there are none.
template <auto ReadOptions, auto Load>
Reader MakeReader(const FormatSettings* settings)
{
    using Options = decltype(ReadOptions(*settings));
    // The decltype above doesn't evaluate its operand, so null settings aren't dereferenced.
    Options options = settings ? ReadOptions(*settings) : Options();
    const auto read = [options](std::string_view bytes, const Bounds& bounds)
    {
        // Copied for each call, so that the bounds of one load don't hold for the next.
        Options restricted = options;
        Restrict(LimitsOf(restricted), bounds);
        return Load(bytes, restricted);
    };
    return {read, LimitsOf(options).nodeNumber};
}

template <auto ReadOptions, auto Save, auto SaveToMemory = Save>
Writers MakeWriters(const FormatSettings* settings)
{
    using Options = decltype(ReadOptions(*settings));
    const Options options = settings ? ReadOptions(*settings) : Options();
    return {
        [options](ByteSink& sink, const TagTree& document) { Save(sink, document, options); },
        [options](ByteSink& sink, const TagTree& document) { SaveToMemory(sink, document, options); },
    };
}

struct Format
{
    DocFormat format;
    std::array<std::string_view, 2> names;
    // Places left over are null, and a search must skip them.
    std::array<const char*, 4> extensions; // the first one is the default
    Reader (*makeReader)(const FormatSettings* settings);
    Writers (*makeWriters)(const FormatSettings* settings);
};

constexpr Format kFormats[] = {
    {DocFormat::Binary,
     {"Binary", "binary"},
     {"tbn", "bin", "binary"},
     MakeReader<ReadParserLimits, LoadBinary>,
     MakeWriters<ReadBinarySaveOptions, SaveBinary>},
    {DocFormat::Archive,
     {"Archive", "archive"},
     {"tba", "tbz"},
     MakeReader<ReadArchiveLoadOptions, LoadArchive>,
     MakeWriters<ReadArchiveSaveOptions, SaveFramedArchive, SaveArchive>},
    {DocFormat::Yaml,
     {"Yaml", "yaml"},
     {"tyn", "yml", "yaml", "txt"},
     MakeReader<ReadParserLimits, LoadYaml>,
     MakeWriters<ReadYamlSaveOptions, SaveYaml>},
    {DocFormat::Xml,
     {"Xml", "xml"},
     {"txn", "xml"},
     MakeReader<ReadXmlLoadOptions, LoadXml>,
     MakeWriters<ReadXmlSaveOptions, SaveXml>},
    {DocFormat::Json,
     {"Json", "json"},
     {"tjn", "json"},
     MakeReader<ReadParserLimits, LoadJson>,
     MakeWriters<ReadJsonSaveOptions, SaveJson>},
};

/// Null for a number that is no format.
const Format* FindFormat(DocFormat format)
{
    const Format* const found = std::ranges::find(kFormats, format, &Format::format);
    return found == std::end(kFormats) ? nullptr : found;
}

const Format& GetFormat(DocFormat format)
{
    const Format* const found = FindFormat(format);
    if (!found)
        ORVAN_RAISE(diag::ArgumentError, "invalid document serialization format",
                    diag::ValueInfo<DocFormat>(format));
    return *found;
}

struct Loader
{
    explicit Loader(DocFormat format, const FormatSettings* settings = nullptr)
        : reader(GetFormat(format).makeReader(settings))
    {
    }

    Reader reader;
};

struct Saver
{
    explicit Saver(DocFormat format, const FormatSettings* settings = nullptr)
        : writers(GetFormat(format).makeWriters(settings))
    {
        if (settings)
            buffers = ReadWriterBuffers(*settings);
        memory.Reserve(buffers.memory);
    }

    Writers writers;
    WriterBuffers buffers;
    MemoryBuffer memory;
};

/// Visits all nodes below the root, in any order.
template <typename Visit>
void VisitNodes(const TagTree& document, Visit visit)
{
    // A stack of its own instead of recursion, so a deep document can't exhaust the call stack.
    std::vector<const TagTree*> parents{&document};
    while (!parents.empty())
    {
        const TagTree& parent = *parents.back();
        parents.pop_back();
        for (const auto& child : parent)
        {
            visit(child);
            if (child.tree.Size() > 0)
                parents.push_back(&child.tree);
        }
    }
}

/// What a binary document takes at most, and others about.
std::size_t EstimateSize(const TagTree& document)
{
    constexpr std::size_t kSigns = 8; // around a tag and a payload
    // The visit leaves out the root, so it is added here. A root payload of 2 bytes and one child
    // with a tag of 1 and a payload of 2 give 10 + 11 = 21.
    std::size_t size = document.payload.size() + kSigns;
    VisitNodes(document, [&](const TagTree::Tagged& node)
               { size += node.tag.size() + node.tree.payload.size() + kSigns; });
    return size;
}

/// The nodes as the reader of a format counts them.
std::uint64_t CountNodes(const TagTree& document, DocFormat format)
{
    std::uint64_t count = 0;
    VisitNodes(document,
               [&](const TagTree::Tagged& node)
               {
                   // In YAML, the payload of a node with children is an entry like them.
                   const bool isTwo =
                       format == DocFormat::Yaml && node.tree.Size() > 0 && !node.tree.payload.empty();
                   // So a node with a payload and one childless child makes 3 in YAML, and 2
                   // elsewhere.
                   count += isTwo ? 2 : 1;
               });
    return count;
}

class DocSerializerImpl final : public DocSerializer
{
public:
    explicit DocSerializerImpl(std::unique_ptr<log::Logger> logger = nullptr) : logger_(std::move(logger)) {}

    void Setup(const TagTree& settings, const std::unique_ptr<log::Logger>& logger) override
    {
        // Filled aside, so that an unknown name, a duplicate or a refused option raises while the
        // members are untouched.
        std::map<DocFormat, Loader> loaders;
        std::map<DocFormat, Saver> savers;
        for (const auto& [name, options] : FindOr(settings, "Formats"))
        {
            const DocFormat format = CoerceDocFormat(name);
            const auto add = [&](auto& made, const char* part, const const_string& refusal)
            {
                const TagTree* const found = Find(options, part);
                if (!found)
                    return;
                const FormatSettings settings{*found, bits::str::CoerceFmt("Formats.{}.{}", name, part),
                                              logger};
                // The refusal meets a format that is named twice, as by "Binary" and "binary": the
                // second finds the entry of the first.
                if (!made.try_emplace(format, format, &settings).second)
                    ORVAN_RAISE(diag::LogicError, refusal, diag::ValueInfo<DocFormat>(format));
            };
            add(savers, "Saver", "duplicate saver for specified format");
            add(loaders, "Loader", "duplicate loader for specified format");
        }
        // The former savers end with this call, and with them the memory that an earlier save
        // returned a reference to.
        loaders_.swap(loaders);
        savers_.swap(savers);
    }

    void Save(const boost::filesystem::path& path, const TagTree& document,
              std::optional<DocFormat> format) override
    {
        if (!format)
            format = DocFormatFromExtension(path);
        if (!format)
            ORVAN_RAISE(diag::ArgumentError, "invalid document serialization format", fs::PathInfo(path));

        // Comes before the file is opened, so that an invalid number doesn't touch it.
        const Saver& saver = GetSaver(*format);
        fs::FileWriter file(path, saver.buffers.file);
        ByteSink sink(file);
        saver.writers.toStream(sink, document);
        // The sink may still hold bytes, which must be in the file before the commit. If anything
        // raises up to here, the commit is skipped.
        sink.Flush();
        file.Commit();
        WarnIfTooLargeToLoad(path, document, *format);
    }

    void Save(std::ostream& stream, const TagTree& document, DocFormat format) override
    {
        const Saver& saver = GetSaver(format);
        WriteToStream(stream, [&](ByteSink& sink) { saver.writers.toStream(sink, document); });
    }

    std::string& Save(const TagTree& document, DocFormat format) override
    {
        Saver& saver = GetSaver(format);
        std::string& bytes = saver.memory.bytes;
        bytes.clear();
        // An empty string's capacity is that of its inner buffer; no more than that means no
        // memory of its own. Only then is the document walked for an estimate.
        if (bytes.capacity() <= std::string().capacity()) // new, or moved away
            saver.memory.Reserve(EstimateSize(document));
        ByteSink sink(saver.memory);
        saver.writers.toMemory(sink, document);
        sink.Flush();
        return bytes;
    }

    TagTree Load(const boost::filesystem::path& path, std::optional<DocFormat> format) override
    {
        // The format is not taken from the extension here. The mapping is a temporary that lasts
        // until the return expression is done, so the view holds while the reader runs.
        return diag::Annotate([&] { return Load(fs::CreateFileMapping(path)->GetView(), format, {}); },
                              fs::PathInfo(path));
    }

    TagTree Load(std::istream& stream, std::optional<DocFormat> format) override
    {
        return Load(std::string_view(fs::ReadAll(stream)), format, {});
    }

    TagTree Load(std::string_view bytes, std::optional<DocFormat> format,
                 std::optional<std::uint64_t> limit) override
    {
        if (!format)
            format = DetectDocFormat(bytes);
        // There is a first byte here, as empty content counts as binary.
        if (!format)
            ORVAN_RAISE(diag::ArgumentError, "invalid document serialization format",
                        diag::ValueInfo<char>(bytes.front()));
        return GetReader(*format).read(bytes, {.size = limit});
    }

    TagTree LoadBeginning(std::string_view bytes, DocFormat format) override
    {
        return GetReader(format).read(bytes, {.size = 65536, .takesBeginning = true});
    }

    TagTree Seek(const boost::filesystem::path& path) override
    {
        const auto exists = [](const boost::filesystem::path& candidate)
        {
            // With an error code, a failed lookup counts as a missing file instead of raising.
            boost::system::error_code ignored;
            return boost::filesystem::exists(candidate, ignored);
        };
        if (!exists(path))
        {
            // The order decides when several exist: archives go first. JSON extensions and txt
            // aren't tried.
            for (const char* extension :
                 {"tba", "tbz", "tbn", "bin", "binary", "tyn", "yml", "yaml", "txn", "xml"})
            {
                // Replaces the last extension or appends one: "conf.v2" and "conf" both become
                // "conf.tba". The extension then names the format, not the content.
                const auto candidate = boost::filesystem::path(path).replace_extension(extension);
                if (exists(candidate))
                    return Load(candidate, DocFormatFromExtension(candidate));
            }
        }
        // Either the file exists and its content tells the format, or nothing was found and the
        // error names the path that was asked for.
        return Load(path, std::nullopt);
    }

private:
    // The first argument is the key, the second goes to the constructor, which runs only for a
    // missing entry. References to entries hold when others are added, until Setup.
    Saver& GetSaver(DocFormat format) { return savers_.try_emplace(format, format).first->second; }

    const Reader& GetReader(DocFormat format)
    {
        return loaders_.try_emplace(format, format).first->second.reader;
    }

    /// Else it would only show when the document is needed.
    void WarnIfTooLargeToLoad(const boost::filesystem::path& path, const TagTree& document, DocFormat format)
    {
        const std::uint64_t limit = GetReader(format).nodeNumberLimit;
        const std::uint64_t count = CountNodes(document, format);
        // These two may have one node above the limit: with 1000, a JSON document of 1001 raises
        // no warning and one of 1002 does, while in YAML 1001 are too many.
        const bool takesOneMore = format == DocFormat::Json || format == DocFormat::Xml;
        if (limit == 0 || count <= limit + takesOneMore)
            return;
        const std::string record =
            str::CoerceFmt("Document is saved, but has too many nodes to be loaded with the same settings "
                           "(Path={},NodesNum={},NodeNumberLimit={}).",
                           path.string(), count, limit);
        if (logger_)
            log::Write(logger_, log::Severity::Warning, "{}", record);
        else
            std::clog << record << '\n';
    }

    // Those that the settings name, and built-in ones for what else has been used since.
    std::map<DocFormat, Loader> loaders_;
    std::map<DocFormat, Saver> savers_;
    // Warns of large documents only; what is wrong in settings goes to the logger given to Setup.
    const std::unique_ptr<log::Logger> logger_;
};

} // namespace

std::unique_ptr<DocSerializer> CreateDocSerializer(std::unique_ptr<log::Logger> logger)
{
    return std::make_unique<DocSerializerImpl>(std::move(logger));
}

TagTree SeekDocument(const boost::filesystem::path& path)
{
    return DocSerializerImpl().Seek(path);
}

void SaveDocument(const boost::filesystem::path& path, const TagTree& document)
{
    DocSerializerImpl().Save(path, document, std::nullopt);
}

// Tells upper from lower case: "Json" and "json" are found, "JSON" isn't.
DocFormat CoerceDocFormat(std::string_view name)
{
    for (const Format& format : kFormats)
    {
        if (std::ranges::count(format.names, name) > 0)
            return format.format;
    }
    RaiseUnknownName(name, "document format coercion failed");
}

const_string CoerceDocExtension(DocFormat format)
{
    const Format* const found = FindFormat(format);
    if (!found)
        ORVAN_RAISE(diag::CastError, "document extension coercion failed",
                    diag::ValueInfo<DocFormat>(format));
    return const_string::View(found->extensions.front());
}

std::optional<DocFormat> DocFormatFromExtension(const boost::filesystem::path& path)
{
    // Includes the dot, hence the one put before each known extension. "a.YML" gives ".YML", which
    // matches "yml"; a name without an extension gives an empty string, which matches none.
    const std::string extension = path.extension().string();
    for (const Format& format : kFormats)
    {
        for (const char* known : format.extensions)
        {
            if (known && boost::iequals(extension, "." + std::string(known), std::locale::classic()))
                return format.format;
        }
    }
    return std::nullopt;
}

std::optional<DocFormat> DetectDocFormat(std::string_view bytes)
{
    if (bytes.empty())
        return DocFormat::Binary;
    switch (const char first = bytes.front())
    {
    case '(':
    case ':':
        return DocFormat::Binary;
    case 0x11:
    case 0x12:
        return DocFormat::Archive;
    case '<':
        return DocFormat::Xml;
    case '{':
    case '[':
    case '"':
        return DocFormat::Json;
    case '$':
        return DocFormat::Yaml;
    default:
        // Asked last, after the signs of the other formats. A first byte that is no tag character
        // either leaves the format open.
        return IsTagCharacter(first) ? std::optional(DocFormat::Yaml) : std::nullopt;
    }
}

} // namespace orvan::rt

// The JSON and XML forms of a document against boost::property_tree, which reads the same texts.

#include "runtime/bits/container/ttree/serialization/byte_sink.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"

#include <benchmark/benchmark.h>
#include <boost/property_tree/json_parser.hpp>
#include <boost/property_tree/xml_parser.hpp>

#include <sstream>

namespace orvan::rt
{

namespace
{

using PropertyTree = boost::property_tree::ptree;

/// The settings of many materials: texts, numbers and nested groups.
TagTree MakeDocument()
{
    TagTree document;
    for (int index = 0; index < 5000; ++index)
    {
        // Every value is stored as text, numbers and flags too. For index 100 the density is
        // "37.000000", as std::to_string writes six decimals.
        const auto add = [](TagTree& node, const char* tag, const std::string& value)
        { node.Append(tag, TagTree(Array<char>(std::string_view(value)))); };
        TagTree& material = document.Append("Material").tree;
        add(material, "Name", "Wool twill, heavy " + std::to_string(index));
        add(material, "Density", std::to_string(index * 0.37));
        add(material, "Enabled", "true");
        TagTree& stretch = material.Append("Stretch").tree;
        for (const char* const direction : {"Weft", "Warp", "Bias", "Shear"})
            add(stretch, direction, std::to_string(index * 1.7));
        // A node with neither value nor children, so that the empty case is part of the texts as
        // well.
        material.Append("Details");
    }
    return document;
}

// Ties the format of the serializer to the matching functions of property_tree, so that one
// template argument picks both.
struct Json
{
    static constexpr DocFormat kFormat = DocFormat::Json;

    // The unqualified read_json is found through the namespace of its PropertyTree argument.
    static void Read(std::istream& stream, PropertyTree& document) { read_json(stream, document); }

    static void Write(std::ostream& stream, const PropertyTree& document) { write_json(stream, document); }
};

struct Xml
{
    static constexpr DocFormat kFormat = DocFormat::Xml;

    static void Read(std::istream& stream, PropertyTree& document)
    {
        // The texts are indented, and without this flag the blanks between the elements would end
        // up in the data of the tree.
        read_xml(stream, document, boost::property_tree::xml_parser::trim_whitespace);
    }

    static void Write(std::ostream& stream, const PropertyTree& document)
    {
        // Indented, as the other three write.
        write_xml(stream, document, boost::property_tree::xml_writer_make_settings<std::string>(' ', 4));
    }
};

// One serializer serves both formats and all benchmarks, and is built on the first call. Load and
// Save first write a TagTree ahead of their loops, so the setup is not part of the time.
DocSerializer& GetSerializer()
{
    static const auto serializer = []
    {
        TagTree settings;
        for (const char* format : {"Json", "Xml"})
            bits::ttree::MergeAssign(settings, Tag("Formats") / format / "Loader" / "NodeNumberLimit", 0);
        auto result = CreateDocSerializer();
        result->Setup(settings);
        return result;
    }();
    return *serializer;
}

// Both write to memory that is kept.

template <typename Format>
const std::string& Write(const TagTree& document)
{
    return GetSerializer().Save(document, Format::kFormat);
}

template <typename Format>
const std::string& Write(const PropertyTree& document)
{
    // Each format has its own buffer. Clearing it before each use keeps the texts from piling up,
    // while the string can reuse its memory. The returned reference shows the next text after the
    // next call, so a caller that needs the old one has to copy it.
    static bits::ttree::MemoryBuffer memory;
    memory.bytes.clear();
    std::ostream stream(&memory);
    Format::Write(stream, document);
    return memory.bytes;
}

template <typename Format, typename Tree>
Tree Read(const std::string& text)
{
    // The branch not taken is discarded at compile time, which lets the two return different
    // types. The stream for property_tree is built here too, so its cost counts as part of
    // reading.
    if constexpr (std::same_as<Tree, TagTree>)
    {
        return GetSerializer().Load(std::string_view(text), Format::kFormat);
    }
    else
    {
        Tree document;
        std::istringstream stream(text);
        Format::Read(stream, document);
        return document;
    }
}

template <typename Format, typename Tree>
void Load(benchmark::State& state)
{
    // The text comes from the TagTree writer for either reader, so both parse the same characters.
    const std::string text = Write<Format>(MakeDocument());
    for (auto _ : state)
        benchmark::DoNotOptimize(Read<Format, Tree>(text));
}

template <typename Format, typename Tree>
void Save(benchmark::State& state)
{
    // Goes through the text even for a TagTree, so that both writers start from what their own
    // reader made of the same document.
    const Tree document = Read<Format, Tree>(Write<Format>(MakeDocument()));
    for (auto _ : state)
        benchmark::DoNotOptimize(Write<Format>(document).data());
}

BENCHMARK(Load<Json, PropertyTree>);
BENCHMARK(Load<Json, TagTree>);
BENCHMARK(Save<Json, PropertyTree>);
BENCHMARK(Save<Json, TagTree>);
BENCHMARK(Load<Xml, PropertyTree>);
BENCHMARK(Load<Xml, TagTree>);
BENCHMARK(Save<Xml, PropertyTree>);
BENCHMARK(Save<Xml, TagTree>);

} // namespace

} // namespace orvan::rt

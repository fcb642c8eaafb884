// The JSON and XML forms of a document against boost::property_tree, which reads the same texts.

#include "runtime/bits/container/ttree/serialization/formats.hpp"

#include <benchmark/benchmark.h>
#include <boost/property_tree/json_parser.hpp>
#include <boost/property_tree/xml_parser.hpp>

#include <sstream>

namespace orvan::rt::bits::ttree
{

namespace
{

using PropertyTree = boost::property_tree::ptree;

constexpr ParserLimits kNoLimits{.depth = 0, .nodeNumber = 0};

/// The settings of many materials: texts, numbers and nested groups.
TagTree MakeDocument()
{
    TagTree document;
    for (int index = 0; index < 5000; ++index)
    {
        const auto add = [](TagTree& node, const char* tag, const std::string& value)
        { node.Append(tag, TagTree(Array<char>(std::string_view(value)))); };
        TagTree& material = document.Append("Material").tree;
        add(material, "Name", "Wool twill, heavy " + std::to_string(index));
        add(material, "Density", std::to_string(index * 0.37));
        add(material, "Enabled", "true");
        TagTree& stretch = material.Append("Stretch").tree;
        for (const char* const direction : {"Weft", "Warp", "Bias", "Shear"})
            add(stretch, direction, std::to_string(index * 1.7));
        material.Append("Details");
    }
    return document;
}

struct Json
{
    static constexpr auto* kSave = SaveJson;

    static TagTree Read(const std::string& text) { return LoadJson(text, kNoLimits); }

    static void Read(std::istream& stream, PropertyTree& document) { read_json(stream, document); }

    static void Write(std::ostream& stream, const PropertyTree& document) { write_json(stream, document); }
};

struct Xml
{
    static constexpr auto* kSave = SaveXml;

    static TagTree Read(const std::string& text) { return LoadXml(text, {.limits = kNoLimits}); }

    static void Read(std::istream& stream, PropertyTree& document)
    {
        read_xml(stream, document, boost::property_tree::xml_parser::trim_whitespace);
    }

    static void Write(std::ostream& stream, const PropertyTree& document)
    {
        // Indented, as the other three write.
        write_xml(stream, document, boost::property_tree::xml_writer_make_settings<std::string>(' ', 4));
    }
};

template <typename Format>
void Write(MemoryBuffer& target, const TagTree& document)
{
    ByteSink sink(target);
    Format::kSave(sink, document, {});
    sink.Flush();
}

template <typename Format>
void Write(MemoryBuffer& target, const PropertyTree& document)
{
    std::ostream stream(&target);
    Format::Write(stream, document);
}

/// The document as both trees read it.
template <typename Format>
std::string MakeText()
{
    MemoryBuffer text;
    Write<Format>(text, MakeDocument());
    return text.bytes;
}

template <typename Format, typename Tree>
Tree Read(const std::string& text)
{
    if constexpr (std::same_as<Tree, TagTree>)
    {
        return Format::Read(text);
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
    const std::string text = MakeText<Format>();
    for (auto _ : state)
        benchmark::DoNotOptimize(Read<Format, Tree>(text));
}

template <typename Format, typename Tree>
void Save(benchmark::State& state)
{
    const Tree document = Read<Format, Tree>(MakeText<Format>());
    MemoryBuffer target; // keeps its memory, as a serializer's does
    for (auto _ : state)
    {
        target.bytes.clear();
        Write<Format>(target, document);
        benchmark::DoNotOptimize(target.bytes.data());
    }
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

} // namespace orvan::rt::bits::ttree

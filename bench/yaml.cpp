// Reading a YAML document against the bare events of the library underneath.

#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"

#include <benchmark/benchmark.h>
#include <yaml.h>

#include <string>

namespace orvan::rt
{

namespace
{

/// The settings of many materials: texts, numbers, groups and sequences.
std::string MakeText()
{
    std::string text;
    // Each material gives 19 events: 12 scalars for keys and values, 2 for the list's items, and
    // the starts and ends of two mappings and a sequence less one shared.
    for (int index = 0; index < 5000; ++index)
    {
        text += "Material" + std::to_string(index);
        text += R"(:
    Name: Wool twill, heavy
    Density: 0.37
    Stretch:
        Weft: 120
        Warp: 80
    Layers:
        - Outer
        - Lining
)";
    }
    return text;
}

void Events(benchmark::State& state)
{
    const std::string text = MakeText();
    for (auto _ : state)
    {
        yaml_parser_t parser;
        yaml_parser_initialize(&parser);
        // The parser reads from the text in place, so the text must outlive it.
        yaml_parser_set_input_string(&parser, reinterpret_cast<const unsigned char*>(text.data()),
                                     text.size());
        for (bool isAtEnd = false; !isAtEnd;)
        {
            yaml_event_t event;
            if (!yaml_parser_parse(&parser, &event))
                return state.SkipWithError(parser.problem);
            // The type has to be read before the event is deleted, which clears it.
            isAtEnd = event.type == YAML_STREAM_END_EVENT;
            yaml_event_delete(&event);
        }
        yaml_parser_delete(&parser);
    }
}

// The text, the settings and the serializer are prepared once, so that only loading is timed.
void Load(benchmark::State& state)
{
    const std::string text = MakeText();
    TagTree settings;
    bits::ttree::MergeAssign(settings, Dotted("Formats.Yaml.Loader.NodeNumberLimit"), 0);
    const auto serializer = CreateDocSerializer();
    serializer->Setup(settings);
    for (auto _ : state)
        benchmark::DoNotOptimize(serializer->Load(std::string_view(text), DocFormat::Yaml));
}

BENCHMARK(Events);
BENCHMARK(Load);

} // namespace

} // namespace orvan::rt

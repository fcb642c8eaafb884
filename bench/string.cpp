/*
 * Times const_string against std::string, and the conversions and formatting of the project
 * against std::to_chars, std::from_chars and std::snprintf. Both sides of a pair get the same
 * input and are registered next to each other, so that their lines in the report can be compared
 * directly. Inputs are made before the loop and pass through DoNotOptimize inside it, which keeps
 * the compiler from working out results in advance or dropping them.
 */
#include "runtime/bits/container/string/format.hpp"

#include <benchmark/benchmark.h>

#include <charconv>
#include <cstdio>

using namespace orvan;
using namespace orvan::rt::bits::str;

namespace
{

// The characters are local, so a const_string has to copy them to outlive this function.
template <typename Text>
Text Make(std::size_t size)
{
    const std::string characters(size, 'a');
    if constexpr (std::same_as<Text, const_string>)
        return const_string::Copy(characters);
    else
        return characters;
}

template <typename Text>
void MakeText(benchmark::State& state)
{
    const std::string characters(state.range(0), 'a');
    // Not const, so that the compiler has to expect another value after each DoNotOptimize.
    std::string_view source = characters;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(source);
        if constexpr (std::same_as<Text, const_string>)
            benchmark::DoNotOptimize(const_string::Copy(source));
        else
            benchmark::DoNotOptimize(std::string(source));
    }
}

template <typename Text>
void CopyText(benchmark::State& state)
{
    Text text = Make<Text>(state.range(0));
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(text);
        benchmark::DoNotOptimize(Text(text));
    }
}

template <typename Text>
void CompareTexts(benchmark::State& state)
{
    // Both texts have the same characters but are made separately, so a comparison of characters
    // finds no difference at which it could stop early.
    Text left = Make<Text>(state.range(0));
    Text right = Make<Text>(state.range(0));
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(left);
        benchmark::DoNotOptimize(right);
        benchmark::DoNotOptimize(left == right);
    }
}

// Common implementations of std::string keep 5 characters inside the object, while 36 need memory
// from the heap.
constexpr int kShort = 5;
constexpr int kLong = 36;
BENCHMARK_TEMPLATE(MakeText, const_string)->Arg(kShort)->Arg(kLong);
BENCHMARK_TEMPLATE(MakeText, std::string)->Arg(kShort)->Arg(kLong);
BENCHMARK_TEMPLATE(CopyText, const_string)->Arg(kShort)->Arg(kLong);
BENCHMARK_TEMPLATE(CopyText, std::string)->Arg(kShort)->Arg(kLong);
BENCHMARK_TEMPLATE(CompareTexts, const_string)->Arg(kShort)->Arg(kLong);
BENCHMARK_TEMPLATE(CompareTexts, std::string)->Arg(kShort)->Arg(kLong);

// Serves int here; the other two types have values of their own below. The 64-bit one has 19
// digits and a sign, far more than an int can hold.
template <typename Value>
constexpr Value kValue = 123456;
template <>
constexpr std::int64_t kValue<std::int64_t> = -1234567890123456789;
template <>
constexpr float kValue<float> = 12.34f;

template <typename Value>
void WriteWithCoerce(benchmark::State& state)
{
    Value value = kValue<Value>;
    std::string text;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(value);
        // Clearing usually keeps the memory, so only the first iteration has to allocate.
        text.clear();
        benchmark::DoNotOptimize(CoerceTo(text, value).data());
    }
}

template <typename Value>
void WriteWithToChars(benchmark::State& state)
{
    Value value = kValue<Value>;
    // The longest number here takes 20 characters, and std::to_chars adds no terminating zero.
    char text[32];
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(value);
        benchmark::DoNotOptimize(std::to_chars(text, std::end(text), value));
        benchmark::ClobberMemory();
    }
}

template <typename Value>
void ReadWithCoerce(benchmark::State& state)
{
    const std::string characters = Coerce<std::string>(kValue<Value>);
    std::string_view text = characters;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(text);
        benchmark::DoNotOptimize(Coerce<Value>(text));
    }
}

template <typename Value>
void ReadWithFromChars(benchmark::State& state)
{
    // Made with Coerce here as well, so that both readers get the same characters.
    const std::string characters = Coerce<std::string>(kValue<Value>);
    std::string_view text = characters;
    for (auto _ : state)
    {
        Value value{};
        benchmark::DoNotOptimize(text);
        benchmark::DoNotOptimize(std::from_chars(text.data(), text.data() + text.size(), value));
        // std::from_chars returns only a position and an error, so the number itself needs a use
        // of its own.
        benchmark::DoNotOptimize(value);
    }
}

BENCHMARK_TEMPLATE(WriteWithCoerce, int);
BENCHMARK_TEMPLATE(WriteWithToChars, int);
BENCHMARK_TEMPLATE(WriteWithCoerce, std::int64_t);
BENCHMARK_TEMPLATE(WriteWithToChars, std::int64_t);
BENCHMARK_TEMPLATE(WriteWithCoerce, float);
BENCHMARK_TEMPLATE(WriteWithToChars, float);
BENCHMARK_TEMPLATE(ReadWithCoerce, int);
BENCHMARK_TEMPLATE(ReadWithFromChars, int);
BENCHMARK_TEMPLATE(ReadWithCoerce, std::int64_t);
BENCHMARK_TEMPLATE(ReadWithFromChars, std::int64_t);
BENCHMARK_TEMPLATE(ReadWithCoerce, float);
BENCHMARK_TEMPLATE(ReadWithFromChars, float);

void FormatWithCoerce(benchmark::State& state)
{
    const_string name = const_string::Copy("Simulation");
    int step = 1234;
    std::uint64_t size = 5678901;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(step);
        benchmark::DoNotOptimize(
            CoerceFmt("Component {} finished step {} with {} bytes in use.", name, step, size));
    }
}

void FormatWithSnprintf(benchmark::State& state)
{
    const char* name = "Simulation";
    int step = 1234;
    // The type has to match %lu, which std::uint64_t doesn't on every platform.
    unsigned long size = 5678901;
    // The finished sentence has 66 characters, so it fits without being cut.
    char text[128];
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(step);
        benchmark::DoNotOptimize(std::snprintf(
            text, sizeof(text), "Component %s finished step %d with %lu bytes in use.", name, step, size));
        benchmark::ClobberMemory();
    }
}

BENCHMARK(FormatWithCoerce);
BENCHMARK(FormatWithSnprintf);

} // namespace

#include "codec/reader.hpp"
#include "codec/writer.hpp"
#include "runtime/bits/error/error.hpp"

#include <cstdlib>
#include <new>

namespace orvan::codec
{

namespace
{

void Check(const Image& image)
{
    if (image.pixels.size() != static_cast<std::size_t>(image.width) *
                                   static_cast<std::size_t>(image.height) *
                                   static_cast<std::size_t>(GetPixelSize(image.format)))
        std::abort();
}

/// Reads any bytes, and writes what was read into a file of a kind that changes with them.
void ReadAndWrite(std::string_view bytes)
{
    std::vector<Image> images;
    const auto keep = [&](Frame&& frame)
    {
        if (frame.width != frame.image.width || frame.height != frame.image.height)
            std::abort();
        Check(frame.image);
        constexpr std::size_t kMaxCount = 3;
        if (images.size() < kMaxCount)
            images.push_back(std::move(frame.image));
    };
    if (!ReadFrames(bytes, {keep, true, true}))
        if (std::optional<Image> image = ReadWithStbi(bytes))
        {
            Check(*image);
            images.push_back(std::move(*image));
        }
    constexpr std::size_t kContainerCount = 6;
    const auto container = static_cast<Container>(bytes.size() % kContainerCount);
    if (!images.empty())
        WriteFrames(container, std::move(images));
}

template <typename Action>
void Try(const Action& action)
{
    try
    {
        action();
    }
    catch (const rt::diag::RuntimeError&)
    {
    }
    catch (const std::bad_alloc&)
    {
    }
}

} // namespace

} // namespace orvan::codec

/// Less than this, and the fuzzer itself doesn't start.
extern "C" const char* __asan_default_options()
{
    return "allocator_may_return_null=1:max_allocation_size_mb=24";
}

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::codec;
    bool isLarge = false; // as the picture in a small file may be, which would only take time
    Try(
        [&]
        {
            ReadFrames({bytes, size},
                       {[&](Frame&& frame) { isLarge |= std::int64_t{frame.width} * frame.height > 1 << 16; },
                        false});
        });
    if (!isLarge)
        Try([&] { ReadAndWrite({bytes, size}); });
    return 0;
}

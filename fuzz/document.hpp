#pragma once

#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "runtime/bits/container/ttree/serialization/formats.hpp"

#include <cstdlib>
#include <optional>

namespace orvan::rt::bits::ttree
{

template <typename Options>
using Loader = TagTree(std::string_view, const Options&);
template <typename Options>
using Saver = void(ByteSink&, const TagTree&, const Options&);

/// The document that a reader makes of any bytes, or none if it refuses them in its proper way.
template <typename Options>
std::optional<TagTree> TryLoad(Loader<Options>& load, std::string_view bytes, const Options& options)
{
    try
    {
        return load(bytes, options);
    }
    catch (const diag::SerializationError&)
    {
        return std::nullopt;
    }
}

/// Reads any bytes, and makes sure that what was read survives being written and read again.
template <typename LoadOptions, typename SaveOptions>
void CheckRoundTrip(Loader<LoadOptions>& load, Saver<SaveOptions>& save, std::string_view bytes,
                    const LoadOptions& loadOptions = {}, const SaveOptions& saveOptions = {})
{
    const std::optional<TagTree> document = TryLoad(load, bytes, loadOptions);
    if (!document)
        return;
    MemoryBuffer written;
    ByteSink sink(written);
    save(sink, *document, saveOptions);
    sink.Flush();
    if (TryLoad(load, written.bytes, loadOptions) != document)
        std::abort();
}

} // namespace orvan::rt::bits::ttree

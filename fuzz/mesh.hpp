#pragma once

#include "numeric/geometry/serialization/formats.hpp"
#include "runtime/bits/error/error.hpp"

#include <new>

namespace orvan::numeric::geometry
{

/// Runs an action that may refuse its input in a proper way.
template <typename Action>
void Try(Action action)
{
    try
    {
        action();
    }
    catch (const rt::diag::Error&)
    {
    }
    catch (const std::bad_alloc&)
    {
        // A file may ask for an array of a negative size.
    }
}

/// Writes a mesh that came from anywhere in every format.
inline void SaveAll(const TagTree& mesh)
{
    using rt::bits::ttree::ByteSink;
    using Saver = void (*)(ByteSink&, const TagTree&);
    constexpr Saver kSavers[] = {SaveObj, [](ByteSink& sink, const TagTree& tree) { SaveMtl(sink, tree); },
                                 SaveHorde, SaveStanford};
    for (const Saver save : kSavers)
    {
        rt::bits::ttree::MemoryBuffer memory;
        ByteSink sink(memory);
        Try([&] { save(sink, mesh); });
    }
}

} // namespace orvan::numeric::geometry

#pragma once

#include "runtime/bits/container/ttree/serialization/formats.hpp"

// A binary document compressed with LZ4: in frames of a size and a block, or as a single block without a
// frame.

namespace orvan::rt::bits::ttree
{

/// The largest block, and so the largest limit, that the compression knows.
inline constexpr std::uint64_t kMaxArchiveBlockSize = 0x7e000000;

TagTree LoadArchive(std::string_view bytes, const ArchiveLoadOptions& options = {});

/// Writes frames, and never holds more than a few blocks of the document.
void SaveFramedArchive(ByteSink& sink, const TagTree& document, const ArchiveSaveOptions& options = {});

/// Writes a document without a frame if it is small enough, else in frames. Holds all of it in binary form.
void SaveArchive(ByteSink& sink, const TagTree& document, const ArchiveSaveOptions& options = {});

} // namespace orvan::rt::bits::ttree

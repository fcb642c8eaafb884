/*
 * Packs documents into compressed archives and unpacks them. An archive starts with a byte for its
 * kind, followed by a single LZ4 block or by frames, each a little-endian 32-bit size and a block.
 * Saving serializes the tree to binary and compresses that; loading collects the whole binary
 * document in one string before it is parsed. The blocks of a framed archive form one continued
 * stream, so they have to be unpacked in order, each right behind the output of those before it.
 */
#include "runtime/bits/container/ttree/serialization/archive.hpp"

#include "runtime/bits/container/ttree/serialization/text_format.hpp"

#include <boost/endian/buffers.hpp>
#include <lz4.h>

#include <algorithm>
#include <limits>
#include <string>

namespace orvan::rt::bits::ttree
{

namespace
{

// LZ4 takes sizes as int; blocks up to this limit can be cast without loss.
static_assert(kMaxArchiveBlockSize == LZ4_MAX_INPUT_SIZE);

constexpr char kFrameless = 0x11;
constexpr char kFramed = 0x12;

using FrameSize = boost::endian::little_uint32_buf_t;

/// The most that a block of this size takes when it is compressed; 0 if it can't be.
std::uint64_t CompressBound(std::uint64_t size)
{
    // LZ4 allows for incompressible data, so 255 bytes may take 272. The 0 for an oversized block
    // makes the comparisons and the buffer check of the callers refuse it.
    return size <= kMaxArchiveBlockSize ? LZ4_compressBound(static_cast<int>(size)) : 0;
}

/// Appends what the block holds to a document, to whose end the block may refer.
void Decompress(std::string& document, std::string_view block, std::uint64_t limit,
                const const_string& phrase)
{
    // An LZ4 match reaches back less than 64 KiB, so older output is of no use as a dictionary.
    constexpr std::size_t kReach = 65536;
    constexpr std::uint64_t kMaxRatio = 255;
    const std::size_t oldSize = document.size();
    const std::size_t reach = std::min(oldSize, kReach);
    // LZ4 can't expand a block beyond this ratio, so a block of 10 bytes claims at most 2550,
    // however high the limit is.
    const std::size_t capacity = std::min(limit, block.size() * kMaxRatio);

    document.resize(oldSize + capacity);
    // Taken after the resize, which may move the string.
    char* const target = document.data() + oldSize;
    // The dictionary is the output that ends right at `target`; for the first block it is empty. A
    // negative result means malformed input or too little capacity, which can't be told apart.
    const int size =
        LZ4_decompress_safe_usingDict(block.data(), target, static_cast<int>(block.size()),
                                      static_cast<int>(capacity), target - reach, static_cast<int>(reach));
    if (size < 0)
        ORVAN_RAISE(ArchiveLoadError, phrase);
    // Cut to what was really written, as the next block has to follow without a gap.
    document.resize(oldSize + size);
}

void DecompressFrameless(std::string& document, std::string_view block, std::uint64_t limit)
{
    if (block.size() >= CompressBound(limit))
        ORVAN_RAISE(ArchiveLoadError, "source stream is too large for frameless decompression");
    Decompress(document, block, limit, "source stream is malformed or too large for frameless decompression");
}

void DecompressFrames(std::string& document, std::string_view frames, std::uint64_t blockLimit,
                      std::uint64_t documentLimit)
{
    while (!frames.empty())
    {
        FrameSize frameSize;
        if (frames.size() < sizeof frameSize)
            ORVAN_RAISE(ArchiveLoadError, "end of range unexpected");
        std::memcpy(&frameSize, frames.data(), sizeof frameSize);
        frames.remove_prefix(sizeof frameSize);

        const std::uint32_t size = frameSize.value();
        // Checked before anything is allocated for the block.
        if (size > CompressBound(blockLimit))
            ORVAN_RAISE(ArchiveLoadError, "block size is too large", diag::ValueInfo<std::uint32_t>(size));
        if (size > frames.size())
            ORVAN_RAISE(ArchiveLoadError, "block is malformed");
        // This can't wrap around, as each earlier block was held to the room left at its time.
        const std::uint64_t room = documentLimit - document.size();
        // The phrase names the tighter limit: with 100 bytes for the document and 64 for a block,
        // the second block has only 36 left and fails on the document.
        Decompress(document, frames.substr(0, size), std::min(blockLimit, room),
                   room < blockLimit ? const_string("source stream is malformed or document is too large")
                                     : "source stream is malformed or block is too large");
        frames.remove_prefix(size);
    }
}

class Compressor
{
public:
    explicit Compressor(int acceleration) : acceleration_(acceleration)
    {
        // The state lives across calls, which lets a block refer to the one before it.
        LZ4_initStream(&state_, sizeof state_);
    }

    /// The compressed block, valid until the next call. Up to then the block itself must stay where it is,
    /// as the next one may refer to it.
    std::string_view Compress(std::string_view block, const const_string& phrase)
    {
        // With the full bound as its size the output can't run out of space. The buffer is empty
        // only for a block that is too large, since even an empty block has a bound above zero.
        compressed_.resize(CompressBound(block.size()));
        const int size = compressed_.empty()
                             ? 0
                             : LZ4_compress_fast_continue(
                                   &state_, block.data(), compressed_.data(), static_cast<int>(block.size()),
                                   static_cast<int>(compressed_.size()), acceleration_);
        if (size == 0)
            ORVAN_RAISE(ArchiveSaveError, phrase);
        return {compressed_.data(), static_cast<std::size_t>(size)};
    }

private:
    const int acceleration_;
    LZ4_stream_t state_;
    std::string compressed_;
};

/// Writes frames of what is written to it.
class FrameBuffer final : public std::streambuf
{
public:
    FrameBuffer(ByteSink& sink, const ArchiveSaveOptions& options)
        : sink_(sink),
          blockSize_(options.compressionBlockSize > 0 ? options.compressionBlockSize : kMaxArchiveBlockSize),
          compressor_(options.acceleration)
    {
        sink_.Write(kFramed);
    }

    /// Writes what is left for a last, smaller block.
    void Finish()
    {
        // A document that ends exactly at a block boundary leaves nothing here, so no empty frame
        // is written. The destructor doesn't do this: without the call the last partial block is
        // lost.
        if (!blocks_[current_].empty())
            WriteFrame();
    }

protected:
    std::streamsize xsputn(const char* text, std::streamsize size) override
    {
        // With blocks of 8 bytes and 6 in the buffer, a write of 5 puts 2 into this block, sends
        // it off and starts the next with 3. Full blocks leave at once, so there is always room
        // for progress.
        for (std::string_view rest(text, size); !rest.empty();)
        {
            std::string& block = blocks_[current_];
            const std::string_view part = rest.substr(0, blockSize_ - block.size());
            block += part;
            rest.remove_prefix(part.size());
            if (block.size() == blockSize_)
                WriteFrame();
        }
        return size;
    }

private:
    void WriteFrame()
    {
        const std::string_view compressed =
            compressor_.Compress(blocks_[current_], "block compression failed");
        const FrameSize frameSize(static_cast<std::uint32_t>(compressed.size()));
        sink_.Write({reinterpret_cast<const char*>(&frameSize), sizeof frameSize});
        sink_.Write(compressed);

        // The block just compressed stays intact in the other buffer for the next one to refer to;
        // the one cleared here is a block older.
        current_ = 1 - current_;
        blocks_[current_].clear();
    }

    ByteSink& sink_;
    const std::uint64_t blockSize_;
    Compressor compressor_;
    std::string blocks_[2]; // the one being filled, and the one before
    int current_ = 0;
};

} // namespace

TagTree LoadArchive(std::string_view bytes, const ArchiveLoadOptions& options)
{
    std::string document;
    const auto decompress = [&]
    {
        if (bytes.empty())
            ORVAN_RAISE(ArchiveLoadError, "source stream is empty");
        const std::string_view content = bytes.substr(1);
        // Zero stands for no limit.
        const std::uint64_t documentLimit = options.limits.unpackedSize > 0
                                                ? options.limits.unpackedSize
                                                : std::numeric_limits<std::uint64_t>::max();
        if (bytes.front() == kFrameless)
            DecompressFrameless(document, content,
                                std::min(options.framelessDecompressionLimit, documentLimit));
        else if (bytes.front() == kFramed)
            DecompressFrames(document, content, options.decompressionBlockSizeLimit, documentLimit);
        else
            ORVAN_RAISE(ArchiveLoadError, "source stream is malformed");
    };
    ReadOn(options.limits, decompress);
    return LoadBinary(document, options.limits);
}

void SaveFramedArchive(ByteSink& sink, const TagTree& document, const ArchiveSaveOptions& options)
{
    FrameBuffer frames(sink, options);
    ByteSink binary(frames);
    SaveBinary(binary, document, options.binary);
    // The order matters: bytes that reach `frames` only after Finish would stay in an unwritten
    // block.
    binary.Flush();
    frames.Finish();
}

void SaveArchive(ByteSink& sink, const TagTree& document, const ArchiveSaveOptions& options)
{
    // The size decides on the kind of archive, so the whole binary document is built first.
    MemoryBuffer memory;
    ByteSink binary(memory);
    SaveBinary(binary, document, options.binary);
    binary.Flush();

    if (memory.bytes.size() <= options.framelessCompressionLimit)
    {
        sink.Write(kFrameless);
        // The temporary compressor owns the bytes and lives until the end of this statement, long
        // enough for the write.
        sink.Write(Compressor(options.acceleration).Compress(memory.bytes, "frameless compression failed"));
    }
    else
    {
        FrameBuffer frames(sink, options);
        frames.sputn(memory.bytes.data(), static_cast<std::streamsize>(memory.bytes.size()));
        frames.Finish();
    }
}

} // namespace orvan::rt::bits::ttree

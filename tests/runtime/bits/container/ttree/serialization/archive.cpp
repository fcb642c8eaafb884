/*
 * Checks the compressed form of documents, which starts with \x11 for a single block without a
 * frame or with \x12 for a series of blocks that each follow their size. Helpers save to a string
 * and build documents of an exact binary size, so the tests can stand right on the borders between
 * the forms and between block counts. Loading is checked by round trips, by damaged input and by
 * limits set to the last value that works and the first that doesn't.
 */
#include "runtime/bits/container/ttree/serialization/archive.hpp"

#include "tests/support/document.hpp"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace orvan::rt::bits::ttree
{

namespace
{

using namespace std::string_view_literals;

std::string Saved(const TagTree& document, const ArchiveSaveOptions& options = {})
{
    return Written([&](ByteSink& sink) { SaveArchive(sink, document, options); });
}

std::string SavedFramed(const TagTree& document, const ArchiveSaveOptions& options = {})
{
    return Written([&](ByteSink& sink) { SaveFramedArchive(sink, document, options); });
}

/// A document whose binary form has this size.
TagTree Sized(std::size_t size)
{
    // The colon before the payload takes one byte, so the size must be at least 1.
    return TagTree(Array<char>(size - 1, 'x'));
}

// Zero lifts the length limit for plain payloads. Otherwise a long payload would get a length in
// front, and Sized would be off by those bytes.
constexpr ArchiveSaveOptions kPlain{.binary{.charPayloadLimit = 0}};

int CountFrames(std::string_view archive)
{
    int count = 0;
    // Skips the leading mark, then goes from one four-byte size to the next. The size may stand at
    // any address, so it is copied out instead of being read through a pointer.
    for (std::size_t position = 1; position < archive.size(); ++count)
    {
        std::uint32_t size;
        std::memcpy(&size, archive.data() + position, sizeof size);
        position += sizeof size + size;
    }
    return count;
}

std::string RefusalOf(std::string_view bytes, const ArchiveLoadOptions& options = {})
{
    return orvan::RefusalOf([&] { LoadArchive(bytes, options); });
}

} // namespace

TEST(Archive, SmallDocumentsNeedNoFrame)
{
    // The null byte belongs to the archive, and the suffix keeps it in the view.
    EXPECT_EQ(Saved(TagTree()), "\x11\0"sv);
    EXPECT_EQ(Saved(Tree("a=b")), "\x11\x50(a:b)");
    EXPECT_EQ(SavedFramed(TagTree()), "\x12");
    // The size 6 covers the byte \x50 and the five characters of (a:b). An empty document has no
    // frame at all, only the mark.
    EXPECT_EQ(SavedFramed(Tree("a=b")), "\x12\6\0\0\0\x50(a:b)"sv);
    for (const char* archive : {"\x11\x50(a:b)", "\x12"})
        EXPECT_EQ(LoadArchive(archive), *archive == '\x11' ? Tree("a=b") : TagTree());

    // A document of 16384 bytes is the largest that goes without a frame. One byte more gives the
    // same output as the framed writer.
    EXPECT_EQ(Saved(Sized(16384), kPlain).front(), '\x11');
    EXPECT_EQ(Saved(Sized(16385), kPlain), SavedFramed(Sized(16385), kPlain));
}

TEST(Archive, FramesHoldFullBlocksOfTheDocument)
{
    // Two full blocks aren't followed by an empty one, while a single byte more needs a third.
    EXPECT_EQ(CountFrames(SavedFramed(Sized(2 * 8192), kPlain)), 2);
    EXPECT_EQ(CountFrames(SavedFramed(Sized(2 * 8192 + 1), kPlain)), 3);
}

TEST(Archive, AnyDocumentSurvives)
{
    const TagTree awkward = AwkwardDocument();
    EXPECT_EQ(LoadArchive(Saved(awkward)), awkward);

    // Blocks refer to the ones before them, and some can't be compressed.
    std::minstd_rand random;
    TagTree large;
    std::string payload;
    for (int index = 0; index < 300; ++index)
    {
        // The text grows by 500 random bytes every third round, and each child takes it from 100
        // bytes further on. Neighbouring payloads thus repeat much of each other, also across
        // blocks, though the bytes themselves are random.
        if (index % 3 == 0)
            std::generate_n(std::back_inserter(payload), 500, random);
        large.Append("", TagTree(Array<char>(std::string_view(payload).substr(index * 100))));
    }
    for (const std::uint64_t blockSize : {100, 8192, 16384, 100'000, 0})
    {
        const std::string archive = SavedFramed(large, {.compressionBlockSize = blockSize});
        ArchiveLoadOptions options;
        // Blocks above the reader's default limit, and those written with the size 0, load only
        // when the limit is raised.
        if (blockSize == 0 || blockSize > options.decompressionBlockSizeLimit)
            options.decompressionBlockSizeLimit = kMaxArchiveBlockSize;
        EXPECT_TRUE(LoadArchive(archive, options) == large) << blockSize;
    }
}

TEST(Archive, RefusesDamagedArchives)
{
    // The size after \x12 takes four bytes, so "\x12\1\0\0" ends inside it. In "\x11\x10(" the
    // block itself can be unpacked, and it is the document "(" in it that gets refused.
    const struct
    {
        std::string_view bytes;
        std::string_view refusal;
    } cases[] = {
        {"", "source stream is empty"},
        {"(a)", "source stream is malformed"},
        {"\x11", "source stream is malformed or too large for frameless decompression"},
        {"\x11\x50(a", "source stream is malformed or too large for frameless decompression"},
        {"\x11\x10(", "closing bracket expected"},
        {"\x12\1\0\0"sv, "end of range unexpected"},
        {"\x12\2\0\0\0\0"sv, "block is malformed"},
        {"\x12\2\0\0\0\x50("sv, "source stream is malformed or block is too large"},
        {"\x12\0\0\0\0"sv, "source stream is malformed or block is too large"},
        {"\x12\xFF\xFF\xFF\xFF"sv, "block size is too large"},
        // A reference to what is before the document.
        {"\x12\7\0\0\0\x10(\7\0\x10)x"sv, "source stream is malformed or block is too large"},
    };

    for (const auto& [bytes, refusal] : cases)
        EXPECT_EQ(RefusalOf(bytes), refusal);
}

TEST(Archive, KeepsToItsLimits)
{
    const std::string frameless = Saved(Sized(1000), kPlain);
    // A limit equal to the size of the document is enough. Zero doesn't mean unlimited here but
    // refuses the document like 999 does.
    EXPECT_EQ(RefusalOf(frameless, {.framelessDecompressionLimit = 1000}), "");
    for (const std::uint64_t limit : {std::uint64_t{999}, std::uint64_t{0}})
    {
        EXPECT_EQ(RefusalOf(frameless, {.framelessDecompressionLimit = limit}),
                  "source stream is malformed or too large for frameless decompression");
    }
    // The limit itself is too high, so even this small document is refused.
    EXPECT_EQ(RefusalOf(frameless, {.framelessDecompressionLimit = kMaxArchiveBlockSize + 1}),
              "source stream is too large for frameless decompression");

    const std::string framed = SavedFramed(Sized(8192), kPlain);
    EXPECT_EQ(RefusalOf(framed, {.decompressionBlockSizeLimit = 8192}), "");
    EXPECT_EQ(RefusalOf(framed, {.decompressionBlockSizeLimit = 8191}),
              "source stream is malformed or block is too large");

    // Each block is small enough, but there may be any number of them.
    const std::string large = SavedFramed(Sized(100'000), kPlain);
    // This limit counts the bytes of all blocks together.
    EXPECT_EQ(RefusalOf(large, {.limits{.unpackedSize = 100'000}}), "");
    EXPECT_EQ(RefusalOf(large, {.limits{.unpackedSize = 99'999}}),
              "source stream is malformed or document is too large");
    EXPECT_EQ(RefusalOf(Saved(Tree("a{b{c}}")), {.limits{.depth = 2}}), "depth limit exceeded, value 3");
}

} // namespace orvan::rt::bits::ttree

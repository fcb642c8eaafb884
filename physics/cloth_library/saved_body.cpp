/*
 * Turns a SavedBody into one block of chars and back. Saving puts the non-empty arrays under their
 * tags in a binary document and sets a fixed header with the document's length and checksum before
 * it. Loading checks the header, then parses the document, then checks that the arrays' sizes
 * agree. Both directions walk the same tag list, so a tag can't stand for different members in
 * them. The salt lies outside of the checksummed bytes, so it may change after saving and the
 * chunk still loads.
 */
#include "physics/cloth_library/saved_body.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/random.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"

namespace orvan::physics::rir
{

namespace
{

constexpr char kMagic[] = {'R', 'I', 'R', 'M'};

// Copied bytewise into and out of chunks, so the order and sizes of these fields are the format
// itself.
struct Header
{
    char magic[4];
    std::uint32_t version;
    char salt[8][4];
    std::uint64_t size;
    std::uint64_t checksum;
};

// 4 + 4 + 32 + 8 + 8 = 56: the 64-bit fields start at 40, so no padding gets into the format.
static_assert(sizeof(Header) == 56);

/// Calls visit(tag, array) for each array of a body.
template <typename AnyBody, typename Visit>
void ForEachArray(AnyBody& body, const Visit& visit)
{
    // Tags are what chunks are read by: with one renamed, older chunks would load with that array
    // empty.
    visit("Triangles", body.triangles);
    visit("Positions", body.positions);
    visit("FirstPositions", body.firstPositions);
    visit("Velocities", body.velocities);
    visit("Weldings", body.weldings);
    visit("Materials", body.materials);
    visit("Snaps", body.snaps);
    visit("BraceDistances", body.braceDistances);
    visit("BraceCoefficients", body.braceCoefficients);
    visit("BoneIndices", body.boneIndices);
    visit("BoneWeights", body.boneWeights);
    visit("SourcePositions", body.sourcePositions);
    visit("Lengths", body.lengths);
    visit("Fasteners", body.fasteners);
    visit("FastenersStates", body.fastenersStates);
    visit("Pleats", body.pleats);
    visit("PleatsAngles", body.pleatsAngles);
    visit("Loads", body.loads);
}

[[noreturn]] void RaiseInvalid(const const_string& phrase)
{
    ORVAN_RAISE(rt::diag::SerializationError, phrase);
}

void CheckSizes(const SavedBody& body)
{
    const std::size_t verticesNum = body.positions.size();
    const auto check = [](const auto& array, std::size_t size)
    {
        if (array.size() != size)
            RaiseInvalid("material data is incomplete");
    };
    check(body.velocities, verticesNum);
    check(body.materials, verticesNum);
    check(body.snaps, verticesNum);
    check(body.braceDistances, verticesNum);
    check(body.braceCoefficients, verticesNum);
    // Cloth has weldings and lengths but no first positions, and other bodies the reverse. A cloth
    // of 10 triangles needs 30 lengths.
    check(body.firstPositions, body.IsCloth() ? 0 : verticesNum);
    check(body.weldings, body.IsCloth() ? verticesNum : 0);
    check(body.lengths, body.IsCloth() ? 3 * body.triangles.size() : 0);
    check(body.fastenersStates, body.fasteners.size());
    check(body.pleatsAngles, body.pleats.size());
}

} // namespace

Array<char> SaveBody(const SavedBody& body)
{
    TagTree document;
    MergeAssign(document, "Properties", Array<MaterialProperties>{body.properties});
    ForEachArray(body,
                 [&](const char* tag, const auto& array)
                 {
                     // LoadBody finds no node for an array that was left out and keeps it empty,
                     // so nothing is lost.
                     if (!array.empty())
                         MergeAssign(document, tag, array);
                 });
    const std::string bytes = std::move(rt::CreateDocSerializer()->Save(document, rt::DocFormat::Binary));

    Header header = {.magic = {},
                     .version = SavedBody::kVersion,
                     .salt = {},
                     .size = bytes.size(),
                     .checksum = HashText(bytes)};
    std::ranges::copy(kMagic, header.magic);
    Array<char> chunk(sizeof(Header) + bytes.size());
    std::memcpy(chunk.data(), &header, sizeof(Header));
    std::ranges::copy(bytes, chunk.begin() + sizeof(Header));
    return chunk;
}

SavedBody LoadBody(std::span<const char> chunk)
{
    Header header;
    // Must come before the copy, which reads a whole header.
    if (chunk.size() < sizeof(Header))
        RaiseInvalid("material data is too short");
    std::memcpy(&header, chunk.data(), sizeof(Header));
    if (!std::ranges::equal(header.magic, kMagic) || header.version != SavedBody::kVersion)
        RaiseInvalid("material data has another format");
    const std::string_view bytes(chunk.data() + sizeof(Header), chunk.size() - sizeof(Header));
    // The size must match exactly, so bytes appended to a chunk are refused like missing ones,
    // before anything is parsed.
    if (bytes.size() != header.size || HashText(bytes) != header.checksum)
        RaiseInvalid("material data is damaged");

    TagTree document = rt::CreateDocSerializer()->Load(bytes, rt::DocFormat::Binary);
    SavedBody body;
    body.properties = Fetch<const MaterialProperties&>(document, "Properties");
    ForEachArray(body,
                 [&](const char* tag, auto& array)
                 {
                     using Elements = std::remove_reference_t<decltype(array)>;
                     if (TagTree* const node = Find(document, tag))
                         array = std::move(Fetch<Elements>(*node));
                 });
    CheckSizes(body);
    return body;
}

void Salt(std::span<char> chunk)
{
    if (chunk.size() < sizeof(Header))
        return;
    auto* const header = reinterpret_cast<Header*>(chunk.data());
    for (auto& word : header->salt)
    {
        word[3] = word[0];
        rt::bits::os::FillRandom(&word[0], 1);
    }
}

std::size_t GetSignedSize(std::size_t chunkSize)
{
    constexpr std::size_t kLeast = 4096;
    constexpr std::size_t kMost = 65536;
    // A quarter of the chunk within the bounds, but no more than there is: 100000 gives 25000,
    // 10000 gives 4096, 1000000 gives 65536, and 3000 gives 3000.
    return std::min(std::clamp(chunkSize / 4, kLeast, kMost), chunkSize);
}

} // namespace orvan::physics::rir

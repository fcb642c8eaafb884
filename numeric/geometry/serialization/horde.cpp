/*
 * Turns Horde3D geometry bytes into a mesh document and back. Both directions walk one table of
 * vertex streams, which ties an id in the file to a place in the mesh, a stored type and a scale.
 * Reading consumes a view from front to back, so each step relies on the ones before it having
 * taken exactly their bytes. Writing first checks the mesh, then emits the same order: signature,
 * version, joints, streams, triangle indices.
 */
#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/error/error.hpp"

#include <bitset>
#include <cstring>
#include <functional>
#include <tuple>

namespace orvan::numeric::geometry
{

using namespace rt;
using namespace rt::bits::ttree;

namespace
{

constexpr std::string_view kSignature = "H3DG";
constexpr int kVersion = 5;

/// A kind of vertex stream: where a mesh has it, and what the file has for each element. Numbers that are
/// stored as integers are multiples of 1 / scale.
template <typename Stored, typename Path>
struct Stream
{
    // Also the stream's bit in WrittenStreams, so it must stay below the number of table rows.
    int id;
    Path path;
    // Goes into the ParseError when the element size in the file isn't that of Stored.
    const_string sizeError;
    // Has no effect where the mesh holds the stored type itself, since Decode and Encode then pass
    // elements through.
    float scale;
};

// Stored has to be named by the caller, while Path is deduced; the path's type in turn carries the
// element type of the mesh.
template <typename Stored, typename Path>
constexpr Stream<Stored, Path> MakeStream(int id, const Path& path, const const_string& sizeError,
                                          float scale = 1)
{
    return {id, path, sizeError, scale};
}

using Shorts3 = sda::Vector<3, short>;

// SelectStreams addresses these rows by number, so an id can't change here alone.
constexpr std::tuple kVertexStreams = {
    MakeStream<Vector3>(0, kPositions, "invalid vertex element size"),
    MakeStream<Shorts3>(1, kNormals, "invalid normal element size", 32767),
    MakeStream<Shorts3>(2, kTangents, "invalid tangent element size", 32767),
    MakeStream<Shorts3>(3, kBitangents, "invalid bitangent element size", 32767),
    MakeStream<Bytes4>(4, kBoneIndices, "invalid joint indices element size"),
    MakeStream<Bytes4>(5, kBoneWeights, "invalid joint weights element size", 255),
    MakeStream<Vector2>(6, kUv0s, "invalid uv element size"),
    MakeStream<Vector2>(7, kUv1s, "invalid uv element size"),
};
using WrittenStreams = std::bitset<std::tuple_size_v<decltype(kVertexStreams)>>;

// With scale 255, a stored weight of 51 becomes about 0.2.
template <typename Element, typename Stored>
Element Decode(const Stored& stored, float scale)
{
    if constexpr (std::is_same_v<Element, Stored>)
        return stored;
    else
        return Map([unit = 1 / scale](auto number) { return static_cast<float>(number) * unit; }, stored);
}

template <typename Stored, typename Element>
Stored Encode(const Element& element, float scale)
{
    if constexpr (std::is_same_v<Element, Stored>)
        return element;
    else
    {
        // What is out of range keeps its lowest bits.
        using Number = decltype(Stored::x);
        // The fraction is cut off, not rounded: a normal's 0.5 gives 16383.5 and is stored as
        // 16383. The range is tested first because converting a float that doesn't fit an int is
        // undefined; NaN fails the test too and becomes 0.
        return Map(
            [scale](float number)
            {
                const float product = number * scale;
                return static_cast<Number>(std::abs(product) < 0x1p31f ? static_cast<int>(product) : 0);
            },
            element);
    }
}

// Reads one file and is then used up, as Read moves the mesh out. It keeps a view of the caller's
// bytes, which must stay alive until Read returns.
class Reader
{
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}

    TagTree Read()
    {
        if (!rest_.starts_with(kSignature))
            ORVAN_RAISE(diag::ParseError, "horde signature mismatch");
        rest_.remove_prefix(kSignature.size());
        if (ReadInteger() != kVersion)
            ORVAN_RAISE(diag::ParseError, "unsupported horde geometry version");

        // A file without joints gets no inverse bind pose at all, rather than an empty one.
        if (const int jointsNum = ReadInteger(); jointsNum != 0)
            MergeAssign(mesh_, kInverseBindPose,
                        ReadArray<Srt, InverseBindPoseTag, Matrix44>(jointsNum, sda::SrtFromMatrix));
        const int streamsNum = ReadInteger();
        const int verticesNum = ReadInteger();
        // A negative number of streams goes on to the end of the file.
        for (std::int64_t stream = 0; stream != streamsNum; ++stream)
            ReadStream(verticesNum);
        // The file counts corners, so 12 stands for 4 triangles; a remainder of the division is
        // dropped. The indices aren't compared with the number of vertices, and bytes behind them
        // stay unread.
        MergeAssign(mesh_, kTriangles,
                    ReadArray<Triangle, TrianglesTag, Triangle>(ReadInteger() / 3, std::identity()));
        return std::move(mesh_);
    }

private:
    void ReadStream(int verticesNum)
    {
        const int id = ReadInteger();
        const int elementSize = ReadInteger();
        // Tries the rows in turn and stops at the first with this id. The comma makes a finished
        // read count as true, which ends the search.
        const bool isKnown = std::apply(
            [&](const auto&... stream)
            { return ((stream.id == id && (ReadStream(stream, elementSize, verticesNum), true)) || ...); },
            kVertexStreams);
        // An unknown stream is stepped over by its declared size, so that the next id is read from
        // the right place. The product is formed in 64 bits because two large ints would overflow.
        if (!isKnown)
            Take(std::int64_t{elementSize} * verticesNum);
    }

    // The path's type supplies Element and Meaning, so the array always fits the place where it is
    // merged.
    template <typename Stored, std::size_t Count, typename Element, typename Meaning>
    void ReadStream(const Stream<Stored, TypedPath<Count, Array<Element, Meaning>>>& stream, int elementSize,
                    int verticesNum)
    {
        if (elementSize != sizeof(Stored))
            ORVAN_RAISE(diag::ParseError, stream.sizeError);
        MergeAssign(mesh_, stream.path,
                    ReadArray<Element, Meaning, Stored>(verticesNum, [&](const Stored& stored)
                                                        { return Decode<Element>(stored, stream.scale); }));
    }

    /// Makes room only for what is there. A negative count asks for more than any memory has.
    template <typename Element, typename Meaning, typename Stored, typename Convert>
    Array<Element, Meaning> ReadArray(int count, Convert convert)
    {
        const char* source = Take(std::int64_t{std::max(count, 0)} * sizeof(Stored));
        Array<Element, Meaning> elements(static_cast<std::size_t>(count));
        for (Element& element : elements)
        {
            Stored stored;
            // The source may start at any address, so the bytes are copied instead of being read
            // through a cast pointer.
            std::memcpy(&stored, source, sizeof(stored));
            element = convert(stored);
            source += sizeof(stored);
        }
        return elements;
    }

    int ReadInteger()
    {
        int value;
        std::memcpy(&value, Take(sizeof(value)), sizeof(value));
        return value;
    }

    // Every read goes through here, which makes this the one bounds check. The sign is tested
    // before the cast, since a negative size would turn into a huge unsigned one. The result
    // points into the caller's bytes.
    const char* Take(std::int64_t size)
    {
        if (size < 0 || static_cast<std::uint64_t>(size) > rest_.size())
            ORVAN_RAISE(diag::ParseError, "end of stream unexpected");
        const char* const bytes = rest_.data();
        rest_.remove_prefix(static_cast<std::size_t>(size));
        return bytes;
    }

    std::string_view rest_;
    TagTree mesh_;
};

template <typename Value>
void Write(ByteSink& sink, const Value& value)
{
    // The value goes out as it lies in memory, in the machine's byte order, just as the reader
    // copies it back.
    sink.Write({reinterpret_cast<const char*>(&value), sizeof(value)});
}

// Narrows to int because ReadInteger takes exactly that many bytes; a wider count would shift
// everything behind it.
void WriteInteger(ByteSink& sink, std::size_t value)
{
    Write(sink, static_cast<int>(value));
}

// The head is id, then element size, as ReadStream expects. The number of elements isn't repeated
// here: it stands once before all streams, so each must have one element per vertex.
template <typename Stored, std::size_t Count, typename Element, typename Meaning>
void WriteStream(ByteSink& sink, const TagTree& mesh,
                 const Stream<Stored, TypedPath<Count, Array<Element, Meaning>>>& stream)
{
    WriteInteger(sink, stream.id);
    WriteInteger(sink, sizeof(Stored));
    for (const Element& element : Fetch(mesh, stream.path))
        Write(sink, Encode<Stored>(element, stream.scale));
}

/// The streams that make sense on their own: a tangent frame and a skin have two each.
WrittenStreams SelectStreams(const TagTree& mesh)
{
    const bool hasTangents = TryFetch(mesh, kTangents) && TryFetch(mesh, kBitangents);
    const bool hasSkin = TryFetch(mesh, kBoneIndices) && TryFetch(mesh, kBoneWeights);
    WrittenStreams streams;
    // SaveHorde has fetched the positions by now and would have raised without them.
    streams[0] = true;
    streams[1] = TryFetch(mesh, kNormals);
    streams[2] = streams[3] = hasTangents;
    streams[4] = streams[5] = hasSkin;
    streams[6] = TryFetch(mesh, kUv0s);
    return streams;
}

std::size_t CountBones(const TagTree& mesh)
{
    // One bit for each value of a byte, so no index can fall outside. A bone named by several
    // vertices counts once.
    std::bitset<256> bones;
    // Map serves only to visit the four indices; the lambda hands each one back because Map builds
    // a result from them.
    for (const Bytes4& indices : Fetch(mesh, kBoneIndices))
        Map([&](unsigned char bone) { return bones.set(bone), bone; }, indices);
    return bones.count();
}

} // namespace

TagTree LoadHorde(std::string_view bytes)
{
    return Reader(bytes).Read();
}

void SaveHorde(ByteSink& sink, const TagTree& mesh)
{
    const std::size_t verticesNum = Fetch(mesh, kPositions).size();
    const auto& triangles = Fetch(mesh, kTriangles);
    // All checks come before the first write, so a mesh that is refused leaves the sink untouched.
    CheckIndices(Fetch(mesh, kIndices), verticesNum);

    const WrittenStreams streams = SelectStreams(mesh);
    // The check and the writing share this selection, which also gives the announced count; a
    // stream written without being counted would make a reader take its head for the triangles.
    const auto forEachStream = [&](auto action)
    {
        std::apply([&](const auto&... stream) { ((streams[stream.id] ? action(stream) : void()), ...); },
                   kVertexStreams);
    };
    forEachStream(
        [&](const auto& stream)
        {
            // An empty stream is present and therefore selected, so it is refused here unless the
            // mesh has no vertices.
            const std::size_t size = Fetch(mesh, stream.path).size();
            if (size != verticesNum)
                ORVAN_RAISE(PayloadError, "array size is incompatible", QueryInfo(Path(stream.path).ToText()),
                            diag::SizeInfo(size));
        });

    sink.Write(kSignature);
    WriteInteger(sink, kVersion);
    // Bits 4 and 5 are set together, so bone indices are present whenever this one is.
    const std::size_t jointsNum = streams[4] ? CountBones(mesh) : 0;
    WriteInteger(sink, jointsNum);
    for (std::size_t joint = 0; joint < jointsNum; ++joint)
        Write(sink, ToMatrix(Srt()));

    WriteInteger(sink, streams.count());
    WriteInteger(sink, verticesNum);
    forEachStream([&](const auto& stream) { WriteStream(sink, mesh, stream); });

    // Counts corners, the unit that the reader divides by 3: two triangles are announced as 6.
    WriteInteger(sink, triangles.size() * 3);
    for (const Triangle& triangle : triangles)
        Write(sink, triangle);
    WriteInteger(sink, 0); // morph targets
}

} // namespace orvan::numeric::geometry

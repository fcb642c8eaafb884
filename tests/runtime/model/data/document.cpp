/*
 * Checks that typed values put into a tag tree come back as expected, and that whatever doesn't
 * fit is refused or replaced. Fetch throws, TryFetch gives null, FetchOr gives a fallback and
 * FetchResized makes the node fit, and the cases set these against each other on the same tree. A
 * value lies in a node either as raw bytes or as text, depending on the type that is asked for.
 * The registry case uses the same calls for objects, which are found by their type once they are
 * registered.
 */
#include "runtime/model/data/document.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/object.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::ttree
{

namespace
{

// Declared but not defined: it is a mere template argument that makes Positions a type of its own.
struct PositionsTag;

struct Vector3
{
    // Three floats take 12 bytes, so the sizes of payloads below are multiples of 12.
    float x, y, z;
};

using Positions = Array<Vector3, PositionsTag>;

TagTree Leaf(std::string_view text)
{
    return TagTree(Array<char>(text));
}

template <typename Action>
std::string ErrorOf(Action action)
{
    try
    {
        action();
        return "none";
    }
    catch (const PayloadError& error)
    {
        // get_error_info gives null for an info that isn't attached, so the errors compared here
        // have to carry both a phrase and a target.
        return std::string(*boost::get_error_info<diag::PhraseInfo>(error)) + ", " +
               std::string(*boost::get_error_info<diag::TargetInfo>(error));
    }
}

} // namespace

TEST(Document, ArraysAreStoredAndReadWithoutACopy)
{
    const auto path = Tag("Streams") / "Vertices" / "Positions";
    TagTree mesh;
    Positions positions{{1, 2, 3}, {4, 5, 6}};
    // The address is taken before the move. Finding it again in the tree shows that the buffer
    // itself has changed hands.
    const Vector3* const storage = positions.data();
    MergeAssign(mesh, path, std::move(positions));
    EXPECT_TRUE(positions.empty());
    EXPECT_EQ(Fetch<Positions>(mesh, path).data(), storage);

    Fetch<Positions>(mesh, path)[1].y = 7;
    const TagTree& constMesh = mesh;
    const auto view = Fetch<ArrayView<const Vector3, PositionsTag>>(constMesh, path);
    ASSERT_EQ(view.size(), 2u);
    EXPECT_EQ(view[1].y, 7);

    // Growing from two elements to three keeps the old ones and leaves 3 * 12 = 36 bytes in the
    // node.
    Positions& resized = FetchResized<Positions>(mesh, path, 3);
    EXPECT_EQ(Resolve(mesh, path).payload.size(), 36u);
    EXPECT_EQ(resized[1].y, 7);
    // Three characters are no multiple of 12 bytes, so TryFetch gives null, while FetchResized
    // makes two elements of the node all the same.
    Assign(Resolve(mesh, path), "odd");
    EXPECT_EQ(TryFetch<Positions>(constMesh, path), nullptr);
    EXPECT_EQ(FetchResized<Positions>(mesh, path, 2).size(), 2u);
    EXPECT_EQ(FetchResized<Positions>(mesh, "new", 0).size(), 0u);
}

TEST(Document, PayloadsThatDontFitAreRefused)
{
    // Ten bytes are neither a whole number of 4-byte elements nor a single float.
    TagTree node = Leaf("1234567890");
    EXPECT_EQ(ErrorOf([&] { Fetch<Array<int>>(node); }), "array size is incompatible, int");
    EXPECT_EQ(ErrorOf([&] { Fetch<ArrayView<const float>>(node); }), "array size is incompatible, float");
    EXPECT_EQ(ErrorOf([&] { Fetch<const float&>(node); }), "value size is incompatible, float");
    // Asked for by value, a float is parsed from text. The const reference above wants the raw
    // bytes instead.
    node = Leaf("0.5");
    EXPECT_EQ(Fetch<float>(node), 0.5f);
    // The whole payload has to be the number: blanks on either side, a fraction or no text at all
    // refuse an int.
    for (const char* text : {"", " 12", "12 ", "1.5"})
    {
        node = Leaf(text);
        EXPECT_EQ(ErrorOf([&] { Fetch<int>(node); }), "payload coercion failed, int") << text;
    }
    EXPECT_THROW(Fetch<int>(node, "missing"), NavigationError);
}

TEST(Document, TypedPathsStoreWhatTheyRead)
{
    constexpr auto kArray = Typed<Positions>(Tag("a") / "b");
    constexpr auto kBinary = Typed<const float&>(Tag("binary"));
    constexpr auto kText = Typed<float>(Tag("text"));

    TagTree tree;
    MergeAssign(tree, kArray, Positions{{1, 2, 3}});
    // The same 0.5f is stored twice: as its bytes under the reference type, and as the text "0.5"
    // under the plain type.
    MergeAssign(tree, kBinary, 0.5f);
    MergeAssign(tree, kText, 0.5f);
    EXPECT_EQ(FetchResized(tree, kArray, 2)[0].z, 3);
    EXPECT_EQ(TryFetch(tree, kArray)->size(), 2u);
    EXPECT_EQ(Fetch(tree, kBinary), 0.5f);
    EXPECT_EQ(Fetch(tree, kText), 0.5f);
    EXPECT_EQ(Fetch<const_string>(tree, kText), "0.5");

    Positions positions{{4, 5, 6}};
    // Two children named "a" leave the first step of the path without a unique target, so the call
    // throws before it moves from the array.
    TagTree ambiguous = Tree("a, a");
    EXPECT_THROW(MergeAssign(ambiguous, kArray, std::move(positions)), NavigationError);
    EXPECT_EQ(positions.size(), 1u) << "nothing took the array";

    EXPECT_EQ(*TryFetch(tree, kBinary), 0.5f);
    // "1.5" has three bytes where the raw float needs four, so TryFetch gives null.
    Assign(Resolve(tree, kBinary), "1.5");
    EXPECT_EQ(TryFetch(tree, kBinary), nullptr);
}

TEST(Document, SettingsFallBackWhenTheyAreMissingAmbiguousOrWrong)
{
    // "True" isn't read as a bool and "twice" is ambiguous, so both give the fallback. "empty"
    // exists, so its empty text wins over the fallback.
    const TagTree settings = Tree("flag=true, no=True, count=12, text=abc, twice=1, twice=2, empty");
    EXPECT_EQ(FetchOr(settings, "flag", false), true);
    EXPECT_EQ(FetchOr(settings, "no", false), false);
    EXPECT_EQ(FetchOr(settings, "count", 5u), 12u);
    EXPECT_EQ(FetchOr(settings, "text", 5u), 5u);
    EXPECT_EQ(FetchOr(settings, "twice", 5u), 5u);
    EXPECT_EQ(FetchOr<const_string>(settings, "empty", "x"), "");
    EXPECT_EQ(FetchOr<const_string>(settings, "missing", "x"), "x");

    constexpr NamedValue<int> kNames[] = {{"abc", 1}, {"d", 2}};
    EXPECT_EQ(FetchNameOr(settings, "text", kNames, "mode coercion failed", 0), 1);
    EXPECT_EQ(FetchNameOr(settings, "missing", kNames, "mode coercion failed", 0), 0);
    // A missing name gives the fallback, but a present one that isn't in the table, here "true",
    // throws.
    EXPECT_THROW(FetchNameOr(settings, "flag", kNames, "mode coercion failed", 0), diag::CastError);
}

TEST(Document, ValuesAreStoredAsText)
{
    TagTree tree;
    DocComposer{tree}("literal", "1234567")("flag", true)("port", std::uint16_t{80})("half", 0.5f)("tree",
                                                                                                   Tree("a"));
    EXPECT_EQ(tree, Tree("literal=1234567, flag=true, port=80, half=0.5, tree{a}"));
    // The composer doesn't overwrite: "port" is there already. MergeAssign below does, and keeps
    // the child "a".
    EXPECT_THROW(DocComposer{tree}("port", 1), NavigationError);
    MergeAssign(tree, "tree", -12);
    EXPECT_EQ(ToText(*Find(tree, "tree")), "=-12{a}");
}

TEST(Document, DurationsAreTheSumOfTheirUnits)
{
    using namespace std::chrono;

    // Each unit is converted before it is added: 999 us and 999999 ns are 0 ms each, hence 0 and
    // not 1. Unreadable and repeated units don't count, and a sum that is too large stops at the
    // limit of the 64-bit count.
    const struct
    {
        const char* tree;
        std::int64_t nanoseconds;
        std::int64_t milliseconds;
    } cases[] = {
        {"Seconds=2, Milliseconds=500", 2'500'000'000, 2'500},
        {"Minutes=-1, Seconds=90", 30'000'000'000, 30'000},
        {"Microseconds=999, Nanoseconds=999999", 1'998'999, 0},
        {"Seconds=+3, Minutes=3000000000, Hours=1s", 3'000'000'000, 3'000},
        {"Seconds=1, Seconds=1, Milliseconds=7", 7'000'000, 7},
        {"Hours=2147483647", INT64_MAX, 7'730'941'129'200'000},
        {"Hours=-2147483648", INT64_MIN, -7'730'941'132'800'000},
    };

    for (const auto& [tree, expectedNanoseconds, expectedMilliseconds] : cases)
    {
        EXPECT_EQ(FetchDuration<nanoseconds>(Tree(tree)).count(), expectedNanoseconds) << tree;
        EXPECT_EQ(FetchDuration<milliseconds>(Tree(tree)).count(), expectedMilliseconds) << tree;
    }
    EXPECT_EQ(FetchDuration<duration<float>>(Tree("Seconds=2, Milliseconds=500")).count(), 2.5f);

    // 3723 s and 1 us split into 1 h, 2 min, 3 s and 1 us. Units of zero are left out, and the
    // parts of a negative duration are all negative.
    EXPECT_EQ(MakeDurationTree(3'723'000'001us), Tree("Hours=1, Minutes=2, Seconds=3, Microseconds=1"));
    EXPECT_EQ(MakeDurationTree(-1'500us), Tree("Milliseconds=-1, Microseconds=-500"));
    EXPECT_EQ(MakeDurationTree(0us), TagTree());
    for (const microseconds forEver : {microseconds::max(), microseconds::min()})
        EXPECT_EQ(FetchDuration<milliseconds>(MakeDurationTree(forEver)),
                  duration_cast<milliseconds>(forEver));
}

struct Component;

// The specialization has to come before the first use of the path, and needs no more than the
// forward declaration.
template <>
struct RegistryPath<Component>
{
    static constexpr auto kPath = Tag("Runtime") / "Component";
};

struct Component
{
};

TEST(Registry, FindsObjectsByTheirType)
{
    ObjectTree objects;
    EXPECT_THROW(Fetch<Component>(objects), NavigationError);
    EXPECT_EQ(TryFetch<Component>(objects), nullptr);
    Component component;
    Register(objects, &component);
    EXPECT_EQ(&Fetch<Component>(objects), &component);
    EXPECT_EQ(TryFetch<Component>(objects), &component);
    // A registered null leaves the path in place, so the error is about the payload and not about
    // the navigation.
    Register<Component>(objects, nullptr);
    EXPECT_THROW(Fetch<Component>(objects), PayloadError);
    Unregister<Component>(objects);
    EXPECT_THROW(Fetch<Component>(objects), NavigationError);
}

} // namespace orvan::rt::bits::ttree

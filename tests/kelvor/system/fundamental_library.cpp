/*
 * Checks the library functions that need little or no editor: keeping objects alive by key,
 * turning bytes into text and back, hashing, casts, finding worlds, and reordering or sorting
 * arrays. Functions are called by name with their output arguments first, and outputs are often
 * filled with stale values beforehand to prove that they are overwritten. Tests that set engine
 * globals or create worlds put them back and collect garbage at the end, because the next test
 * runs in the same process.
 */
#include "Source/Kelvor/system/fundamental_library.hpp"

#include "engine/core/log.hpp"
#include "engine/editor/editor.hpp"
#include "engine/object/declare.hpp"
#include "engine/object/script_class.hpp"

#include <gtest/gtest.h>

namespace
{

using Bytes = TArray<std::uint8_t>;

const UClass& kLibrary = UKelvorFundamentalLibrary::StaticClass();

UObject* Acquire(const FString& key)
{
    return CallFunction<UObject*>(kLibrary, "Acquire", key);
}

TEST(FundamentalLibrary, KeepsObjectsAliveWhileAKeyNamesThem)
{
    const TWeakObjectPtr<UObject> first = NewObject<UObject>(), second = NewObject<UObject>();
    CallFunction(kLibrary, "Persist", "Lamp", first.Get());
    // Naming the same object twice under one key counts once, so a single replacement or release
    // is enough later.
    CallFunction(kLibrary, "Persist", "Lamp", first.Get());
    CallFunction(kLibrary, "Persist", "other", first.Get());
    // Keys ignore case, so this replaces the first object under "Lamp". The first one now lives
    // through "other" alone.
    CallFunction(kLibrary, "Persist", "lamp", second.Get());
    CollectGarbage();
    EXPECT_EQ(Acquire("LAMP"), second.Get());
    ASSERT_TRUE(first && second);
    EXPECT_EQ(Acquire("other"), first.Get());

    CallFunction(kLibrary, "Persist", "other");
    // An object marked as garbage is no longer handed out, even before the collector has run.
    second->MarkAsGarbage();
    EXPECT_EQ(Acquire("lamp"), nullptr);
    CollectGarbage();
    EXPECT_FALSE(first);
    EXPECT_EQ(Acquire("other"), nullptr);
    EXPECT_EQ(Acquire("lamp"), nullptr);
    // Releasing a key whose object is already gone has to work as well.
    CallFunction(kLibrary, "Persist", "lamp");

    // What lives for another reason goes on doing so.
    const TWeakObjectPtr<UWorld> world = &UWorld::CreateWorld(EWorldType::Editor);
    CallFunction(kLibrary, "Persist", "world", world.Get());
    CallFunction(kLibrary, "Persist", "world");
    CollectGarbage();
    ASSERT_TRUE(world);
    world->DestroyWorld();
    CollectGarbage();
}

struct EncodingCase
{
    EKelvorEncoding encoding;
    FString text;
    Bytes bytes;
};

TEST(FundamentalLibrary, WritesBytesAsTextAndReadsThem)
{
    // Each row is used in both directions. Raw text has two bytes per character, low byte first,
    // and a closing zero: "abc" gives 8 bytes, while UTF-8 adds no zero. Decimal takes three
    // digits per byte, and "+/+/" covers the last two signs of the base64 alphabet.
    const EncodingCase cases[] = {
        {EKelvorEncoding::raw, "abc", {0x61, 0, 0x62, 0, 0x63, 0, 0, 0}},
        {EKelvorEncoding::raw, "ż", {0x7c, 0x01, 0, 0}},
        {EKelvorEncoding::utf8, "aż", {0x61, 0xc5, 0xbc}},
        {EKelvorEncoding::hex, "00FF1a", {0, 255, 0x1a}},
        {EKelvorEncoding::dec, "001002255", {1, 2, 255}},
        {EKelvorEncoding::base64, "AQI=", {1, 2}},
        {EKelvorEncoding::base64, "AQ==", {1}},
        {EKelvorEncoding::base64, "+/+/", {0xfb, 0xff, 0xbf}},
    };
    for (const EncodingCase& row : cases)
    {
        Bytes bytes = {7};
        FString text = "old";
        EXPECT_TRUE(CallFunction<bool>(kLibrary, "Encode", bytes, row.text, row.encoding));
        EXPECT_EQ(bytes, row.bytes);
        EXPECT_TRUE(CallFunction<bool>(kLibrary, "Decode", text, row.bytes, row.encoding));
        // Bytes don't remember the case of hex digits, so "00FF1a" matches because comparing
        // FStrings ignores case.
        EXPECT_EQ(text, row.text);

        // Empty text gives no bytes in all five encodings, even in raw, which leaves out the
        // closing zero here.
        EXPECT_TRUE(CallFunction<bool>(kLibrary, "Encode", bytes, "", row.encoding));
        EXPECT_TRUE(bytes.empty());
        EXPECT_TRUE(CallFunction<bool>(kLibrary, "Decode", text, bytes, row.encoding));
        EXPECT_TRUE(text.IsEmpty());
    }

    // Covers a wrong length, a wrong digit, a decimal above 255, and base64 with missing or excess
    // padding or foreign characters. The last row has an encoding that doesn't exist.
    const std::pair<EKelvorEncoding, const char*> malformed[] = {
        {EKelvorEncoding::hex, "123"},     {EKelvorEncoding::hex, "0g"},
        {EKelvorEncoding::dec, "12"},      {EKelvorEncoding::dec, "256"},
        {EKelvorEncoding::dec, "00a"},     {EKelvorEncoding::base64, "AQI"},
        {EKelvorEncoding::base64, "A==="}, {EKelvorEncoding::base64, "AQ I"},
        {EKelvorEncoding::base64, "AQ*="}, {static_cast<EKelvorEncoding>(5), "00"},
    };
    for (const auto& [encoding, text] : malformed)
    {
        Bytes bytes = {7};
        EXPECT_FALSE(CallFunction<bool>(kLibrary, "Encode", bytes, text, encoding)) << text;
        // Failure leaves the output empty, so neither the old 7 nor a half-read result remains.
        EXPECT_TRUE(bytes.empty()) << text;
    }
}

TEST(FundamentalLibrary, Hashes)
{
    const Bytes source = {'1', '2', '3', '4', '5', '6', '7', '8', '9'};
    Bytes digest;
    EXPECT_TRUE(CallFunction<bool>(kLibrary, "Hash", digest, source, "crc32"));
    // The CRC-32 of these nine digits is 0xCBF43926, written low byte first. For no input it is
    // zero, which still takes four bytes.
    EXPECT_EQ(digest, (Bytes{0x26, 0x39, 0xf4, 0xcb}));
    EXPECT_TRUE(CallFunction<bool>(kLibrary, "Hash", digest, Bytes(), "crc32"));
    EXPECT_EQ(digest, Bytes(4));
    EXPECT_TRUE(CallFunction<bool>(kLibrary, "Hash", digest, source));
    // Without a name the hash is SHA-1, whose 20 bytes begin with 0xf7 for this input.
    EXPECT_EQ(digest.size(), 20);
    EXPECT_EQ(digest.front(), 0xf7);
    EXPECT_FALSE(CallFunction<bool>(kLibrary, "Hash", digest, source, "crc16"));
    EXPECT_TRUE(digest.empty());
}

TEST(FundamentalLibrary, CastsToWhatScriptsCantName)
{
    EKelvorResult result{};
    UBlueprint* const blueprint = NewObject<UBlueprint>();
    UObject* const type = const_cast<UClass*>(&kLibrary);
    EXPECT_EQ(CallFunction<UBlueprint*>(kLibrary, "CastToBlueprint", result, blueprint), blueprint);
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(CallFunction<const UClass*>(kLibrary, "CastToClass", result, type), type);
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(CallFunction<UWorld*>(kLibrary, "CastToWorld", result, type), nullptr);
    EXPECT_EQ(result, EKelvorResult::failed);
    // Reset by hand, since the cast before has left failed here and would hide a call that doesn't
    // set it.
    result = EKelvorResult::then;
    EXPECT_EQ(CallFunction<const UClass*>(kLibrary, "CastToClass", result, nullptr), nullptr);
    EXPECT_EQ(result, EKelvorResult::failed);

    UWorld& world = UWorld::CreateWorld(EWorldType::Game);
    EXPECT_EQ(CallFunction<UWorld*>(kLibrary, "CastToWorld", result, &world), &world);
    EXPECT_EQ(result, EKelvorResult::then);
    world.DestroyWorld();
    // A destroyed world still comes back as a pointer, valid until the collection below, but with
    // the result failed. The result decides, not whether the pointer is null.
    EXPECT_EQ(CallFunction<UWorld*>(kLibrary, "CastToWorld", result, &world), &world);
    EXPECT_EQ(result, EKelvorResult::failed);
    CollectGarbage();
}

TEST(FundamentalLibrary, FindsTheWorldsOfEditorAndGame)
{
    UWorld& edited = UWorld::CreateWorld(EWorldType::Editor);
    UWorld& played = UWorld::CreateWorld(EWorldType::PIE);
    const auto worlds = [&]
    {
        return std::pair(CallFunction<UWorld*>(kLibrary, "GetEditorWorld"),
                         CallFunction<UWorld*>(kLibrary, "GetGameWorld"));
    };
    const std::pair<UWorld*, UWorld*> none;
    // GWorld counts as the game's world only while there is no editor. Once GEditor exists it is
    // ignored, so both answers are null until the editor has worlds of its own.
    GWorld = &played;
    EXPECT_EQ(worlds(), std::pair(none.first, &played));
    GEditor = std::make_unique<UEditorEngine>();
    EXPECT_EQ(worlds(), none);
    GEditor->GetEditorWorldContext().world = &edited;
    GEditor->playWorlds.push_back({&played});
    EXPECT_EQ(worlds(), std::pair(&edited, &played));
    // The engine goes before the worlds that its context and play list point to.
    GEditor.reset();
    GWorld = nullptr;
    edited.DestroyWorld();
    played.DestroyWorld();
    CollectGarbage();
}

/// Has a variable that scripts connect to functions.
class UShelf : public UObject
{
public:
    static const UClass& StaticClass()
    {
        // Built once, at the first call. The names given here are the ones GetArray looks up, and
        // "books" also appears in the warnings.
        static const UClass type = declare::Class<UShelf, UObject>({"/Script/Test", "shelf"}, "Shelf")
                                       .Property("books", &UShelf::books)
                                       .Property("count", &UShelf::count);
        return type;
    }

    TArray<FString> books;
    // Not an array, so that a test can hand Move a property of the wrong kind.
    std::int32_t count = 0;
};

TEST(FundamentalLibrary, MovesElementsOfAnyArray)
{
    std::string warnings;
    // Catches the log in a local string and keeps the former output, which has to be restored
    // before that string goes out of scope.
    const FLogOutput output = std::exchange(GLogOutput, [&](const auto&, auto, std::string_view text)
                                            { warnings.append(text).append("\n"); });
    UShelf* const shelf = NewObject<UShelf>();
    const auto move = [&](std::int32_t from, std::int32_t to)
    {
        CallFunction(kLibrary, "Move", GetArray(*shelf, "books"), from, to);
        return shelf->books;
    };
    using Books = TArray<FString>;
    const Books books = {"A", "a book with a long name", "C", "D"};
    shelf->books = books;
    // The target is the index in the finished array: without A the rest is book, C, D, and A goes
    // in at 2, between C and D.
    EXPECT_EQ(move(0, 2), (Books{books[1], "C", "A", "D"}));
    shelf->books = books;
    EXPECT_EQ(move(3, 1), (Books{"A", "D", books[1], "C"}));
    shelf->books = books;
    EXPECT_EQ(move(1, 1), books);
    EXPECT_EQ(warnings, "");

    // With four elements the valid indices are 0 to 3, so both -1 and 4 are out. The array stays
    // as it is and a single warning names both.
    EXPECT_EQ(move(-1, 4), books);
    shelf->books.clear();
    // An empty array gets its own warning, as no index could be valid.
    EXPECT_EQ(move(0, 0), Books());
    EXPECT_EQ(warnings,
              "Attempted to move element [-1] to [4] in array books. Available index range: [0 4)!\n"
              "Attempted to move elements in empty array books!\n");
    GLogOutput = output;

    TArray<std::int32_t> numbers = {1, 2, 3};
    // A plain array that isn't a property works too, with elements of another size.
    CallFunction(kLibrary, "Move", numbers, 2, 0);
    EXPECT_EQ(numbers, (TArray<std::int32_t>{3, 1, 2}));
    // Wrong types and missing arguments are errors of the call and throw, unlike bad indices,
    // which only warn.
    EXPECT_ANY_THROW(CallFunction(kLibrary, "Move", GetArray(*shelf, "count"), 0, 0));
    EXPECT_ANY_THROW(CallFunction(kLibrary, "Move"));
}

TEST(FundamentalLibrary, Sorts)
{
    TArray<std::int32_t> numbers = {3, -1, 2};
    CallFunction(kLibrary, "SortInt", numbers);
    EXPECT_EQ(numbers, (TArray<std::int32_t>{-1, 2, 3}));
    TArray<FString> texts = {"b", "A", "c"};
    CallFunction(kLibrary, "SortStr", texts);
    EXPECT_EQ(texts, (TArray<FString>{"A", "b", "c"}));
}

} // namespace

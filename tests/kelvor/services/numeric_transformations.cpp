/*
 * Checks the service's functions for flat transformations, which are kept as documents that hold a
 * matrix of three pairs: the images of both axes, then the translation. Documents made by one call
 * are the input of the next, so most results are checked by composing, combining or splitting and
 * then reading the matrix back. Angles are given in whole turns. The last test fetches vectors
 * from documents of any content.
 */
#include "numeric/geometry/matrix.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/kelvor/services/numeric_test.hpp"
#include "tests/numeric/near.hpp"

namespace orvan
{

namespace
{

using numeric::Matrix23;
using numeric::Near;

class TransformationsTest : public testing::NumericTest
{
protected:
    template <typename... Arguments>
    UKelvorDocument* Make(const char* function, const Arguments&... arguments)
    {
        return CallFunction<UKelvorDocument*>(service, function, arguments...);
    }

    // Gives a reference into the document's own data, so the document has to outlive its use.
    static const Matrix23& Read(const UKelvorDocument* document)
    {
        return Fetch<const Matrix23&>(UKelvorDocumentReference::Dereference(document));
    }
};

TEST_F(TransformationsTest, ComposesWhatItDecomposes)
{
    EXPECT_EQ(Read(Make("Compose")), (Matrix23{{{1, 0}, {0, 1}, {0, 0}}}));
    // A quarter turn after scaling: the x axis 2, 0 lands on 0, 2 and the y axis 0, 3 on -3, 0.
    // The translation is added last and stays 5, 7.
    EXPECT_THAT(Read(Make("Compose", 0.f, FVector2D{2, 3}, 0.25f, FVector2D{5, 7})),
                Near(Matrix23{{{0, 2}, {-3, 0}, {5, 7}}}));

    float shearing = 0, rotation = 0;
    FVector2D scaling{}, translation{};
    const auto decompose = [&](UKelvorDocument* document)
    { return CallFunction<bool>(service, "Decompose", shearing, scaling, rotation, translation, document); };
    // The negative scale must come back as it was, not as a different mix of rotation and shearing
    // that gives the same matrix.
    EXPECT_TRUE(decompose(Make("Compose", 0.3f, FVector2D{2, -3}, -0.4f, FVector2D{5, 7})));
    EXPECT_NEAR(shearing, 0.3, 1e-6);
    EXPECT_NEAR(rotation, -0.4, 1e-6);
    EXPECT_THAT(Convert<float>(scaling), Near(FVector2f{2, -3}));
    EXPECT_EQ(translation, (FVector2D{5, 7}));

    // A scale of 0 leaves no direction from which to get the rotation. The call still succeeds,
    // and even the translation is reset.
    EXPECT_TRUE(decompose(Make("Compose", 0.f, FVector2D{0, 3}, 0.25f, FVector2D{5, 7})));
    EXPECT_EQ(scaling, (FVector2D{1, 1})) << "a flat one is taken for the identity";
    EXPECT_EQ(translation, (FVector2D{0, 0}));
}

TEST_F(TransformationsTest, ReadsVectorsThatScriptsWrite)
{
    // Half a turn about a point p maps 0 to 2p, hence the translation 3, -4. The vector is passed
    // as text to check that the parameter's type parses it.
    EXPECT_THAT(Read(Make("ComposeRotation", 0.5f, "(X=1.5,Y=-2)")),
                Near(Matrix23{{{-1, 0}, {0, -1}, {3, -4}}}));
    const FValueType& type = *service->GetClass().FindFunction("Stack")->parameters[0].type;
    FVector2D vector{};
    // Both members are needed, by their names, as numbers and with the bracket closed. A third
    // member is refused too.
    for (const char* const wrong : {"", "()", "(X=1)", "(X=1,Y=2", "(X=1,Y=2,Z=3)", "(X=1,Z=2)", "(X=a,Y=2)"})
        EXPECT_FALSE(type.parse(&vector, wrong)) << wrong;
}

TEST_F(TransformationsTest, CombinesAndTakesApart)
{
    UKelvorDocument* const turn = Make("ComposeRotation", 0.25f, FVector2D{1, 0});
    // The 1 at the end makes this a point, so that the translation applies. The centre of a turn
    // must stay in place.
    EXPECT_THAT(Read(turn) * FVector3f(1, 0, 1), Near(FVector2f{1, 0})) << "its origin";
    UKelvorDocument* const scale = Make("Compose", 0.f, FVector2D{2, 3});
    // The second argument is applied first: scaling takes 1, 0 to 2, 0, and the turn about 1, 0
    // takes that to 1, 1. In the other order below, 2, 0 goes to 1, 1 and then to 2, 3.
    EXPECT_THAT(Read(Make("Combine", turn, scale)) * FVector3f(1, 0, 1), Near(FVector2f{1, 1}));
    EXPECT_THAT(Read(Make("Combine", scale, turn)) * FVector3f(2, 0, 1), Near(FVector2f{2, 3}));

    FVector2D first{}, second{}, translation{};
    EXPECT_TRUE(CallFunction<bool>(service, "Split", first, second, translation, turn));
    EXPECT_EQ(Read(Make("Stack", first, second, translation)), Read(turn));
    FMatrix matrix{};
    EXPECT_TRUE(CallFunction<bool>(service, "Homogeneous", matrix,
                                   Make("Compose", 0.f, FVector2D{2, 3}, 0.f, FVector2D{5, 7})));
    // The translation stands in the last column, and Z is left as it is.
    const FMatrix expected = {{{2, 0, 0, 5}, {0, 3, 0, 7}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    // Compares the bytes, so even a negative zero in place of a zero would be a difference.
    EXPECT_TRUE(
        std::ranges::equal(std::as_bytes(std::span(&matrix, 1)), std::as_bytes(std::span(&expected, 1))));

    // A matrix of six floats takes 24 bytes. The size must match exactly, not just suffice.
    UKelvorDocument* const text =
        kelvor::MakeDocument(*project.tarsk, TagTree(Array<char>("25 bytes, one too many...")));
    EXPECT_FALSE(CallFunction<bool>(service, "Homogeneous", matrix, text));
    // The null is reported, but the text's wrong size is not: there is one report for this call
    // and one for the call before.
    EXPECT_EQ(Make("Combine", text, static_cast<UKelvorDocument*>(nullptr)), nullptr);
    EXPECT_EQ(project.TakeMessages(),
              "Error occurred: value size is incompatible.|Error occurred: document reference is invalid.|");
}

TEST_F(TransformationsTest, FetchesVectorsOfAnyDocument)
{
    TagTree tree;
    MergeAssign(tree, Tag("a") / "b", Array<FVector3f>{{1, 2, 3}, {4, 5, 6}});
    MergeAssign(tree, "text", "abc");
    UKelvorDocument* const document = kelvor::MakeDocument(*project.tarsk, tree);
    UKelvorDocument* const none = nullptr;
    const FVector fallback = {7, 8, 9};
    FVector value{};
    bool succeeded = false;
    const auto fetch = [&](UKelvorDocument* target, const FString& query, std::int32_t index, bool permissive)
    {
        CallFunction(service, "FetchVector", value, succeeded, target, query, index, fallback, permissive);
        return succeeded;
    };
    EXPECT_TRUE(fetch(document, "a.b", 1, false));
    EXPECT_EQ(value, (FVector{4, 5, 6}));
    // An index before the start, one past the two vectors, a missing path, a text too short for a
    // vector and a query that can't be used. All give the fallback, and none of them leaves a
    // report, even without the permissive flag.
    for (const auto& [query, index] : {std::pair("a.b", -1), std::pair("a.b", 2), std::pair("a.c", 0),
                                       std::pair("text", 1), std::pair("[$]", 0)})
    {
        EXPECT_FALSE(fetch(document, query, index, false)) << query;
        EXPECT_EQ(value, fallback);
    }
    // The flag silences the report about a missing document. The call fails either way.
    EXPECT_FALSE(fetch(none, "a", 0, true));
    EXPECT_EQ(project.messages, "");
    EXPECT_FALSE(fetch(none, "a", 0, false));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: document reference is invalid.|");
}

} // namespace

} // namespace orvan

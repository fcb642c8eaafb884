#include "Source/Kelvor/services/document.hpp"

#include "runtime/model/data/document.hpp"
#include "tests/kelvor/system/project.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan
{

namespace
{

using testing::Project;

/// A project with a document service, both driven by calls by name as scripts make them.
class DocumentTest : public ::testing::Test
{
protected:
    DocumentTest()
    {
        EXPECT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
        CallFunction(service, "Setup", result, project.tarsk.Get());
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
    }

    ~DocumentTest() override { EXPECT_EQ(project.messages, ""); }

    UKelvorDocument* Make(std::string_view text) { return kelvor::MakeDocument(*project.tarsk, Tree(text)); }

    static std::string TextOf(UKelvorDocumentReference* reference)
    {
        return ToText(UKelvorDocumentReference::Dereference(reference));
    }

    std::string FetchText(UKelvorDocumentReference* from, const FString& query)
    {
        FString value;
        bool succeeded = false;
        CallFunction(from, "FetchString", value, succeeded, query, "fallback");
        return std::string(ToConstString(value)) + (succeeded ? "" : "!");
    }

    Project project;
    UKelvorDocumentService* const service = NewObject<UKelvorDocumentService>();
    EKelvorResult result{};
};

TEST_F(DocumentTest, ReadsAndWritesNodes)
{
    auto* const document = CallFunction<UKelvorDocument*>(service, "New");
    CallFunction(document, "AttachInteger", result, 7, "a.b");
    CallFunction(document, "AttachBoolean", result, true, "a.c");
    CallFunction(document, "AttachFloat", result, 0.5f, "a.d");
    CallFunction(document, "AttachString", result, FString("top"));
    auto* const added = CallFunction<UKelvorDocumentReference*>(document, "Add", result, "a", document);
    EXPECT_EQ(TextOf(document), "=top{a{b=7, c=true, d=0.5}, a=top{a{b=7, c=true, d=0.5}}}");
    CallFunction(added, "Clear", result);
    CallFunction(added, "AttachBytes", result, TArray<std::uint8_t>{'x', 0, 'y'});
    EXPECT_EQ(CallFunction<std::int32_t>(document, "Length"), 2);
    EXPECT_EQ(CallFunction<std::int32_t>(added, "LastIndex"), -1);

    std::int32_t number = 0;
    bool flag = false, succeeded = false;
    CallFunction(document, "FetchInteger", number, succeeded, "a[0].b");
    EXPECT_TRUE(succeeded && number == 7);
    CallFunction(document, "FetchBoolean", flag, succeeded, "a[0].c");
    EXPECT_TRUE(succeeded && flag);
    CallFunction(document, "FetchInteger", number, succeeded, "a[0].x", 5);
    EXPECT_TRUE(!succeeded && number == 5) << "the default";
    EXPECT_EQ(FetchText(document, "[$]"), "top");
    EXPECT_EQ(project.TakeMessages(), "");

    CallFunction(document, "FetchInteger", number, succeeded, "a[0].c", 5);
    EXPECT_TRUE(!succeeded && number == 5) << "no number";
    EXPECT_EQ(project.TakeMessages(), "Error occurred: coercion failed.|");
}

TEST_F(DocumentTest, FindsNodes)
{
    auto* const document = Make("a{b=1}, a{b=2}");
    auto* const fallback = Make("f");
    EKelvorDocumentResult detailed{};
    const auto resolve = [&](const FString& query)
    {
        return CallFunction<UKelvorDocumentReference*>(document, "ResolveExecEx", detailed, query,
                                                       static_cast<UKelvorDocumentReference*>(fallback));
    };
    EXPECT_EQ(TextOf(resolve("a[-1]")), "b=2");
    EXPECT_EQ(detailed, EKelvorDocumentResult::then);
    EXPECT_EQ(resolve("[$]"), document);
    EXPECT_EQ(resolve("c"), fallback);
    EXPECT_EQ(detailed, EKelvorDocumentResult::default_);
    EXPECT_EQ(resolve("a["), nullptr);
    EXPECT_EQ(detailed, EKelvorDocumentResult::failed);
    EXPECT_NE(project.TakeMessages(), "");

    FString tag;
    UKelvorDocumentReference* body = nullptr;
    CallFunction(document, "GetExec", result, tag, body, 1);
    EXPECT_EQ(TextOf(body), "b=2");
    CallFunction(document, "GetExec", result, tag, body, -1);
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_TRUE(tag.IsEmpty() && !body) << "not the last child once more";
    EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range.|");
}

TEST_F(DocumentTest, Combines)
{
    auto* const document = Make("a=1");
    CallFunction(document, "Combine", result, Make("a=2, b"));
    EXPECT_EQ(TextOf(document), "a=2, b");
    CallFunction(document, "Combine", result, document, "trapExistingRoot");
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: fail to combine trees.|");
    CallFunction(document, "Combine", result, document, static_cast<EKelvorDocumentCombiner>(9));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: combiner is invalid.|");

    auto* const merged = CallFunction<UKelvorDocumentReference*>(document, "Merge", result, "x.y", Make("z"));
    EXPECT_EQ(TextOf(merged), "z");
    CallFunction(document, "Merge", result, "x.y", Make("z"));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: fail to merge path. (x.y)|");
    CallFunction(document, "Erase", result, "x");
    EXPECT_EQ(TextOf(document), "a=2, b");
}

TEST_F(DocumentTest, MergesNewNodesWithoutASource)
{
    auto* const document = Make("");
    const auto merge = [&](const FString& query)
    { return CallFunction<UKelvorDocumentReference*>(document, "Merge", result, query); };
    for (const int path : {1, 2})
        CallFunction(merge("Paths.[-1]"), "AttachInteger", result, path);
    EXPECT_EQ(TextOf(document), "Paths{''=1, ''=2}");

    EXPECT_EQ(merge("Paths"), nullptr) << "it is there already";
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: fail to merge path. (Paths)|");
}

TEST_F(DocumentTest, ReferencesNoticeTheEndOfTheirNode)
{
    auto* const document = Make("a{b=1}, c");
    const auto resolve = [&](const FString& query)
    { return CallFunction<UKelvorDocumentReference*>(document, "Resolve", query); };
    UKelvorDocumentReference* const inner = resolve("a.b");
    UKelvorDocumentReference* const outer = resolve("a");

    UKelvorDocumentReference::Dereference(document).Append("d"); // siblings come and go
    CallFunction(document, "Erase", result, "c");
    EXPECT_EQ(FetchText(inner, "[$]"), "1");

    CallFunction(document, "Combine", result, Make("a{b=2}"));
    EXPECT_EQ(TextOf(outer), "b=2") << "new content for the same node";
    EXPECT_EQ(FetchText(inner, "[$]"), "fallback!");
    EXPECT_EQ(project.TakeMessages(), "Error occurred: document reference is not initialized.|");
    FString value;
    bool succeeded = true;
    CallFunction(inner, "FetchString", value, succeeded, "[$]", "fallback", true);
    EXPECT_FALSE(succeeded);
    EXPECT_EQ(project.TakeMessages(), "") << "permissive";

    CallFunction(document, "Release");
    CollectGarbage(); // outer isn't kept by anything, either, but a script's variable may be
}

TEST_F(DocumentTest, ReferencesShareScriptsDocumentsButNotTheModules)
{
    auto* document = Make("a=1");
    auto* const reference = CallFunction<UKelvorDocumentReference*>(document, "Resolve", "a");
    reference->AddToRoot();
    document = nullptr;
    CollectGarbage();
    EXPECT_EQ(FetchText(reference, "[$]"), "1");
    reference->RemoveFromRoot();

    auto tree = std::make_shared<TagTree>(Tree("a=1"));
    auto* const root = kelvor::MakeDocumentReference(*project.tarsk, tree, *tree);
    auto* const child = CallFunction<UKelvorDocumentReference*>(root, "Resolve", "a");
    EXPECT_EQ(FetchText(child, "[$]"), "1");
    tree = nullptr;
    EXPECT_EQ(FetchText(child, "[$]") + FetchText(root, "[$]"), "fallback!fallback!");
    project.TakeMessages();
}

TEST_F(DocumentTest, SavesAndLoadsAllFormats)
{
    auto* const document = Make("document{c=text, a{b=1}}");
    for (const char* const type : {"tbn", "tba", "tyn", "txn", "tjn"})
    {
        TArray<std::uint8_t> bytes;
        CallFunction(service, "Save", result, bytes, document, type);
        EXPECT_EQ(result, EKelvorResult::then) << type;
        auto* const loaded = CallFunction<UKelvorDocument*>(service, "Load", result, bytes);
        EXPECT_TRUE(CallFunction<bool>(loaded, "Equal", document)) << type;

        const FString path = FPaths::projectUserDir + "/document." + type;
        CallFunction(service, "Write", result, document, "unknown", path);
        EXPECT_EQ(result, EKelvorResult::then) << type;
        EXPECT_TRUE(CallFunction<bool>(CallFunction<UKelvorDocument*>(service, "Read", result, path), "Equal",
                                       document))
            << type;
    }
    auto* const found =
        CallFunction<UKelvorDocument*>(service, "Seek", result, FPaths::projectUserDir + "/document");
    EXPECT_TRUE(CallFunction<bool>(found, "Equal", document));

    TArray<std::uint8_t> bytes;
    CallFunction(service, "Save", result, bytes, document, "unknown");
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: invalid document serialization format.|");
}

TEST_F(DocumentTest, DocumentsOutliveTheFramework)
{
    auto* const document = Make("a=1");
    CallFunction(project.tarsk.Get(), "Release");
    EXPECT_EQ(FetchText(document, "a"), "1");
    EXPECT_EQ(FetchText(CallFunction<UKelvorDocumentReference*>(document, "Resolve", "a"), "[$]"), "1");
    EXPECT_EQ(CallFunction<UKelvorDocument*>(service, "New"), nullptr);
}

} // namespace

} // namespace orvan

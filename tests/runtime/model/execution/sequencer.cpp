#include "runtime/model/execution/sequencer.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/scoped_variable.hpp"
#include "tests/support/temporary_folder.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::exec
{

namespace
{

using testing::FailureOf;
using testing::ScopedVariable;

/// The sequencer of a node with a payload and children.
std::unique_ptr<Sequencer> Create(std::string_view source, std::string_view children)
{
    TagTree node = Tree(children);
    return CreateSequencer(Assign(node, source));
}

std::string Apply(int ordinal, std::string_view operations, std::string_view configuration)
{
    TagTree tree = Tree(configuration);
    const auto sequencer = Create("Configuration", "Ordinal=" + std::to_string(ordinal) + ", Operations{" +
                                                       std::string(operations) + "}");
    try
    {
        sequencer->Apply(tree);
    }
    catch (const diag::Error& error)
    {
        return ToText(tree) + " - " + FailureOf<diag::Error>([] { throw; });
    }
    return ToText(tree);
}

} // namespace

TEST(Sequencer, TakesTheOrdinalFromTheConfiguration)
{
    EXPECT_EQ(Create("Configuration", "Ordinal=-3")->GetOrdinal(), -3);
    EXPECT_EQ(Create("Configuration", "Query='a.b', a{b=7}")->GetOrdinal(), 7);
    EXPECT_EQ(FailureOf<bits::ttree::NavigationError>([] { Create("Configuration", "a=1"); }),
              "path resolution failed: Ordinal");
    EXPECT_EQ(FailureOf<bits::ttree::PayloadError>([] { Create("Configuration", "Ordinal=' 1'"); }),
              "payload coercion failed: Ordinal");
    EXPECT_EQ(FailureOf<diag::ValueError>([] { Create("configuration", "Ordinal=1"); }),
              "invalid sequencer source: configuration");

    TagTree process = Tree("Runtime{Execution{Sequencer{Ordinal=4}}}");
    ObjectTree objects;
    Register(objects, &process);
    EXPECT_EQ(ReadConfiguredOrdinal(objects), 4);
}

TEST(Sequencer, TakesTheOrdinalFromTheEnvironment)
{
    const ScopedVariable empty("KELVOR_TEST_ORDINAL", "");
    {
        const ScopedVariable ordinal("ORVAN_RTM_EXEC_ORDINAL", "-5");
        EXPECT_EQ(Create("Environment", "")->GetOrdinal(), -5);
    }
    EXPECT_EQ(FailureOf<diag::CastError>([] { Create("Environment", "Variable=KELVOR_TEST_ORDINAL"); })
                  .substr(0, 15),
              "coercion failed");
    EXPECT_EQ(FailureOf<diag::ValueError>([] { Create("Environment", ""); }),
              "environment variable is not set: ORVAN_RTM_EXEC_ORDINAL");
}

TEST(Sequencer, TakesTheFirstFreeLockFile)
{
    const testing::TemporaryFolder folder;
    const std::string pattern = (folder / "{0}-{1}").string();
    const auto create = [&](const std::string& children)
    { return Create("Filesystem", "File='" + pattern + "', " + children); };

    auto first = create("");
    const auto second = create("Limit=many, Initializer=few");
    EXPECT_EQ(first->GetOrdinal(), 0);
    EXPECT_EQ(second->GetOrdinal(), 1);
    first.reset();
    EXPECT_EQ(create("")->GetOrdinal(), 0);

    const auto five = create("Initializer=5, Limit=2");
    const auto six = create("Initializer=5, Limit=2");
    EXPECT_EQ(six->GetOrdinal(), 6);
    for (const char* range : {"Initializer=5, Limit=2", "Limit=0", "Limit=-1"})
        EXPECT_EQ(FailureOf<diag::RuntimeError>([&] { create(range); }),
                  "lock file creation failed: " + pattern);
}

TEST(Sequencer, OffersLockFilesInTheTemporaryFolder)
{
    const testing::TemporaryFolder folder;
    const ScopedVariable variable("TMP", folder.Path().c_str());
    {
        const auto sequencer = Create("Filesystem", "");
        const boost::filesystem::directory_iterator file(folder.Path());
        const std::string name = file->path().filename().string();
        EXPECT_TRUE(name.starts_with("orvan-") && name.ends_with("-0.tmp")) << name;
    }
    EXPECT_TRUE(boost::filesystem::is_empty(folder.Path()));
}

TEST(Sequencer, FitsTheConfigurationToTheOrdinal)
{
    const struct
    {
        int ordinal;
        const char* operations;
        const char* configuration;
        const char* result;
    } cases[] = {
        {3, "''=Replace{Query='a.b'}", "x", "x, a{b=3}"},
        {3, "''=Replace{Query=a}", "a=old{b}", "a=3{b}"},
        {3, "''=Add{Query='a.b'}", "a{b=7{c}}", "a{b=10{c}}"},
        {1, "''=Add{Query=a}", "a=2147483647", "a=-2147483648"},
        {3, "''=Format{Query=a}", "a='n{}/{0}{{'", "a='n3/3{'"},
        {4, "''=Subscript{Query=a}", "a=old{x=1, y=2{z}, w=3}, b", "a=2{z}, b"},
        {-1, "''=Subscript{Query=a}", "a{x=1, y=2, z=3}", "a=3"},
        {2, "''=Add{Query=a}, ''=Add{Query=a}, ''=Format{Query=b}", "a=1, b='{}'", "a=5, b=2"},
        {3, "''=Add{Query=a, Optional=false}, ''=Replace{Query=b}", "a=x", "a=x, b=3"},

        {3, "''=Replace{Query=b}, ''=Add{Query='a.b'}", "", "b=3 - path resolution failed: a.b"},
        {3, "''=Add{Query=a, Optional, Optional}", "a=x", "a=x - payload coercion failed: a"},
        {3, "''=Format{Query=a}", "a='{1}'", "a='{1}' - field index is out of range"},
        {3, "''=Subscript{Query=a}", "a=1", "a=1 - nothing to choose from: a"},
        {3, "''=Subscript{Query=a, Optional}", "a=1", "a=1"},
        {3, "''=Replace{Query=a}", "a, a", "a, a - fail to merge path: a"},
        {3, "''=replace{Query=a}", "", " - invalid operation: replace"},
        {3, "''=Replace{Optional}", "", " - path resolution failed: Query"},
    };

    for (const auto& [ordinal, operations, configuration, result] : cases)
        EXPECT_EQ(Apply(ordinal, operations, configuration), result) << operations;
}

TEST(Sequencer, IgnoresAnAmbiguousListOfOperations)
{
    TagTree tree = Tree("a=1");
    Create("Configuration", "Ordinal=3, Operations{''=Add{Query=a}}, Operations")->Apply(tree);
    EXPECT_EQ(tree, Tree("a=1"));
}

} // namespace orvan::rt::exec

/*
 * Checks what is recorded about an exception: its class name, message, details, category and
 * content. RecordOf raises an error and builds the record inside the handler, because the record
 * is made from the exception that is being handled. The tables then compare whole records, or just
 * the subject or the category, for the project's own errors, those of the standard library and
 * Boost, and a thrown int. The last case checks on its own how a class name is cleaned.
 */
#include "runtime/model/diagnostics/exception_record.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/tree.hpp"

#include <boost/system/system_error.hpp>
#include <boost/throw_exception.hpp>
#include <gtest/gtest.h>

#include <new>

namespace orvan::rt::diag
{

namespace
{

// Besides returning the record, this checks for each caller that Details is the description of the
// same exception.
template <typename Throw>
TagTree RecordOf(const Throw& raise)
{
    try
    {
        raise();
    }
    catch (...)
    {
        // This has to run within the handler: outside it there is no current exception to rethrow
        // and examine.
        TagTree record = MakeExceptionRecord(args::Propagation::Rethrow);
        EXPECT_EQ(Text(Resolve(record, "Details")), MakeExceptionDescription());
        return record;
    }
    // Reached only if nothing was thrown. The empty tree then fails the caller's comparison or its
    // Resolve.
    return {};
}

} // namespace

TEST(ExceptionRecord, TellsWhatWasThrown)
{
    const struct
    {
        // Lambdas without captures convert to this pointer, so the rows can't refer to anything
        // outside themselves.
        void (*raise)();
        const char* name;
        const char* message;
        const char* category;
    } cases[] = {
        {[] { ORVAN_RAISE(ValueError, "phrase", ParagraphInfo("Sentence.")); }, "orvan::rt::diag::ValueError",
         "Sentence.", "Value"},
        {[] { ORVAN_RAISE(bits::ttree::NavigationError, "path resolution failed"); },
         "orvan::rt::bits::ttree::NavigationError", "Error occurred: path resolution failed.", "Construe"},
        {[] { Resolve(Tree("a"), Tag("a") / "b"); }, "orvan::rt::bits::ttree::NavigationError",
         "Error occurred: path resolution failed.", "Construe"},
        {[] { ORVAN_RAISE(IoError, "file creation failed", bits::fs::PathInfo("/a/b")); },
         "orvan::rt::diag::IoError", "Error occurred: file creation failed.", "Io"},
        {[] { ThrowError(SehError()); }, "orvan::rt::diag::SehError", nullptr, "Fatal"},
        {[] { throw std::length_error("too long"); }, "std::length_error", "Error occurred: too long.",
         "Logic"},
        {[] { throw std::range_error("Too far."); }, "std::range_error", "Too far.", "Runtime"},
        {[] { boost::throw_exception(std::bad_alloc()); }, "boost::wrapexcept<std::bad_alloc>", nullptr,
         "Runtime"},
        {[] { throw 5; }, "UnknownError", "Error message is not available.", "Unknown"},
    };

    // A phrase becomes "Error occurred: too long.", but a message that is a sentence already, such
    // as "Too far.", is left as it is.
    for (const auto& [raise, name, message, category] : cases)
    {
        const TagTree record = RecordOf(raise);
        TagTree expected;
        MergeAssign(expected, "Name", name);
        // A null message means that the record must have no such node, which is not the same as an
        // empty one.
        if (message)
            MergeAssign(expected, "Message", message);
        // Details is taken from the record itself, since RecordOf has already compared it with the
        // description.
        MergeAssign(expected, "Details", Text(Resolve(record, "Details")));
        MergeAssign(expected, "Category", category);
        EXPECT_EQ(record, expected);
    }
}

TEST(ExceptionRecord, TellsInItsDetailsWhatItIsAbout)
{
    const std::pair<void (*)(), std::string_view> cases[] = {
        {[] { Resolve(Tree("a"), Tag("a") / "b"); }, "No. (a.b)"},
        {[] { ORVAN_RAISE(IoError, "no", bits::fs::PathInfo("/a/b"), NameInfo("c")); }, "No. (\"/a/b\", c)"},
        {[] { ORVAN_RAISE(IoError, "no"); }, "No."},
        {[] { throw 5; }, "No."},
    };
    // The subject is found in the text of the details: a path in a tree as it is, a file in
    // quotes, and several joined by commas. Without one, the sentence stays unchanged.
    for (const auto& [raise, subject] : cases)
        EXPECT_EQ(AddSubject("No.", Text(Resolve(RecordOf(raise), "Details"))), subject);
}

TEST(ExceptionRecord, DescribesAGivenErrorAsTheOneBeingHandled)
{
    try
    {
        ORVAN_RAISE(ValueError, "phrase");
    }
    catch (const boost::exception& error)
    {
        EXPECT_EQ(MakeExceptionDescription(error), MakeExceptionDescription());
        // The two classes are unrelated bases of the thrown object, so only a dynamic_cast leads
        // from one to the other. It would throw if the object had no std::exception in it.
        EXPECT_EQ(MakeExceptionDescription(dynamic_cast<const std::exception&>(error)),
                  MakeExceptionDescription());
        EXPECT_EQ(ClassifyException(), "Value");
    }
}

TEST(ExceptionRecord, CopiesTheContentOfAnError)
{
    const TagTree content = Tree("a=1{b}");
    const TagTree record =
        RecordOf([&] { ORVAN_RAISE(LogicError, "", ParagraphInfo("Sentence."), ContentInfo(content)); });
    EXPECT_EQ(Resolve(record, "Content"), content);
    // The content comes third, after the name and the message.
    EXPECT_EQ(record.at(2).tag, "Content");
}

TEST(ExceptionRecord, ClassifiesByTheFirstMatch)
{
    // Several classes fit more than one category, so the order of the checks matters.
    // std::ios_base::failure is itself a std::system_error, yet it has to be "Io" and not "Os".
    // Likewise, JsonLoadError gets a category other than that of a plain SerializationError.
    const std::pair<void (*)(), std::string_view> cases[] = {
        {[] { ORVAN_RAISE(PureCallError, ""); }, "Fatal"},
        {[] { ORVAN_RAISE(bits::ttree::QueryError, ""); }, "Construe"},
        {[] { ORVAN_RAISE(CastError, ""); }, "Construe"},
        {[] { ORVAN_RAISE(LookupError, ""); }, "Construe"},
        {[] { ORVAN_RAISE(bits::ttree::JsonLoadError, ""); }, "Composition"},
        {[] { ORVAN_RAISE(DomainError, ""); }, "Value"},
        {[] { ORVAN_RAISE(NotImplementedError, ""); }, "Logic"},
        {[] { ORVAN_RAISE(IoError, ""); }, "Io"},
        {[] { ORVAN_RAISE(OsError, ""); }, "Io"},
        {[] { throw std::ios_base::failure(""); }, "Io"},
        {[] { throw std::system_error(std::error_code()); }, "Os"},
        {[] { throw boost::system::system_error(boost::system::error_code()); }, "Os"},
        {[] { ORVAN_RAISE(SerializationError, ""); }, "Runtime"},
        {[] { ORVAN_RAISE(Error, ""); }, "Generic"},
        {[] { throw std::exception(); }, "Generic"},
    };
    for (const auto& [raise, category] : cases)
        EXPECT_EQ(Text(Resolve(RecordOf(raise), "Category")), category);
}

TEST(ExceptionRecord, NamesTheClassWithoutItsWrappers)
{
    // A leading "class" or "struct" goes, and so does clone_impl, even when nested, along with its
    // closing brackets. boost::wrapexcept stays with its argument untouched, and an empty name
    // stays empty.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"boost::exception_detail::clone_impl<a::Error>", "a::Error"},
        {"class boost::exception_detail::clone_impl<struct a::Error>", "a::Error"},
        {"boost::exception_detail::clone_impl<boost::exception_detail::clone_impl<a::Error<int> > >",
         "a::Error<int>"},
        {"struct boost::wrapexcept<class std::runtime_error>", "boost::wrapexcept<class std::runtime_error>"},
        {"", ""},
    };
    for (const auto& [name, cleaned] : cases)
        EXPECT_EQ(detail::CleanTypeName(name), cleaned);
}

} // namespace orvan::rt::diag

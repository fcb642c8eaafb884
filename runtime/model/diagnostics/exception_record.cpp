/*
 * Tells what is known of an exception as a record, a long description, a category or a one-line
 * summary. Functions without an error argument work on the exception being handled, which they
 * reach by a bare `throw` or leave to the description library, so they must be called from a
 * handler. MakeExceptionRecord draws the others together: it writes name and message, then adds
 * the description and the category. Trouble met while making a record or a description is
 * swallowed or passed on as the caller's Propagation says. AddSubject goes the other way and picks
 * subjects out of a finished description.
 */
#include "runtime/model/diagnostics/exception_record.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/model/data/document.hpp"

#include <boost/system/system_error.hpp>

#include <cassert>
#include <exception>
#include <ios>
#include <new>
#include <system_error>
#include <type_traits>

namespace orvan::rt::diag
{

namespace
{

// typeid looks through the reference at the object itself, so this names the class that was thrown
// and not E, the class it was caught as.
template <typename E>
std::string NameOf(const E& error)
{
    return std::string(detail::CleanTypeName(TypeName(typeid(error))));
}

std::string MakeMessage(std::string_view phrase)
{
    return bits::str::CoerceFmt("Error occurred: {}.", phrase);
}

// The boost::exception clause comes first because an error may derive from both bases, and that
// clause alone looks at attached details. A ParagraphInfo goes out as it is, a PhraseInfo is made
// a sentence; with neither, the record gets no Message.
void AddNameAndMessage(const DocComposer& record)
{
    try
    {
        throw;
    }
    catch (const boost::exception& error)
    {
        record("Name", NameOf(error));
        if (const auto* paragraph = boost::get_error_info<ParagraphInfo>(error))
            record("Message", *paragraph);
        else if (const auto* phrase = boost::get_error_info<PhraseInfo>(error))
            record("Message", MakeMessage(*phrase));
        if (const auto* content = boost::get_error_info<ContentInfo>(error))
            record("Content", *content);
    }
    catch (const std::exception& error)
    {
        const std::string_view text = error.what();
        record("Name", NameOf(error));
        // A text without a final period is wrapped: "disk full" becomes "Error occurred: disk
        // full."
        record("Message", text.ends_with('.') ? std::string(text) : MakeMessage(text));
    }
    catch (...)
    {
        record("Name", "UnknownError")("Message", "Error message is not available.");
    }
}

template <typename Describe>
std::string TryToDescribe(args::Propagation propagation, const Describe& describe)
{
    try
    {
        return describe();
    }
    catch (...)
    {
        // This passes on the error that describe raised, not the one being reported, since a bare
        // `throw` takes the exception of the innermost handler.
        if (propagation == args::Propagation::Rethrow)
            throw;
        return "Exception formatting failed.";
    }
}

/// The text of an error from a library.
std::string TextOf(const boost::exception& error)
{
    if (const auto* const failure = dynamic_cast<const boost::system::system_error*>(&error))
        return failure->code().message(); // without the library's own place
    // boost::exception doesn't derive from std::exception, so this casts across to a sibling base
    // and gives null if the object has none.
    const auto* const standard = dynamic_cast<const std::exception*>(&error);
    return standard ? standard->what() : "unknown error";
}

std::string Summarize(const boost::exception& error)
{
    std::string summary;
    const auto append = [&]<typename Detail>(std::type_identity<Detail>, const char* separator)
    {
        if (const auto* const value = boost::get_error_info<Detail>(error))
            bits::str::CoerceTo(summary.append(summary.empty() ? "" : separator), *value);
    };

    append(std::type_identity<SettingsInfo>(), "");
    if (const auto* const path = boost::get_error_info<bits::fs::PathInfo>(error))
        summary.append(summary.empty() ? "" : ": ").append(path->string());
    append(std::type_identity<LineInfo>(), ":");
    append(std::type_identity<ColumnInfo>(), ":");
    append(std::type_identity<PhraseInfo>(), ": ");
    append(std::type_identity<NameInfo>(), ": ");
    append(std::type_identity<bits::ttree::QueryInfo>(), ": ");
    append(std::type_identity<SourceInfo>(), ": ");
    append(std::type_identity<PositionInfo>(), ": ");
    append(std::type_identity<ValueInfo<std::uint32_t>>(), ": ");
    // Blanks, control characters and bytes beyond ASCII are left out, as they would be invisible
    // or spoil the single line.
    if (const auto* const character = boost::get_error_info<ValueInfo<char>>(error);
        character && *character > ' ' && *character <= '~')
        summary.append(": ") += *character;
    // The message of a code is added even after a phrase; the library's own text fills in only
    // where there is neither.
    if (const auto* const code = boost::get_error_info<ErrorCodeInfo>(error))
        summary.append(": ").append(code->message());
    else if (!boost::get_error_info<PhraseInfo>(error))
        summary.append(summary.empty() ? "" : ": ").append(TextOf(error));
    return summary;
}

} // namespace

namespace detail
{

// Peels one layer for each call: "class boost::exception_detail::clone_impl<struct Foo>" loses
// "class ", then the wrapper with its bracket, then "struct ", and "Foo" is left. The result is a
// view into the argument and must not outlive its characters.
std::string_view CleanTypeName(std::string_view name)
{
    constexpr std::string_view kWrapper = "boost::exception_detail::clone_impl<";
    for (const std::string_view keyword : {"class ", "struct "})
    {
        if (name.starts_with(keyword))
            return CleanTypeName(name.substr(keyword.size()));
    }
    if (!name.starts_with(kWrapper))
        return name;
    name.remove_prefix(kWrapper.size());
    // Another bracket before the last one is kept apart from it: "clone_impl<Base<int> >".
    for (const char end : {'>', ' '})
    {
        if (name.ends_with(end))
            name.remove_suffix(1);
    }
    return CleanTypeName(name);
}

} // namespace detail

TagTree MakeExceptionRecord(args::Propagation propagation)
{
    assert(std::current_exception());
    TagTree tree;
    try
    {
        const DocComposer record(tree);
        // Written first, so that name and message are in the tree even if a later step fails.
        AddNameAndMessage(record);
        // A suppressed failure of the description puts a substitute text here, and the category
        // still follows.
        record("Details", MakeExceptionDescription(propagation))("Category", ClassifyException());
    }
    catch (...)
    {
        if (propagation == args::Propagation::Rethrow)
            throw;
    }
    return tree;
}

std::string MakeExceptionDescription(args::Propagation propagation)
{
    // The lambda runs before the handler in TryToDescribe is entered, so the current exception is
    // still the one to report.
    return TryToDescribe(propagation, [] { return DescribeCurrentException(); });
}

std::string MakeExceptionDescription(const boost::exception& error, args::Propagation propagation)
{
    return TryToDescribe(propagation, [&] { return DescribeException(error); });
}

std::string MakeExceptionDescription(const std::exception& error, args::Propagation propagation)
{
    return TryToDescribe(propagation, [&] { return DescribeException(error); });
}

// The order of the clauses matters: std::ios_base::failure is a std::system_error, and both
// system_error classes are std::runtime_errors. Moved below its base, a class would get the base's
// category, as "Os" instead of "Io" for a failed stream.
const_string ClassifyException()
{
    assert(std::current_exception());
    // The first match counts. All in one, as each `throw` takes as long as writing a record.
    try
    {
        throw;
    }
    catch (const FatalError&)
    {
        return "Fatal";
    }
    catch (const bits::ttree::AccessError&)
    {
        return "Construe";
    }
    catch (const CastError&)
    {
        return "Construe";
    }
    catch (const LookupError&)
    {
        return "Construe";
    }
    catch (const ParseError&)
    {
        return "Composition";
    }
    catch (const ValueError&)
    {
        return "Value";
    }
    catch (const std::logic_error&)
    {
        return "Logic";
    }
    catch (const IoError&)
    {
        return "Io";
    }
    catch (const std::ios_base::failure&)
    {
        return "Io";
    }
    catch (const OsError&)
    {
        return "Io";
    }
    catch (const std::system_error&)
    {
        return "Os";
    }
    catch (const boost::system::system_error&)
    {
        return "Os";
    }
    catch (const std::runtime_error&)
    {
        return "Runtime";
    }
    catch (const std::bad_alloc&)
    {
        return "Runtime";
    }
    catch (const boost::exception&)
    {
        return "Generic";
    }
    catch (const std::exception&)
    {
        return "Generic";
    }
    catch (...)
    {
        return "Unknown";
    }
}

std::string SummarizeException()
{
    assert(std::current_exception());
    try
    {
        throw;
    }
    catch (const boost::exception& error)
    {
        return Summarize(error);
    }
    catch (const std::exception& error)
    {
        return error.what();
    }
    catch (...)
    {
        return "unknown error";
    }
}

// Searches the details for the tags as Boost prints them and takes the first hit of each. With
// "::PathInfoTag*] = a.txt" and "::NameInfoTag*] = Foo" on two lines, the message "Failed."
// becomes "Failed. (a.txt, Foo)".
std::string AddSubject(std::string_view message, std::string_view details)
{
    std::string subjects;
    for (const std::string_view mark : {"::PathInfoTag*] = ", "::NameInfoTag*] = ", "::QueryInfoTag*] = "})
    {
        const std::size_t place = details.find(mark);
        if (place == details.npos)
            continue;
        const std::string_view rest = details.substr(place + mark.size());
        // On the last line there may be no line break; find then gives npos, and substr takes all
        // that is left.
        const std::string_view subject = rest.substr(0, rest.find('\n'));
        if (!subject.empty())
            subjects.append(subjects.empty() ? " (" : ", ").append(subject);
    }
    // The opening bracket came with the first subject, so the closing one is added only if there
    // was a subject.
    return std::string(message) + (subjects.empty() ? "" : subjects + ")");
}

} // namespace orvan::rt::diag

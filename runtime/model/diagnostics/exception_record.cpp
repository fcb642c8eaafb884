#include "runtime/model/diagnostics/exception_record.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"

#include <boost/system/system_error.hpp>

#include <ios>
#include <new>
#include <system_error>

namespace orvan::rt::diag
{

namespace
{

template <typename E>
std::string NameOf(const E& error)
{
    return std::string(detail::CleanTypeName(TypeName(typeid(error))));
}

std::string MakeMessage(std::string_view phrase)
{
    return bits::str::CoerceFmt("Error occurred: {}.", phrase);
}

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
        record("Message", text.ends_with('.') ? std::string(text) : MakeMessage(text));
    }
    catch (...)
    {
        record("Name", "UnknownError")("Message", "Error message is not available.");
    }
}

template <typename E>
bool IsCurrentException()
{
    try
    {
        throw;
    }
    catch (const E&)
    {
        return true;
    }
    catch (...)
    {
        return false;
    }
}

std::string_view ClassifyException()
{
    constexpr struct
    {
        bool (*matches)();
        std::string_view category;
    } kCategories[] = {
        {IsCurrentException<FatalError>, "Fatal"},
        {IsCurrentException<bits::ttree::AccessError>, "Construe"},
        {IsCurrentException<CastError>, "Construe"},
        {IsCurrentException<LookupError>, "Construe"},
        {IsCurrentException<ParseError>, "Composition"},
        {IsCurrentException<ValueError>, "Value"},
        {IsCurrentException<std::logic_error>, "Logic"},
        {IsCurrentException<IoError>, "Io"},
        {IsCurrentException<std::ios_base::failure>, "Io"},
        {IsCurrentException<OsError>, "Io"},
        {IsCurrentException<std::system_error>, "Os"},
        {IsCurrentException<boost::system::system_error>, "Os"},
        {IsCurrentException<std::runtime_error>, "Runtime"},
        {IsCurrentException<std::bad_alloc>, "Runtime"},
        {IsCurrentException<boost::exception>, "Generic"},
        {IsCurrentException<std::exception>, "Generic"},
    };

    for (const auto& [matches, category] : kCategories)
    {
        if (matches())
            return category;
    }
    return "Unknown";
}

} // namespace

namespace detail
{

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
    TagTree tree;
    try
    {
        const DocComposer record(tree);
        AddNameAndMessage(record);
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
    try
    {
        return DescribeCurrentException();
    }
    catch (...)
    {
        if (propagation == args::Propagation::Rethrow)
            throw;
        return "Exception formatting failed.";
    }
}

} // namespace orvan::rt::diag

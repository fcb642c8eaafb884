#include "runtime/model/communication/envelope.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"

namespace orvan::rt::comm
{

bool HasContent(const TagTree& message)
{
    return message.FindUnique("Content");
}

bool HasException(const TagTree& message)
{
    return message.FindUnique("Exception");
}

const TagTree& InnermostEndpoint(const TagTree& endpoint)
{
    const TagTree* innermost = &endpoint;
    while (const auto* const relay = innermost->FindUnique("Relay"))
        innermost = &relay->tree;
    return *innermost;
}

TagTree& InnermostEndpoint(TagTree& endpoint)
{
    return const_cast<TagTree&>(InnermostEndpoint(std::as_const(endpoint)));
}

const_string DescribeException(const TagTree& message)
{
    const TagTree& exception = FindOr(message, "Exception");
    const std::string text =
        diag::AddSubject(FetchOr<std::string>(exception, "Message", "Error message is not available."),
                         Text(FindOr(exception, "Details")));
    return const_string::Copy(bits::str::CoerceFmt(
        "Category={},Name={},Message=\"{}\"", FetchOr<const_string>(exception, "Category", "Unknown"),
        FetchOr<const_string>(exception, "Name", "UnknownError"), text));
}

TagTree SetException(TagTree reply)
{
    Merge(reply, "Exception", diag::MakeExceptionRecord(diag::args::Propagation::Rethrow));
    return reply;
}

TagTree MakeResponse(const TagTree& request, const const_string& name)
{
    TagTree reply;
    Assign(reply.Append("LocalEndpoint").tree, name);
    reply.Append("RemoteEndpoint", Resolve(request, "LocalEndpoint"));
    if (const TagTree* const token = Find(request, "Token"))
        reply.Append("Token", *token);
    return reply;
}

} // namespace orvan::rt::comm

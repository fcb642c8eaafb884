#pragma once

#include "runtime/bits/container/ttree/core.hpp"

/// What all messages have in common: "LocalEndpoint" and "RemoteEndpoint", the addresses of the sender and
/// the receiver, each a name with children such as the "Slot"; "Content"; "Token", by which queued messages
/// can be cancelled; "Schedule" with "Priority" and "Deadline"; and "Exception" in a reply that reports an
/// error.
namespace orvan::rt::comm
{

bool HasContent(const TagTree& message);
bool HasException(const TagTree& message);

/// The address behind all relays on the way to it.
const TagTree& InnermostEndpoint(const TagTree& endpoint);
TagTree& InnermostEndpoint(TagTree& endpoint);

/// One line about the error that a message reports.
const_string DescribeException(const TagTree& message);

/// Makes a reply report the exception being handled. Raises NavigationError if it reports one already.
TagTree SetException(TagTree reply);

/// A reply from an endpoint of the given name to the sender of a request, with the request's token. Raises
/// NavigationError for a request without a sender.
TagTree MakeResponse(const TagTree& request, const const_string& name);

} // namespace orvan::rt::comm

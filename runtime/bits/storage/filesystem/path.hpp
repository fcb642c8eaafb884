#pragma once

#include <boost/filesystem/path.hpp>

#include <string>
#include <string_view>

namespace orvan::rt::bits::fs
{

/// The path that a text names.
///
/// A backslash separates folders, as texts are also written on Windows; nothing else is normalised.
/// A text that is not UTF-8, or holds a NUL, raises diag::CastError "path coercion failed".
boost::filesystem::path ToPath(std::string_view text);

/// The same for what is on the disk: a name there may have a backslash in it, as listings give it, and is
/// taken as it is written.
boost::filesystem::path FindPath(std::string_view text);

/// The same for texts in documents, with %NAME% references expanded.
boost::filesystem::path CoercePath(std::string_view text);

/// Replaces each %NAME% by the environment variable NAME. References to variables that are not set stay as
/// written, but for TMP and TEMP, which then name the system's temporary folder.
std::string ExpandEnvironment(std::string_view text);

/// base/name if something exists there, else base.
boost::filesystem::path JoinExisting(const boost::filesystem::path& base,
                                     const boost::filesystem::path& name);

} // namespace orvan::rt::bits::fs

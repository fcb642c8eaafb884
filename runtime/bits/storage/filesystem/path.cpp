#include "runtime/bits/storage/filesystem/path.hpp"

#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/error/error.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cstdlib>

namespace orvan::rt::bits::fs
{

namespace
{

/// The value of a variable, or null.
const char* FindVariable(const std::string& name)
{
    const char* const value = std::getenv(name.c_str());
    if ((name != "TMP" && name != "TEMP") || (value && *value))
        return value;
    const char* const folder = std::getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

} // namespace

std::string ExpandEnvironment(std::string_view text)
{
    std::string result;
    for (;;)
    {
        const std::size_t open = text.find('%');
        const std::size_t close = open == text.npos ? open : text.find('%', open + 1);
        if (close == text.npos)
            return result.append(text);

        result.append(text.substr(0, open));
        if (const char* value = FindVariable(std::string(text.substr(open + 1, close - open - 1))))
        {
            result.append(value);
            text.remove_prefix(close + 1);
        }
        else
        {
            // The closing sign may open the next reference.
            result.append(text.substr(open, close - open));
            text.remove_prefix(close);
        }
    }
}

boost::filesystem::path ToPath(std::string_view text)
{
    if (!str::IsSystemText(text))
        ORVAN_RAISE(diag::CastError, "path coercion failed", diag::MakeSourceInfo(text));
    std::string separated(text);
    std::ranges::replace(separated, '\\', '/');
    return separated;
}

boost::filesystem::path FindPath(std::string_view text)
{
    boost::filesystem::path path = ToPath(text);
    if (text.find('\\') == text.npos)
        return path;
    path.clear();
    for (const boost::filesystem::path& name : boost::filesystem::path(std::string(text)))
    {
        boost::system::error_code ignored;
        const bool exists = boost::filesystem::symlink_status(path / name, ignored).type() >
                            boost::filesystem::file_not_found;
        path /= exists ? name : ToPath(name.native());
    }
    return path;
}

boost::filesystem::path CoercePath(std::string_view text)
{
    // Expanded last: on this system a folder in a variable may have a backslash in its name.
    return ExpandEnvironment(FindPath(text).native());
}

boost::filesystem::path JoinExisting(const boost::filesystem::path& base, const boost::filesystem::path& name)
{
    boost::filesystem::path joined = base / name;
    return boost::filesystem::exists(joined) ? joined : base;
}

} // namespace orvan::rt::bits::fs

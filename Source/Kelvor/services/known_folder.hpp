#pragma once

#include <boost/filesystem/path.hpp>

#include <optional>
#include <string_view>

namespace orvan::kelvor
{

/// The user's folder that Windows knows under an identifier, such as
/// "{374DE290-123F-4565-9164-39C4925E467B}" for downloads: the desktop's folder for the same. Nothing for one
/// that has no such counterpart.
std::optional<boost::filesystem::path> FindKnownFolder(std::string_view id);

} // namespace orvan::kelvor

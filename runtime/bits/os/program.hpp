#pragma once

#include <boost/filesystem/path.hpp>

namespace orvan::rt::bits::os
{

/// The executable file of this process.
boost::filesystem::path GetProgramPath();

} // namespace orvan::rt::bits::os

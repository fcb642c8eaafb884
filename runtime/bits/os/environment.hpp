#pragma once

#include <string>

namespace orvan::rt::bits::os
{

/// Sets an environment variable of this process, which its children inherit. No other thread may read the
/// environment meanwhile.
void SetEnvironment(const std::string& name, const std::string& value);

} // namespace orvan::rt::bits::os

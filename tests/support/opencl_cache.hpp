#pragma once

namespace orvan::testing
{

/// Lets OpenCL leave its compiled programs in a temporary folder. Every test that opens a device makes one of
/// these first.
class OpenClCache
{
public:
    OpenClCache();
};

} // namespace orvan::testing

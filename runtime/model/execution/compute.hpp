#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <memory>

namespace boost::compute
{

class command_queue;
class context;
class device;
class kernel;
class program;

} // namespace boost::compute

namespace orvan::rt::exec
{

/// Owns the OpenCL device of a process with its context and queue, which all components share, and builds
/// programs for it. Any thread may use it.
///
/// Failures of OpenCL itself come as boost::compute::opencl_error.
class ComputeController
{
public:
    virtual ~ComputeController() = default;

    virtual boost::compute::device& GetDevice() = 0;
    virtual boost::compute::context& GetContext() = 0;
    virtual boost::compute::command_queue& GetQueue() = 0;

    /// Another queue with the properties of the shared one.
    virtual boost::compute::command_queue CreateQueue() = 0;

    /// Compiles a source. Each define is a tag with its value, if it has one, as payload; each option is a
    /// payload without its leading "-". Raises ComputeBuildError with the compiler's log.
    virtual boost::compute::program BuildProgram(const char* source, const TagTree& defines,
                                                 const TagTree& options) const = 0;

    virtual boost::compute::kernel BuildKernel(const char* source, const const_string& name,
                                               const TagTree& defines, const TagTree& options) const = 0;
};

/// Opens the first device that fits the configuration. Raises ComputeError "suitable device not found".
std::unique_ptr<ComputeController>
CreateComputeController(const TagTree& configuration, std::unique_ptr<diag::log::Logger> logger = nullptr);

} // namespace orvan::rt::exec

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<exec::ComputeController>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Compute" / "Controller";
};

template <>
struct RegistryPath<boost::compute::device>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Compute" / "Device";
};

template <>
struct RegistryPath<boost::compute::context>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Compute" / "Context";
};

template <>
struct RegistryPath<boost::compute::command_queue>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Compute" / "Queue";
};

} // namespace orvan::rt::bits::ttree

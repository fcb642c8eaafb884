/*
 * Picks an OpenCL device by configured criteria and builds the context, queues, programs and
 * kernels on it. Creating the controller selects the device first, then makes the context, and
 * then the shared queue, each from the one before. The configuration is read only during that
 * construction; the queue properties are kept for queues made later. Program builds take their
 * defines and options with each call.
 */
#include "runtime/model/execution/compute.hpp"

#include "runtime/bits/os/scheduling.hpp"
#include "runtime/model/diagnostics/settings.hpp"
#include "runtime/model/execution/error.hpp"
#include "runtime/model/execution/setting.hpp"

#include <boost/compute/command_queue.hpp>
#include <boost/compute/context.hpp>
#include <boost/compute/device.hpp>
#include <boost/compute/kernel.hpp>
#include <boost/compute/program.hpp>
#include <boost/compute/system.hpp>

namespace orvan::rt::exec
{

namespace
{

namespace compute = boost::compute;
namespace log = diag::log;

constexpr NamedValue<cl_device_type> kDeviceTypes[] = {
    {"CPU", CL_DEVICE_TYPE_CPU},
    {"GPU", CL_DEVICE_TYPE_GPU},
    {"Accelerator", CL_DEVICE_TYPE_ACCELERATOR},
};

/// What a device must have; all of it is optional.
class Criteria
{
public:
    // Name and Vendor are taken as text. A HostUnifiedMemory that can't be read is warned of and
    // then left unset, so it rules out no device.
    Criteria(const TagTree& settings, const std::unique_ptr<log::Logger>& logger)
        : name_(FetchOptional<std::string>(settings, "Name")),
          vendor_(FetchOptional<std::string>(settings, "Vendor")),
          hasUnifiedMemory_(log::FetchOptional<bool>(logger, settings, "HostUnifiedMemory"))
    {
        ApplySetting(settings, "Type",
                     [this](const TagTree& type)
                     { type_ = CoerceName(Text(type), kDeviceTypes, "device type coercion failed"); });
    }

    void Log(const std::unique_ptr<log::Logger>& logger) const
    {
        log::Write(logger, log::Severity::Debug,
                   "Creating Compute Device (Name={}, Vendor={}, Type={}, HostUnifiedMemory={}).",
                   Describe(name_), Describe(vendor_), Describe(type_), Describe(hasUnifiedMemory_));
    }

    // A criterion that is unset accepts every device, and those that are set must all hold. Name
    // and vendor have to equal the driver's text exactly, so a part of a name doesn't match.
    bool Accept(const compute::device& device) const
    {
        return (!name_ || device.name() == *name_) && (!vendor_ || device.vendor() == *vendor_) &&
               (!type_ || device.get_info<cl_device_type>(CL_DEVICE_TYPE) == *type_) &&
               (!hasUnifiedMemory_ ||
                device.get_info<cl_bool>(CL_DEVICE_HOST_UNIFIED_MEMORY) == cl_bool{*hasUnifiedMemory_});
    }

private:
    template <typename Value>
    static std::string Describe(const std::optional<Value>& criterion)
    {
        // The type is written as its OpenCL number, not as the name used in the settings.
        return criterion ? bits::str::Coerce<std::string>(*criterion) : "Any";
    }

    std::optional<std::string> name_;
    std::optional<std::string> vendor_;
    std::optional<bool> hasUnifiedMemory_;
    std::optional<cl_device_type> type_;
};

// Takes the first match in the order in which Boost.Compute lists the devices. With no criteria
// that is simply the first device.
compute::device SelectDevice(const TagTree& settings, const std::unique_ptr<log::Logger>& logger)
{
    const Criteria criteria(settings, logger);
    criteria.Log(logger);
    for (const compute::device& device : compute::system::devices())
    {
        if (!criteria.Accept(device))
            continue;
        log::Write(logger, log::Severity::Info, "Compute Device created (Name={}, Vendor={}, Type={}).",
                   device.name(), device.vendor(), device.get_info<cl_device_type>(CL_DEVICE_TYPE));
        return device;
    }
    ORVAN_RAISE(ComputeError, "suitable device not found");
}

// Both flags are off by default, which gives 0: a queue that runs its commands in order and
// records no timings.
cl_command_queue_properties FetchQueueProperties(const TagTree& settings,
                                                 const std::unique_ptr<log::Logger>& logger)
{
    cl_command_queue_properties properties = 0;
    if (log::FetchOr(logger, settings, "Profiling", false))
        properties |= compute::command_queue::enable_profiling;
    if (log::FetchOr(logger, settings, "OutOfOrder", false))
        properties |= compute::command_queue::enable_out_of_order_execution;
    return properties;
}

// Puts a space before each part, so they can be joined without looking at their neighbours.
// Defines N with payload 4 and FAST with none, and the option "cl-mad-enable", give " -DN=4 -DFAST
// -cl-mad-enable".
std::string ComposeBuildOptions(const TagTree& defines, const TagTree& options)
{
    std::string text;
    for (const auto& [name, value] : defines)
    {
        text.append(" -D").append(name);
        if (!value.payload.empty())
            text.append("=").append(Text(value));
    }
    for (const auto& option : options)
        text.append(" -").append(Text(option.tree));
    return text;
}

class ComputeControllerImpl : public ComputeController
{
public:
    ComputeControllerImpl(const TagTree& configuration, std::unique_ptr<log::Logger> logger)
        : logger_(std::move(logger)),
          device_(SelectDevice(FindOr(configuration, "Device"), logger_)),
          context_(device_),
          queueProperties_(FetchQueueProperties(FindOr(configuration, "Queue"), logger_)),
          queue_(ComputeControllerImpl::CreateQueue())
    {
    }

    compute::device& GetDevice() override { return device_; }

    compute::context& GetContext() override { return context_; }

    compute::command_queue& GetQueue() override { return queue_; }

    compute::command_queue CreateQueue() override
    {
        log::Write(logger_, log::Severity::Debug, "Creating Compute Queue");
        // Needs the context, device and properties, so the constructor may call this only once
        // those three members are set.
        return {context_, device_, queueProperties_};
    }

    compute::program BuildProgram(const char* source, const TagTree& defines,
                                  const TagTree& options) const override
    {
        log::Write(logger_, log::Severity::Debug, "Building Compute Program");
        // Stands outside the try block, so that the handler can still ask the program for its
        // build log. A failure to create it leaves as opencl_error.
        compute::program program = compute::program::create_with_source(source, context_);
        try
        {
            program.build(ComposeBuildOptions(defines, options));
        }
        catch (const compute::opencl_error& error)
        {
            // The texts are copied into the error, as the program and the caught exception are
            // gone by the time a caller reads them.
            ORVAN_RAISE(ComputeBuildError, "program build failed", ComputeErrorCodeInfo(error.error_code()),
                        ComputeErrorStringInfo(const_string::Copy(error.error_string())),
                        ComputeBuildLogInfo(const_string::Copy(program.build_log())));
        }
        return program;
    }

    // Compiles the source anew on each call. For several kernels of one source, call BuildProgram
    // once and create them from its result.
    compute::kernel BuildKernel(const char* source, const const_string& name, const TagTree& defines,
                                const TagTree& options) const override
    {
        return {BuildProgram(source, defines, options), std::string(name)};
    }

private:
    std::unique_ptr<log::Logger> logger_;
    // The order of these members matters: context_ is made from device_, and queue_ from both and
    // queueProperties_.
    compute::device device_;
    compute::context context_;
    cl_command_queue_properties queueProperties_;
    compute::command_queue queue_;
};

} // namespace

std::unique_ptr<ComputeController> CreateComputeController(const TagTree& configuration,
                                                           std::unique_ptr<log::Logger> logger)
{
    // The device may be this processor, whose workers start here.
    const bits::os::ScopedChange asProcess = bits::os::SuspendThreadSettings();
    // The guard lasts until the controller is complete, so it covers the device, the context and
    // the first queue.
    return std::make_unique<ComputeControllerImpl>(configuration, std::move(logger));
}

} // namespace orvan::rt::exec

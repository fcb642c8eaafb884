/*
 * Starts the cloth simulator, chooses the hardware it runs on, and turns its status codes and
 * queued messages into log entries and errors. The constructor creates the simulator, and
 * SetupHardware matches a profile against a table of known combinations and goes on to
 * ConfigureCuda if the simulator runs on the GPU. Both Validate methods share messages_, which
 * holds what the last validation fetched. A "Fallback" in the profile turns a refused choice into
 * a warning and leaves the current setting in place.
 */
#include "physics/common/rir/kernel_impl.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/data/document.hpp"

#include <ranges>

namespace orvan::physics
{

namespace
{

constexpr const char* kApi = "ClothSimLibInterface";

std::unique_ptr<rir::ClothSimLibInterface> CreateSimulator(const const_string& errorPhrase)
{
    // The library signals failure by a null pointer. It is raised here, so a constructed kernel
    // always has a simulator.
    auto simulator = rir::createClothSimLib();
    if (!simulator)
        ORVAN_RAISE(RirKernelError, errorPhrase, rt::diag::ApiInfo(const_string::View(kApi)));
    return simulator;
}

} // namespace

RirKernelImpl::RirKernelImpl(const ObjectTree& objects, const const_string& name)
    : name_(name),
      errorPhrase_(const_string::Copy(rt::bits::str::CoerceFmt("simulation kernel error in {}", name))),
      configuration_(Fetch<TagTree>(objects)),
      logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Physics.RirKernel")),
      simulator_(
          [this]
          {
              log::Write(logger_, log::Severity::Info, "Constructing Kernel.");
              return CreateSimulator(errorPhrase_);
          }()),
      loggingDirectory_(rt::bits::fs::CoercePath(
          FetchOr<std::string>(configuration_, Dotted("Physics.Rir.Logging.Directory"), "log"))),
      bodyData_(*this)
{
    log::Write(logger_, log::Severity::Info, "Simulator created.");
}

RirKernelImpl::~RirKernelImpl()
{
    log::Write(logger_, log::Severity::Info, "Destroying Kernel.");
}

void RirKernelImpl::Validate(args::Messenger messenger) const
{
    // Cleared even if nothing is fetched, so that messages of an earlier call aren't reported
    // again. A silent call leaves the simulator's own messages waiting.
    messages_.clear();
    if (messenger == args::Messenger::Silent)
        return;
    for (bool isLast = false; !isLast;)
    {
        std::string message;
        // A result of 0 marks the last message, which may be empty if there was none. So "a" with
        // 1 and then "b" with 0 stores both, while an empty text with 0 stores nothing.
        isLast = simulator_->GetNextMessage(message) == 0;
        if (!isLast || !message.empty())
            messages_.push_back(std::move(message));
    }
    for (const std::string& message : messages_ | std::views::reverse)
        log::Write(logger_, log::Severity::Error, "{}", message);
    if (messenger == args::Messenger::Raise && !messages_.empty())
        ORVAN_RAISE(RirKernelError, errorPhrase_, rt::diag::ApiInfo(const_string::View(kApi)),
                    rt::diag::MakeDetailsInfo(messages_.back()));
}

void RirKernelImpl::Validate(rir::Status status, const const_string& call, args::Messenger messenger) const
{
    // With a status of 0, only waiting messages can still cause an error, and the messenger
    // decides whether they do.
    if (status == 0)
        return Validate(messenger);
    // Fetches and logs the messages first, as the error takes its details from them. Another
    // status than 0 is raised whatever the messenger says.
    Validate(args::Messenger::Log);
    RirKernelError error;
    if (!messages_.empty())
        error << rt::diag::MakeDetailsInfo(messages_.front());
    // The error is put together by hand because its details are optional, so the place of the
    // throw is added here as well.
    error << rt::diag::PhraseInfo(errorPhrase_) << rt::diag::ApiInfo(const_string::View(kApi))
          << rt::diag::FunctionInfo(call) << rt::diag::ValueInfo<std::uint32_t>(status)
          << boost::throw_function(BOOST_CURRENT_FUNCTION) << boost::throw_file(__FILE__)
          << boost::throw_line(__LINE__);
    rt::diag::ThrowError(error);
}

void RirKernelImpl::SetupHardware(const TagTree& profile)
{
    struct Hardware
    {
        std::string platform, solver, collisionModel, target;
        unsigned type;
    };

    // All four names must match a row. A profile of just "GPU" gets the defaults and so the second
    // row, while the target "Assembler" leads to type 3.
    static const Hardware kHardware[] = {
        {"CPU", "PositionBasedDynamics", "SpaceGrid", "Simulator", 0},
        {"GPU", "PositionBasedDynamics", "SpaceGrid", "Simulator", kGpuSimulator},
        {"GPU", "PositionBasedDynamics", "SpaceGrid", "Assembler", 3},
    };
    // The profile's own collision model comes first, then the configured one, then "SpaceGrid".
    const std::string configuredModel = FetchOr<std::string>(
        configuration_, Dotted("Physics.Rir.Engine.Hardware.CollisionModel"), "SpaceGrid");
    const std::string platform(profile.payload.empty() ? "CPU" : Text(profile));
    const auto solver = FetchOr<std::string>(profile, "Solver", "PositionBasedDynamics");
    const auto model = FetchOr(profile, "CollisionModel", configuredModel);
    const auto target = FetchOr<std::string>(profile, "Target", "Simulator");
    const auto hardware =
        std::ranges::find_if(kHardware,
                             [&](const Hardware& known)
                             {
                                 return known.platform == platform && known.solver == solver &&
                                        known.collisionModel == model && known.target == target;
                             });
    // An unknown combination is an error even with a fallback, which only helps where the
    // simulator refuses a known one.
    if (hardware == std::end(kHardware))
        ORVAN_RAISE(rt::diag::CastError, "hardware profile construal failed",
                    rt::diag::MakeSourceInfo(platform));

    const rir::Status status = simulator_->QV_SetSimulationHardware(hardware->type);
    if (status != 0 && Find(profile, "Fallback"))
    {
        log::Write(logger_, log::Severity::Warning,
                   "Requested hardware is not suported (Platform={}, Solver={}, CollisionModel={}, "
                   "Target={}). Hardware remains unchanged (TypeCode={}).",
                   platform, solver, model, target, hardwareType_);
        // hardwareType_ still names the hardware in use, which other methods go by, and no CUDA
        // device is chosen.
        return;
    }
    Check(status, "QV_SetSimulationHardware");
    // Set only after the check, so a refused type isn't remembered.
    hardwareType_ = hardware->type;
    log::Write(logger_, log::Severity::Info,
               "Hardware selected (Platform={}, Solver={}, CollisionModel={}, Target={}).", platform, solver,
               model, target);
    if (hardwareType_ == kGpuSimulator)
        ConfigureCuda(profile);
}

void RirKernelImpl::ConfigureCuda(const TagTree& profile)
{
    const auto bus = FetchOptional<int>(profile, "Bus");
    const auto slot = FetchOptional<int>(profile, "Device");
    // Without a bus or a slot there is nothing to look for, and the simulator keeps its device.
    if (!bus && !slot)
        return;
    const auto isRequested = [&](int device)
    {
        bool isCompatible = false;
        Check(simulator_->CUDA_GetDeviceCompatible(isCompatible, device), "CUDA_GetDeviceCompatible");
        if (!isCompatible)
            return false;
        rir::DeviceProperties properties = {};
        Check(simulator_->CUDA_GetDeviceProperties(properties, device), "CUDA_GetDeviceProperties");
        // A number that wasn't requested is compared with itself and so fits every device. A bus
        // of 3 without a slot takes the first compatible device on bus 3 of domain 0.
        return properties.pciDomain == 0 && properties.pciBus == bus.value_or(properties.pciBus) &&
               properties.pciDevice == slot.value_or(properties.pciDevice);
    };
    int count = 0;
    Check(simulator_->CUDA_GetDeviceCount(count), "CUDA_GetDeviceCount");
    int device = 0;
    // The index found is the simulator's own number for the device, not its PCI slot. It ends at
    // count if none fits.
    while (device < count && !isRequested(device))
        ++device;

    // The text is for messages only, and -1 stands for a number that wasn't requested.
    const std::string request =
        rt::bits::str::CoerceFmt("Domain=0, Bus={}, Device={}", bus.value_or(-1), slot.value_or(-1));
    const bool hasFallback = Find(profile, "Fallback");
    if (device >= count)
    {
        if (!hasFallback)
            ORVAN_RAISE(RirKernelError, "there are no compatible devices",
                        rt::diag::ValueInfo<const_string>(const_string::Copy(request)));
        log::Write(logger_, log::Severity::Warning,
                   "There are no compatible devices ({}). Device remains unchanged.", request);
        return;
    }
    const rir::Status status = simulator_->CUDA_SetDevice(device);
    // A device that was found can still be refused. With a fallback this ends like a search
    // without result, and otherwise the check below handles the status.
    if (status != 0 && hasFallback)
    {
        log::Write(logger_, log::Severity::Warning,
                   "Unable to select requested device ({}). Device remains unchanged.", request);
        return;
    }
    Check(status, "CUDA_SetDevice");
    log::Write(logger_, log::Severity::Warning, "CUDA device selected ({}).", request);
}

std::unique_ptr<RirKernel> CreateRirKernel(const ObjectTree& objects, const const_string& name)
{
    return std::make_unique<RirKernelImpl>(objects, name);
}

} // namespace orvan::physics

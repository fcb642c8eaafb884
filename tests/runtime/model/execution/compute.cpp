/*
 * Checks how a configuration selects an OpenCL device, sets up queues and builds programs, on
 * whatever device the machine offers. The fixture creates a controller with a Recorder as its
 * logger, so a test can compare the messages of the latest creation as well as the resulting
 * objects. Expected names and types are asked from the chosen device, as they differ between
 * machines. The last test goes all the way from source text to a kernel that changes a buffer.
 */
#include "runtime/model/execution/compute.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/model/execution/error.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/opencl_cache.hpp"
#include "tests/support/tree.hpp"

#include <boost/compute/command_queue.hpp>
#include <boost/compute/container/vector.hpp>
#include <boost/compute/kernel.hpp>
#include <boost/compute/program.hpp>
#include <gtest/gtest.h>

namespace orvan::rt::exec
{

namespace
{

namespace compute = boost::compute;

/// Keeps the messages for the test.
class Recorder : public diag::log::Logger
{
public:
    // Keeps a reference, so the vector has to outlive the controller that owns this logger.
    explicit Recorder(std::vector<std::string>& messages) : messages_(messages) {}

    void Write(diag::log::Severity severity, std::string_view format,
               std::initializer_list<bits::str::FormatArgument> arguments) override
    {
        // Only Info is marked; messages of other severities are recorded as they are.
        const char* const prefix = severity == diag::log::Severity::Info ? "INFO " : "";
        messages_.push_back(prefix + bits::str::Format(format, arguments));
    }

private:
    std::vector<std::string>& messages_;
};

class ComputeControllerTest : public ::testing::Test
{
protected:
    std::unique_ptr<ComputeController> Create(std::string_view configuration)
    {
        // Each creation starts with an empty list, so indexes and sizes count from there.
        messages_.clear();
        return CreateComputeController(Tree(configuration), std::make_unique<Recorder>(messages_));
    }

    testing::OpenClCache cache_;
    std::vector<std::string> messages_;
};

// FACTOR is defined nowhere in the source, so it builds only if the caller defines it. ADDEND is
// needed only together with SHIFTED.
constexpr char kSource[] = R"(
__kernel void Scale(__global float* values)
{
    values[get_global_id(0)] *= FACTOR;
#ifdef SHIFTED
    values[get_global_id(0)] += ADDEND;
#endif
})";

} // namespace

TEST_F(ComputeControllerTest, SelectsTheDeviceThatFits)
{
    // The first entry asks for nothing, so any device fits and the second entry is never tried, as
    // the messages show.
    const auto any = Create("Device, Device{Name=none}");
    const compute::device device = any->GetDevice();
    const std::string type = std::to_string(device.get_info<cl_device_type>(CL_DEVICE_TYPE));
    const std::string chosen = "INFO Compute Device created (Name=" + device.name() +
                               ", Vendor=" + device.vendor() + ", Type=" + type + ").";
    EXPECT_EQ(messages_,
              (std::vector<std::string>{
                  "Creating Compute Device (Name=Any, Vendor=Any, Type=Any, HostUnifiedMemory=Any).", chosen,
                  "Creating Compute Queue"}));

    const bool isUnified = device.get_info<cl_bool>(CL_DEVICE_HOST_UNIFIED_MEMORY);
    // The quote stays open, so that the case with the added space can ask for a name that no
    // device is expected to have.
    const std::string name = "Name='" + device.name();
    const std::string unified = std::string("HostUnifiedMemory=") + (isUnified ? "true" : "false");
    Create("Device{" + name + "', Vendor='" + device.vendor() + "', " + unified + "}");
    EXPECT_EQ(messages_[0], "Creating Compute Device (Name=" + device.name() + ", Vendor=" + device.vendor() +
                                ", Type=Any, " + unified + ").");
    EXPECT_EQ(messages_[1], chosen);

    EXPECT_EQ(testing::FailureOf<ComputeError>([&] { Create("Device{" + name + " '}"); }),
              "suitable device not found");
    // The search was announced, but no device was chosen and no queue created.
    EXPECT_EQ(messages_.size(), 1u);
    EXPECT_EQ(testing::FailureOf<diag::CastError>([&] { Create("Device{Type=gpu}"); }),
              "device type coercion failed: gpu: Type");
    // A wrong type is found before anything is announced.
    EXPECT_TRUE(messages_.empty());
}

TEST_F(ComputeControllerTest, GivesEveryQueueTheConfiguredProperties)
{
    const struct
    {
        const char* configuration;
        // In OpenCL, out-of-order execution is bit 1 and profiling is bit 2, so both together give
        // 3. "True" with a capital letter doesn't switch profiling on.
        cl_command_queue_properties properties;
    } cases[] = {
        {"", 0},
        {"Queue{Profiling=True, OutOfOrder=false}", 0},
        {"Queue{Profiling=true, OutOfOrder=true}", 3},
    };

    for (const auto& [configuration, properties] : cases)
    {
        const auto controller = Create(configuration);
        EXPECT_EQ(controller->GetQueue().get_properties(), properties);
        EXPECT_EQ(controller->CreateQueue().get_properties(), properties);
    }
}

TEST_F(ComputeControllerTest, BuildsProgramsForItsDevice)
{
    const auto controller = CreateComputeController({});
    std::string log;
    try
    {
        controller->BuildProgram(kSource, {}, {});
    }
    catch (const ComputeBuildError& error)
    {
        log = *boost::get_error_info<ComputeBuildLogInfo>(error);
        EXPECT_EQ(*boost::get_error_info<ComputeErrorCodeInfo>(error), CL_BUILD_PROGRAM_FAILURE);
        EXPECT_EQ(*boost::get_error_info<ComputeErrorStringInfo>(error), "Build Program Failure");
    }
    // Also fails when no exception came, as the log is empty then.
    EXPECT_NE(log.find("FACTOR"), log.npos) << log;

    // SHIFTED needs no value, since the source only asks whether it is defined. ADDEND comes
    // through the second tree, which holds compiler options rather than definitions.
    compute::kernel kernel =
        controller->BuildKernel(kSource, "Scale", Tree("FACTOR='2.0f', SHIFTED"), Tree("''='DADDEND=1.0f'"));
    compute::command_queue& queue = controller->GetQueue();
    std::vector<float> values{1, 2, 3};
    compute::vector<float> buffer(values.begin(), values.end(), queue);
    kernel.set_args(buffer);
    // Waits for the kernel, so that the copy below can't read the buffer too early.
    queue.enqueue_1d_range_kernel(kernel, 0, values.size(), 0).wait();
    compute::copy(buffer.begin(), buffer.end(), values.begin(), queue);
    // Each value is doubled and then gets 1 added, so 1, 2, 3 become 3, 5, 7.
    EXPECT_EQ(values, (std::vector<float>{3, 5, 7}));
}

} // namespace orvan::rt::exec

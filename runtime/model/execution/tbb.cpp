/*
 * Caps how many threads Threading Building Blocks may use, through a tbb::global_control that the
 * controller holds until it is destroyed. The concurrency it reports is worked out once, in the
 * constructor.
 */
#include "runtime/model/execution/tbb.hpp"

#include "runtime/model/diagnostics/settings.hpp"

#include <tbb/global_control.h>
#include <tbb/info.h>

#include <algorithm>
#include <optional>

namespace orvan::rt::exec
{

namespace
{

class TbbControllerImpl : public TbbController
{
public:
    TbbControllerImpl(const TagTree& configuration, const std::unique_ptr<diag::log::Logger>& logger)
        : concurrency_(tbb::info::default_concurrency())
    {
        const int threads = diag::log::FetchOr(logger, configuration, "Threads", 0);
        // Returning here also keeps a negative number from turning into a huge unsigned one in the
        // conversion below.
        if (threads <= 0)
            return;
        limit_.emplace(tbb::global_control::max_allowed_parallelism, threads);
        // The limit may exceed the default concurrency, the reported number may not. With a
        // default of 8, "Threads" = 4 gives 4 for both, while 16 gives a limit of 16 and a
        // concurrency of 8.
        concurrency_ = std::min<std::uint32_t>(concurrency_, threads);
    }

    std::uint32_t GetConcurrency() const override { return concurrency_; }

private:
    std::uint32_t concurrency_;
    std::optional<tbb::global_control> limit_;
};

} // namespace

std::unique_ptr<TbbController> CreateTbbController(const TagTree& configuration,
                                                   const std::unique_ptr<diag::log::Logger>& logger)
{
    return std::make_unique<TbbControllerImpl>(configuration, logger);
}

} // namespace orvan::rt::exec

#include "runtime/model/execution/tbb.hpp"

#include "runtime/model/data/document.hpp"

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
    explicit TbbControllerImpl(const TagTree& configuration) : concurrency_(tbb::info::default_concurrency())
    {
        const int threads = FetchOr(configuration, "Threads", 0);
        if (threads <= 0)
            return;
        limit_.emplace(tbb::global_control::max_allowed_parallelism, threads);
        concurrency_ = std::min<std::uint32_t>(concurrency_, threads);
    }

    std::uint32_t GetConcurrency() const override { return concurrency_; }

private:
    std::uint32_t concurrency_;
    std::optional<tbb::global_control> limit_;
};

} // namespace

std::unique_ptr<TbbController> CreateTbbController(const TagTree& configuration)
{
    return std::make_unique<TbbControllerImpl>(configuration);
}

} // namespace orvan::rt::exec

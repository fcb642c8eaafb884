#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <cstdint>
#include <memory>

namespace orvan::rt::exec
{

/// Limits the threads of Threading Building Blocks for as long as it lives.
class TbbController
{
public:
    virtual ~TbbController() = default;

    /// How many threads can work at once.
    virtual std::uint32_t GetConcurrency() const = 0;
};

/// The limit is "Threads"; without a positive one there is none but the processors.
std::unique_ptr<TbbController>
CreateTbbController(const TagTree& configuration, const std::unique_ptr<diag::log::Logger>& logger = nullptr);

} // namespace orvan::rt::exec

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<exec::TbbController>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Tbb" / "Controller";
};

} // namespace orvan::rt::bits::ttree

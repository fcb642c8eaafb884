#include "runtime/model/execution/processor_mask.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::rt::exec
{

std::uint64_t FetchProcessorMask(const TagTree& list)
{
    std::uint64_t mask = 0;
    for (const auto& child : list)
    {
        const auto index = Fetch<std::uint32_t>(child.tree);
        if (index >= 64)
            ORVAN_RAISE(bits::ttree::PayloadError, "payload coercion failed",
                        diag::MakeTargetInfo(typeid(index)));
        mask |= std::uint64_t{1} << index;
    }
    return mask;
}

} // namespace orvan::rt::exec

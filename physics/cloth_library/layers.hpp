#pragma once

#include "physics/cloth_library/numbering.hpp"
#include "physics/common/garment_cloth.hpp"

namespace orvan::physics::rir
{

/// How all layers lie to each other.
class Layers
{
public:
    /// A body has one layer. Cloth has two, as it may lie on itself.
    static constexpr unsigned kOfCloth = 2;

    /// Forgets all relations.
    void Reset(unsigned count)
    {
        count_ = count;
        relations_.assign(std::size_t{count} * count, CollisionState());
        areArranged_ = false;
    }

    const CollisionState& Get(unsigned layer, unsigned other) const { return relations_[Find(layer, other)]; }

    void Set(unsigned layer, unsigned other, const CollisionState& state)
    {
        relations_[Find(layer, other)] = state;
    }

    /// Whether cloth lies as its relations say.
    bool AreArranged() const { return areArranged_; }

    /// Lets cloth lie as its relations say. There is an element for each body, null for what is no cloth.
    void Arrange(std::span<solver::Cloth* const> cloths, const Numbering& numbering)
    {
        areArranged_ = true;
        for (unsigned later = 0; later < cloths.size(); ++later)
            for (unsigned earlier = 0; earlier < later; ++earlier)
            {
                if (!cloths[later] || !cloths[earlier])
                    continue;
                const unsigned upper = numbering.GetRun(later, &Counts::layers).first;
                const unsigned lower = numbering.GetRun(earlier, &Counts::layers).first;
                // They begin with 1 and 0. Who turns them raises them, once or more often.
                ArrangeLayers(*cloths[earlier], Get(upper, lower).mode == 2, *cloths[later],
                              Get(lower, upper).mode != 0);
            }
    }

private:
    std::size_t Find(unsigned layer, unsigned other) const
    {
        rt::bits::CheckIndex(layer, count_);
        rt::bits::CheckIndex(other, count_);
        return std::size_t{count_} * layer + other;
    }

    unsigned count_ = 0;
    /// For each layer, its relations to all of them.
    std::vector<CollisionState> relations_;
    bool areArranged_ = false;
};

} // namespace orvan::physics::rir

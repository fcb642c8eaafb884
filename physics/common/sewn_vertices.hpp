#pragma once

#include "numeric/geometry/bounds.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <vector>

namespace orvan::physics
{

/// The numbers that a garment's vertices have in the solver: those that are welded together share one.
class SewnVertices
{
public:
    /// Vertices without a welding, and those that are welded to what isn't there, stay for themselves.
    SewnVertices(std::size_t verticesNum, std::span<const int> weldings);
    explicit SewnVertices(const TagTree& garment);

    /// -1 for a vertex that isn't there.
    int operator()(int vertex) const
    {
        return numeric::geometry::IsInside(vertex, numbers_.size()) ? numbers_[vertex] : -1;
    }

    template <typename Vertices>
    Vertices operator()(const Vertices& vertices) const
    {
        return Map([this](int vertex) { return (*this)(vertex); }, vertices);
    }

    /// One vertex for each number.
    std::span<const int> GetSources() const { return sources_; }

    /// Of all vertices.
    std::span<const int> GetNumbers() const { return numbers_; }

    /// The solver's values out of those of the document.
    template <typename Value>
    std::vector<Value> Gather(std::span<const Value> values) const
    {
        numeric::geometry::CheckLength(values.size(), numbers_.size());
        std::vector<Value> gathered;
        gathered.reserve(sources_.size());
        for (const int vertex : sources_)
            gathered.push_back(values[vertex]);
        return gathered;
    }

    /// All values of the document out of the solver's.
    template <typename Value>
    void Scatter(std::span<const Value> values, std::span<Value> all) const
    {
        std::ranges::transform(numbers_, all.begin(), [&](int number) { return values[number]; });
    }

private:
    std::vector<int> numbers_;
    std::vector<int> sources_;
};

} // namespace orvan::physics

/*
 * Smooths one float per vertex over a triangle mesh by averaging it again and again with those at
 * the other ends of its edges. A run first builds or reuses the adjacency, the edge lengths and a
 * backend, then turns lengths into weights, iterates, and at last copies results to welded
 * vertices. The adjacency is one flat list cut up by offsets, which both backends, plain loops and
 * OpenCL kernels, read in the same way. A backend is made for one adjacency, so it has to go
 * whenever that is rebuilt, and its weights must be computed before it blurs.
 */
#include "physics/common/blur.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "runtime/model/execution/compute.hpp"

#include <boost/compute/buffer.hpp>
#include <boost/compute/command_queue.hpp>
#include <boost/compute/kernel.hpp>
#include <boost/compute/program.hpp>

#include <cmath>
#include <optional>
#include <vector>

namespace orvan::physics
{

namespace compute = boost::compute;
namespace geometry = numeric::geometry;
using numeric::Triangle;

namespace
{

/// The vertices around each vertex, itself included, in ascending order.
struct Neighborhood
{
    /// Where those of a vertex begin, and behind the last one the number of all.
    Array<std::uint32_t> offsets = {0};
    // Ascending within the range of each vertex, which the binary search in MeasureDistances
    // relies on.
    Array<std::uint32_t> indices;
    /// How far away each is along the edge; empty until it is known.
    Array<float> distances;

    // The first offset is there from the start, so a default-made neighborhood has 0 vertices
    // instead of wrapping around.
    std::size_t VerticesNum() const { return offsets.size() - 1; }
};

// Packs each directed edge into one integer, sorts them and drops the repeats. Triangles (0, 1, 2)
// and (2, 1, 3) over 4 vertices give lists of 3, 4, 4 and 3 entries, so the offsets are 0, 3, 7,
// 11, 14.
Neighborhood FindNeighbors(std::size_t verticesNum, std::span<const Triangle> triangles)
{
    std::vector<std::uint64_t> pairs;
    // An upper bound: one pair per vertex with itself, and two directions for each of a triangle's
    // three edges.
    pairs.reserve(verticesNum + 6 * triangles.size());
    // With the vertex in the upper half, plain integer order sorts by vertex first and by neighbor
    // second.
    const auto add = [&](std::uint64_t vertex, std::uint64_t neighbor)
    { pairs.push_back(vertex << 32 | neighbor); };
    // Beyond its part in the mean, the pair with itself gives each vertex an entry. A vertex
    // without one would keep 0 as its end offset below.
    for (std::size_t vertex = 0; vertex < verticesNum; ++vertex)
        add(vertex, vertex);
    for (const Triangle& triangle : triangles)
    {
        // A corner outside would index past the offsets, and a negative one would spill into the
        // upper half of the pair.
        if (!geometry::IsInside(triangle, verticesNum))
            continue;
        const auto& [a, b, c] = triangle;
        for (const auto& [vertex, neighbor] : {std::pair(a, b), {b, c}, {c, a}})
        {
            add(vertex, neighbor);
            add(neighbor, vertex);
        }
    }
    // Sorting brings equal pairs together, which std::unique needs. They arise wherever two
    // triangles share an edge.
    std::ranges::sort(pairs);
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());

    Neighborhood result{Array<std::uint32_t>(verticesNum + 1, 0), Array<std::uint32_t>(pairs.size()), {}};
    for (std::size_t entry = 0; entry < pairs.size(); ++entry)
    {
        result.indices[entry] = static_cast<std::uint32_t>(pairs[entry]);
        // Each entry overwrites the end of its vertex, so the last one stands: entries 0 to 2 of
        // vertex 0 set offsets[1] to 1, 2 and then 3.
        result.offsets[(pairs[entry] >> 32) + 1] = static_cast<std::uint32_t>(entry + 1);
    }
    return result;
}

// Files each edge length under both directions of its edge. Entries for which no length turns up,
// such as a vertex's own, stay at 0 and so get the full weight of exp(0) = 1.
void MeasureDistances(Neighborhood& neighborhood, const TagTree& mesh)
{
    const std::span<const Triangle> triangles = Fetch(mesh, geometry::kTriangles);
    const std::span<const float> lengths = Fetch(mesh, geometry::kEdgesLengths);
    const auto* const weldings = TryFetch(mesh, geometry::kWeldingMapping);

    // The lengths follow the unwelded triangles, while Prepare may have built the lists from
    // welded ones, so corners are mapped before they are looked up.
    const auto weld = [&](int vertex)
    { return weldings && geometry::IsInside(vertex, weldings->size()) ? (*weldings)[vertex] : vertex; };
    const auto& [offsets, indices, _] = neighborhood;
    Array<float> distances(indices.size(), 0);
    const auto store = [&](int vertex, int neighbor, float length)
    {
        // Welding can collapse an edge into one vertex. Storing its length would make the vertex
        // count as distant from itself.
        if (!geometry::IsInside(vertex, neighborhood.VerticesNum()) || vertex == neighbor)
            return;
        const std::uint32_t* const end = indices.data() + offsets[vertex + 1];
        const std::uint32_t* const found =
            std::lower_bound(indices.data() + offsets[vertex], end, static_cast<std::uint32_t>(neighbor));
        if (found != end && *found == static_cast<std::uint32_t>(neighbor))
            distances[found - indices.data()] = length;
    };
    // Stops at the shorter of the two: 10 lengths serve 3 faces, and the tenth is not read.
    for (std::size_t face = 0; face < std::min(triangles.size(), lengths.size() / 3); ++face)
    {
        const int corners[] = {weld(triangles[face].x), weld(triangles[face].y), weld(triangles[face].z)};
        for (int corner = 0; corner < 3; ++corner)
        {
            // A length belongs to the edge from its corner to the next, so the third one of a face
            // joins z and x.
            const int next = (corner + 1) % 3;
            store(corners[corner], corners[next], lengths[3 * face + corner]);
            store(corners[next], corners[corner], lengths[3 * face + corner]);
        }
    }
    neighborhood.distances = std::move(distances);
}

/// Blurs on the processor, or on a device, with weights that add up to 1 for each vertex.
class Blurrer
{
public:
    virtual ~Blurrer() = default;

    /// A neighbour weighs exp(factor * distance^2) as much as the vertex itself.
    virtual void Weigh(std::span<const float> distances, float factor) = 0;
    // Needs an earlier Weigh, and one value for each vertex. The result replaces the values.
    virtual void Blur(std::span<float> values, std::uint32_t iterations) = 0;
};

class HostBlurrer : public Blurrer
{
public:
    explicit HostBlurrer(const Neighborhood& neighborhood)
        : neighborhood_(neighborhood),
          weights_(neighborhood.indices.size()),
          blurred_(neighborhood.VerticesNum())
    {
    }

    void Weigh(std::span<const float> distances, float factor) override
    {
        // With a sigma of 1.5 the factor is about -0.222, so a neighbour 1.5 away gets exp(-0.5) =
        // 0.607. If it is the only one, the weights become 1 / 1.607 = 0.622 and 0.378.
        for (std::size_t vertex = 0; vertex < blurred_.size(); ++vertex)
        {
            const std::uint32_t begin = neighborhood_.offsets[vertex];
            const std::uint32_t end = neighborhood_.offsets[vertex + 1];
            float sum = 0;
            for (std::uint32_t entry = begin; entry < end; ++entry)
                sum += weights_[entry] = std::exp(distances[entry] * distances[entry] * factor);
            for (std::uint32_t entry = begin; entry < end; ++entry)
                weights_[entry] *= 1 / sum;
        }
    }

    void Blur(std::span<float> values, std::uint32_t iterations) override
    {
        const std::uint32_t* const indices = neighborhood_.indices.data();
        for (; iterations > 0; --iterations)
        {
            // Runs on across vertices, since the end of one range is the beginning of the next.
            std::uint32_t entry = 0;
            for (std::size_t vertex = 0; vertex < blurred_.size(); ++vertex)
            {
                float sum = 0;
                for (const std::uint32_t end = neighborhood_.offsets[vertex + 1]; entry < end; ++entry)
                    sum += values[indices[entry]] * weights_[entry];
                blurred_[vertex] = sum;
            }
            // Results are written back only after the whole round, so that each vertex reads
            // values of the round before. With weights 0.622 and 0.378, values 1 and 0 become
            // 0.622 and 0.378; in place, the second would be 0.235.
            std::ranges::copy(blurred_, values.begin());
        }
    }

private:
    // Only referred to, so it has to outlive the blurrer and keep its sizes.
    const Neighborhood& neighborhood_;
    Array<float> weights_;
    Array<float> blurred_;
};

// Does per work item what HostBlurrer does per vertex, so the formulas and the layout must change
// in both. Arguments are bound by position in Weigh and Blur.
constexpr const char* kSource = R"(
kernel void blur_scalars_over_mesh_prepare(
    global const uint* neighborsOffsets, global const float* neighborsDistances,
    global float* neighborsWeights, const float negInvTwoSigmaSqr)
{
    const uint begin = neighborsOffsets[get_global_id(0)];
    const uint end = neighborsOffsets[get_global_id(0) + 1];
    float sum = 0;
    for (uint entry = begin; entry < end; ++entry)
    {
        const float distance = neighborsDistances[entry];
        sum += neighborsWeights[entry] = exp(distance * distance * negInvTwoSigmaSqr);
    }
    for (uint entry = begin; entry < end; ++entry)
        neighborsWeights[entry] /= sum;
}

kernel void blur_scalars_over_mesh_iterate(
    global const uint* neighborsOffsets, global const uint* neighborsIndices,
    global const float* neighborsWeights, global const float* sharpScalars, global float* scalarsBlurBuffer)
{
    const uint end = neighborsOffsets[get_global_id(0) + 1];
    float sum = 0;
    for (uint entry = neighborsOffsets[get_global_id(0)]; entry < end; ++entry)
        sum += sharpScalars[neighborsIndices[entry]] * neighborsWeights[entry];
    scalarsBlurBuffer[get_global_id(0)] = sum;
}
)";

// Keeps adjacency and weights on the device, so that a blur transfers nothing but the values. It
// needs at least one vertex, because OpenCL refuses empty buffers.
class DeviceBlurrer : public Blurrer
{
public:
    DeviceBlurrer(const rt::exec::ComputeController& controller, const ObjectTree& objects,
                  const Neighborhood& neighborhood)
        : queue_(Fetch<compute::command_queue>(objects)),
          verticesNum_(neighborhood.VerticesNum()),
          offsets_(Upload<std::uint32_t>(neighborhood.offsets)),
          indices_(Upload<std::uint32_t>(neighborhood.indices)),
          weights_(queue_.get_context(), neighborhood.indices.size() * sizeof(float)),
          sharp_(queue_.get_context(), verticesNum_ * sizeof(float)),
          blurred_(queue_.get_context(), verticesNum_ * sizeof(float))
    {
        const compute::program program = controller.BuildProgram(kSource, {}, {});
        prepare_ = program.create_kernel("blur_scalars_over_mesh_prepare");
        iterate_ = program.create_kernel("blur_scalars_over_mesh_iterate");
    }

    void Weigh(std::span<const float> distances, float factor) override
    {
        const compute::buffer buffer = Upload(distances); // an argument doesn't keep it
        prepare_.set_args(offsets_, buffer, weights_, factor);
        // The local buffer may go after this, since OpenCL frees memory only once the queued
        // commands using it have finished.
        Enqueue(prepare_);
    }

    void Blur(std::span<float> values, std::uint32_t iterations) override
    {
        queue_.enqueue_write_buffer(sharp_, 0, values.size_bytes(), values.data());
        for (; iterations > 0; --iterations)
        {
            // Set anew in each round, because a kernel holds on to the buffers it was given and
            // not to the members that are swapped.
            iterate_.set_args(offsets_, indices_, weights_, sharp_, blurred_);
            Enqueue(iterate_);
            // The newest values are thus in sharp_ after any number of rounds, even none, and that
            // is what is read back.
            std::swap(sharp_, blurred_);
        }
        queue_.enqueue_read_buffer(sharp_, 0, values.size_bytes(), values.data());
    }

private:
    template <typename T>
    compute::buffer Upload(std::span<const T> values) const
    {
        // The contents are copied on creation, so the span needn't live longer. The cast only
        // satisfies the parameter type.
        return {queue_.get_context(), values.size_bytes(), CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR,
                const_cast<T*>(values.data())};
    }

    /// Everything after it needs its results, and a queue needn't keep its order.
    void Enqueue(const compute::kernel& kernel)
    {
        queue_.enqueue_1d_range_kernel(kernel, 0, verticesNum_, 0);
        queue_.enqueue_barrier();
    }

    // Declared before the buffers because their initializers take its context.
    compute::command_queue queue_;
    const std::size_t verticesNum_;
    const compute::buffer offsets_;
    const compute::buffer indices_;
    const compute::buffer weights_;
    compute::buffer sharp_;
    compute::buffer blurred_;
    compute::kernel prepare_;
    compute::kernel iterate_;
};

class BlurAlgorithmImpl : public BlurAlgorithm
{
public:
    explicit BlurAlgorithmImpl(const ObjectTree& objects) : objects_(objects) {}

    // Empty distances make the next Prepare measure again, while the lists and the backend stay.
    // This is needed when lengths change but the counts don't.
    void Reset() override { neighborhood_.distances = {}; }

    void Configure(const TagTree& parameters) override
    {
        // A distance of 6 gives the default sigma of 1.5. At that distance, four sigmas away, a
        // neighbour weighs only exp(-8), about 0.0003.
        if (const auto distance = FetchOptional<float>(parameters, "HeatmapBlurDistance"))
            sigma_ = *distance * 0.25f;
        // With a number of any size, a blur would never end.
        constexpr std::uint32_t kMostIterations = 1000;
        iterations_ = std::min(FetchOr<std::uint32_t>(parameters, "HeatmapBlurIterations", iterations_),
                               kMostIterations);
    }

    void Run(std::span<float> values, const TagTree& mesh) override
    {
        Prepare(mesh);
        const std::size_t verticesNum = neighborhood_.VerticesNum();
        geometry::CheckLength(values.size(), verticesNum);
        const float square = sigma_ * sigma_;
        // Zero, infinite, NaN and subnormal squares skip the blur. A sigma of 1e-20 would make the
        // factor overflow to minus infinity, and 0 times that is NaN. Without vertices there is no
        // blurrer to call.
        if (verticesNum > 0 && iterations_ > 0 && std::isnormal(square))
        {
            blurrer_->Weigh(neighborhood_.distances, -0.5f / square);
            blurrer_->Blur(values.first(verticesNum), iterations_);
        }
        // Done even if the blur was skipped. A vertex that no triangle names averages only itself,
        // so it can't get its value from the blur.
        if (const auto* const weldings = TryFetch(mesh, geometry::kWeldingMapping))
            geometry::CopyToWelded(values.first(verticesNum), *weldings);
    }

private:
    void Prepare(const TagTree& mesh)
    {
        const std::size_t verticesNum = Fetch(mesh, geometry::kPositions).size();
        const auto* const welded = TryFetch(mesh, geometry::kWeldedTriangles);
        const auto& triangles = welded ? *welded : Fetch(mesh, geometry::kTriangles);
        if (verticesNum != neighborhood_.VerticesNum() || triangles.size() != trianglesNum_)
        {
            // Goes first, as it refers to the old lists and is sized for them. The new lists come
            // without distances, so both steps below follow.
            blurrer_.reset();
            neighborhood_ = FindNeighbors(verticesNum, triangles);
            trianglesNum_ = triangles.size();
        }
        if (neighborhood_.distances.empty())
            MeasureDistances(neighborhood_, mesh);
        if (!blurrer_ && verticesNum > 0)
            blurrer_ = CreateBlurrer();
    }

    std::unique_ptr<Blurrer> CreateBlurrer() const
    {
        if (const auto* const controller = TryFetch<rt::exec::ComputeController>(objects_))
            return std::make_unique<DeviceBlurrer>(*controller, objects_, neighborhood_);
        return std::make_unique<HostBlurrer>(neighborhood_);
    }

    // Has to outlive the algorithm, since a backend is looked up there during later runs.
    const ObjectTree& objects_;
    float sigma_ = 1.5f;
    std::uint32_t iterations_ = 12;

    std::size_t trianglesNum_ = 0;
    Neighborhood neighborhood_;
    std::unique_ptr<Blurrer> blurrer_;
};

} // namespace

std::unique_ptr<BlurAlgorithm> CreateBlurAlgorithm(const ObjectTree& objects)
{
    auto algorithm = std::make_unique<BlurAlgorithmImpl>(objects);
    // Read once; later changes count only when they are passed to Configure.
    algorithm->Configure(FindOr(Fetch<TagTree>(objects), Tag("Physics") / "Engine" / "Parameters"));
    return algorithm;
}

} // namespace orvan::physics

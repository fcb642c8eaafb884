/*
 * Checks the heatmap blur against weights worked out by hand, and the OpenCL path against the host
 * path. A Process holds the configuration and the object registry from which CreateBlurAlgorithm
 * makes an algorithm; it adds a compute controller and its queue only when given device settings.
 * Blurred runs the algorithm on a copy of the values, over a mesh from SewnMesh or Sheet. Several
 * tests run one algorithm repeatedly, because it keeps data of the mesh between runs.
 */
#include "physics/common/blur.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/model/execution/compute.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/support/opencl_cache.hpp"
#include "tests/support/tree.hpp"

#include <boost/compute/command_queue.hpp>
#include <gmock/gmock.h>

#include <cmath>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Triangle;
using numeric::Vector3;
using ::testing::FloatNear;
using ::testing::Pointwise;

namespace
{

/// Two triangles that are sewn together along the edge from 1 and 4 to 2 and 3, and a vertex beside them.
TagTree SewnMesh()
{
    // The empty braces add vertex 6, which no triangle uses, so its value has to come out of a
    // blur unchanged.
    TagTree mesh = geometry::MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}, {}},
                                      {{0, 1, 2}, {3, 4, 5}});
    // Three lengths per triangle, for its edges 0-1, 1-2 and 2-0. The sewn edge is 2 long here but
    // about 1.41 by the positions, so the expected weights hold only if these lengths are used.
    MergeAssign(mesh, geometry::kEdgesLengths, {1, 2, 1, 2, 1, 1});
    MergeAssign(mesh, geometry::kWeldingMapping, {0, 1, 2, 2, 1, 5, 6});
    MergeAssign(mesh, geometry::kWeldedTriangles, {{0, 1, 2}, {2, 1, 5}});
    return mesh;
}

/// A square of so many vertices a side.
TagTree Sheet(int side)
{
    TagTree mesh;
    std::vector<Triangle> triangles;
    for (int row = 0; row + 1 < side; ++row)
    {
        // The last column starts no square. With side 3, row 0 visits a = 0 and 1 and gives 0 1 3,
        // 1 4 3, 1 2 4 and 2 5 4.
        for (int a = row * side; a + 1 < (row + 1) * side; ++a)
        {
            triangles.push_back({a, a + 1, a + side});
            triangles.push_back({a + 1, a + side + 1, a + side});
        }
    }
    FetchResized(mesh, geometry::kPositions, side * side);
    auto& lengths = FetchResized(mesh, geometry::kEdgesLengths, 3 * triangles.size());
    for (std::size_t edge = 0; edge < lengths.size(); ++edge)
        lengths[edge] = 0.5f + float(edge % 7);
    std::ranges::copy(triangles, FetchResized(mesh, geometry::kTriangles, triangles.size()).begin());
    return mesh;
}

/// What has an OpenCL device if it is given settings for one.
class Process
{
public:
    explicit Process(const char* device = nullptr)
    {
        Register(objects, &configuration);
        // Null means host only, whereas an empty string still creates a controller, with no
        // settings of its own.
        if (!device)
            return;
        const testing::OpenClCache cache;
        controller_ = rt::exec::CreateComputeController(Tree(device));
        Register(objects, controller_.get());
        Register(objects, &controller_->GetQueue());
    }

    TagTree configuration;
    ObjectTree objects;

private:
    std::unique_ptr<rt::exec::ComputeController> controller_;
};

std::vector<float> Blurred(BlurAlgorithm& algorithm, const TagTree& mesh, std::vector<float> values)
{
    algorithm.Run(values, mesh);
    return values;
}

} // namespace

TEST(Blur, WeighsNeighboursByTheirDistance)
{
    Process process;
    process.configuration =
        Tree("Physics{Engine{Parameters{HeatmapBlurDistance=8, HeatmapBlurIterations=1}}}");
    const auto algorithm = CreateBlurAlgorithm(process.objects);
    // Neither value is a usable number, so the configured 8 and 1 stay in force; the valid ones
    // further down do replace them.
    algorithm->Configure(Tree("HeatmapBlurDistance='1 m', HeatmapBlurIterations=-1"));

    const float near = std::exp(-0.125f); // at a distance of 1, with a deviation of 2
    const float far = std::exp(-0.5f);
    const float corner = (1 + near * 2 + near * 3) / (1 + 2 * near);
    // The sewn edge belongs to both triangles but is weighed once. The 100s at vertices 3 and 4
    // appear nowhere, since these take the values of 2 and 1.
    const float second = (2 + near * 1 + far * 3 + near * 6) / (1 + 2 * near + far);
    const float third = (3 + near * 1 + far * 2 + near * 6) / (1 + 2 * near + far);
    const float last = (6 + near * 2 + near * 3) / (1 + 2 * near);
    const std::vector<float> values = {1, 2, 3, 100, 100, 6, 7};
    EXPECT_THAT(
        Blurred(*algorithm, SewnMesh(), values),
        Pointwise(FloatNear(1e-5f), std::vector<float>{corner, second, third, third, second, last, 7}));

    // Without anything to blur, what is sewn together still is.
    const std::vector<float> sewn = {1, 2, 3, 3, 2, 6, 7};
    for (const char* const parameters : {"HeatmapBlurDistance=0", "HeatmapBlurDistance=nan",
                                         "HeatmapBlurDistance=8, HeatmapBlurIterations=0"})
    {
        algorithm->Configure(Tree(parameters));
        EXPECT_EQ(Blurred(*algorithm, SewnMesh(), values), sewn) << parameters;
    }

    // Only the lone vertex 6 is checked, as it keeps its 7 whatever the number of iterations.
    algorithm->Configure(Tree("HeatmapBlurIterations=4294967295")); // which must come to an end
    EXPECT_EQ(Blurred(*algorithm, SewnMesh(), values).back(), 7);
}

TEST(Blur, ReadsTheMeshAgainWhenItHasChanged)
{
    const Process process;
    const auto algorithm = CreateBlurAlgorithm(process.objects);
    const std::vector<float> values = {1, 2, 3, 3, 2, 6, 7};
    const std::vector<float> first = Blurred(*algorithm, SewnMesh(), values);

    TagTree longer = SewnMesh();
    MergeAssign(longer, geometry::kEdgesLengths, {9, 9, 9, 9, 9, 9});
    // New lengths in a mesh of the same size go unnoticed until Reset; the meshes of other sizes
    // below need no Reset.
    EXPECT_EQ(Blurred(*algorithm, longer, values), first);
    algorithm->Reset();
    EXPECT_NE(Blurred(*algorithm, longer, values), first);

    EXPECT_EQ(Blurred(*algorithm, Sheet(3), std::vector<float>(9, 5)).size(), 9u);
    EXPECT_EQ(Blurred(*algorithm, Sheet(0), {}), std::vector<float>());
    EXPECT_THROW(Blurred(*algorithm, SewnMesh(), {1}), rt::diag::LookupError);
    EXPECT_EQ(Blurred(*algorithm, SewnMesh(), values), first);
}

TEST(Blur, LeavesOutIndicesOutOfRange)
{
    const Process process;
    TagTree mesh = SewnMesh();
    // Both triangles still have the valid edge 0-1, yet values 1 and 2 stay apart: one bad index
    // drops the whole triangle.
    MergeAssign(mesh, geometry::kWeldedTriangles, {{0, 1, 99}, {-1, 0, 1}});
    MergeAssign(mesh, geometry::kTriangles, {{0, -5, 2}, {99, 4, 5}});
    MergeAssign(mesh, geometry::kWeldingMapping, {0, -1, 99, 3, 4, 5, 6, 7, 8});
    const std::vector<float> values = {1, 2, 3, 4, 5, 6, 7};
    EXPECT_EQ(Blurred(*CreateBlurAlgorithm(process.objects), mesh, values), values);
}

TEST(Blur, IsTheSameOnADevice)
{
    const Process host;
    const auto onHost = CreateBlurAlgorithm(host.objects);
    for (const char* const settings : {"", "Queue{OutOfOrder=true}"})
    {
        const Process device(settings);
        const auto onDevice = CreateBlurAlgorithm(device.objects);
        // The same algorithm has to grow, become empty and fill again with a smaller mesh.
        for (const int side : {50, 0, 20})
        {
            const TagTree mesh = Sheet(side);
            std::vector<float> values(side * side);
            for (std::size_t vertex = 0; vertex < values.size(); ++vertex)
                values[vertex] = std::sin(float(vertex * vertex));
            EXPECT_THAT(Blurred(*onDevice, mesh, values),
                        Pointwise(FloatNear(1e-5f), Blurred(*onHost, mesh, values)))
                << settings;
        }
    }
}

} // namespace orvan::physics

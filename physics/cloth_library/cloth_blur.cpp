/*
 * Builds one mesh of all cloth in the numbering of the whole scene and runs a blur algorithm over
 * it. The first run makes the mesh and the algorithm, and later ones reuse both until a reset
 * drops the algorithm. Distance and iterations are handed over anew with each run.
 */
#include "physics/cloth_library/cloth_blur.hpp"

#include "numeric/geometry/schema.hpp"
#include "runtime/model/data/object.hpp"

#include <numeric>

namespace orvan::physics::rir
{

namespace geometry = numeric::geometry;

namespace
{

TagTree MakeMesh(std::span<const RestoredBody> bodies, const Numbering& numbering)
{
    std::vector<Triangle> triangles;
    std::vector<Triangle> welded;
    std::vector<float> lengths;
    std::vector<int> weldings(numbering.GetTotal(&Counts::vertices));
    // Each vertex is first welded to itself, which stays so for bodies that are no cloth. They
    // keep their places, so that a value's index is its vertex's number.
    std::iota(weldings.begin(), weldings.end(), 0);
    for (unsigned body = 0; body < bodies.size(); ++body)
    {
        const SavedBody& state = bodies[body].GetState();
        if (!state.IsCloth())
            continue;
        const auto [first, count] = numbering.GetRun(body, &Counts::vertices);
        // Documents may name vertices that aren't there.
        const auto number = [first = static_cast<int>(first), count = count](int vertex)
        { return geometry::IsInside(vertex, count) ? first + vertex : -1; };
        // With first 100 and count 50, a welding to 7 becomes 107, and one to 60 becomes -1.
        for (std::size_t vertex = 0; vertex < state.weldings.size(); ++vertex)
            weldings[first + vertex] = number(state.weldings[vertex]);
        // Lets -1 through as it is, so a corner without a vertex has none in the welded triangle
        // either.
        const auto weld = [&](int vertex)
        { return geometry::IsInside(vertex, weldings.size()) ? weldings[vertex] : vertex; };
        for (const Triangle& triangle : state.triangles)
        {
            triangles.push_back(Map(number, triangle));
            welded.push_back(Map(weld, triangles.back()));
        }
        lengths.insert(lengths.end(), state.lengths.begin(), state.lengths.end());
    }
    TagTree mesh;
    const auto store = [&](const auto& path, const auto& elements)
    { std::ranges::copy(elements, FetchResized(mesh, path, elements.size()).begin()); };
    // The bodies' positions aren't copied; the array only has an element for each vertex.
    store(geometry::kPositions, std::vector<Vector3>(weldings.size()));
    store(geometry::kWeldingMapping, weldings);
    store(geometry::kTriangles, triangles);
    store(geometry::kWeldedTriangles, welded);
    store(geometry::kEdgesLengths, lengths);
    return mesh;
}

} // namespace

ClothBlur::ClothBlur()
{
    Register(objects_, &configuration_);
}

void ClothBlur::Run(std::span<float> values, float distance, unsigned iterations,
                    std::span<const RestoredBody> bodies, const Numbering& numbering)
{
    if (!blur_)
    {
        mesh_ = MakeMesh(bodies, numbering);
        blur_ = CreateBlurAlgorithm(objects_);
    }
    TagTree parameters;
    DocComposer{parameters}("HeatmapBlurDistance", distance)("HeatmapBlurIterations", iterations);
    blur_->Configure(parameters);
    blur_->Run(values, mesh_);
}

} // namespace orvan::physics::rir

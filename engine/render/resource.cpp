/*
 * Sets up render resources once each and stands in for the graphics card's ray-tracing builds by
 * recording the segments and counting the builds.
 */
#include "engine/render/resource.hpp"

FRHICommandList& FRHICommandList::GetImmediate()
{
    static FRHICommandList commands;
    return commands;
}

void FRHICommandList::BuildAccelerationStructures(FRHIRayTracingGeometry& geometry,
                                                  std::span<const FRayTracingGeometrySegment> segments)
{
    geometry.initializer.Segments.assign(segments.begin(), segments.end());
    ++geometry.builds;
}

void FRenderResource::InitResource(FRHICommandList& commands)
{
    if (isInitialized_)
        return;
    // Set before the virtual call, so a resource that had nothing to build yet isn't tried again
    // by a later call.
    isInitialized_ = true;
    InitRHI(commands);
}

void FRayTracingGeometry::InitRHI(FRHICommandList& commands)
{
    if (!Initializer.IndexBuffer || Initializer.TotalPrimitiveCount == 0)
        return;
    RayTracingGeometryRHI = std::make_shared<FRHIRayTracingGeometry>(FRHIRayTracingGeometry{Initializer});
    commands.BuildAccelerationStructures(*RayTracingGeometryRHI, Initializer.Segments);
}

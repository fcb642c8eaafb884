/*
 * Declares a viewport client that broadcasts three kinds of input on top of the engine's handling,
 * and a scaling rule that answers with a constant. The arguments of each delegate match those of
 * its override in type and order, so a change to one needs the same change in the other.
 */
#pragma once

#include "engine/core/delegate.hpp"
#include "engine/editor/viewport_client.hpp"

/// Tells of the input that reaches the viewport, before the game takes it. Handlers can't use it up.
class UKelvorViewportClient : public UGameViewportClient
{
public:
    static const UClass& StaticClass();

    bool InputChar(FViewport* viewport, std::int32_t controllerId, TCHAR character) override;
    bool InputMotion(FViewport* viewport, std::int32_t controllerId, const FVector& tilt,
                     const FVector& rotationRate, const FVector& gravity,
                     const FVector& acceleration) override;
    bool InputTouch(FViewport* viewport, std::int32_t controllerId, std::uint32_t handle,
                    ETouchType::Type type, const FVector2D& touchLocation, float force,
                    FDateTime deviceTimestamp, std::uint32_t touchpadIndex) override;

    // Bound from C++: StaticClass declares no property for this delegate or the two below.
    TMulticastDelegate<FViewport*, std::int32_t, TCHAR> OnInputChar;
    TMulticastDelegate<FViewport*, std::int32_t, const FVector&, const FVector&, const FVector&,
                       const FVector&>
        OnInputMotion;
    TMulticastDelegate<FViewport*, std::int32_t, std::uint32_t, ETouchType::Type, const FVector2D&, float,
                       FDateTime, std::uint32_t>
        OnInputTouch;
};

/// Leaves a project's user interface at its own size.
class UKelvorIdentityScalingRule : public UDPICustomScalingRule
{
public:
    static const UClass& StaticClass();

    // The size goes unnamed because it has no effect: 1280 by 720 and 3840 by 2160 both give 1.
    float GetDPIScaleBasedOnSize(FIntPoint) const override { return 1; }
};

#pragma once

#include "engine/core/date_time.hpp"
#include "engine/core/math.hpp"
#include "engine/object/object.hpp"

#include <functional>

/// Where a world is shown.
class FViewport;

struct ETouchType
{
    enum Type
    {
        Began,
        Moved,
        Stationary,
        Ended,
    };
};

/// Takes what a user enters where a game is shown. Each handler answers whether the input was used.
class UGameViewportClient : public UObject
{
public:
    static const UClass& StaticClass();

    virtual bool IgnoreInput() const { return ignoresInput; }

    virtual bool InputChar(FViewport* viewport, std::int32_t controllerId, TCHAR character);
    virtual bool InputMotion(FViewport* viewport, std::int32_t controllerId, const FVector& tilt,
                             const FVector& rotationRate, const FVector& gravity,
                             const FVector& acceleration);
    virtual bool InputTouch(FViewport* viewport, std::int32_t controllerId, std::uint32_t handle,
                            ETouchType::Type type, const FVector2D& touchLocation, float force,
                            FDateTime deviceTimestamp, std::uint32_t touchpadIndex);

    bool ignoresInput = false;
    /// What the game does with input of any kind, if anything.
    std::function<bool()> useInput;
};

/// Says how large a project's user interface is drawn.
class UDPICustomScalingRule : public UObject
{
public:
    static const UClass& StaticClass();

    /// For a viewport of a size in pixels.
    virtual float GetDPIScaleBasedOnSize(FIntPoint) const { return 1; }
};

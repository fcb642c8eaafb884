/*
 * Passes characters, motion and touches from the viewport first to delegates and then to the
 * engine's own client, whose answer is what the caller gets. The broadcast is skipped while the
 * client ignores input, but the engine's handler runs either way. Both classes are described to
 * the engine's object system on the first call of their StaticClass.
 */
#include "Source/Kelvor/system/viewport.hpp"

#include "engine/object/declare.hpp"

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "system/fundamental_260419"};

} // namespace

const UClass& UKelvorViewportClient::StaticClass()
{
    // A function's static is built once, on the first call, so later calls return the same object
    // and references to it stay good.
    static const UClass type =
        declare::Class<UKelvorViewportClient, UGameViewportClient>(kHeader, "KelvorViewportClient");
    return type;
}

bool UKelvorViewportClient::InputChar(FViewport* viewport, std::int32_t controllerId, TCHAR character)
{
    // Only the broadcast depends on this test. The call of the base stays outside it, so that the
    // base still decides what ignored input returns.
    if (!IgnoreInput())
        OnInputChar.Broadcast(viewport, controllerId, character);
    return UGameViewportClient::InputChar(viewport, controllerId, character);
}

bool UKelvorViewportClient::InputMotion(FViewport* viewport, std::int32_t controllerId, const FVector& tilt,
                                        const FVector& rotationRate, const FVector& gravity,
                                        const FVector& acceleration)
{
    if (!IgnoreInput())
        OnInputMotion.Broadcast(viewport, controllerId, tilt, rotationRate, gravity, acceleration);
    return UGameViewportClient::InputMotion(viewport, controllerId, tilt, rotationRate, gravity,
                                            acceleration);
}

bool UKelvorViewportClient::InputTouch(FViewport* viewport, std::int32_t controllerId, std::uint32_t handle,
                                       ETouchType::Type type, const FVector2D& touchLocation, float force,
                                       FDateTime deviceTimestamp, std::uint32_t touchpadIndex)
{
    if (!IgnoreInput())
        OnInputTouch.Broadcast(viewport, controllerId, handle, type, touchLocation, force, deviceTimestamp,
                               touchpadIndex);
    return UGameViewportClient::InputTouch(viewport, controllerId, handle, type, touchLocation, force,
                                           deviceTimestamp, touchpadIndex);
}

const UClass& UKelvorIdentityScalingRule::StaticClass()
{
    static const UClass type = declare::Class<UKelvorIdentityScalingRule, UDPICustomScalingRule>(
        kHeader, "KelvorIdentityScalingRule");
    return type;
}

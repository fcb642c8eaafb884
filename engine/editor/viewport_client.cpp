#include "engine/editor/viewport_client.hpp"

#include "engine/object/declare.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "editor/viewport_client"};

} // namespace

const UClass& UGameViewportClient::StaticClass()
{
    static const UClass type = declare::Class<UGameViewportClient, UObject>(kHeader, "GameViewportClient")
                                   .Flags(CLASS_Config | CLASS_Transient);
    return type;
}

bool UGameViewportClient::InputChar(FViewport*, std::int32_t, TCHAR)
{
    return useInput && useInput();
}

bool UGameViewportClient::InputMotion(FViewport*, std::int32_t, const FVector&, const FVector&,
                                      const FVector&, const FVector&)
{
    return useInput && useInput();
}

bool UGameViewportClient::InputTouch(FViewport*, std::int32_t, std::uint32_t, ETouchType::Type,
                                     const FVector2D&, float, FDateTime, std::uint32_t)
{
    return useInput && useInput();
}

const UClass& UDPICustomScalingRule::StaticClass()
{
    static const UClass type =
        declare::Class<UDPICustomScalingRule, UObject>(kHeader, "DPICustomScalingRule");
    return type;
}

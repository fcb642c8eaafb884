/*
 * Describes two bases for scripts' objects to the engine: one looks its world up in Setup and
 * keeps it, the other holds none.
 */
#include "Source/Kelvor/system/world_object.hpp"

#include "engine/object/declare.hpp"

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "system/fundamental_260419"};

} // namespace

const UClass& UKelvorAttachedObject::StaticClass()
{
    using Self = UKelvorAttachedObject;
    static const UClass type = declare::Class<Self, UObject>(kHeader, "KelvorAttachedObject", "Kelvor|System")
                                   .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
                                   .Function("Setup", &Self::Setup, "worldContextObject")
                                   .Property("world_", &Self::world_, CPF_Private);
    return type;
}

void UKelvorAttachedObject::Setup(UObject* worldContextObject)
{
    // Without a world the engine logs the error and returns null, so a failed call also clears the
    // world of an earlier one.
    world_ = UEngine::GetWorldFromContextObject(worldContextObject, EGetWorldErrorMode::LogAndReturnNull);
}

const UClass& UKelvorDetachedObject::StaticClass()
{
    // ShowWorldContextPin makes script nodes show the world context pin, which is otherwise
    // hidden, as this class has no world to fill it with.
    static const UClass type =
        declare::Class<UKelvorDetachedObject, UObject>(kHeader, "KelvorDetachedObject")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}, {"ShowWorldContextPin", ""}});
    return type;
}

#include "engine/editor/blueprint.hpp"

#include "engine/object/declare.hpp"

#include <algorithm>

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "editor/blueprint"};

} // namespace

const UScriptStruct& USCS_Node::StaticStruct()
{
    using namespace declare;
    static const UScriptStruct type(kHeader, "SCS_Node",
                                    {Field("ComponentTemplate", &USCS_Node::componentTemplate)});
    return type;
}

const UClass& UBlueprint::StaticClass()
{
    static const UClass type = declare::Class<UBlueprint, UObject>(kHeader, "Blueprint")
                                   .Property("SimpleConstructionScript", &UBlueprint::constructionScript);
    return type;
}

const UClass& UBlueprintFunctionLibrary::StaticClass()
{
    static const UClass type =
        declare::Class<UBlueprintFunctionLibrary, UObject>(kHeader, "BlueprintFunctionLibrary");
    return type;
}

UActorComponent* UBlueprint::AddComponent(const UClass& type, const FName& variableName)
{
    auto* const component = Cast<UActorComponent>(NewObject(type, this, {}, RF_Public | RF_ArchetypeObject));
    if (component)
        constructionScript.push_back({variableName, component});
    return component;
}

const USCS_Node* ComponentUtils::FindCorrespondingSCSNode(const UActorComponent& component)
{
    const auto* const blueprint = Cast<UBlueprint>(component.GetOuter());
    if (!blueprint)
        return nullptr;
    const auto node =
        std::ranges::find(blueprint->constructionScript, &component, &USCS_Node::componentTemplate);
    return node == blueprint->constructionScript.end() ? nullptr : &*node;
}

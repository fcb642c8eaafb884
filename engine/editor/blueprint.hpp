#pragma once

#include "engine/core/containers.hpp"
#include "engine/object/object.hpp"
#include "engine/world/component.hpp"

class UScriptStruct;

/// A component that all objects of a blueprint begin with.
struct USCS_Node
{
    static const UScriptStruct& StaticStruct();

    FName variableName;
    UActorComponent* componentTemplate = nullptr;
};

/// What content makes: a class whose functions are scripts.
class UBlueprint : public UObject
{
public:
    static const UClass& StaticClass();

    /// Makes the template of a component, which scripts reach by the variable's name.
    UActorComponent* AddComponent(const UClass& type, const FName& variableName);

    /// None while it can't be compiled.
    const UClass* generatedClass = nullptr;
    TArray<USCS_Node> constructionScript;
};

/// A class of static functions, of which no object is made but the default.
class UBlueprintFunctionLibrary : public UObject
{
public:
    static const UClass& StaticClass();
};

struct ComponentUtils
{
    /// Where a template stands in its blueprint, or null if it comes from elsewhere.
    static const USCS_Node* FindCorrespondingSCSNode(const UActorComponent& component);
};

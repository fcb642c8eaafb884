#pragma once

#include "Source/Kelvor/system/custom_layout.hpp"
#include "Source/Kelvor/system/encoding.hpp"
#include "Source/Kelvor/system/movie_renderer.hpp"
#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/editor/blueprint.hpp"

/// What scripts of the editor need and the engine offers to native code only. Nothing here is reported: a
/// function that fails says so by its result.
class UKelvorFundamentalLibrary : public UBlueprintFunctionLibrary
{
public:
    static const UClass& StaticClass();

    /// Keeps an object alive under a key, in place of the one that the key had; null only lets that one go.
    /// Letters' case doesn't matter.
    static void Persist(FString key, UObject* object);
    /// Null also when the object was given up meanwhile.
    static UObject* Acquire(FString key);

    static bool Encode(TArray<std::uint8_t>& target, const FString& source, EKelvorEncoding encoding);
    static bool Decode(FString& target, const TArray<std::uint8_t>& source, EKelvorEncoding encoding);
    /// Only CRC-32, the lowest byte first, and SHA-1.
    static bool Hash(TArray<std::uint8_t>& digest, const TArray<std::uint8_t>& source,
                     EKelvorHashFunction hashFunction);

    // These fail for an object that is given up, too, but still return it.
    static UBlueprint* CastToBlueprint(EKelvorResult& result, UObject* object);
    static const UClass* CastToClass(EKelvorResult& result, UObject* object);
    static UWorld* CastToWorld(EKelvorResult& result, UObject* object);

    static UWorld* GetEditorWorld();
    /// The game that is played in the editor, or without an editor the only one.
    static UWorld* GetGameWorld();

    /// Moves an element to another index; those between make room. Scripts know it as Move.
    static void GenericMove(FArrayReference target, std::int32_t fromIndex, std::int32_t toIndex);
    static void SortInt(TArray<std::int32_t>& target);
    static void SortStr(TArray<FString>& target);

    /// Puts a blueprint's widget into the details panel of a class's objects, at a place such as
    /// "Category|Group". Without a blueprint it removes all widgets of that class. Null when it adds none.
    static UKelvorCustomLayout* RegisterCustomPropertyLayout(const UClass* Class, UBlueprint* blueprint,
                                                             FString path);

    static UKelvorMovieRendererRegistration* RegisterMovieRenderer(FString displayName);
    /// Tells a script when the capture stops; never, if none has started.
    static void StartCapture(UMovieSceneCapture* movieSceneCapture, FKelvorCaptureStoppedDelegate onStopped);

    /// Offers a class to whoever places things in a world. It can't be taken back.
    static void RegisterPlaceableItem(FName categoryName, const UClass* item);
    static void SelectActor(AActor* actor, bool selected, bool notify, bool selectHidden, bool refresh);
    static void SelectComponent(UActorComponent* component, bool selected, bool notify, bool selectHidden);
    static void SelectNone(bool noteSelectionChange, bool deselectBspSurfs, bool warnAboutManyActors);
    /// Those of the details panel that a widget stands in, or without a widget all that the user has
    /// selected: actors, components, others.
    static void GetSelectedObjects(TArray<UObject*>& result, UWidget* widget);

    /// What the open editors of a blueprint show, and perhaps those of what belongs to it. Null for one that
    /// shows nothing.
    static void GetPreviewActors(TArray<AActor*>& result, UBlueprint* blueprint, bool subObjects);
    static void UpdatePreviewActors(UBlueprint* blueprint, bool subObjects, bool forceFullUpdate);

    /// Enables a widget that is shown, and as many levels above it; all, if the depth is negative.
    static void EnableWidget(UWidget* widget, std::int32_t depth);
    static UWidget* RunEditorUtilityWidget(UBlueprint* widget);

    /// What scripts call the component that a template stands for; None for any other component.
    static FName FindVariableName(UActorComponent* component);
    /// Moves a component before another one that is attached to the same, or else to the end.
    static bool MoveAttachedComponent(USceneComponent* component, USceneComponent* next);
};

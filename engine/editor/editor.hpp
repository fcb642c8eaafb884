#pragma once

#include "engine/core/module.hpp"
#include "engine/editor/blueprint.hpp"
#include "engine/editor/widget.hpp"
#include "engine/world/world.hpp"

#include <functional>
#include <memory>

/// A world that the editor shows, if there is one.
struct FWorldContext
{
    TWeakObjectPtr<UWorld> world;
};

/// An open window that edits a blueprint, with an actor that shows what it makes.
class FBlueprintEditor
{
public:
    explicit FBlueprintEditor(UObject& asset) : asset_(&asset) {}

    FBlueprintEditor(const FBlueprintEditor&) = delete;
    FBlueprintEditor& operator=(const FBlueprintEditor&) = delete;
    ~FBlueprintEditor();

    UObject* GetAsset() const { return asset_.Get(); }

    /// Null before the first update, and when nothing can be shown.
    AActor* GetPreviewActor() const { return previewActor_.Get(); }

    /// Shows what the blueprint makes now. An actor of the right class stays, unless a full update is asked
    /// for.
    void UpdatePreviewActor(const UBlueprint& blueprint, bool forceFullUpdate);

private:
    TWeakObjectPtr<UObject> asset_;
    TWeakObjectPtr<UWorld> previewWorld_;
    TWeakObjectPtr<AActor> previewActor_;
};

/// A widget that opens in a tab of the editor.
class UEditorUtilityWidgetBlueprint : public UBlueprint
{
public:
    static const UClass& StaticClass();
};

/// What a user has open and selected.
class UEditorEngine
{
public:
    /// In the order of selection.
    using FSelection = TArray<TWeakObjectPtr<UObject>>;

    FWorldContext& GetEditorWorldContext() { return editorWorld_; }

    /// The first game that is played within the editor, or null.
    FWorldContext* GetPIEWorldContext() { return playWorlds.empty() ? nullptr : &playWorlds[0]; }

    /// Selects or deselects. What can't be seen is only selected on demand, and what is so already counts as
    /// a change only when a refresh is forced. Null does nothing.
    void SelectActor(AActor* actor, bool isSelected, bool notify, bool selectEvenIfHidden,
                     bool forceRefresh = false);
    void SelectComponent(UActorComponent* component, bool isSelected, bool notify, bool selectEvenIfHidden);

    /// Deselects all actors and components, unless there are many and the user, being asked, refuses.
    void SelectNone(bool noteSelectionChange, bool deselectBspSurfaces, bool warnAboutManyActors);

    const FSelection& GetSelectedActors() const { return selectedActors_; }

    const FSelection& GetSelectedComponents() const { return selectedComponents_; }

    FBlueprintEditor& OpenEditorForAsset(UObject& asset);
    void CloseEditorsForAsset(const UObject& asset);
    /// In the order of opening.
    TArray<std::shared_ptr<FBlueprintEditor>> FindEditorsForAsset(const UObject& asset,
                                                                  bool withSubObjects) const;

    /// Opens a tab with a new widget; null when none can be made.
    UUserWidget* SpawnAndRegisterTab(const UEditorUtilityWidgetBlueprint& blueprint);

    TArray<FWorldContext> playWorlds;
    /// Assets and whatever else isn't in a world.
    FSelection selectedObjects;
    std::int32_t selectedBspSurfaces = 0;
    TMulticastDelegate<> OnSelectionChanged;
    std::function<bool(std::size_t)> askToDeselectManyActors = [](std::size_t) { return true; };
    TArray<std::shared_ptr<SWidget>> tabs;

private:
    void Select(FSelection& selection, UObject& object, bool isSelected, bool notify, bool forceRefresh);

    FWorldContext editorWorld_;
    FSelection selectedActors_;
    FSelection selectedComponents_;
    TArray<std::shared_ptr<FBlueprintEditor>> openEditors_;
};

/// Null in a program without an editor.
inline std::unique_ptr<UEditorEngine> GEditor;

/// The world that is being edited; null without one, or without an editor.
inline UWorld* GetEditorWorld()
{
    return GEditor ? GEditor->GetEditorWorldContext().world.Get() : nullptr;
}

enum class EMapChangeType
{
    LoadMap,
    TearDownWorld,
};

/// Loaded as "LevelEditor".
class FLevelEditorModule : public IModuleInterface
{
public:
    /// Goes on with another world, or none. The last one is destroyed.
    void ChangeMap(UWorld* next);

    TMulticastDelegate<UWorld*, EMapChangeType> OnMapChanged;
};

/// Something that a user can drag into a world.
struct FPlaceableItem
{
    const UClass* type;
};

/// The palette of placeable items. Loaded as "PlacementMode".
class IPlacementModeModule : public IModuleInterface
{
public:
    void RegisterPlaceableItem(const FName& categoryName, std::shared_ptr<FPlaceableItem> item)
    {
        items_[categoryName].push_back(std::move(item));
    }

    TArray<std::shared_ptr<FPlaceableItem>> GetItems(const FName& categoryName) const
    {
        const auto category = items_.find(categoryName);
        return category == items_.end() ? TArray<std::shared_ptr<FPlaceableItem>>() : category->second;
    }

    /// Puts an actor into the editor's world. Null when there is none, or the item isn't an actor.
    AActor* Place(const FPlaceableItem& item);

private:
    TMap<FName, TArray<std::shared_ptr<FPlaceableItem>>> items_;
};

#include "engine/editor/editor.hpp"

#include "engine/object/declare.hpp"
#include "engine/world/mesh_component.hpp"

#include <algorithm>

namespace
{

/// From here on a user is asked before all are deselected.
constexpr std::size_t kManyActors = 100;

bool IsHidden(const UObject* component)
{
    const auto* const primitive = Cast<UPrimitiveComponent>(component);
    return primitive && !primitive->renderSettings.isVisible;
}

bool IsWithin(const UObject* object, const UObject& outer)
{
    while (object && object != &outer)
        object = object->GetOuter();
    return object != nullptr;
}

} // namespace

FBlueprintEditor::~FBlueprintEditor()
{
    if (UWorld* const world = previewWorld_.Get())
        world->DestroyWorld();
}

void FBlueprintEditor::UpdatePreviewActor(const UBlueprint& blueprint, bool forceFullUpdate)
{
    AActor* const shown = previewActor_.Get();
    if (shown && &shown->GetClass() == blueprint.generatedClass && !forceFullUpdate)
        return;
    if (shown)
        shown->Destroy();
    if (!previewWorld_)
        previewWorld_ = &UWorld::CreateWorld(EWorldType::EditorPreview);
    previewActor_ = blueprint.generatedClass && blueprint.generatedClass->IsChildOf(AActor::StaticClass())
                        ? previewWorld_->SpawnActor(*blueprint.generatedClass)
                        : nullptr;
}

const UClass& UEditorUtilityWidgetBlueprint::StaticClass()
{
    static const UClass type = declare::Class<UEditorUtilityWidgetBlueprint, UBlueprint>(
        {"/Script/Blutility", "editor/editor"}, "EditorUtilityWidgetBlueprint");
    return type;
}

void UEditorEngine::SelectActor(AActor* actor, bool isSelected, bool notify, bool selectEvenIfHidden,
                                bool forceRefresh)
{
    if (actor && (!isSelected || selectEvenIfHidden || !IsHidden(actor->rootComponent)))
        Select(selectedActors_, *actor, isSelected, notify, forceRefresh);
}

void UEditorEngine::SelectComponent(UActorComponent* component, bool isSelected, bool notify,
                                    bool selectEvenIfHidden)
{
    if (component && (!isSelected || selectEvenIfHidden || !IsHidden(component)))
        Select(selectedComponents_, *component, isSelected, notify, false);
}

void UEditorEngine::Select(FSelection& selection, UObject& object, bool isSelected, bool notify,
                           bool forceRefresh)
{
    const TWeakObjectPtr<UObject> pointer = &object;
    const bool wasSelected = std::ranges::find(selection, pointer) != selection.end();
    if (isSelected && !wasSelected)
        selection.push_back(pointer);
    else if (!isSelected)
        std::erase(selection, pointer);
    if (notify && (isSelected != wasSelected || forceRefresh))
        OnSelectionChanged.Broadcast();
}

void UEditorEngine::SelectNone(bool noteSelectionChange, bool deselectBspSurfaces, bool warnAboutManyActors)
{
    const std::size_t count = selectedActors_.size();
    if (warnAboutManyActors && count >= kManyActors && !askToDeselectManyActors(count))
        return;
    selectedActors_.clear();
    selectedComponents_.clear();
    if (deselectBspSurfaces)
        selectedBspSurfaces = 0;
    if (noteSelectionChange)
        OnSelectionChanged.Broadcast();
}

FBlueprintEditor& UEditorEngine::OpenEditorForAsset(UObject& asset)
{
    return *openEditors_.emplace_back(std::make_shared<FBlueprintEditor>(asset));
}

void UEditorEngine::CloseEditorsForAsset(const UObject& asset)
{
    std::erase_if(openEditors_, [&](const std::shared_ptr<FBlueprintEditor>& editor)
                  { return editor->GetAsset() == &asset; });
}

TArray<std::shared_ptr<FBlueprintEditor>> UEditorEngine::FindEditorsForAsset(const UObject& asset,
                                                                             bool withSubObjects) const
{
    TArray<std::shared_ptr<FBlueprintEditor>> found;
    std::ranges::copy_if(openEditors_, std::back_inserter(found),
                         [&](const std::shared_ptr<FBlueprintEditor>& editor)
                         {
                             const UObject* const edited = editor->GetAsset();
                             return edited == &asset || (withSubObjects && IsWithin(edited, asset));
                         });
    return found;
}

UUserWidget* UEditorEngine::SpawnAndRegisterTab(const UEditorUtilityWidgetBlueprint& blueprint)
{
    UUserWidget* const widget = CreateWidget(editorWorld_.world.Get(), blueprint.generatedClass);
    if (widget)
        tabs.push_back(widget->TakeWidget());
    return widget;
}

void FLevelEditorModule::ChangeMap(UWorld* next)
{
    if (!GEditor)
        return;
    FWorldContext& context = GEditor->GetEditorWorldContext();
    if (UWorld* const last = context.world.Get())
    {
        OnMapChanged.Broadcast(last, EMapChangeType::TearDownWorld);
        last->DestroyWorld();
    }
    context.world = next;
    if (next)
        OnMapChanged.Broadcast(next, EMapChangeType::LoadMap);
}

AActor* IPlacementModeModule::Place(const FPlaceableItem& item)
{
    UWorld* const world = GetEditorWorld();
    return world && item.type->IsChildOf(AActor::StaticClass()) ? world->SpawnActor(*item.type) : nullptr;
}

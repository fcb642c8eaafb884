/*
 * Offers editor and engine functions to scripts as static functions of one library class.
 * StaticClass declares them with their script names, defaults and categories; calls then go
 * straight to the engine's editor object, to the helpers above the class or to the module's own
 * code for encodings, digests, layouts and captures. Functions that need the editor test GEditor
 * first and do nothing, or return an empty result, without it. Apart from the object pool, which
 * lasts from call to call, the code here keeps no state of its own.
 */
#include "Source/Kelvor/system/fundamental_library.hpp"

#include "Source/Kelvor/system/digest.hpp"
#include "engine/core/log.hpp"
#include "engine/editor/details_view.hpp"
#include "engine/editor/editor.hpp"
#include "engine/object/declare.hpp"
#include "runtime/bits/container/string/format.hpp"

#include <algorithm>

using orvan::rt::bits::str::CoerceFmt;

namespace
{

using ObjectPool = std::unordered_map<FString, TStrongObjectPtr<UObject>>;

// Its strong pointers hold the objects until their key is erased or given another object.
ObjectPool& GetObjectPool()
{
    static ObjectPool pool;
    return pool;
}

// Adds behind what the target already holds and keeps the order, so that several lists can be
// joined by calls in a row. Duplicates stay.
void AppendLive(TArray<UObject*>& target, const TArray<TWeakObjectPtr<UObject>>& objects)
{
    for (const TWeakObjectPtr<UObject>& object : objects)
    {
        if (object)
            target.push_back(object.Get());
    }
}

// Gives an empty list without an editor or a live blueprint, so callers can loop over the result
// without tests of their own.
TArray<std::shared_ptr<FBlueprintEditor>> FindEditors(const UBlueprint* blueprint, bool subObjects)
{
    if (!GEditor || !IsLive(blueprint))
        return {};
    return GEditor->FindEditorsForAsset(*blueprint, subObjects);
}

/// Whether other objects are made from this one, by itself or as a part of a template.
bool IsTemplate(const UObject* object)
{
    // Walks outward until a flagged object is found. A component inside a class default object
    // counts, even if it has neither flag itself. Null ends the walk and gives false.
    while (object && !object->HasAnyFlags(RF_ClassDefaultObject | RF_ArchetypeObject))
        object = object->GetOuter();
    return object != nullptr;
}

template <typename T>
T* TestedCast(EKelvorResult& result, UObject* object)
{
    T* const found = Cast<T>(object);
    // Tests the cast pointer, so that a wrong type, which gives null, and an object that is given
    // up both end in failed.
    result = IsLive(found) ? EKelvorResult::then : EKelvorResult::failed;
    return found;
}

declare::FFunctionOptions In(const char* area)
{
    return declare::Meta("Category", std::string("Kelvor|") + area);
}

} // namespace

// Built once, at the first call. The names in each string follow the order of the C++ parameters,
// and what stands behind "=" is the default that scripts get. The C++ declarations have no
// defaults, so a parameter that is added, moved or removed must be changed in its string, too.
const UClass& UKelvorFundamentalLibrary::StaticClass()
{
    using namespace declare;
    using Self = UKelvorFundamentalLibrary;
    static const FFunctionOptions sort = In("Range") + Meta("CompactNodeTitle", "SORT");
    static const UClass type =
        Class<Self, UBlueprintFunctionLibrary>({"/Script/Kelvor", "system/fundamental_260419"},
                                               "KelvorFundamentalLibrary")
            .Function("Persist", &Self::Persist, "key, object=None", In("Pool"))
            .Function("Acquire", &Self::Acquire, "key", In("Pool"))
            .Function("Encode", &Self::Encode, "target, source, encoding=utf8", In("String") + Pure)
            .Function("Decode", &Self::Decode, "target, source, encoding=utf8", In("String") + Pure)
            .Function("Hash", &Self::Hash, "digest, source, hashFunction=sha1", In("String") + Pure)
            .Function("CastToBlueprint", &Self::CastToBlueprint, "result, object", In("System"))
            .Function("CastToClass", &Self::CastToClass, "result, object", In("System"))
            .Function("CastToWorld", &Self::CastToWorld, "result, object", In("System"))
            .Function("GetEditorWorld", &Self::GetEditorWorld, "", In("Editor"))
            .Function("GetGameWorld", &Self::GetGameWorld, "", In("Editor"))
            .Function("Move", &Self::GenericMove, "target, fromIndex, toIndex",
                      In("Range") + Meta("ArrayParm", "target") + Meta("CompactNodeTitle", "MOVE") +
                          Meta("CustomThunk"))
            .Function("SortInt", &Self::SortInt, "target", sort)
            .Function("SortStr", &Self::SortStr, "target", sort)
            .Function("RegisterCustomPropertyLayout", &Self::RegisterCustomPropertyLayout,
                      "Class, blueprint, path", In("Editor"))
            .Function("RegisterMovieRenderer", &Self::RegisterMovieRenderer, "displayName", In("Editor"))
            .Function("StartCapture", &Self::StartCapture, "movieSceneCapture, onStopped", In("Editor"))
            .Function("RegisterPlaceableItem", &Self::RegisterPlaceableItem, "categoryName, item",
                      In("Editor"))
            .Function("SelectActor", &Self::SelectActor,
                      "actor, selected=true, notify=true, selectHidden=true, refresh=false", In("Editor"))
            .Function("SelectComponent", &Self::SelectComponent,
                      "component, selected=true, notify=true, selectHidden=true", In("Editor"))
            .Function("SelectNone", &Self::SelectNone,
                      "noteSelectionChange=true, deselectBspSurfs=false, warnAboutManyActors=false",
                      In("Editor"))
            .Function("GetSelectedObjects", &Self::GetSelectedObjects, "result, widget", In("Editor"))
            .Function("GetPreviewActors", &Self::GetPreviewActors, "result, blueprint, subObjects=false",
                      In("Editor"))
            .Function("UpdatePreviewActors", &Self::UpdatePreviewActors,
                      "blueprint, subObjects=false, forceFullUpdate=false", In("Editor"))
            .Function("EnableWidget", &Self::EnableWidget, "widget, depth=-1", In("Editor"))
            .Function("RunEditorUtilityWidget", &Self::RunEditorUtilityWidget, "widget",
                      In("Editor") + Meta("DeprecatedFunction"))
            .Function("FindVariableName", &Self::FindVariableName, "component", In("Editor"))
            .Function("MoveAttachedComponent", &Self::MoveAttachedComponent, "component, next", In("System"));
    return type;
}

void UKelvorFundamentalLibrary::Persist(FString key, UObject* object)
{
    // Erasing a key that the pool doesn't have does nothing, so scripts may let go of an object
    // twice.
    if (object)
        GetObjectPool()[std::move(key)] = object;
    else
        GetObjectPool().erase(key);
}

UObject* UKelvorFundamentalLibrary::Acquire(FString key)
{
    // Looks the key up without adding it, which the index operator would do. The object stays in
    // the pool.
    const auto found = GetObjectPool().find(key);
    return found == GetObjectPool().end() ? nullptr : found->second.Get();
}

bool UKelvorFundamentalLibrary::Encode(TArray<std::uint8_t>& target, const FString& source,
                                       EKelvorEncoding encoding)
{
    // The qualified name is needed: inside the class, plain Encode would find this very function
    // and call it without end. The same holds for Decode and StartCapture below.
    return orvan::kelvor::Encode(target, source, encoding);
}

bool UKelvorFundamentalLibrary::Decode(FString& target, const TArray<std::uint8_t>& source,
                                       EKelvorEncoding encoding)
{
    return orvan::kelvor::Decode(target, source, encoding);
}

bool UKelvorFundamentalLibrary::Hash(TArray<std::uint8_t>& digest, const TArray<std::uint8_t>& source,
                                     EKelvorHashFunction hashFunction)
{
    // Tested before MakeDigest is called, since that raises an error for a value outside the
    // enumeration. CRC-16 is refused here, although MakeDigest knows it. A refused function leaves
    // the digest empty.
    const bool isOffered =
        hashFunction == EKelvorHashFunction::crc32 || hashFunction == EKelvorHashFunction::sha1;
    // The array already lies in memory as a whole, so it is passed on as a single piece.
    const auto takeBytes = [&](const auto& take) { take(orvan::kelvor::AsText(source)); };
    digest = isOffered ? orvan::kelvor::MakeDigest(hashFunction, takeBytes) : TArray<std::uint8_t>();
    return isOffered;
}

UBlueprint* UKelvorFundamentalLibrary::CastToBlueprint(EKelvorResult& result, UObject* object)
{
    return TestedCast<UBlueprint>(result, object);
}

const UClass* UKelvorFundamentalLibrary::CastToClass(EKelvorResult& result, UObject* object)
{
    return TestedCast<UClass>(result, object);
}

UWorld* UKelvorFundamentalLibrary::CastToWorld(EKelvorResult& result, UObject* object)
{
    return TestedCast<UWorld>(result, object);
}

UWorld* UKelvorFundamentalLibrary::GetEditorWorld()
{
    // The leading colons select the global function; without them this one would call itself.
    return ::GetEditorWorld();
}

UWorld* UKelvorFundamentalLibrary::GetGameWorld()
{
    // Without an editor the global world is the game's. With one, the world comes from the play
    // session, and there is none while nothing is played.
    if (!GEditor)
        return GWorld.Get();
    const FWorldContext* const played = GEditor->GetPIEWorldContext();
    return played ? played->world.Get() : nullptr;
}

// Works for arrays of any element type, because length and exchange come from the type of the
// property. The element travels by swaps with its neighbour: moving 0 to 2 in A B C D gives B A C
// D, then B C A D, and moving 3 to 1 gives A D B C. Equal indices swap nothing.
void UKelvorFundamentalLibrary::GenericMove(FArrayReference target, std::int32_t fromIndex,
                                            std::int32_t toIndex)
{
    if (!target.array)
        return;
    const FValueType& type = *target.property->type;
    const std::int32_t length = type.length(target.array);
    const auto exists = [&](std::int32_t index) { return index >= 0 && index < length; };
    // Handled apart from the range test, as an empty array has no valid index that the other
    // warning could name.
    if (length == 0)
    {
        ReportScriptWarning(
            CoerceFmt("Attempted to move elements in empty array {}!", target.property->name));
        return;
    }
    // Both indices must name existing elements. The length itself isn't accepted as a target, so
    // the last place is length - 1.
    if (!exists(fromIndex) || !exists(toIndex))
    {
        ReportScriptWarning(
            CoerceFmt("Attempted to move element [{}] to [{}] in array {}. Available index range: [0 {})!",
                      fromIndex, toIndex, target.property->name, length));
        return;
    }
    const std::int32_t step = fromIndex < toIndex ? 1 : -1;
    for (std::int32_t index = fromIndex; index != toIndex; index += step)
        type.exchange(target.array, index, index + step);
}

void UKelvorFundamentalLibrary::SortInt(TArray<std::int32_t>& target)
{
    std::sort(target.begin(), target.end());
}

void UKelvorFundamentalLibrary::SortStr(TArray<FString>& target)
{
    // Uses the order of FString's own comparison. The sort isn't stable, so strings that compare
    // equal may change places.
    std::sort(target.begin(), target.end());
}

UKelvorCustomLayout* UKelvorFundamentalLibrary::RegisterCustomPropertyLayout(const UClass* Class,
                                                                             UBlueprint* blueprint,
                                                                             FString path)
{
    if (!IsLive(Class))
        return nullptr;
    // A blueprint that is given up counts like null here and leads to the removal below, which
    // takes away all layouts of the class.
    if (IsLive(blueprint))
        return UKelvorCustomLayout::Register(*Class, *blueprint, path);
    UKelvorCustomLayout::Unregister(*Class);
    return nullptr;
}

UKelvorMovieRendererRegistration* UKelvorFundamentalLibrary::RegisterMovieRenderer(FString displayName)
{
    return UKelvorMovieRendererRegistration::Register(displayName);
}

void UKelvorFundamentalLibrary::StartCapture(UMovieSceneCapture* movieSceneCapture,
                                             FKelvorCaptureStoppedDelegate onStopped)
{
    orvan::kelvor::StartCapture(movieSceneCapture, onStopped);
}

void UKelvorFundamentalLibrary::RegisterPlaceableItem(FName categoryName, const UClass* item)
{
    if (GEditor && IsLive(item))
        FModuleManager::LoadModuleChecked<IPlacementModeModule>("PlacementMode")
            .RegisterPlaceableItem(categoryName, std::make_shared<FPlaceableItem>(FPlaceableItem{item}));
}

// Like the two functions after it, hands its arguments to the editor unchanged and does nothing
// where there is no editor.
void UKelvorFundamentalLibrary::SelectActor(AActor* actor, bool selected, bool notify, bool selectHidden,
                                            bool refresh)
{
    if (GEditor)
        GEditor->SelectActor(actor, selected, notify, selectHidden, refresh);
}

void UKelvorFundamentalLibrary::SelectComponent(UActorComponent* component, bool selected, bool notify,
                                                bool selectHidden)
{
    if (GEditor)
        GEditor->SelectComponent(component, selected, notify, selectHidden);
}

void UKelvorFundamentalLibrary::SelectNone(bool noteSelectionChange, bool deselectBspSurfs,
                                           bool warnAboutManyActors)
{
    if (GEditor)
        GEditor->SelectNone(noteSelectionChange, deselectBspSurfs, warnAboutManyActors);
}

// A live widget limits the search to the panel around it: if it isn't shown, or stands in no
// details panel, the result is empty and the editor's selection isn't used instead. A widget that
// is null or given up leads to the editor's whole selection.
void UKelvorFundamentalLibrary::GetSelectedObjects(TArray<UObject*>& result, UWidget* widget)
{
    result.clear();
    if (IsLive(widget))
    {
        std::shared_ptr<SWidget> shown = widget->GetCachedWidget();
        // Climbs from the widget's Slate counterpart to the nearest details view. The comparison
        // of the type name is what the static cast below relies on.
        while (shown && shown->GetType() != "SDetailsView")
            shown = shown->GetParentWidget();
        if (shown)
            AppendLive(result, static_cast<const SDetailsView&>(*shown).GetSelectedObjects());
    }
    else if (GEditor)
    {
        AppendLive(result, GEditor->GetSelectedActors());
        AppendLive(result, GEditor->GetSelectedComponents());
        AppendLive(result, GEditor->selectedObjects);
    }
}

void UKelvorFundamentalLibrary::GetPreviewActors(TArray<AActor*>& result, UBlueprint* blueprint,
                                                 bool subObjects)
{
    result.clear();
    // Adds one entry for each editor, in the order in which they are found, without leaving out
    // null.
    for (const auto& editor : FindEditors(blueprint, subObjects))
        result.push_back(editor->GetPreviewActor());
}

void UKelvorFundamentalLibrary::UpdatePreviewActors(UBlueprint* blueprint, bool subObjects,
                                                    bool forceFullUpdate)
{
    // Dereferencing the blueprint in the loop relies on FindEditors, which finds no editor for one
    // that is null or given up.
    for (const auto& editor : FindEditors(blueprint, subObjects))
        editor->UpdatePreviewActor(*blueprint, forceFullUpdate);
}

void UKelvorFundamentalLibrary::EnableWidget(UWidget* widget, std::int32_t depth)
{
    std::shared_ptr<SWidget> shown = IsLive(widget) ? widget->GetCachedWidget() : nullptr;
    // The depth is compared before it is lowered. With 0 the loop ends after the widget itself,
    // with 1 after its parent. With -1 it moves away from 0, so the walk goes on until there is no
    // parent.
    for (; shown; shown = depth-- == 0 ? nullptr : shown->GetParentWidget())
        shown->isEnabled = true;
}

UWidget* UKelvorFundamentalLibrary::RunEditorUtilityWidget(UBlueprint* widget)
{
    const auto* const blueprint = Cast<UEditorUtilityWidgetBlueprint>(widget);
    // Null for a blueprint of another kind, as the cast then fails.
    return GEditor && blueprint ? GEditor->SpawnAndRegisterTab(*blueprint) : nullptr;
}

FName UKelvorFundamentalLibrary::FindVariableName(UActorComponent* component)
{
    // Also turns away null, so the component can be dereferenced below.
    if (!IsTemplate(component))
        return {};
    // Where a construction script node belongs to the template, the variable's name is taken from
    // the node, since the template object may be named differently. Without a node the object's
    // own name serves.
    const USCS_Node* const node = ComponentUtils::FindCorrespondingSCSNode(*component);
    return node ? node->variableName : component->GetFName();
}

// Changes the order among siblings and leaves the attachment itself alone. False when the
// component has no parent or no owner, or is the root of its owner.
bool UKelvorFundamentalLibrary::MoveAttachedComponent(USceneComponent* component, USceneComponent* next)
{
    USceneComponent* const parent = IsLive(component) ? component->GetAttachParent() : nullptr;
    const AActor* const owner = parent ? component->GetOwner() : nullptr;
    if (!owner || owner->rootComponent == component)
        return false;
    TArray<USceneComponent*>& children = parent->attachChildren;
    // Erased before the place is looked up, as erasing later would shift it. In A B C, moving C
    // before A gives C A B. If next is null, no sibling or the component itself, the search ends
    // at the end and the component goes last.
    std::erase(children, component);
    children.insert(std::ranges::find(children, next), component);
    return true;
}

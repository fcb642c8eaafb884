/*
 * Shows widgets from blueprints in the editor's details panel. Register turns a path into names,
 * keeps the layout in a registry under the name of its class and, for the first layout of a class,
 * gives the property editor a factory for FKelvorDetailsCustomization. When a panel is built, that
 * customization looks up the object's class, has each layout make its widget and puts it into a
 * row. The registry joins the two sides, so Register and Unregister must keep it in step with what
 * the property editor knows.
 */
#include "Source/Kelvor/system/custom_layout.hpp"

#include "engine/editor/details_view.hpp"
#include "engine/editor/editor.hpp"
#include "engine/object/declare.hpp"
#include "engine/object/package.hpp"

#include <ranges>

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "system/fundamental_260419"};

using Layouts = std::vector<TStrongObjectPtr<UKelvorCustomLayout>>;

/// By the name of the class, in the order of registration.
std::unordered_map<FName, Layouts>& GetRegistry()
{
    static std::unordered_map<FName, Layouts> registry;
    return registry;
}

FPropertyEditorModule& GetPropertyEditor()
{
    // Loads the module if need be, so that callers don't depend on when it was started.
    return FModuleManager::LoadModuleChecked<FPropertyEditorModule>("PropertyEditor");
}

/// The names between the bars of a path; none when one of them is invalid.
TArray<FName> ReadPath(std::u16string_view path)
{
    constexpr std::size_t kMaxLength = 1024;
    TArray<FName> names;
    while (!path.empty())
    {
        // For "Category|Group" the bar is found at 8, and 9 units are removed with it. "Group" has
        // no bar, so the length falls back to 5, and the second minimum keeps the removal from
        // running past the end.
        const std::size_t length = std::min(path.find(u'|'), path.size());
        const FString part(std::u16string(path.substr(0, length)));
        path.remove_prefix(std::min(length + 1, path.size()));
        if (length > kMaxLength || !FName::IsValidXName(part))
            return {};
        if (length > 0)
            names.emplace_back(part);
    }
    return names;
}

FText MakeTitle(const FName& name)
{
    return FText::FromString(FName::NameToDisplayString(name.ToString(), false));
}

ECategoryPriority GetPriority(const UKelvorCustomLayout& layout)
{
    // Scripts can write any number into the property, so the range is tested before the cast.
    const bool exists = layout.priority >= 0 && layout.priority <= 5;
    return exists ? static_cast<ECategoryPriority>(layout.priority) : ECategoryPriority::Default;
}

// Needs a path with at least one name. For "A|B|C" it opens category A, group B in A and group C
// in B, and returns a row in C, which the caller fills.
FDetailWidgetRow& AddRow(IDetailLayoutBuilder& builder, const UKelvorCustomLayout& layout)
{
    const FName& name = layout.path.front();
    IDetailCategoryBuilder& category = builder.EditCategory(name, MakeTitle(name), GetPriority(layout));
    category.InitiallyCollapsed(layout.collapsed);
    if (layout.path.size() == 1)
        return category.AddCustomRow(layout.filter);
    IDetailGroup* group = &category;
    for (const FName& inner : layout.path | std::views::drop(1))
        group = &group->AddGroup(inner, MakeTitle(inner));
    return group->AddWidgetRow();
}

/// Shows the widgets of all layouts that are registered for the class of an object, the latest first.
class FKelvorDetailsCustomization : public IDetailCustomization
{
public:
    void CustomizeDetails(IDetailLayoutBuilder& builder) override
    {
        const auto& objects = builder.GetObjectsBeingCustomized();
        // With several objects selected there is no single one to make a widget for, so nothing is
        // added.
        UObject* const object = objects.size() == 1 ? objects.front().Get() : nullptr;
        // The lookup takes the object's own class. A layout registered for a base class isn't
        // found for an object of a derived one.
        const auto registered =
            object ? GetRegistry().find(object->GetClass().GetFName()) : GetRegistry().end();
        if (registered == GetRegistry().end())
            return;
        const Layouts layouts = registered->second; // which scripts may change meanwhile
        for (const TStrongObjectPtr<UKelvorCustomLayout>& pointer : layouts | std::views::reverse)
        {
            UKelvorCustomLayout* const layout = pointer.Get();
            UUserWidget* const widget = layout ? layout->MakeWidget(*object) : nullptr;
            // Scripts may have emptied the path since Register checked it, and AddRow reads its
            // first name.
            if (widget && !layout->path.empty())
                AddRow(builder, *layout).wholeRowContent = widget->TakeWidget();
        }
    }
};

} // namespace

const UClass& UKelvorCustomLayout::StaticClass()
{
    using Self = UKelvorCustomLayout;
    static const UClass type =
        declare::Class<Self, UObject>(kHeader, "KelvorCustomLayout", "Kelvor|Editor")
            .Metadata({{"BlueprintType", "true"}})
            .Signature<FKelvorObjectCustomizedDelegate>("KelvorObjectCustomizedDelegate", "object, widget")
            .Property("blueprint", &Self::blueprint, CPF_BlueprintVisible)
            .Property("path", &Self::path, CPF_BlueprintVisible)
            .Property("filter", &Self::filter, CPF_BlueprintVisible)
            .Property("priority", &Self::priority, CPF_BlueprintVisible)
            .Property("collapsed", &Self::collapsed, CPF_BlueprintVisible)
            .Property("OnObjectCustomize", &Self::OnObjectCustomize, CPF_BlueprintAssignable);
    return type;
}

UKelvorCustomLayout* UKelvorCustomLayout::Register(const UClass& type, UBlueprint& widgetBlueprint,
                                                   const FString& path)
{
    TArray<FName> names = ReadPath(path);
    if (names.empty())
        return nullptr;
    auto* const layout = NewObject<UKelvorCustomLayout>(nullptr, {}, RF_Transient);
    if (!layout)
        return nullptr;
    layout->blueprint = &widgetBlueprint;
    layout->path = std::move(names);

    // The strong pointer in the registry keeps the transient layout alive, as it has no outer.
    Layouts& layouts = GetRegistry()[type.GetFName()];
    layouts.emplace_back(layout);
    // One factory serves all layouts of a class, because the customization reads the whole list
    // from the registry. Later layouts need no second registration.
    if (layouts.size() == 1)
    {
        GetPropertyEditor().RegisterCustomClassLayout(
            type.GetFName(), [] { return std::make_shared<FKelvorDetailsCustomization>(); });
        GetPropertyEditor().NotifyCustomizationModuleChanged();
    }
    FModuleManager::LoadModuleChecked<FLevelEditorModule>("LevelEditor")
        .OnMapChanged.Add(TWeakObjectPtr(layout),
                          [layout](UWorld*, EMapChangeType) { layout->TakeWidgetsOutOfWorld(); });
    return layout;
}

void UKelvorCustomLayout::Unregister(const UClass& type)
{
    // The factory goes first, so that panels rebuilt by the notification no longer use it. Erasing
    // the list then makes the next Register count one layout again and register the factory anew.
    GetPropertyEditor().UnregisterCustomClassLayout(type.GetFName());
    GetPropertyEditor().NotifyCustomizationModuleChanged();
    GetRegistry().erase(type.GetFName());
}

UUserWidget* UKelvorCustomLayout::MakeWidget(UObject& object)
{
    UWorld* world = GetEditorWorld();
    if (!world)
        world = UEngine::GetWorldFromContextObject(&object, EGetWorldErrorMode::ReturnNull);
    UUserWidget* const widget = CreateWidget(world, IsLive(blueprint) ? blueprint->generatedClass : nullptr);
    // Drops widgets that are gone, so that the list doesn't grow with each rebuilt panel.
    std::erase_if(widgets_, [](const TWeakObjectPtr<UUserWidget>& made) { return !made; });
    if (widget)
        widgets_.emplace_back(widget);
    // Handlers are called even when no widget was made, and must then expect null.
    OnObjectCustomize.Broadcast(&object, widget);
    return widget;
}

void UKelvorCustomLayout::TakeWidgetsOutOfWorld()
{
    // The exchange empties the list first, so a later map change handles just the widgets made
    // since. Widgets that still live get the transient package as their outer.
    for (const TWeakObjectPtr<UUserWidget>& widget : std::exchange(widgets_, {}))
    {
        if (widget)
            widget->Rename(GetTransientPackage());
    }
}

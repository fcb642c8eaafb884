/*
 * Drives a details view through customizations that change the view while it is being laid out.
 * The module holds the registered layouts, and each layout calls back into the test, which counts
 * the calls. A notification takes effect in the next frame, whereas SetObjects and Refresh lay out
 * at once.
 */
#include "engine/editor/details_view.hpp"

#include "engine/object/class.hpp"
#include "engine/world/frame.hpp"

#include <gtest/gtest.h>

namespace
{

struct Customization : IDetailCustomization
{
    explicit Customization(std::function<void(IDetailLayoutBuilder&)> body) : customize(std::move(body)) {}

    void CustomizeDetails(IDetailLayoutBuilder& builder) override { customize(builder); }

    std::function<void(IDetailLayoutBuilder&)> customize;
};

TEST(DetailsView, LetsCustomizationsDoAnything)
{
    auto& module = FModuleManager::LoadModuleChecked<FPropertyEditorModule>("PropertyEditor");
    std::shared_ptr<SDetailsView> view = module.CreateDetailView();
    int calls = 0;
    std::function<void()> onCustomize;
    const auto customize = [&](IDetailLayoutBuilder& builder)
    {
        ++calls;
        // The hook is emptied before it runs, so the nested layout it causes doesn't start it
        // again.
        if (onCustomize)
            std::exchange(onCustomize, nullptr)();
        builder.EditCategory("Last", {}, ECategoryPriority::Uncommon);
        // Editing a category twice adds to the same one, hence two rows. Variable ranks before
        // Uncommon although it is edited later.
        builder.EditCategory("First", {}, ECategoryPriority::Variable).AddWidgetRow();
        builder.EditCategory("First", {}, ECategoryPriority::Variable).AddWidgetRow();
    };
    UObject* const first = NewObject<UObject>();
    UObject* const second = NewObject<UObject>();
    // The view refers to its objects weakly, so the root has to keep them alive.
    first->AddToRoot();
    second->AddToRoot();
    view->SetObjects({first});

    // Open panels follow once, however much has changed.
    const FName name = UObject::StaticClass().GetFName();
    module.RegisterCustomClassLayout(name, [&] { return std::make_shared<Customization>(customize); });
    module.NotifyCustomizationModuleChanged();
    module.NotifyCustomizationModuleChanged();
    EXPECT_EQ(calls, 0);
    RunFrame(1);
    EXPECT_EQ(calls, 1);
    ASSERT_EQ(view->GetCategories().size(), 2);
    EXPECT_EQ(view->GetCategories().front().name, "First");
    EXPECT_EQ(view->GetCategories().front().rows.size(), 2);

    onCustomize = [&] { view->SetObjects({second}); };
    view->Refresh();
    EXPECT_EQ(view->GetSelectedObjects(), (TArray<TWeakObjectPtr<UObject>>{second}));
    // Refresh makes the second call, and SetObjects within it makes the third.
    EXPECT_EQ(calls, 3);

    onCustomize = [&]
    {
        module.UnregisterCustomClassLayout(name);
        module.NotifyCustomizationModuleChanged();
        // This lets go of the view in the middle of its own Refresh. The frame that follows finds
        // neither view nor layout to update, so the count stops at 4.
        view.reset();
    };
    view->Refresh();
    RunFrame(1);
    EXPECT_EQ(calls, 4);
    first->RemoveFromRoot();
    second->RemoveFromRoot();
}

} // namespace

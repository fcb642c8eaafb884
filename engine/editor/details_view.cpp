#include "engine/editor/details_view.hpp"

#include "engine/object/class.hpp"
#include "engine/object/package.hpp"
#include "engine/world/frame.hpp"

#include <algorithm>

namespace
{

void SetParentOfRows(const IDetailGroup& group, const std::weak_ptr<SWidget>& parent)
{
    for (const FDetailWidgetRow& row : group.rows)
    {
        if (row.wholeRowContent)
            row.wholeRowContent->SetParentWidget(parent);
    }
    for (const IDetailGroup& inner : group.groups)
        SetParentOfRows(inner, parent);
}

} // namespace

IDetailCategoryBuilder& IDetailLayoutBuilder::EditCategory(const FName& name, FText text,
                                                           ECategoryPriority priority)
{
    auto category = std::ranges::find(categories_, name, &IDetailCategoryBuilder::name);
    if (category == categories_.end())
        category = categories_.emplace(category, name, std::move(text));
    category->priority = priority;
    return *category;
}

void SDetailsView::SetObjects(const TArray<UObject*>& objects)
{
    content_.objects_.assign(objects.begin(), objects.end());
    Refresh();
}

void SDetailsView::Refresh()
{
    // Scripts that take part may have the panel show something else, or close it.
    const std::shared_ptr<SDetailsView> self = shared_from_this();
    isOutdated_ = false;
    IDetailLayoutBuilder builder;
    builder.objects_ = content_.objects_;
    const UObject* const first = builder.objects_.empty() ? nullptr : builder.objects_.front().Get();
    auto& module = FModuleManager::LoadModuleChecked<FPropertyEditorModule>("PropertyEditor");
    if (const auto customization = first ? module.MakeCustomization(first->GetClass().GetFName()) : nullptr)
        customization->CustomizeDetails(builder);
    if (builder.objects_ != content_.objects_)
        return;
    builder.categories_.sort([](const IDetailCategoryBuilder& left, const IDetailCategoryBuilder& right)
                             { return left.priority < right.priority; });
    for (const IDetailCategoryBuilder& category : builder.categories_)
        SetParentOfRows(category, self);
    content_ = std::move(builder);
}

void FPropertyEditorModule::NotifyCustomizationModuleChanged()
{
    for (const std::weak_ptr<SDetailsView>& view : views_)
    {
        const std::shared_ptr<SDetailsView> open = view.lock();
        if (!open || std::exchange(open->isOutdated_, true))
            continue;
        const auto refresh = [view](float)
        {
            const std::shared_ptr<SDetailsView> stillOpen = view.lock();
            if (stillOpen && stillOpen->isOutdated_)
                stillOpen->Refresh();
            return false;
        };
        FTSTicker::GetCoreTicker().AddTicker(TWeakObjectPtr<UObject>(&GetTransientPackage()), refresh);
    }
}

std::shared_ptr<IDetailCustomization> FPropertyEditorModule::MakeCustomization(const FName& className) const
{
    const auto factory = factories_.find(className);
    return factory == factories_.end() ? nullptr : factory->second();
}

std::shared_ptr<SDetailsView> FPropertyEditorModule::CreateDetailView()
{
    std::erase_if(views_, [](const std::weak_ptr<SDetailsView>& view) { return view.expired(); });
    auto view = std::make_shared<SDetailsView>();
    views_.push_back(view);
    return view;
}

#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/module.hpp"
#include "engine/editor/widget.hpp"

#include <cstdint>
#include <functional>
#include <list>

/// A row of a details panel that a customization fills.
struct FDetailWidgetRow
{
    /// What a search in the panel finds the row by.
    FText filter;
    std::shared_ptr<SWidget> wholeRowContent;
};

/// Rows under a common title. Groups and rows stay at their address.
class IDetailGroup
{
public:
    IDetailGroup(const FName& groupName, FText text) : name(groupName), displayName(std::move(text)) {}

    IDetailGroup& AddGroup(const FName& groupName, FText text)
    {
        return groups.emplace_back(groupName, std::move(text));
    }

    FDetailWidgetRow& AddWidgetRow() { return rows.emplace_back(); }

    FName name;
    FText displayName;
    std::list<IDetailGroup> groups;
    std::list<FDetailWidgetRow> rows;
};

/// The order of categories in a panel.
enum class ECategoryPriority : std::uint8_t
{
    Variable,
    Transform,
    Important,
    TypeSpecific,
    Default,
    Uncommon,
};

/// A group at the top level.
class IDetailCategoryBuilder : public IDetailGroup
{
public:
    using IDetailGroup::IDetailGroup;

    void InitiallyCollapsed(bool collapsed) { isCollapsed = collapsed; }

    FDetailWidgetRow& AddCustomRow(FText filter) { return rows.emplace_back(std::move(filter)); }

    ECategoryPriority priority = ECategoryPriority::Default;
    bool isCollapsed = false;
};

/// The content of a panel while it is being made.
class IDetailLayoutBuilder
{
public:
    /// Given up ones included.
    const TArray<TWeakObjectPtr<UObject>>& GetObjectsBeingCustomized() const { return objects_; }

    /// The category of a name, which is made when there is none.
    IDetailCategoryBuilder& EditCategory(const FName& name, FText text, ECategoryPriority priority);

private:
    friend class SDetailsView;

    TArray<TWeakObjectPtr<UObject>> objects_;
    std::list<IDetailCategoryBuilder> categories_;
};

/// Adds to the panels of a class of objects.
class IDetailCustomization
{
public:
    virtual ~IDetailCustomization() = default;

    virtual void CustomizeDetails(IDetailLayoutBuilder& builder) = 0;
};

/// A details panel. What it shows is kept alive until it shows something else or is closed.
class SDetailsView : public SWidget, public std::enable_shared_from_this<SDetailsView>
{
public:
    SDetailsView() : SWidget("SDetailsView") {}

    /// Shows objects, as when a user selects them.
    void SetObjects(const TArray<UObject*>& objects);

    const TArray<TWeakObjectPtr<UObject>>& GetSelectedObjects() const { return content_.objects_; }

    /// In the order in which they are shown.
    const std::list<IDetailCategoryBuilder>& GetCategories() const { return content_.categories_; }

    /// Builds the content anew.
    void Refresh();

private:
    friend class FPropertyEditorModule;

    bool isOutdated_ = false;
    IDetailLayoutBuilder content_;
};

/// Knows who customizes the panels of which class. Loaded as "PropertyEditor".
class FPropertyEditorModule : public IModuleInterface
{
public:
    using FFactory = std::function<std::shared_ptr<IDetailCustomization>()>;

    void RegisterCustomClassLayout(const FName& className, FFactory factory)
    {
        factories_[className] = std::move(factory);
    }

    void UnregisterCustomClassLayout(const FName& className) { factories_.erase(className); }

    /// Open panels follow in the next frame.
    void NotifyCustomizationModuleChanged();

    /// Null when nobody customizes the class, whatever holds for its base.
    std::shared_ptr<IDetailCustomization> MakeCustomization(const FName& className) const;

    /// Opens an empty panel, which lives as long as somebody has it.
    std::shared_ptr<SDetailsView> CreateDetailView();

private:
    TMap<FName, FFactory> factories_;
    std::vector<std::weak_ptr<SDetailsView>> views_;
};

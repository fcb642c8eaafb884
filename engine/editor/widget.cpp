#include "engine/editor/widget.hpp"

#include "engine/object/declare.hpp"
#include "engine/world/world.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/UMG", "editor/widget"};

class SObjectWidget : public SWidget
{
public:
    explicit SObjectWidget(UWidget& widget) : SWidget("SObjectWidget"), widget_(&widget) {}

private:
    TStrongObjectPtr<UWidget> widget_;
};

} // namespace

const UClass& UWidget::StaticClass()
{
    static const UClass type = declare::Class<UWidget, UObject>(kHeader, "Widget");
    return type;
}

std::shared_ptr<SWidget> UWidget::TakeWidget()
{
    std::shared_ptr<SWidget> widget = GetCachedWidget();
    if (!widget)
        cachedWidget_ = widget = std::make_shared<SObjectWidget>(*this);
    return widget;
}

const UClass& UUserWidget::StaticClass()
{
    static const UClass type = declare::Class<UUserWidget, UWidget>(kHeader, "UserWidget");
    return type;
}

UUserWidget* CreateWidget(UWorld* world, const UClass* type)
{
    const bool canBeMade = IsLive(world) && type && type->IsChildOf(UUserWidget::StaticClass());
    return canBeMade ? static_cast<UUserWidget*>(NewObject(*type, world)) : nullptr;
}

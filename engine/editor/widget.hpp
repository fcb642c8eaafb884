#pragma once

#include "engine/object/object.hpp"

#include <memory>

class UWorld;

/// A piece of the user interface as it is shown.
class SWidget
{
public:
    explicit SWidget(const FName& type) : type_(type) {}

    virtual ~SWidget() = default;

    const FName& GetType() const { return type_; }

    /// What shows this piece as a part of itself; null at the top.
    std::shared_ptr<SWidget> GetParentWidget() const { return parent_.lock(); }

    void SetParentWidget(const std::weak_ptr<SWidget>& parent) { parent_ = parent; }

    bool isEnabled = true;

private:
    FName type_;
    std::weak_ptr<SWidget> parent_;
};

/// A widget that scripts work with.
class UWidget : public UObject
{
public:
    static const UClass& StaticClass();

    static constexpr bool kIsInstanced = true;

    /// What shows the widget, which is built when nobody has it. It keeps the widget alive.
    std::shared_ptr<SWidget> TakeWidget();

    /// The same, or null when it hasn't been built.
    std::shared_ptr<SWidget> GetCachedWidget() const { return cachedWidget_.lock(); }

private:
    std::weak_ptr<SWidget> cachedWidget_;
};

/// A widget that content designs.
class UUserWidget : public UWidget
{
public:
    static const UClass& StaticClass();
};

/// Makes a widget that belongs to a world. Null without a world, or when the class is none of a user widget.
UUserWidget* CreateWidget(UWorld* world, const UClass* type);

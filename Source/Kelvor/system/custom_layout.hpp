#pragma once

#include "engine/editor/blueprint.hpp"
#include "engine/editor/widget.hpp"
#include "engine/object/script_delegate.hpp"

/// The object whose details are shown, and the widget that was made for it.
using FKelvorObjectCustomizedDelegate = TMulticastScriptDelegate<UObject*, UUserWidget*>;

/// Puts a widget into the details panel of each object of a class.
class UKelvorCustomLayout : public UObject
{
public:
    static const UClass& StaticClass();

    /// Adds a layout for a class, at a place such as "Category|Group|Inner group". Null when the path is
    /// invalid.
    static UKelvorCustomLayout* Register(const UClass& type, UBlueprint& widgetBlueprint,
                                         const FString& path);
    /// Removes all layouts of a class.
    static void Unregister(const UClass& type);

    /// Makes a widget for an object, and tells scripts of it before it is shown. Null when none can be made.
    UUserWidget* MakeWidget(UObject& object);

    /// Whose widget is made.
    UBlueprint* blueprint = nullptr;
    /// The category, and the groups in it.
    TArray<FName> path;
    /// What a search finds the widget by, if it stands in no group.
    FText filter;
    /// Of the category, from 0 (first) to 5. Anything else counts as 4.
    std::int32_t priority = 4;
    bool collapsed = false;
    FKelvorObjectCustomizedDelegate OnObjectCustomize;

private:
    /// So that they don't go down with the world that is left.
    void TakeWidgetsOutOfWorld();

    TArray<TWeakObjectPtr<UUserWidget>> widgets_;
};

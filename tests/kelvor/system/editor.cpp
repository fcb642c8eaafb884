/*
 * Runs the editor side of a script function library against an editor engine, calling the
 * functions by name as scripts would. The fixture builds the engine with an empty map, a details
 * panel, a widget blueprint and a script object that records the widgets it is told of, and its
 * destructor takes them down in a set order. Tests then drive the editor's modules directly
 * (panel, palette, sequencer, capture dialog) and compare what these hold with what the library
 * reports. Many tests keep weak pointers and collect garbage, since who keeps an object alive is
 * part of what they check.
 */
#include "engine/editor/editor.hpp"

#include "Source/Kelvor/system/fundamental_library.hpp"
#include "Source/Kelvor/system/scripted_component.hpp"
#include "engine/editor/details_view.hpp"
#include "engine/object/package.hpp"
#include "engine/object/script_class.hpp"

#include <gtest/gtest.h>

namespace
{

const UClass& kLibrary = UKelvorFundamentalLibrary::StaticClass();

std::string Text(const FText& text)
{
    return std::string(ToConstString(text.ToString()));
}

/// Writes a panel's content as "Category{widget, Group{widget}}".
std::string Describe(const IDetailGroup& group)
{
    // Nothing separates the parts, and rows are written before inner groups, so a group with a row
    // and a group reads "A{widgetB{widget}}" whichever was added first.
    std::string text = Text(group.displayName) + '{';
    for (const FDetailWidgetRow& row : group.rows)
        text += row.wholeRowContent ? "widget" : "empty";
    for (const IDetailGroup& inner : group.groups)
        text += Describe(inner);
    return text + '}';
}

/// An editor with an empty map, and a script that notes what reaches it.
class Editor : public testing::Test
{
protected:
    // The member initialisers at the end of the class run before this body, so the script,
    // blueprint and panel are made while GEditor isn't set yet.
    Editor()
    {
        GEditor = std::make_unique<UEditorEngine>();
        GEditor->GetEditorWorldContext().world = &UWorld::CreateWorld(EWorldType::Editor);
        // Tests collect garbage while the fixture holds the script by a raw pointer, which the
        // collector doesn't see.
        script->AddToRoot();
    }

    ~Editor() override
    {
        // The panel lets go of its widgets first, while the engine and world they belong to still
        // exist.
        panel.reset();
        // Without a blueprint and path this call takes the layouts of the class away. AActor's
        // class outlives the fixture, so a layout left here would show up in the next test's
        // panel.
        CallFunction<UKelvorCustomLayout*>(kLibrary, "RegisterCustomPropertyLayout", &AActor::StaticClass());
        GetLevelEditor().ChangeMap(nullptr);
        GEditor.reset();
        script->RemoveFromRoot();
        // Comes last, when the map, the engine and the root reference are gone and nothing of
        // these holds on to objects.
        CollectGarbage();
    }

    static FLevelEditorModule& GetLevelEditor()
    {
        return FModuleManager::LoadModuleChecked<FLevelEditorModule>("LevelEditor");
    }

    static UWorld& World() { return *GEditor->GetEditorWorldContext().world; }

    // Returns null if the library refuses the path. The script is bound only to a layout that was
    // made, so a refused path adds nothing to widgets later.
    UKelvorCustomLayout* AddLayout(const FString& path)
    {
        auto* const layout = CallFunction<UKelvorCustomLayout*>(kLibrary, "RegisterCustomPropertyLayout",
                                                                &AActor::StaticClass(), blueprint, path);
        if (layout)
            layout->OnObjectCustomize.Add(script, "HandleCustomize");
        return layout;
    }

    // Setting the objects rebuilds the panel at once, even with the same objects as before. Use
    // DescribePanel alone to see what the panel has come to show by itself.
    std::string Show(const TArray<UObject*>& objects)
    {
        panel->SetObjects(objects);
        return DescribePanel();
    }

    std::string DescribePanel() const
    {
        std::string text;
        for (const IDetailCategoryBuilder& category : panel->GetCategories())
            text += Describe(category);
        return text;
    }

    // Weak, so that recording a widget doesn't keep it alive and tests can see when it is
    // collected. An entry is null if the script was told without a widget.
    std::vector<TWeakObjectPtr<UUserWidget>> widgets;
    // The class is made at run time with a function of this name because the layout's event finds
    // its handler by name.
    UObject* const script =
        NewObject(FScriptClass("/Game/Script.Script_C", UObject::StaticClass())
                      .Function("HandleCustomize", [this](UObject&, UObject*, UUserWidget* widget)
                                { widgets.emplace_back(widget); })
                      .Make());
    // Tests change generatedClass to get other cases: null for a blueprint that can't make a
    // widget, an actor class for one with a preview.
    UBlueprint* const blueprint = []
    {
        auto* const made = NewObject<UBlueprint>(CreatePackage("/Game/Widget"), "Widget", RF_Standalone);
        made->generatedClass = &UUserWidget::StaticClass();
        return made;
    }();
    std::shared_ptr<SDetailsView> panel =
        FModuleManager::LoadModuleChecked<FPropertyEditorModule>("PropertyEditor").CreateDetailView();
};

TEST_F(Editor, ShowsWidgetsForOneObjectOfAClass)
{
    // One bad name refuses the whole path: "Shape|has space" fails though "Shape" alone would be a
    // name. A path of separators only has no name at all.
    for (const FString path : {"", "||", "Shape|has space", "a,b"})
        EXPECT_EQ(AddLayout(path), nullptr);
    EXPECT_EQ(AddLayout(FString(std::u16string(1025, u'a'))), nullptr);

    AActor* const actor = World().SpawnActor<AActor>();
    // Empty parts drop out, which leaves three names: the first is the category, the others are
    // groups inside it. Shown names are split at capitals, so innerPart becomes "Inner Part".
    UKelvorCustomLayout* const shape = AddLayout("|ShapeOfIt||innerPart|Deep");
    UKelvorCustomLayout* const size = AddLayout("Size");
    size->filter = FText::FromString("large");
    GetProperty<bool>(*size, "collapsed") = true;
    EXPECT_EQ(Show({actor}), "Size{widget}Shape Of It{Inner Part{Deep{widget}}}");
    EXPECT_EQ(Text(panel->GetCategories().front().rows.front().filter), "large");
    EXPECT_TRUE(panel->GetCategories().front().isCollapsed);
    EXPECT_EQ(widgets.size(), 2);

    // Shape keeps the priority it was made with, and Size stays on top for values below, above and
    // within the usual range. The pair after the loop, 5 against 0, puts the lower number on top.
    for (const std::int32_t priority : {-1, 9, 4})
    {
        size->priority = priority;
        EXPECT_EQ(Show({actor}).find("Size"), 0);
    }
    size->priority = 5;
    shape->priority = 0;
    EXPECT_EQ(Show({actor}).find("Shape"), 0);

    // The same actor twice still counts as two objects, and layouts show for exactly one.
    EXPECT_EQ(Show({actor, actor}), "");
    EXPECT_EQ(Show({World().SpawnActor<AKelvorActor>()}), "") << "of a derived class";
    // Without a class no widget can be made and no category appears, but both layouts still call
    // the script, which gives two null entries.
    blueprint->generatedClass = nullptr;
    widgets.clear();
    EXPECT_EQ(Show({actor}), "");
    EXPECT_EQ(widgets, (std::vector<TWeakObjectPtr<UUserWidget>>(2))) << "scripts are told all the same";
}

TEST_F(Editor, WidgetsOutliveTheMap)
{
    AddLayout("Size");
    // Lives in its own package and not in the map, so the panel can go on showing it when the map
    // changes. The flag keeps it through collections without a reference.
    UObject* const asset = NewObject<AActor>(CreatePackage("/Game/Actor"), "Actor", RF_Standalone);
    Show({asset});
    const TWeakObjectPtr<UUserWidget> widget = widgets.at(0);
    EXPECT_EQ(widget->GetWorld(), &World());
    GetLevelEditor().ChangeMap(&UWorld::CreateWorld(EWorldType::Editor));
    CollectGarbage();
    ASSERT_TRUE(widget) << "the open panel still shows it";
    // The widget has to leave the old world for the transient package, or the panel's hold on it
    // would keep that world alive too.
    EXPECT_EQ(widget->GetOuter(), &GetTransientPackage());
    // An empty panel drops the last reference, so the next collection takes the widget.
    Show({});
    CollectGarbage();
    EXPECT_FALSE(widget);
    // Lets the collection in the destructor take the asset.
    asset->ClearFlags(RF_Standalone);
}

TEST_F(Editor, ScriptsAddToItAndLeaveNothingBehind)
{
    // A layout, which an open panel shows from the next frame on.
    AActor* const actor = World().SpawnActor<AActor>();
    // The panel is open before there is a layout. From here on DescribePanel is used, as Show
    // would rebuild the panel and hide whether it refreshes itself.
    EXPECT_EQ(Show({actor}), "");
    const TWeakObjectPtr<UKelvorCustomLayout> layout = AddLayout("Size");
    RunFrame(1);
    // The test holds the layout and widget weakly, so they survive this only through the
    // registration and the panel.
    CollectGarbage();
    EXPECT_EQ(DescribePanel(), "Size{widget}");
    ASSERT_EQ(widgets.size(), 1);
    EXPECT_TRUE(widgets[0]);

    // A placeable item, which ticks in the editor.
    int ticks = 0;
    const UClass& clock = FScriptClass("/Game/Clock.Clock_C", AKelvorActor::StaticClass())
                              .Function("ReceiveTick", [&](UObject&, float) { ++ticks; })
                              .Make();
    CallFunction(kLibrary, "RegisterPlaceableItem", "Clocks", &clock);
    auto& palette = FModuleManager::LoadModuleChecked<IPlacementModeModule>("PlacementMode");
    ASSERT_EQ(palette.GetItems("Clocks").size(), 1);
    const TWeakObjectPtr<AActor> placed = palette.Place(*palette.GetItems("Clocks").front());
    ASSERT_TRUE(placed);
    // Both this flag and the enabled tick are set before the frame, which then has to bring
    // exactly one tick.
    GetProperty<bool>(*placed, "tickInEditor") = true;
    CallFunction(placed.Get(), "SetActorTickEnabled", true);
    RunFrame(1);
    EXPECT_EQ(ticks, 1);

    // A renderer, which takes itself off the list when it has rendered.
    const auto makeRenderer = [&]
    {
        auto* const made =
            CallFunction<UKelvorMovieRendererRegistration*>(kLibrary, "RegisterMovieRenderer", "Mine");
        // The key is what keeps the registration alive, as the list of renderers doesn't. A second
        // renderer under the same key takes the place of the first.
        CallFunction(kLibrary, "Persist", "renderer", made);
        return TWeakObjectPtr(made);
    };
    const TWeakObjectPtr<UKelvorMovieRendererRegistration> renderer = makeRenderer();
    std::size_t rendered = 0;
    UObject* const listener =
        NewObject(FScriptClass("/Game/Renderer.Renderer_C", UObject::StaticClass())
                      .Function("Render",
                                [&](UObject&, UMovieSceneSequence*,
                                    const TArray<UMovieSceneCinematicShotSection*>& shots)
                                {
                                    // Adds one for the call and one for each shot, so a total of 1
                                    // means a single call with no shots.
                                    rendered += 1 + shots.size();
                                    CallFunction(renderer.Get(), "Unregister");
                                    // Unregistering twice has to be harmless, also in the middle
                                    // of the event that the registration itself sends.
                                    CallFunction(renderer.Get(), "Unregister");
                                })
                      .Make(),
                  script);
    renderer->OnRenderMovie.Add(listener, "Render");
    auto& sequencer = FModuleManager::LoadModuleChecked<ISequencerModule>("Sequencer");
    EXPECT_EQ(sequencer.GetRendererNames(), TArray<FString>{"Mine"});
    sequencer.RenderMovie(0, NewObject<UMovieSceneSequence>(), {});
    EXPECT_EQ(rendered, 1);
    EXPECT_TRUE(sequencer.GetRendererNames().empty());

    // One whose registration has died without that does nothing.
    const TWeakObjectPtr<UKelvorMovieRendererRegistration> forgotten = makeRenderer();
    // Naming the key without an object lets go of the second registration, which was not
    // unregistered and so still has its entry in the list.
    CallFunction(kLibrary, "Persist", "renderer");
    CallFunction<UKelvorCustomLayout*>(kLibrary, "RegisterCustomPropertyLayout", &AActor::StaticClass());
    placed->Destroy();
    // The panel holds its widget until it refreshes in a frame, so the collection has to come
    // after this.
    RunFrame(1);
    EXPECT_EQ(DescribePanel(), "");
    CollectGarbage();
    // Index 0 is the entry whose registration was just collected; choosing it must reach no
    // script.
    sequencer.RenderMovie(0, nullptr, {});
    EXPECT_FALSE(layout || widgets[0] || placed || renderer || forgotten);
    // The palette's item belongs to the class and stays when the placed actor is destroyed.
    EXPECT_EQ(palette.GetItems("Clocks").size(), 1);
    EXPECT_NE(AddLayout("Again"), nullptr);
    EXPECT_EQ(Show({actor}), "Again{widget}");
}

TEST_F(Editor, TellsWhenACaptureStops)
{
    std::string log;
    const UClass& type =
        FScriptClass("/Game/Director.Director_C", UObject::StaticClass())
            .Function("Stop", [&](UObject&, bool success) { log += success ? "good " : "bad "; })
            .Make();
    UObject* const director = NewObject(type, script);
    auto* const settings = NewObject<UMovieSceneCapture>(script);
    auto& dialog =
        FModuleManager::LoadModuleChecked<IMovieSceneCaptureDialogModule>("MovieSceneCaptureDialog");
    const auto start = [&](UMovieSceneCapture* capture)
    { CallFunction(kLibrary, "StartCapture", capture, FKelvorCaptureStoppedDelegate(director, "Stop")); };
    // No capture starts without settings, so the stop that follows has nobody to tell.
    start(nullptr);
    dialog.StopCapture(true);
    EXPECT_EQ(log, "");
    start(settings);
    start(settings); // while the first one runs, whose end isn't this one's
    dialog.StopCapture(true);
    start(settings);
    dialog.StopCapture(false);
    // Four starts and three stops so far give two words: the null start and the one made during a
    // running capture added no listener.
    EXPECT_EQ(log, "good bad ");
    start(settings);
    // A script object that is garbage by the time the capture ends isn't called.
    director->MarkAsGarbage();
    dialog.StopCapture(true);
    EXPECT_EQ(log, "good bad ");
}

TEST_F(Editor, SelectsAndTellsWhatIsSelected)
{
    AActor* const actor = World().SpawnActor<AActor>();
    auto* const component = NewObject<UStaticMeshComponent>(actor);
    component->renderSettings.isVisible = false;
    // The script is neither actor nor component. It stands for other selected objects, which
    // SelectNone leaves alone below.
    GEditor->selectedObjects = {script};
    int changes = 0;
    GEditor->OnSelectionChanged.Add([&] { ++changes; });
    const auto selected = [](UWidget* widget)
    {
        // Starts with an entry to show that the function replaces the array's content and doesn't
        // add to it.
        TArray<UObject*> objects = {nullptr};
        CallFunction(kLibrary, "GetSelectedObjects", objects, widget);
        return objects;
    };
    using Objects = TArray<UObject*>;
    CallFunction(kLibrary, "SelectComponent", component, true, true, false); // hidden
    EXPECT_EQ(changes, 0);
    CallFunction(kLibrary, "SelectComponent", component);
    CallFunction(kLibrary, "SelectActor", actor, true, false);
    // Two calls but one notice, as the second asks for silence with its last argument.
    EXPECT_EQ(changes, 1);
    // Actors come first, then components, then the rest, though the script was selected before
    // both.
    EXPECT_EQ(selected(nullptr), (Objects{actor, component, script}));
    CallFunction(kLibrary, "SelectActor", actor, true, true, true, true);
    EXPECT_EQ(changes, 2);
    CallFunction(kLibrary, "SelectActor", actor, false);
    EXPECT_EQ(selected(nullptr), (Objects{component, script}));
    GEditor->selectedBspSurfaces = 1;
    CallFunction(kLibrary, "SelectNone", false);
    // Deselecting the actor and the silent SelectNone together add one notice. Surfaces stay
    // selected until the second argument asks for them too.
    EXPECT_EQ(changes, 3);
    EXPECT_EQ(GEditor->selectedBspSurfaces, 1);
    CallFunction(kLibrary, "SelectNone", true, true);
    EXPECT_EQ(GEditor->selectedBspSurfaces, 0);
    EXPECT_EQ(selected(nullptr), Objects{script});

    AddLayout("Size");
    Show({actor});
    // For a widget inside a panel the answer is the panel's objects, not the editor's selection,
    // which is still the script.
    EXPECT_EQ(selected(widgets.at(0).Get()), Objects{actor});
    auto* const loose = NewObject<UUserWidget>();
    // A widget outside any panel gets an empty list and doesn't fall back on the editor's
    // selection, whether it has a Slate widget or not.
    EXPECT_EQ(selected(loose), Objects());
    const std::shared_ptr<SWidget> shown = loose->TakeWidget();
    EXPECT_EQ(selected(loose), Objects());
}

TEST_F(Editor, EnablesWidgetsAndThoseAboveThem)
{
    auto* const widget = NewObject<UUserWidget>(script);
    CallFunction(kLibrary, "EnableWidget", widget); // isn't shown
    std::vector<std::shared_ptr<SWidget>> chain = {widget->TakeWidget()};
    for (int level = 0; level < 3; ++level)
    {
        chain.push_back(std::make_shared<SWidget>("SBox"));
        // Links each widget to the box just added, giving a chain of four with the user widget at
        // the bottom.
        chain[chain.size() - 2]->SetParentWidget(chain.back());
    }
    // The depth counts parents above the widget: 0 enables it alone, 2 makes three. 9 stops at the
    // top of the chain, and -1 means all the way up.
    for (const auto& [depth, count] : {std::pair(0, 1), std::pair(2, 3), std::pair(9, 4), std::pair(-1, 4)})
    {
        for (const auto& level : chain)
            level->isEnabled = false;
        CallFunction(kLibrary, "EnableWidget", widget, depth);
        EXPECT_EQ(std::ranges::count(chain, true, [](const auto& level) { return level->isEnabled; }), count);
        EXPECT_TRUE(chain.front()->isEnabled);
    }
}

TEST_F(Editor, UpdatesWhatOpenBlueprintsShow)
{
    // Its outer is the other blueprint, so it counts as a sub-object and is listed only when those
    // are asked for.
    auto* const inner = NewObject<UBlueprint>(blueprint);
    GEditor->OpenEditorForAsset(*inner);
    GEditor->OpenEditorForAsset(*blueprint);
    blueprint->generatedClass = &AKelvorActor::StaticClass();
    const auto actors = [&](bool subObjects)
    {
        TArray<AActor*> result;
        CallFunction(kLibrary, "GetPreviewActors", result, blueprint, subObjects);
        return result;
    };
    // An open editor without a preview actor gives a null entry, so callers have to expect nulls.
    EXPECT_EQ(actors(true), (TArray<AActor*>{nullptr, nullptr}));
    CallFunction(kLibrary, "UpdatePreviewActors", blueprint);
    const TArray<AActor*> shown = actors(false);
    ASSERT_EQ(shown.size(), 1);
    EXPECT_EQ(&shown[0]->GetClass(), blueprint->generatedClass);
    EXPECT_EQ(actors(true), (TArray<AActor*>{nullptr, shown[0]}));
    // By default an existing preview actor is kept; with the arguments false and true below it is
    // replaced by another.
    CallFunction(kLibrary, "UpdatePreviewActors", blueprint);
    EXPECT_EQ(actors(false), shown);
    CallFunction(kLibrary, "UpdatePreviewActors", blueprint, false, true);
    EXPECT_NE(actors(false), shown);
    GEditor->CloseEditorsForAsset(*blueprint);
    EXPECT_TRUE(actors(false).empty());
}

TEST_F(Editor, OpensUtilityWidgetsInTabs)
{
    const auto run = [](UBlueprint* asset)
    { return CallFunction<UWidget*>(kLibrary, "RunEditorUtilityWidget", asset); };
    // A plain widget blueprint is refused and opens no tab, so the single tab counted later is the
    // utility's.
    EXPECT_EQ(run(blueprint), nullptr);
    auto* const utility = NewObject<UEditorUtilityWidgetBlueprint>(script);
    utility->generatedClass = &UUserWidget::StaticClass();
    const TWeakObjectPtr<UWidget> widget = run(utility);
    EXPECT_EQ(GEditor->tabs.size(), 1);
    // Only a weak pointer is held here, so the widget survives because its open tab keeps it.
    CollectGarbage();
    EXPECT_TRUE(widget);
}

TEST_F(Editor, NamesAndOrdersComponents)
{
    const auto name = [](UActorComponent* component)
    { return CallFunction<FName>(kLibrary, "FindVariableName", component); };
    EXPECT_EQ(name(blueprint->AddComponent(USceneComponent::StaticClass(), "Arm")), "Arm");
    EXPECT_EQ(name(NewObject<USceneComponent>(nullptr, "Leg", RF_ArchetypeObject)), "Leg");
    EXPECT_EQ(name(nullptr), FName());

    AActor* const actor = World().SpawnActor<AActor>();
    TArray<USceneComponent*> parts;
    for (int index = 0; index < 4; ++index)
    {
        parts.push_back(NewObject<USceneComponent>(actor));
        if (index > 0)
            parts[index]->AttachToComponent(*parts[0]);
    }
    // An ordinary instance that no variable refers to has no variable name, and the result is the
    // empty name.
    EXPECT_EQ(name(parts[0]), FName());
    actor->rootComponent = parts[0];
    const auto move = [&](int moved, USceneComponent* next)
    { return CallFunction<bool>(kLibrary, "MoveAttachedComponent", parts[moved], next); };
    using Parts = TArray<USceneComponent*>;
    // The children start as 1, 2, 3, and putting 3 before 1 gives 3, 1, 2.
    EXPECT_TRUE(move(3, parts[1]));
    EXPECT_EQ(parts[0]->attachChildren, (Parts{parts[3], parts[1], parts[2]}));
    // Naming the component itself as the next one moves it to the end, like null: 3, 1, 2 becomes
    // 1, 2, 3, and moving 1 to the end gives 2, 3, 1.
    EXPECT_TRUE(move(3, parts[3]));
    EXPECT_TRUE(move(1, nullptr));
    EXPECT_EQ(parts[0]->attachChildren, (Parts{parts[2], parts[3], parts[1]}));
    // This one is attached to nothing, so it has no siblings to be ordered among.
    EXPECT_FALSE(move(0, nullptr));
    actor->rootComponent = parts[1];
    // Now the root, part 1 is refused though it still has a parent and siblings, and the order
    // stays as it was.
    EXPECT_FALSE(move(1, parts[2]));
    EXPECT_EQ(parts[0]->attachChildren, (Parts{parts[2], parts[3], parts[1]}));
}

} // namespace

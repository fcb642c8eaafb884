/*
 * Checks the reflection that lets scripts call native functions, read properties, implement events
 * and bind delegates by name. The garden types describe themselves through StaticClass,
 * StaticStruct and StaticEnum; CallFunction, GetProperty and CallEvent then work from those
 * records and check each type at run time. FScriptClass builds classes while the program runs,
 * with lambdas as their functions. Collection matters here as well, because the tests don't root
 * their objects.
 */
#include "engine/object/package.hpp"
#include "engine/object/script_class.hpp"
#include "runtime/bits/error/error.hpp"

#include <gtest/gtest.h>

enum class EMood : std::uint8_t
{
    calm,
    windy
};

// The parameter has no name because its type alone selects this overload.
const UEnum& StaticEnum(EMood)
{
    static const UEnum type({"/Script/Test", "garden"}, "EMood", {{"calm", 0}, {"windy", 1, "Windy"}});
    return type;
}

struct FBed
{
    UObject* plant = nullptr;
    float size = 1;

    static const UScriptStruct& StaticStruct()
    {
        // Only plant is declared, so size stays unknown to reflection.
        static const UScriptStruct type({"/Script/Test", "garden"}, "Bed",
                                        {declare::Field("plant", &FBed::plant)});
        return type;
    }
};

struct FGardenEvent : TMulticastScriptDelegate<const FString&, std::int32_t>
{
};

class UGarden : public UObject
{
public:
    static const UClass& StaticClass();

    // mood is an output, set from deep alone, and the result is the number of seeds. Both let a
    // test see which arguments arrived.
    std::int32_t Sow(EMood& mood, const TArray<FString>& seeds, float depth, bool deep, UGarden* neighbour)
    {
        mood = deep ? EMood::windy : EMood::calm;
        lastDepth = depth;
        next = neighbour;
        return static_cast<std::int32_t>(seeds.size());
    }

    virtual FString Name() const { return "garden"; }

    static FString Country(const FString& language) { return "Land of " + language; }

    void Attach(const FGardenEvent& event) { OnBloom = event; }

    void BeginDestroy() override
    {
        ++destroyed;
        // Functions bound to the event may thus be called while the garden is already ending.
        OnBloom.Broadcast("end", 0);
    }

    inline static int destroyed = 0;

    FGardenEvent OnBloom;
    float lastDepth = 0;
    UGarden* next = nullptr;
    TArray<FBed> beds;
    TMap<std::int32_t, FBed> numbered;
};

class UOrchard : public UGarden
{
public:
    static const UClass& StaticClass();

    FString Name() const override { return "orchard"; }
};

const UClass& UGarden::StaticClass()
{
    using namespace declare;
    static const FHeader header{"/Script/Test", "garden"};
    // The names follow the order of the C++ parameters, so mood is called result here. Text after
    // an equals sign is the default for an argument that is left out. HandleOnRain has no C++
    // body; derived script classes may supply one.
    static const UClass type =
        Class<UGarden, UObject>(header, "Garden", "Outdoors")
            .Function("Sow", &UGarden::Sow, "result, seeds, depth=0.5, deep=false, neighbour=None",
                      Advanced("depth, deep"))
            .Function("Name", &UGarden::Name, "", Pure + Virtual + Meta("CompactNodeTitle", "NAME"))
            .Function("Country", &UGarden::Country, "language=Latin", Pure)
            .Function("Attach", &UGarden::Attach, "event")
            .Event<void(float)>("HandleOnRain", "seconds")
            .Property("OnBloom", &UGarden::OnBloom, CPF_BlueprintAssignable)
            .Property("next", &UGarden::next, CPF_Private)
            .Property("beds", &UGarden::beds, CPF_Private)
            .Property("numbered", &UGarden::numbered, CPF_Private)
            .Signature<FGardenEvent>("GardenEvent", "text, number");
    return type;
}

const UClass& UOrchard::StaticClass()
{
    static const UClass type = declare::Class<UOrchard, UGarden>({"/Script/Test", "garden"}, "Orchard");
    return type;
}

namespace
{

TEST(Script, CallsFunctionsByName)
{
    // The object is an orchard behind a garden pointer, which shows below that Name is called
    // virtually.
    UGarden* const garden = NewObject<UOrchard>();
    EMood mood = EMood::calm;
    const TArray<FString> seeds = {"bean", "pea"};

    EXPECT_EQ(CallFunction<std::int32_t>(garden, "Sow", mood, seeds, 0.25f, true, garden), 2);
    EXPECT_EQ(mood, EMood::windy);
    EXPECT_EQ(garden->lastDepth, 0.25f);
    EXPECT_EQ(garden->next, garden);

    // Function names ignore case. Apart from mood all arguments are left out: deep is false, which
    // makes the mood calm, and None becomes a null neighbour. Even seeds may be missing, though it
    // has no declared default.
    CallFunction(garden, "sow", mood);
    EXPECT_EQ(mood, EMood::calm);
    EXPECT_EQ(garden->lastDepth, 0.5f) << "the default";
    EXPECT_EQ(garden->next, nullptr);

    EXPECT_EQ(CallFunction<FString>(garden, "Name"), "orchard") << "a virtual function";
    // A static function is called on the class, without an object.
    EXPECT_EQ(CallFunction<FString>(UGarden::StaticClass(), "Country"), "Land of Latin");
    // Latin comes after Greek to show that an argument given once doesn't stick. A C string is
    // accepted where the function takes an FString.
    for (const char* language : {"Greek", "Latin"})
        EXPECT_EQ(CallFunction<FString>(UGarden::StaticClass(), "Country", language),
                  FString("Land of ") + language);
    // GetProperty returns a reference to the member itself, so assigning to it changes the garden.
    // CPF_Private doesn't prevent this.
    GetProperty<UGarden*>(*garden, "next") = garden;
    EXPECT_EQ(garden->next, garden);
}

TEST(Script, RefusesWrongArguments)
{
    using orvan::rt::diag::ArgumentError;
    UGarden* const garden = NewObject<UGarden>();
    EMood mood{};
    const TArray<FString> seeds;
    EXPECT_THROW(CallFunction(garden, "Reap"), ArgumentError);
    EXPECT_THROW(CallFunction(garden, "Name", 1), ArgumentError) << "too many";
    EXPECT_THROW(CallFunction(garden, "Sow", mood, seeds, 1), ArgumentError) << "an integer for a float";
    EXPECT_THROW(CallFunction(garden, "Sow", mood, seeds, 1.f, false, &GetTransientPackage()), ArgumentError);
    EXPECT_THROW(CallFunction(garden, "Sow", std::as_const(mood)), ArgumentError) << "can't be written";
    EXPECT_THROW(CallFunction<float>(garden, "Sow", mood), ArgumentError) << "another result";
    EXPECT_THROW(GetProperty<float>(*garden, "next"), ArgumentError);
}

TEST(Script, RecordsTellWhatAnEditorShows)
{
    const UFunction& sow = *UGarden::StaticClass().FindFunction("Sow");
    // Five parameters and the return value, which comes last as ReturnValue.
    ASSERT_EQ(sow.parameters.size(), 6u);
    EXPECT_TRUE(sow.parameters[0].Has(CPF_OutParm));
    EXPECT_TRUE(sow.parameters[1].Has(CPF_ConstParm));
    EXPECT_TRUE(sow.parameters[1].type->element->Is<FString>());
    EXPECT_EQ(sow.parameters[5].name, "ReturnValue");
    // Defaults are kept as text, and the category comes from the class declaration.
    // ExpandEnumAsExecs isn't asked for there; it follows from the enum output called result.
    EXPECT_EQ(sow.metadata, (FMetadata{{"AdvancedDisplay", "depth, deep"},
                                       {"CPP_Default_depth", "0.5"},
                                       {"CPP_Default_deep", "false"},
                                       {"CPP_Default_neighbour", "None"},
                                       {"Category", "Outdoors"},
                                       {"ExpandEnumAsExecs", "result"}}));
    // The garden's OnBloom sets this flag, and the orchard takes it over from its parent.
    EXPECT_TRUE(UOrchard::StaticClass().Has(CLASS_HasInstancedReference)) << "inherits an event";
    EXPECT_EQ(FindClass("/Script/Test.Orchard"), &UOrchard::StaticClass());
}

TEST(Script, DerivesClassesThatImplementEvents)
{
    float rain = 0;
    const UClass& wetGarden = FScriptClass("/Game/Wet.WetGarden_C", UGarden::StaticClass())
                                  .Function("HandleOnRain", [&](UObject&, float seconds) { rain += seconds; })
                                  .Make();
    // An event without an implementation does nothing and isn't an error.
    CallEvent(*NewObject<UGarden>(), "HandleOnRain", 1.f);
    EXPECT_EQ(rain, 0) << "nobody implements it there";

    // The signature is compared as soon as the function is added, before any Make: the event
    // passes a float, not a double.
    EXPECT_THROW(FScriptClass("/Game/Odd.Odd_C", UGarden::StaticClass())
                     .Function("HandleOnRain", [](UObject&, double) {}),
                 orvan::rt::diag::LogicError);

    UObject* const garden = NewObject(wetGarden);
    CallEvent(*garden, "HandleOnRain", 2.f);
    EXPECT_EQ(rain, 2);
    EXPECT_TRUE(garden->IsA(UGarden::StaticClass()));
    EXPECT_EQ(FindObject("/Game/Wet.Default__WetGarden_C"), wetGarden.GetDefaultObject());
    // Making a class again under the same path replaces it, so the path of the default object now
    // leads to the new one.
    const UClass& changed = FScriptClass("/Game/Wet.WetGarden_C", UGarden::StaticClass()).Make();
    EXPECT_EQ(FindObject("/Game/Wet.Default__WetGarden_C"), changed.GetDefaultObject());
}

TEST(Script, BroadcastsToBoundFunctions)
{
    std::string calls;
    UGarden* const garden = NewObject<UGarden>();
    const UClass& listenerClass =
        FScriptClass("/Game/Listener.Listener_C", UObject::StaticClass())
            .Function("Hear",
                      [&](UObject& self, const FString& text, std::int32_t number)
                      {
                          calls.append(ToConstString(text)).append(std::to_string(number)) += " ";
                          if (number == 1)
                          {
                              // A listener removes itself while the broadcast that called it is
                              // still running, so the list changes under that broadcast.
                              garden->OnBloom.Remove(&self, "Hear");
                              garden->OnBloom.Broadcast("inner", 2);
                              // Neither the garden nor its listeners are rooted, so collecting at
                              // once would end them in the middle of the call.
                              CollectGarbage(); // waits
                          }
                      })
            .Function("Misfit", [&](UObject&, float) { calls += "wrong "; })
            .Make();
    UObject* const first = NewObject(listenerClass);
    UObject* const second = NewObject(listenerClass);
    garden->OnBloom.Add(first, "Hear");
    // The pair is already bound, so nothing is added.
    garden->OnBloom.AddUnique(first, "Hear");
    garden->OnBloom.Add(second, "Hear");
    // Misfit takes a float where the event passes a text and a number. It can be bound, but a
    // broadcast passes over it.
    garden->OnBloom.Add(first, "Misfit");

    garden->OnBloom.Broadcast("a", 1);
    // Whichever listener hears a1 first removes itself, so its inner broadcast reaches the other
    // one. When that one hears a1 in turn, nobody is left for its own inner broadcast.
    EXPECT_EQ(calls, "a1 inner2 a1 ");
    garden->OnBloom.Add(second, "Hear");
    // Marking is enough to silence the listener, although its binding is still in the list.
    second->MarkAsGarbage();
    garden->OnBloom.Broadcast("b", 3);
    EXPECT_EQ(calls, "a1 inner2 a1 ");
}

} // namespace

/*
 * Checks which objects a garbage collection keeps and what happens to references to those it ends.
 * Baskets refer to one another through declared members, and the root set is where reaching
 * begins. BeginDestroy counts the ends, while weak pointers show from outside who is left. Since
 * objects of earlier tests may still be around, the counting test collects once before it resets
 * the count.
 */
#include "engine/object/declare.hpp"
#include "engine/object/package.hpp"

#include <gtest/gtest.h>

namespace
{

/// Refers to others in every way that a reflected member can, and counts its ends.
class UBasket : public UObject
{
public:
    struct FSlot
    {
        UObject* content = nullptr;

        static const UScriptStruct& StaticStruct()
        {
            static const UScriptStruct type({"/Script/Test", "basket"}, "Slot",
                                            {declare::Field("content", &FSlot::content)});
            return type;
        }
    };

    static const UClass& StaticClass()
    {
        // The collector finds references through these declarations; it follows them and clears
        // them when their target goes.
        static const UClass type = declare::Class<UBasket, UObject>({"/Script/Test", "basket"}, "Basket")
                                       .Property("one", &UBasket::one)
                                       .Property("many", &UBasket::many)
                                       .Property("slots", &UBasket::slots)
                                       .Property("numbered", &UBasket::numbered);
        return type;
    }

    void BeginDestroy() override
    {
        ++ends;
        // An ending basket may refer to itself or to another that ends in the same collection. All
        // of those must stop being live before the first BeginDestroy, and their memory must last
        // until after it.
        if (one) // is still there, though not live
        {
            EXPECT_FALSE(IsLive(one));
            EXPECT_FALSE(one->GetPathName().IsEmpty());
        }
        // A collection asked for during a collection must not start a second one inside it.
        CollectGarbage();
    }

    inline static int ends = 0;

    UObject* one = nullptr;
    TArray<UObject*> many;
    TArray<FSlot> slots;
    TMap<std::int32_t, FSlot> numbered;
};

TEST(Collection, KeepsWhatIsReached)
{
    CollectGarbage();
    UBasket::ends = 0;
    UBasket* const root = NewObject<UBasket>();
    root->AddToRoot();
    // Nothing refers to the owner except inner, as its outer, and that is enough to keep it.
    UBasket* const owner = NewObject<UBasket>();
    const TWeakObjectPtr<UBasket> inner = NewObject<UBasket>(owner);
    root->one = inner.Get();
    const TWeakObjectPtr<UBasket> listed = NewObject<UBasket>(), held = NewObject<UBasket>(),
                                  numbered = NewObject<UBasket>();
    root->many = {nullptr, listed.Get()};
    root->slots = {{held.Get()}};
    root->numbered[7].content = numbered.Get();
    const TWeakObjectPtr<UBasket> loose = NewObject<UBasket>();
    // Referring to itself doesn't make an object reachable, so this is the one that ends first.
    loose->one = loose.Get();

    CollectGarbage();
    EXPECT_EQ(UBasket::ends, 1);
    EXPECT_FALSE(loose);
    EXPECT_TRUE(inner && listed && held && numbered);
    EXPECT_EQ(inner->GetOuter(), owner);

    // What is given up goes although it is referred to, with all that belongs to it.
    owner->MarkAsGarbage();
    listed->MarkAsGarbage();
    numbered->MarkAsGarbage();
    // The weak pointer is empty from the moment of marking, before anything is collected.
    EXPECT_FALSE(listed);
    CollectGarbage();
    // Three were marked, and inner goes with its owner: 1 + 4 = 5.
    EXPECT_EQ(UBasket::ends, 5);
    EXPECT_EQ(root->one, nullptr);
    // References are cleared in place, so the array keeps its length and order.
    EXPECT_EQ(root->many, (TArray<UObject*>{nullptr, nullptr}));
    EXPECT_EQ(root->slots[0].content, held.Get());
    EXPECT_EQ(root->numbered[7].content, nullptr);

    root->RemoveFromRoot();
    CollectGarbage();
    // The last two are the root and the basket held in its slot.
    EXPECT_EQ(UBasket::ends, 7);
}

TEST(Collection, WaitsWhileItIsHeld)
{
    const TWeakObjectPtr<UBasket> basket = NewObject<UBasket>();
    {
        const FCollectionHold hold;
        // Under a hold this merely leaves a request, and the next call can't carry it out yet
        // either. The request outlasts the hold and is met afterwards.
        CollectGarbage();
        CollectRequestedGarbage();
        EXPECT_TRUE(basket);
    }
    CollectRequestedGarbage();
    EXPECT_FALSE(basket);
}

/// Leaves an object behind, as a script may when it is told of the end of another.
class UTestator : public UObject
{
public:
    static const UClass& StaticClass()
    {
        static const UClass type =
            declare::Class<UTestator, UObject>({"/Script/Test", "testator"}, "Testator");
        return type;
    }

    void BeginDestroy() override
    {
        // The new object's outer is the one that is ending, so it must neither be swept along nor
        // keep an outer that is gone.
        heir = NewObject<UBasket>(this);
        heir->AddToRoot();
    }

    inline static UObject* heir = nullptr;
};

TEST(Collection, SparesWhatIsMadeMeanwhile)
{
    NewObject<UTestator>();
    CollectGarbage();
    EXPECT_EQ(UTestator::heir->GetOuter(), &GetTransientPackage()) << "as its outer is gone";
    UTestator::heir->RemoveFromRoot();
    CollectGarbage();
}

TEST(Collection, GivesEachObjectItsNumberAndName)
{
    UBasket* const first = NewObject<UBasket>();
    const std::uint32_t number = first->GetUniqueID();
    const TWeakObjectPtr<UObject> former = first;
    EXPECT_NE(NewObject<UBasket>()->GetFName(), first->GetFName());
    CollectGarbage();
    UBasket* const next = NewObject<UBasket>();
    // Numbers keep rising instead of being used again, so a weak pointer to the old object can't
    // match a new one, even at the same address.
    EXPECT_GT(next->GetUniqueID(), number);
    EXPECT_NE(TWeakObjectPtr<UObject>(next), former);

    FailNextObject();
    // The failure is used up by one creation, which returns null; the next succeeds.
    EXPECT_EQ(NewObject<UBasket>(), nullptr);
    EXPECT_NE(NewObject<UBasket>(), nullptr);
}

TEST(Collection, AssetOfTheSameNameTakesItsPlace)
{
    UPackage* const package = CreatePackage("/Game/A/Shirt");
    EXPECT_EQ(CreatePackage("/game/a/shirt"), package);
    UBasket* const user = NewObject<UBasket>();
    user->AddToRoot();
    const TWeakObjectPtr<UBasket> former = NewObject<UBasket>(package, "Shirt", RF_Public | RF_Standalone);
    user->one = former.Get();
    CollectGarbage();
    ASSERT_TRUE(former);
    // The new asset takes over the path at once. The former one lives on through the user's
    // reference alone, as its own RF_Standalone no longer protects it.
    const TWeakObjectPtr<UBasket> next = NewObject<UBasket>(package, "Shirt", RF_Public | RF_Standalone);
    EXPECT_EQ(FindObject("/Game/A/Shirt.Shirt"), next.Get());
    CollectGarbage();
    EXPECT_TRUE(former) << "still used";
    EXPECT_EQ(FindObject("/Game/A/Shirt.Shirt"), next.Get());
    user->RemoveFromRoot();
    CollectGarbage();
    EXPECT_FALSE(former);
    // Nothing refers to the new asset, but RF_Standalone keeps it, and its package with it, until
    // the flag is cleared.
    EXPECT_TRUE(next);
    next->ClearFlags(RF_Standalone);
    CollectGarbage();
    EXPECT_EQ(FindObject("/Game/A/Shirt.Shirt"), nullptr);
    EXPECT_EQ(FindObject("/Game/A/Shirt"), nullptr);
}

} // namespace

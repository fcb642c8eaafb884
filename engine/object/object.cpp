/*
 * Makes objects, finds them by slot or by name, and frees them by mark and sweep. NewObject leaves
 * an identity in a global, which the constructor takes before it enters the object in the one
 * store. A collection first spreads garbage from outers to what they contain, then marks what the
 * roots lead to. The rest take their leave, lose the references that survivors have to them and
 * are deleted, and their destructors free the slots. Nothing here locks, so it all has to run on
 * one thread.
 */
#include "engine/object/object.hpp"

#include "engine/core/log.hpp"
#include "engine/object/declare.hpp"
#include "engine/object/package.hpp"
#include "engine/render/command.hpp"
#include "runtime/bits/container/string/format.hpp"

#include <cassert>
#include <unordered_map>

using orvan::rt::bits::str::CoerceFmt;

namespace
{

/// What the constructor of an object that is being made is told.
struct FIdentity
{
    const UClass& type;
    UObject* outer;
    FName name;
    EObjectFlags flags;
};

// Points to a local of NewObject, so it is valid only until the constructor takes it. It is null
// at other times, which is how the constructor notices an object that was made by plain new.
const FIdentity* beingMade = nullptr;
bool isNextObjectFailing = false;
bool isCollectionRequested = false;

// The outer is known by its number, not its address: memory may be reused after a deletion, while
// numbers only go up. 0 means no outer.
struct FNameInOuter
{
    std::uint32_t outer;
    FName name;

    friend bool operator==(const FNameInOuter&, const FNameInOuter&) = default;
};

struct FNameInOuterHash
{
    std::size_t operator()(const FNameInOuter& key) const noexcept
    {
        return std::hash<FName>()(key.name) * 31 + key.outer;
    }
};

std::uint32_t IdOf(const UObject* object)
{
    return object ? object->GetUniqueID() : 0;
}

} // namespace

/// Every object, and the collector.
class FObjectStore
{
public:
    static FObjectStore& Get()
    {
        // Never destroyed, as objects of static lifetime may outlive any other static.
        static FObjectStore& store = *new FObjectStore();
        return store;
    }

    void Add(UObject& object)
    {
        // A new slot passes through the free list too, so both cases go on alike: with slots 0 to
        // 2 taken, 3 is pushed, then popped and filled.
        if (freeSlots_.empty())
        {
            freeSlots_.push_back(static_cast<std::uint32_t>(objects_.size()));
            objects_.push_back(nullptr);
        }
        object.slot_ = freeSlots_.back();
        // Counts from 1, as 0 means no object. A reused slot gets a new number, by which
        // FindBySlot tells its present object from former ones.
        object.id_ = ++lastId_;
        freeSlots_.pop_back();
        objects_[object.slot_] = &object;
    }

    /// What had the name in the same outer loses it.
    void TakeName(UObject& object)
    {
        if (object.name_.IsNone())
            return;
        const auto [place, isNew] = names_.try_emplace({IdOf(object.outer_), object.name_}, &object);
        if (isNew)
            return;
        // try_emplace has left the existing entry alone, so the new holder is swapped in here. The
        // former one becomes nameless, and as nameless objects have no entry, its later DropName
        // does nothing.
        UObject& former = *std::exchange(place->second, &object);
        former.ClearFlags(RF_Standalone);
        former.name_ = FName();
    }

    static std::uint32_t SlotOf(const UObject& object) { return object.slot_; }

    void Remove(UObject& object)
    {
        DropName(object);
        objects_[object.slot_] = nullptr;
        freeSlots_.push_back(object.slot_);
    }

    void Rename(UObject& object, UObject& newOuter)
    {
        // The key contains the outer's number, so the entry must go before the outer changes;
        // afterwards it could no longer be found.
        DropName(object);
        object.outer_ = &newOuter;
        TakeName(object);
    }

    UObject* FindBySlot(std::uint32_t slot, std::uint32_t id) const
    {
        // An empty weak pointer has slot 0 and number 0, and there may be no slot yet. Other slots
        // stay in range because objects_ never shrinks.
        if (id == 0)
            return nullptr;
        UObject* const object = objects_[slot];
        return object && object->id_ == id ? object : nullptr;
    }

    UObject* Find(const UObject* outer, const FName& name) const
    {
        const auto found = names_.find({IdOf(outer), name});
        return found == names_.end() ? nullptr : found->second;
    }

    FName MakeUniqueName(const UObject* outer, const FName& base)
    {
        // The count goes on across all outers, and the loop skips names that are taken in this
        // one: after 1 and 2, with 3 taken, the next is 4.
        std::int32_t& last = lastNumbers_[base];
        FName name;
        do
            name = FName(base, ++last);
        while (Find(outer, name));
        return name;
    }

    void Visit(const std::function<void(UObject&)>& visit) const
    {
        // An index stays valid when the vector grows. An object that is added in a reused slot
        // below the current one isn't visited.
        for (std::size_t slot = 0; slot < objects_.size(); ++slot) // objects may be added meanwhile
        {
            if (objects_[slot] && !objects_[slot]->IsUnreachable())
                visit(*objects_[slot]);
        }
    }

    void Collect()
    {
        if (FCollectionHold::IsHeld())
        {
            isCollectionRequested = true;
            return;
        }
        // Reset before anything dies, so that a collection that BeginDestroy asks for stays noted
        // for CollectRequestedGarbage.
        isCollectionRequested = false;
        const FCollectionHold hold; // for what dying objects do
        GiveUpInnerObjects();
        Mark();
        // A list of its own, since BeginDestroy may make objects and so change objects_. Those
        // aren't in the list and outlive this collection.
        const std::vector<UObject*> dying = TakeUnmarked();
        // All of them still exist while each one takes its leave.
        for (UObject* const object : dying)
        {
            Guard([&] { return CoerceFmt("The end of {}", object->GetFullName()); },
                  [&] { object->BeginDestroy(); });
        }
        // Comes after the farewells, which may still have stored references to dying objects in
        // living ones.
        ClearReferencesToDying();
        FRenderThread::Flush(); // what is still being drawn may use them
        for (UObject* const object : dying)
        {
            // The key needs the outer's number, so names go while all outers still exist.
            DropName(*object);
            object->outer_ = nullptr; // which may be freed first
        }
        for (UObject* const object : dying)
            delete object;
    }

private:
    void DropName(const UObject& object)
    {
        // The entry may be another object's. When Collect deletes an object its outer is already
        // null, so the destructor looks among the outermost names and could meet a package called
        // the same.
        const auto place = names_.find({IdOf(object.outer_), object.name_});
        if (place != names_.end() && place->second == &object)
            names_.erase(place);
    }

    /// What belongs to an object that is given up goes with it.
    void GiveUpInnerObjects()
    {
        for (UObject* const object : objects_)
        {
            const UObject* outer = object;
            // Climbs the whole chain, so the order of slots doesn't matter: a part of an asset in
            // a garbage package is given up even if the asset's turn comes later.
            while (outer && !outer->isGarbage_)
                outer = outer->outer_;
            if (outer)
                object->isGarbage_ = true;
        }
    }

    void Mark()
    {
        std::vector<UObject*> reached;
        // Garbage is turned away even when it is rooted or held. The mark is set before the push,
        // so each object is queued once and cycles end. Null must not be passed.
        const auto reach = [&](UObject* object)
        {
            if (!object->isGarbage_ && !object->isMarked_)
            {
                object->isMarked_ = true;
                reached.push_back(object);
            }
            return true;
        };
        for (UObject* const object : objects_)
        {
            if (object && (object->IsRooted() || object->HasAnyFlags(RF_Standalone | RF_ClassDefaultObject)))
                reach(object);
        }
        const FReferenceVisitor visitor = reach;
        while (!reached.empty())
        {
            UObject& object = *reached.back();
            reached.pop_back();
            // An outer lives as long as what is in it, so a survivor's outer_ never dangles.
            if (object.outer_)
                reach(object.outer_);
            VisitReferences(object, visitor);
        }
    }

    std::vector<UObject*> TakeUnmarked()
    {
        std::vector<UObject*> unmarked;
        for (UObject* const object : objects_)
        {
            // Takes the mark off in the same pass, which leaves all objects unmarked for the next
            // collection.
            const bool isMarked = object && std::exchange(object->isMarked_, false);
            // Classes stay even when unmarked, because class_ of other objects points to them.
            if (object && !isMarked && object->class_ != &UClass::StaticClass())
            {
                object->isUnreachable_ = true;
                unmarked.push_back(object);
            }
        }
        return unmarked;
    }

    void ClearReferencesToDying()
    {
        const FReferenceVisitor visitor = [](UObject* object) { return !object->isUnreachable_; };
        for (UObject* const object : objects_)
        {
            if (object && !object->isUnreachable_)
                VisitReferences(*object, visitor);
        }
    }

    static void VisitReferences(UObject& object, const FReferenceVisitor& visitor)
    {
        // Only reflected members are seen: a plain pointer neither keeps its target alive nor is
        // cleared when that dies.
        for (const FProperty* const property : object.class_->GetReferences())
            property->type->visitReferences(property->In(&object), visitor);
    }

    std::vector<UObject*> objects_;
    std::vector<std::uint32_t> freeSlots_;
    std::uint32_t lastId_ = 0;
    std::unordered_map<FNameInOuter, UObject*, FNameInOuterHash> names_;
    /// By the base of a series of names.
    std::unordered_map<FName, std::int32_t> lastNumbers_;
};

const UClass& UObject::StaticClass()
{
    static const UClass type(FClassRecord{.package = "/Script/CoreUObject",
                                          .name = "Object",
                                          .type = &typeid(UObject),
                                          .flags = CLASS_Native,
                                          .construct = []() -> UObject* { return new UObject(); }});
    return type;
}

UObject::UObject()
{
    assert(beingMade && "objects are made by NewObject");
    // Cleared at once, so that constructors of derived classes can make further objects with
    // NewObject.
    const FIdentity& identity = *std::exchange(beingMade, nullptr);
    class_ = &identity.type;
    outer_ = identity.outer;
    name_ = identity.name;
    flags_ = identity.flags;
    FObjectStore::Get().Add(*this);
    // Needs outer_ and name_ to be set. From here on the object can be found, though derived
    // constructors have yet to run.
    FObjectStore::Get().TakeName(*this);
}

UObject::UObject(const UClass& classOfClasses, const FName& name)
    : class_(&classOfClasses), outer_(nullptr), name_(name), flags_(RF_Public), isRooted_(true)
{
    FObjectStore::Get().Add(*this);
}

UObject::~UObject()
{
    FObjectStore::Get().Remove(*this);
}

bool UObject::IsA(const UClass& type) const
{
    return class_->IsChildOf(type);
}

FString UObject::GetPathName() const
{
    return outer_ ? outer_->GetPathName() + "." + name_.ToString() : name_.ToString();
}

FString UObject::GetFullName() const
{
    return class_->GetFName().ToString() + " " + GetPathName();
}

UWorld* UObject::GetWorld() const
{
    return outer_ ? outer_->GetWorld() : nullptr;
}

void UObject::Rename(UObject& newOuter)
{
    FObjectStore::Get().Rename(*this, newOuter);
}

void UObject::MarkAsGarbage()
{
    isGarbage_ = true;
    // holds_ stays as it is, since every strong pointer will still release its own hold.
    isRooted_ = false;
}

UObject* NewObject(const UClass& type, UObject* outer, const FName& name, EObjectFlags flags)
{
    const bool isAllowed = !type.Has(CLASS_Abstract) || (flags & RF_ClassDefaultObject);
    // The request to fail is tested first, so this call uses it up even if the class couldn't be
    // made anyway.
    if (std::exchange(isNextObjectFailing, false) || !isAllowed || !type.GetRecord().construct)
        return nullptr;
    const bool hasOuter = outer && !outer->IsUnreachable(); // which would leave it behind
    // Packages may have no outer. Without this exception, making the transient package would ask
    // for the transient package.
    if (!hasOuter && &type != &UPackage::StaticClass())
        outer = &GetTransientPackage();
    const FIdentity identity{type, outer, name.IsNone() ? MakeUniqueObjectName(outer, type) : name, flags};
    beingMade = &identity;
    return type.GetRecord().construct();
}

void FailNextObject()
{
    isNextObjectFailing = true;
}

FName MakeUniqueObjectName(const UObject* outer, const UClass& type, const FName& base)
{
    return FObjectStore::Get().MakeUniqueName(outer, base.IsNone() ? type.GetFName() : base);
}

UObject* FindObject(const UObject* outer, const FName& name)
{
    return FObjectStore::Get().Find(outer, name);
}

void CollectGarbage()
{
    FObjectStore::Get().Collect();
}

void CollectRequestedGarbage()
{
    if (isCollectionRequested)
        CollectGarbage();
}

void ForEachObject(const std::function<void(UObject&)>& visit)
{
    FObjectStore::Get().Visit(visit);
}

namespace detail
{

UObject* FindObjectBySlot(std::uint32_t slot, std::uint32_t id)
{
    return FObjectStore::Get().FindBySlot(slot, id);
}

std::uint32_t SlotOf(const UObject& object)
{
    return FObjectStore::SlotOf(object);
}

} // namespace detail

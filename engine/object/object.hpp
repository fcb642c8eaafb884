#pragma once

#include "engine/core/collection_hold.hpp"
#include "engine/core/text.hpp"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <type_traits>
#include <utility>

// Objects that scripts see and that the collector frees.
//
//     auto* const service = NewObject<UService>(outer); // alive until the next collection, unless
//     service->AddToRoot();                             // it is rooted,
//     living->service = service;                        // or a living object's member refers to it
//
// An object is destroyed by a collection only, and collections never run while a call, a broadcast or a tick
// is under way: whatever a handler does, the object that called it is still there. Everything here runs on
// the game thread.

class UClass;
class UWorld;

enum EObjectFlags : std::uint32_t
{
    RF_NoFlags = 0,
    RF_Public = 1 << 0,
    /// An asset that the editor keeps, whether or not anything refers to it.
    RF_Standalone = 1 << 1,
    RF_Transient = 1 << 2,
    RF_ClassDefaultObject = 1 << 3,
    /// A template that other objects are made from.
    RF_ArchetypeObject = 1 << 4,
};

constexpr EObjectFlags operator|(EObjectFlags left, EObjectFlags right)
{
    return static_cast<EObjectFlags>(std::uint32_t{left} | std::uint32_t{right});
}

/// Which property an editor has changed; None when it doesn't say.
struct FPropertyChangedEvent
{
    FName property;
};

class UObject
{
public:
    static const UClass& StaticClass();

    /// Only NewObject makes objects: it says what the new one is called and where it belongs.
    UObject();
    UObject(const UObject&) = delete;
    UObject& operator=(const UObject&) = delete;
    virtual ~UObject();

    /// Whether objects of the class are parts of what refers to them, as components and widgets are. A class
    /// says so by a member of the same name, for all that derive from it.
    static constexpr bool kIsInstanced = false;

    /// The class that it was made as, which may have been derived by a script.
    const UClass& GetClass() const { return *class_; }

    bool IsA(const UClass& type) const;

    UObject* GetOuter() const { return outer_; }

    const FName& GetFName() const { return name_; }

    /// Never given to another object, even after this one is gone.
    std::uint32_t GetUniqueID() const { return id_; }

    /// The names of its outers and its own, such as "/Game/Clothes/Shirt.Shirt".
    virtual FString GetPathName() const;
    /// Its class and its path.
    FString GetFullName() const;

    /// The world that it belongs to, or null: its outer's, unless a class knows better.
    virtual UWorld* GetWorld() const;

    void Rename(UObject& newOuter);

    bool HasAnyFlags(EObjectFlags flags) const { return (flags_ & flags) != 0; }

    /// Takes flags off; a standalone asset then lives only as long as it is used.
    void ClearFlags(EObjectFlags flags) { flags_ = static_cast<EObjectFlags>(flags_ & ~flags); }

    void AddToRoot() { isRooted_ = true; }

    void RemoveFromRoot() { isRooted_ = false; }

    /// Whether it lives without being referred to: it was added to the root, or a strong pointer holds it.
    bool IsRooted() const { return isRooted_ || holds_ > 0; }

    /// Keeps the object alive until as many releases: see TStrongObjectPtr.
    void Hold() { ++holds_; }

    void ReleaseHold() { --holds_; }

    /// Gives the object up: it no longer counts as live, and the next collection destroys it whoever refers
    /// to it. Until then its memory is whole.
    void MarkAsGarbage();

    bool IsGarbage() const { return isGarbage_; }

    /// Whether a collection is destroying it at this moment.
    bool IsUnreachable() const { return isUnreachable_; }

    /// Called once, by the collection that destroys it. Other objects that go with it can still be read, but
    /// don't count as live. An override ends with its base's.
    virtual void BeginDestroy() {}

    /// What an editor calls after it has changed a property.
    virtual void PostEditChangeProperty(const FPropertyChangedEvent&) {}

    void PostEditChange() { PostEditChangeProperty({}); }

protected:
    /// A class, which nobody makes by its class. It is never destroyed by a collection.
    UObject(const UClass& classOfClasses, const FName& name);

private:
    friend class FObjectStore;

    const UClass* class_;
    UObject* outer_;
    FName name_;
    std::uint32_t id_;
    std::uint32_t slot_;
    EObjectFlags flags_;
    std::uint32_t holds_ = 0;
    bool isRooted_ = false;
    bool isGarbage_ = false;
    bool isUnreachable_ = false;
    bool isMarked_ = false;
};

/// Whether an object can be worked with: it isn't null, given up or being destroyed.
inline bool IsLive(const UObject* object)
{
    return object && !object->IsGarbage() && !object->IsUnreachable();
}

/// Makes an object of a class. Without an outer, or with one that is being destroyed, it belongs to the
/// transient package; without a name it gets one of its own. An asset of the same name loses it, but lives on
/// while something uses it. Null for an abstract class, and when a test has asked for a failure.
UObject* NewObject(const UClass& type, UObject* outer = nullptr, const FName& name = {},
                   EObjectFlags flags = RF_NoFlags);

template <typename T>
T* NewObject(UObject* outer = nullptr, const FName& name = {}, EObjectFlags flags = RF_NoFlags)
{
    return static_cast<T*>(NewObject(T::StaticClass(), outer, name, flags));
}

/// Lets the next creation of an object fail.
void FailNextObject();

/// A name that no object in the outer has, made of the class's name unless a base is given.
FName MakeUniqueObjectName(const UObject* outer, const UClass& type, const FName& base = {});

/// The object as another class, or null when it isn't one.
template <typename T>
T* Cast(UObject* object)
{
    return dynamic_cast<T*>(object);
}

template <typename T>
const T* Cast(const UObject* object)
{
    return dynamic_cast<const T*>(object);
}

/// The object of a name in an outer, or null.
UObject* FindObject(const UObject* outer, const FName& name);

/// Destroys all objects that nothing needs. What is needed: rooted and standalone objects, those that are
/// being used as classes' defaults, all that reflected members of these lead to, and the outers of them all.
/// Inside a call, a broadcast or a tick it waits for the end of the frame.
void CollectGarbage();

/// Runs the collection that had to wait. The frame calls it last.
void CollectRequestedGarbage();

/// Calls a function with every object that isn't being destroyed, defaults of classes included.
void ForEachObject(const std::function<void(UObject&)>& visit);

namespace detail
{

/// The object that has a number and stood in a slot, or null once it is destroyed.
UObject* FindObjectBySlot(std::uint32_t slot, std::uint32_t id);
std::uint32_t SlotOf(const UObject& object);

} // namespace detail

/// Notices the end of an object without keeping it alive.
///
/// Two of them are equal when they were made from one object, also after its end, so that it can still be
/// found in a set and removed.
template <typename T>
class TWeakObjectPtr
{
public:
    TWeakObjectPtr() = default;

    TWeakObjectPtr(std::nullptr_t) {}

    TWeakObjectPtr(T* object)
    {
        if (object)
        {
            slot_ = detail::SlotOf(*object);
            id_ = object->GetUniqueID();
        }
    }

    template <typename Derived>

    requires std::is_convertible_v<Derived*, T*> TWeakObjectPtr(const TWeakObjectPtr<Derived>& other)
        : slot_(other.slot_), id_(other.id_)
    {
    }

    /// The object, or null once it isn't live.
    T* Get() const
    {
        T* const object = GetEvenIfDying();
        return IsLive(object) ? object : nullptr;
    }

    /// The object as long as it exists, for those that must take leave of it.
    T* GetEvenIfDying() const { return static_cast<T*>(detail::FindObjectBySlot(slot_, id_)); }

    T* operator->() const { return Get(); }

    T& operator*() const { return *Get(); }

    explicit operator bool() const { return Get() != nullptr; }

    friend bool operator==(const TWeakObjectPtr& left, const TWeakObjectPtr& right)
    {
        return left.id_ == right.id_;
    }

    friend std::size_t hash_value(const TWeakObjectPtr& pointer) { return pointer.id_; }

private:
    template <typename>
    friend class TWeakObjectPtr;

    std::uint32_t slot_ = 0;
    std::uint32_t id_ = 0;
};

template <typename T>
struct std::hash<TWeakObjectPtr<T>>
{
    std::size_t operator()(const TWeakObjectPtr<T>& pointer) const noexcept { return hash_value(pointer); }
};

/// Keeps an object alive without a reflected member, whatever else becomes of it. Null once the object is
/// given up.
template <typename T>
class TStrongObjectPtr
{
public:
    TStrongObjectPtr() = default;

    TStrongObjectPtr(T* object) : object_(object)
    {
        if (object)
            object->Hold();
    }

    TStrongObjectPtr(const TStrongObjectPtr& other) : TStrongObjectPtr(other.object_.GetEvenIfDying()) {}

    TStrongObjectPtr& operator=(TStrongObjectPtr other) noexcept
    {
        std::swap(object_, other.object_);
        return *this;
    }

    ~TStrongObjectPtr()
    {
        if (T* const object = object_.GetEvenIfDying())
            object->ReleaseHold();
    }

    T* Get() const { return object_.Get(); }

    T* operator->() const { return Get(); }

    explicit operator bool() const { return Get() != nullptr; }

private:
    TWeakObjectPtr<T> object_;
};

#pragma once

#include "engine/core/delegate.hpp"
#include "engine/object/class.hpp"

#include <functional>
#include <type_traits>

// Events that scripts bind to, by an object and the name of one of its functions. They never keep an object
// alive. Names are looked up when they are bound. An error in a bound function is reported and ends there.

/// A function of an object.
struct FScriptBinding
{
    TWeakObjectPtr<UObject> object;
    FName functionName;
    /// Null when the object had no such function, or one with other parameters.
    const UFunction* function = nullptr;

    friend bool operator==(const FScriptBinding& left, const FScriptBinding& right)
    {
        return left.object == right.object && left.functionName == right.functionName;
    }
};

/// A function that doesn't suit the signature leaves a line in the engine's log, and is never called.
FScriptBinding MakeScriptBinding(UObject* object, const FName& functionName, FSignature signature);

namespace detail
{

template <typename... Arguments>
inline const std::array<FSignatureParameter, sizeof...(Arguments)> kSignature = {FSignatureParameter{
    &typeid(std::remove_cvref_t<Arguments>),
    std::is_lvalue_reference_v<Arguments> && !std::is_const_v<std::remove_reference_t<Arguments>>}...};

} // namespace detail

/// An event with any number of bound functions, called in the order of binding.
///
/// A function may bind and unbind, itself included, and broadcast again. One that is bound during a broadcast
/// is first called by the next one.
template <typename... Arguments>
class TMulticastScriptDelegate
{
public:
    static FSignature GetSignature() { return detail::kSignature<Arguments...>; }

    void Add(UObject* object, const FName& functionName)
    {
        bindings_.Add(MakeScriptBinding(object, functionName, GetSignature()));
    }

    /// Does nothing when the function is bound already.
    void AddUnique(UObject* object, const FName& functionName)
    {
        if (!Contains(object, functionName))
            Add(object, functionName);
    }

    void Remove(UObject* object, const FName& functionName)
    {
        const FScriptBinding removed{object, functionName};
        bindings_.RemoveIf([&](const FScriptBinding& binding) { return binding == removed; });
    }

    void Clear() { bindings_.Clear(); }

    bool Contains(UObject* object, const FName& functionName) const
    {
        const FScriptBinding wanted{object, functionName};
        bool isFound = false;
        bindings_.Visit(
            [&](const FScriptBinding& binding)
            {
                isFound = isFound || binding == wanted;
                return true;
            });
        return isFound;
    }

    bool IsBound() const
    {
        bool isBound = false;
        VisitObjects([&](UObject&) { isBound = true; });
        return isBound;
    }

    /// Binds all functions of another event here, too.
    void Append(const TMulticastScriptDelegate& other) { bindings_.Append(other.bindings_); }

    /// Calls `visit(object)` for each binding of a live object, in the order of binding.
    template <typename Visitor>
    void VisitObjects(Visitor&& visit) const
    {
        bindings_.Visit(
            [&](const FScriptBinding& binding)
            {
                UObject* const object = binding.object.Get();
                if (object)
                    visit(*object);
                return object != nullptr;
            });
    }

    void Broadcast(Arguments... arguments) const
    {
        if (bindings_.IsEmpty())
            return;
        void* const addresses[] = {const_cast<void*>(static_cast<const void*>(&arguments))..., nullptr};
        bindings_.Visit(
            [&](const FScriptBinding& binding)
            {
                UObject* const object = binding.object.Get();
                if (object && binding.function)
                    NotifyObject(*object, *binding.function, addresses);
                return object != nullptr;
            });
    }

private:
    TBindingList<FScriptBinding> bindings_;
};

/// At most one function; a value that scripts pass on.
template <typename... Arguments>
class TScriptDelegate
{
public:
    static FSignature GetSignature() { return detail::kSignature<Arguments...>; }

    TScriptDelegate() = default;

    TScriptDelegate(UObject* object, const FName& functionName)
        : binding_(MakeScriptBinding(object, functionName, GetSignature()))
    {
    }

    bool IsBound() const { return binding_.function && binding_.object; }

    /// Does nothing unless a function of a live object is bound.
    void Execute(Arguments... arguments) const
    {
        if (!IsBound())
            return;
        const FScriptBinding binding = binding_; // which the function may replace
        void* const addresses[] = {const_cast<void*>(static_cast<const void*>(&arguments))..., nullptr};
        NotifyObject(*binding.object.Get(), *binding.function, addresses);
    }

private:
    FScriptBinding binding_;
};

namespace detail
{

template <typename... Arguments>
std::true_type TestScriptDelegate(const TMulticastScriptDelegate<Arguments...>*);
template <typename... Arguments>
std::true_type TestScriptDelegate(const TScriptDelegate<Arguments...>*);
std::false_type TestScriptDelegate(const void*);

} // namespace detail

template <typename T>
inline constexpr bool IsScriptDelegate =
    decltype(detail::TestScriptDelegate(static_cast<const T*>(nullptr)))::value;

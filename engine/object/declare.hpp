#pragma once

#include "engine/core/containers.hpp"
#include "engine/object/class.hpp"
#include "engine/object/script_delegate.hpp"
#include "runtime/bits/container/string/coerce.hpp"

#include <algorithm>
#include <concepts>
#include <cstring>
#include <initializer_list>
#include <utility>

// How a class shows itself to scripts, in one table beside its functions' bodies:
//
//     const UClass& UGarden::StaticClass()
//     {
//         static const UClass type = Class<UGarden, UObject>(kHeader, "Garden", "Outdoors")
//             .Function("Water", &UGarden::Water, "result, liters=0.5, quietly=false", Advanced("quietly"))
//             .Function("Length", &UGarden::Length, "", Pure)
//             .Event<void(float)>("HandleOnRain", "seconds")
//             .Property("OnBloom", &UGarden::OnBloom, CPF_BlueprintAssignable)
//             .Property("owner_", &UGarden::owner_, CPF_Private);
//         return type;
//     }
//
// Types and directions are read off the members; only names, defaults and what is odd are written. A first
// parameter that is called "result" and is an enum gives the node one pin for each of its values, by which a
// script goes on. Included by such sources and by nothing else.

namespace orvan::numeric::sda
{

template <int N, typename T>
struct Vector;

} // namespace orvan::numeric::sda

namespace declare
{

namespace detail
{

template <typename T>
const FValueType& TypeOf();

template <typename T>
inline constexpr bool kIsArray = false;
template <typename T>
inline constexpr bool kIsArray<TArray<T>> = true;

template <typename T>
struct TMapTraits
{
    static constexpr bool kIsMap = false;
};

template <typename Key, typename Value>
struct TMapTraits<TMap<Key, Value>>
{
    static constexpr bool kIsMap = true;
    using KeyType = Key;
    using ValueType = Value;
};

template <typename T>
inline constexpr bool kIsMap = TMapTraits<T>::kIsMap;
template <typename T>
inline constexpr bool kIsObject =
    std::is_pointer_v<T>&& std::is_base_of_v<UObject, std::remove_cv_t<std::remove_pointer_t<T>>>;

template <typename T>
concept ReflectedStruct = requires
{
    T::StaticStruct();
};

template <int N, typename T>
bool ParseText(std::string_view text, orvan::numeric::sda::Vector<N, T>& vector)
{
    float fields[N] = {};
    const bool isRead = ParseFields(text, std::string_view("XYZW").substr(0, N), fields);
    std::ranges::transform(fields, &vector.x, [](float field) { return static_cast<T>(field); });
    return isRead;
}

/// Values other than numbers and vectors are read by an overload beside their type:
/// `bool ParseText(std::string_view text, FColor& color)`.
template <typename T>
concept TextParsed = requires(std::string_view text, T& value)
{
    ParseText(text, value);
};

template <typename T>
inline constexpr bool kIsText = std::same_as<T, FString> || std::same_as<T, FName> || std::same_as<T, FText>;

template <typename T>
void Visit(void* address, const FReferenceVisitor& visit)
{
    T& value = *static_cast<T*>(address);
    if constexpr (kIsObject<T>)
    {
        if (value && !visit(const_cast<UObject*>(static_cast<const UObject*>(value))))
            value = nullptr;
    }
    else if constexpr (kIsArray<T>)
    {
        for (auto& element : value)
            Visit<typename T::value_type>(&element, visit);
    }
    else if constexpr (kIsMap<T>)
    {
        for (auto& entry : value)
            Visit<typename TMapTraits<T>::ValueType>(&entry.second, visit);
    }
    else if constexpr (ReflectedStruct<T>)
    {
        for (const FProperty& property : T::StaticStruct().GetProperties())
        {
            if (property.type->visitReferences)
                property.type->visitReferences(property.In(address), visit);
        }
    }
}

template <typename T>
constexpr bool MayRefer()
{
    if constexpr (kIsArray<T>)
        return MayRefer<typename T::value_type>();
    else if constexpr (kIsMap<T>)
        return MayRefer<typename TMapTraits<T>::ValueType>();
    else
        return kIsObject<T> || ReflectedStruct<T>;
}

template <typename T>
bool Parse(void* address, std::string_view text)
{
    T& value = *static_cast<T*>(address);
    if constexpr (std::is_pointer_v<T>)
    {
        value = nullptr;
        return text == "None";
    }
    else if constexpr (std::is_enum_v<T>)
    {
        const UEnum::FValue* const named = StaticEnum(T()).Find(text);
        if (named)
            value = static_cast<T>(named->number);
        return named != nullptr;
    }
    else if constexpr (TextParsed<T>)
        return ParseText(text, value);
    else if constexpr (kIsText<T>)
    {
        if constexpr (std::same_as<T, FText>)
            value = FText::FromString(ToFString(text));
        else
            value = T(ToFString(text));
        return true;
    }
    else
    {
        const auto number = orvan::rt::bits::str::TryCoerce<T>(text);
        value = number.value_or(T());
        return number.has_value();
    }
}

template <typename T>
constexpr EValueKind KindOf()
{
    if constexpr (std::same_as<T, bool>)
        return EValueKind::Bool;
    else if constexpr (std::integral<T>)
        return EValueKind::Integer;
    else if constexpr (std::floating_point<T>)
        return EValueKind::Float;
    else if constexpr (std::is_enum_v<T>)
        return EValueKind::Enum;
    else if constexpr (std::same_as<T, const UClass*>)
        return EValueKind::Class;
    else if constexpr (kIsObject<T>)
        return EValueKind::Object;
    else if constexpr (kIsArray<T>)
        return EValueKind::Array;
    else if constexpr (kIsMap<T>)
        return EValueKind::Map;
    else if constexpr (IsScriptDelegate<T>)
        return EValueKind::Delegate;
    else if constexpr (kIsText<T>)
        return EValueKind::String;
    else
        return EValueKind::Struct;
}

template <typename T>
FValueType MakeType()
{
    constexpr EValueKind kKind = KindOf<T>();
    FValueType type{typeid(T), kKind, []() -> void* { return new T(); },
                    [](void* value) { delete static_cast<T*>(value); }};
    if constexpr (kKind == EValueKind::Object || kKind == EValueKind::Class || kKind == EValueKind::Enum ||
                  TextParsed<T> || kKind == EValueKind::String || orvan::rt::bits::str::Readable<T>)
        type.parse = &Parse<T>;
    if constexpr (MayRefer<T>())
        type.visitReferences = &Visit<T>;
    if constexpr (kKind == EValueKind::Object)
    {
        type.objectClass = &std::remove_pointer_t<T>::StaticClass;
        type.isInstanced = std::remove_pointer_t<T>::kIsInstanced;
    }
    else if constexpr (kKind == EValueKind::Enum)
        type.enumeration = &StaticEnum(T());
    else if constexpr (kKind == EValueKind::Array)
    {
        type.element = &TypeOf<typename T::value_type>();
        type.isInstanced = type.element->isInstanced;
        type.length = [](const void* array)
        { return static_cast<std::int32_t>(static_cast<const T*>(array)->size()); };
        type.exchange = [](void* array, std::int32_t first, std::int32_t second)
        {
            T& elements = *static_cast<T*>(array);
            std::swap(elements[static_cast<std::size_t>(first)], elements[static_cast<std::size_t>(second)]);
        };
    }
    else if constexpr (kKind == EValueKind::Map)
    {
        type.key = &TypeOf<typename TMapTraits<T>::KeyType>();
        type.element = &TypeOf<typename TMapTraits<T>::ValueType>();
    }
    else if constexpr (ReflectedStruct<T>)
        type.structure = &T::StaticStruct();
    return type;
}

template <typename T>
const FValueType& TypeOf()
{
    static const FValueType type = MakeType<T>();
    return type;
}

/// What a table says of a parameter's type, as it is passed.
struct FParameterType
{
    const FValueType* type;
    EPropertyFlags flags;
};

template <typename T>
FParameterType ParameterTypeOf()
{
    if constexpr (std::same_as<T, FArrayReference>)
        return {&TypeOf<TArray<std::int32_t>>(), CPF_OutParm | CPF_AnyArrayParm};
    using Referred = std::remove_reference_t<T>;
    EPropertyFlags flags = CPF_None;
    if constexpr (std::is_reference_v<T>)
        flags = std::is_const_v<Referred> ? CPF_ConstParm : CPF_OutParm;
    return {&TypeOf<std::remove_cv_t<Referred>>(), flags};
}

/// An argument at its address, as a function takes it: a copy, or a reference to the caller's own.
template <typename T>
T Argument(void* address)
{
    return static_cast<T>(*static_cast<std::remove_cvref_t<T>*>(address));
}

template <typename Result, typename... Arguments, typename Callable, std::size_t... Indices>
void Invoke(const Callable& callable, UFunction::FArguments arguments, std::index_sequence<Indices...>)
{
    if constexpr (std::is_void_v<Result>)
        callable(Argument<Arguments>(arguments[Indices])...);
    else
    {
        Result result = callable(Argument<Arguments>(arguments[Indices])...);
        if (void* const place = arguments[sizeof...(Arguments)])
            *static_cast<Result*>(place) = std::move(result);
    }
}

template <typename Pointer>
void SetNativeBody(UFunction& function, Pointer pointer)
{
    static_assert(sizeof pointer <= sizeof function.native);
    std::memcpy(&function.native, &pointer, sizeof pointer);
}

template <typename Pointer>
Pointer NativeBody(const UFunction& function)
{
    Pointer pointer;
    std::memcpy(&pointer, &function.native, sizeof pointer);
    return pointer;
}

template <typename Method, typename Class, typename Result, typename... Arguments>
void InvokeMethod(const UFunction& function, UObject* object, UFunction::FArguments arguments)
{
    const auto method = NativeBody<Method>(function);
    Invoke<Result, Arguments...>(
        [&](Arguments... values) -> Result
        { return (static_cast<Class*>(object)->*method)(std::forward<Arguments>(values)...); },
        arguments, std::index_sequence_for<Arguments...>());
}

template <typename Result, typename... Arguments>
void InvokeStatic(const UFunction& function, UObject*, UFunction::FArguments arguments)
{
    const auto pointer = NativeBody<Result (*)(Arguments...)>(function);
    Invoke<Result, Arguments...>([&](Arguments... values) -> Result
                                 { return pointer(std::forward<Arguments>(values)...); },
                                 arguments, std::index_sequence_for<Arguments...>());
}

void InvokeScript(const UFunction& function, UObject* object, UFunction::FArguments arguments);

template <typename Result, typename... Arguments>
std::vector<FParameterType> SignatureOf()
{
    std::vector<FParameterType> types = {ParameterTypeOf<Arguments>()...};
    if constexpr (!std::is_void_v<Result>)
        types.push_back({&TypeOf<Result>(), CPF_OutParm | CPF_ReturnParm});
    return types;
}

template <typename Class, typename Result, typename... Arguments>
UFunction MakeFunction(Result (Class::*method)(Arguments...), std::vector<FParameterType>& types)
{
    types = SignatureOf<Result, Arguments...>();
    UFunction function;
    SetNativeBody(function, method);
    function.invoke = &InvokeMethod<decltype(method), Class, Result, Arguments...>;
    return function;
}

template <typename Class, typename Result, typename... Arguments>
UFunction MakeFunction(Result (Class::*method)(Arguments...) const, std::vector<FParameterType>& types)
{
    types = SignatureOf<Result, Arguments...>();
    UFunction function;
    function.flags = FUNC_Const;
    SetNativeBody(function, method);
    function.invoke = &InvokeMethod<decltype(method), Class, Result, Arguments...>;
    return function;
}

template <typename Result, typename... Arguments>
UFunction MakeFunction(Result (*pointer)(Arguments...), std::vector<FParameterType>& types)
{
    types = SignatureOf<Result, Arguments...>();
    UFunction function;
    function.flags = FUNC_Static;
    SetNativeBody(function, pointer);
    function.invoke = &InvokeStatic<Result, Arguments...>;
    return function;
}

template <typename Result, typename... Arguments>
std::vector<FParameterType> EventSignatureOf(Result (*)(Arguments...))
{
    return SignatureOf<Result, Arguments...>();
}

template <typename... Arguments>
std::vector<FParameterType> DelegateTypesOf(const TMulticastScriptDelegate<Arguments...>*)
{
    return SignatureOf<void, Arguments...>();
}

template <typename... Arguments>
std::vector<FParameterType> DelegateTypesOf(const TScriptDelegate<Arguments...>*)
{
    return SignatureOf<void, Arguments...>();
}

/// A member, parameter or result, with what an editor must know of objects that are parts of others.
FProperty MakeProperty(std::string name, const FValueType& type, EPropertyFlags flags,
                       std::ptrdiff_t offset = 0, FMetadata metadata = {});

/// Gives a function its parameters: types as they were read off its signature, names and defaults as written.
void AddParameters(UFunction& function, const std::vector<FParameterType>& types, std::string_view text);

/// A member's distance from the start of its object. A pointer to a member is that distance on this platform,
/// and a base class begins where its object does.
template <typename Class, typename T>
std::ptrdiff_t OffsetOf(T Class::*member)
{
    static_assert(sizeof member == sizeof(std::ptrdiff_t));
    std::ptrdiff_t offset;
    std::memcpy(&offset, &member, sizeof offset);
    return offset;
}

} // namespace detail

/// What is said of a function beside its types and names.
struct FFunctionOptions
{
    EFunctionFlags flags = FUNC_None;
    FMetadata metadata = {};

    friend FFunctionOptions operator+(FFunctionOptions left, const FFunctionOptions& right)
    {
        left.flags = left.flags | right.flags;
        left.metadata.insert(right.metadata.begin(), right.metadata.end());
        return left;
    }
};

inline const FFunctionOptions Pure{FUNC_BlueprintPure};
inline const FFunctionOptions Private{FUNC_Private};

inline const FFunctionOptions Virtual{FUNC_Virtual};

inline FFunctionOptions Meta(std::string key, std::string value = "")
{
    return {FUNC_None, {{std::move(key), std::move(value)}}};
}

/// Parameters that an editor hides at first.
inline FFunctionOptions Advanced(std::string names)
{
    return Meta("AdvancedDisplay", std::move(names));
}

/// A struct's table: `Struct<FPart>(kHeader, "KelvorPart", {Field("Mesh", &FPart::Mesh)})`.
template <typename Class, typename T>
FProperty Field(const char* name, T Class::*member, EPropertyFlags flags = CPF_None, FMetadata metadata = {})
{
    return detail::MakeProperty(name, detail::TypeOf<T>(), flags, detail::OffsetOf(member),
                                std::move(metadata));
}

/// Collects what a class's table says.
class FClassDeclaration
{
public:
    FClassDeclaration(const FHeader& header, std::string name, std::string category, const UClass* super,
                      const std::type_info& type, UObject* (*construct)());

    template <typename Body>
    FClassDeclaration&& Function(const char* name, Body body, std::string_view parameters,
                                 const FFunctionOptions& options = {}) &&
    {
        std::vector<detail::FParameterType> types;
        UFunction function = detail::MakeFunction(body, types);
        function.flags = function.flags | FUNC_Native;
        AddFunction(std::move(function), name, types, parameters, options);
        return std::move(*this);
    }

    /// A function whose body is left to scripts.
    template <typename Signature>
    FClassDeclaration&& Event(const char* name, std::string_view parameters = "",
                              const FFunctionOptions& options = {}) &&
    {
        UFunction function;
        function.flags = FUNC_BlueprintEvent | FUNC_Const;
        AddFunction(std::move(function), name, detail::EventSignatureOf(static_cast<Signature*>(nullptr)),
                    parameters, options);
        return std::move(*this);
    }

    template <typename Class, typename T>
    FClassDeclaration&& Property(const char* name, T Class::*member, EPropertyFlags flags = CPF_None,
                                 FMetadata metadata = {}) &&
    {
        AddProperty(Field(name, member, flags, std::move(metadata)));
        return std::move(*this);
    }

    /// The type of an event that scripts bind to, with its parameters' names.
    template <typename Delegate>
    FClassDeclaration&& Signature(const char* name, std::string_view parameters = "") &&
    {
        AddSignature(name, detail::DelegateTypesOf(static_cast<const Delegate*>(nullptr)), parameters);
        return std::move(*this);
    }

    FClassDeclaration&& Flags(EClassFlags flags) &&;
    FClassDeclaration&& Metadata(FMetadata metadata) &&;

    operator UClass() && { return UClass(std::move(record_)); }

private:
    void AddFunction(UFunction function, const char* name, const std::vector<detail::FParameterType>& types,
                     std::string_view parameters, const FFunctionOptions& options);
    void AddProperty(FProperty property);
    void AddSignature(const char* name, const std::vector<detail::FParameterType>& types,
                      std::string_view parameters);

    FClassRecord record_;
    std::string category_;
};

/// Begins a class's table. Its functions and visible properties stand in the category, if there is one.
template <typename T, typename Super>
FClassDeclaration Class(const FHeader& header, std::string name, std::string category = "")
{
    static_assert(std::is_base_of_v<Super, T>);
    UObject* (*construct)() = nullptr;
    if constexpr (std::is_default_constructible_v<T>)
        construct = []() -> UObject* { return new T(); };
    return FClassDeclaration(header, std::move(name), std::move(category), &Super::StaticClass(), typeid(T),
                             construct)
        .Flags(T::kIsInstanced ? CLASS_DefaultToInstanced : CLASS_None);
}

} // namespace declare

#pragma once

#include "engine/object/object.hpp"

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <typeinfo>
#include <unordered_map>
#include <vector>

// What is known about classes at run time: enough to call a function by its name, to follow references, and
// to show an editor what there is. `declare.hpp` fills these records in, one table for each class.

class UEnum;
class UScriptStruct;
struct FProperty;

/// Extra facts that an editor or a script graph shows, by name.
using FMetadata = std::map<std::string, std::string, std::less<>>;

/// A file of declarations, and the package that they belong to.
struct FHeader
{
    const char* package;
    /// Relative to the module's folder.
    const char* path;
};

enum class EValueKind : std::uint8_t
{
    Bool,
    Integer,
    Float,
    Enum,
    String,
    Struct,
    Object,
    Class,
    Array,
    Map,
    Delegate,
};

/// Is given each reference that a value holds, and answers whether the value may keep it.
using FReferenceVisitor = std::function<bool(UObject*)>;

/// What can be done with values of a type without knowing it.
struct FValueType
{
    const std::type_info& type;
    EValueKind kind;
    void* (*create)();
    void (*destroy)(void* value);
    /// Reads the text form in which defaults are written; false for a text that is no such value, null for
    /// types without one.
    bool (*parse)(void* value, std::string_view text) = nullptr;
    /// Null for types that never refer to objects.
    void (*visitReferences)(void* value, const FReferenceVisitor& visit) = nullptr;

    /// Whether it refers to objects that are edited in their places, as parts of whatever has the value.
    bool isInstanced = false;

    // What there is more of, by kind.
    const UClass& (*objectClass)() = nullptr;
    const UEnum* enumeration = nullptr;
    const UScriptStruct* structure = nullptr;
    const FValueType* element = nullptr;
    const FValueType* key = nullptr;
    std::int32_t (*length)(const void* array) = nullptr;
    void (*exchange)(void* array, std::int32_t first, std::int32_t second) = nullptr;

    template <typename T>
    bool Is() const
    {
        return type == typeid(T);
    }
};

enum EPropertyFlags : std::uint32_t
{
    CPF_None = 0,
    /// Shown in the details panel.
    CPF_Edit = 1 << 0,
    CPF_BlueprintVisible = 1 << 1,
    CPF_BlueprintReadOnly = 1 << 2,
    /// An event that scripts bind to.
    CPF_BlueprintAssignable = 1 << 3,
    CPF_Transient = 1 << 4,
    CPF_InstancedReference = 1 << 5,
    CPF_Private = 1 << 6,
    // Of parameters only.
    CPF_OutParm = 1 << 7,
    CPF_ReturnParm = 1 << 8,
    /// Taken by constant reference.
    CPF_ConstParm = 1 << 9,
    /// Declared as one kind of array, but any will do: the argument is an FArrayReference.
    CPF_AnyArrayParm = 1 << 10,
};

constexpr EPropertyFlags operator|(EPropertyFlags left, EPropertyFlags right)
{
    return static_cast<EPropertyFlags>(std::uint32_t{left} | std::uint32_t{right});
}

/// A member of a class or a struct, or a parameter of a function.
struct FProperty
{
    std::string name;
    const FValueType* type;
    EPropertyFlags flags = CPF_None;
    /// Where it stands in its object; unused for parameters.
    std::ptrdiff_t offset = 0;
    FMetadata metadata = {};

    bool Has(EPropertyFlags flag) const { return (flags & flag) != 0; }

    void* In(void* container) const { return static_cast<std::byte*>(container) + offset; }
};

/// An array of whatever elements, and the property that knows how to handle it.
struct FArrayReference
{
    void* array = nullptr;
    const FProperty* property = nullptr;
};

enum EFunctionFlags : std::uint32_t
{
    FUNC_None = 0,
    FUNC_BlueprintCallable = 1 << 0,
    /// Changes nothing: it has no place in the order of execution.
    FUNC_BlueprintPure = 1 << 1,
    FUNC_Static = 1 << 2,
    FUNC_Const = 1 << 3,
    /// A subclass may have its own body, which calls on its objects reach.
    FUNC_Virtual = 1 << 4,
    FUNC_Private = 1 << 5,
    /// Its body is a script's, if there is one.
    FUNC_BlueprintEvent = 1 << 6,
    FUNC_Native = 1 << 7,
};

constexpr EFunctionFlags operator|(EFunctionFlags left, EFunctionFlags right)
{
    return static_cast<EFunctionFlags>(std::uint32_t{left} | std::uint32_t{right});
}

struct UFunction
{
    /// The addresses of all arguments, in order, and behind them of the result.
    using FArguments = void* const*;

    FName name;
    /// The result comes last.
    std::vector<FProperty> parameters;
    EFunctionFlags flags = FUNC_None;
    FMetadata metadata;

    bool Has(EFunctionFlags flag) const { return (flags & flag) != 0; }

    /// The last parameter, if it is a result, or null.
    const FProperty* GetResult() const;

    /// Calls the body, which is native or a script's. An event that nobody has implemented has none.
    void (*invoke)(const UFunction& function, UObject* object, FArguments arguments) = nullptr;
    /// The bytes of a pointer to a method or function, whose type `invoke` knows.
    std::array<void*, 2> native{};
    std::function<void(UObject& object, FArguments arguments)> script;
};

/// What bound functions must take, and an event gives them.
using FSignature = std::span<const struct FSignatureParameter>;

struct FSignatureParameter
{
    const std::type_info* type;
    bool isOut;
};

bool HasSignature(const UFunction& function, FSignature signature);

class UEnum
{
public:
    struct FValue
    {
        std::string name;
        std::uint8_t number;
        /// What is shown in place of the name, if anything.
        std::string displayName = {};
    };

    UEnum(const FHeader& header, std::string name, std::vector<FValue> values);

    const FHeader& GetHeader() const { return header_; }

    const std::string& GetName() const { return name_; }

    /// The value of a name, or null.
    const FValue* Find(std::string_view name) const;

private:
    FHeader header_;
    std::string name_;
    std::vector<FValue> values_;
};

class UScriptStruct
{
public:
    UScriptStruct(const FHeader& header, std::string name, std::vector<FProperty> properties);

    const FHeader& GetHeader() const { return header_; }

    const std::string& GetName() const { return name_; }

    const std::vector<FProperty>& GetProperties() const { return properties_; }

private:
    FHeader header_;
    std::string name_;
    std::vector<FProperty> properties_;
};

enum EClassFlags : std::uint32_t
{
    CLASS_None = 0,
    CLASS_Abstract = 1 << 0,
    CLASS_Config = 1 << 1,
    CLASS_DefaultToInstanced = 1 << 2,
    CLASS_EditInlineNew = 1 << 3,
    CLASS_Transient = 1 << 4,
    CLASS_MatchedSerializers = 1 << 5,
    /// Follows from an event or an instanced reference, its own or inherited.
    CLASS_HasInstancedReference = 1 << 6,
    CLASS_Native = 1 << 7,
};

constexpr EClassFlags operator|(EClassFlags left, EClassFlags right)
{
    return static_cast<EClassFlags>(std::uint32_t{left} | std::uint32_t{right});
}

constexpr EClassFlags operator&(EClassFlags left, EClassFlags right)
{
    return static_cast<EClassFlags>(std::uint32_t{left} & std::uint32_t{right});
}

/// All that makes up a class, for its constructor.
struct FClassRecord
{
    std::string package;
    std::string name;
    /// Of the native class that its objects are made of.
    const std::type_info* type;
    const UClass* super = nullptr;
    const char* headerPath = "";
    EClassFlags flags = CLASS_None;
    FMetadata metadata = {};
    std::vector<UFunction> functions = {};
    std::vector<FProperty> properties = {};
    /// The types of events that are declared beside the class; they belong to the package.
    std::vector<UFunction> signatures = {};
    /// Null when no object can be made.
    UObject* (*construct)() = nullptr;
};

/// An object itself, so that scripts can pass it on. It lives as long as the process.
class UClass : public UObject
{
public:
    static const UClass& StaticClass();

    explicit UClass(FClassRecord record);

    const std::string& GetPackage() const { return record_.package; }

    /// Such as "/Script/Engine.Actor".
    FString GetPathName() const override;

    const FClassRecord& GetRecord() const { return record_; }

    bool Has(EClassFlags flag) const { return (record_.flags & flag) != 0; }

    bool IsChildOf(const UClass& other) const;

    /// Its own function or the nearest inherited one, or null.
    const UFunction* FindFunction(const FName& name) const;

    const FProperty* FindProperty(std::string_view name) const;

    /// The object that holds the defaults, on which static functions are called, too. Made at its first use.
    UObject* GetDefaultObject() const;

    /// All members of its objects, inherited ones included, that can refer to objects.
    std::span<const FProperty* const> GetReferences() const { return references_; }

private:
    FClassRecord record_;
    std::unordered_map<FName, const UFunction*> functions_;
    std::vector<const FProperty*> references_;
    mutable UObject* defaultObject_ = nullptr;
};

/// A class by its path, such as "/Script/Engine.Actor", or null; the latest one, if a script has made it
/// anew. Native classes are known from the first use of their `StaticClass` on.
const UClass* FindClass(const FString& path);

/// All classes of a package that are known.
std::vector<const UClass*> GetClasses(std::string_view package);

/// The class's function of a name. A missing one is the caller's mistake and ends the process.
const UFunction& FindFunctionChecked(const UObject& object, const FName& name);

/// Calls a function with the addresses of its arguments and, at the end, of its result. Nothing is checked.
/// An event without a body does nothing.
inline void ProcessEvent(UObject* object, const UFunction& function, UFunction::FArguments arguments)
{
    if (!function.invoke)
        return;
    const FCollectionHold hold;
    function.invoke(function, object, arguments);
}

/// The same on the engine's behalf: an error ends here and is reported, so that the caller goes on.
void NotifyObject(UObject& object, const UFunction& function, UFunction::FArguments arguments) noexcept;

/// Raises an event that scripts may implement.
template <typename... Arguments>
void CallEvent(UObject& object, const FName& name, Arguments... arguments)
{
    void* const addresses[] = {&arguments..., nullptr};
    NotifyObject(object, FindFunctionChecked(object, name), addresses);
}

namespace detail
{

/// An argument of a checked call, or the place for its result.
struct FCallArgument
{
    void* value;
    const std::type_info& type;
    bool isConst = false;
    /// Of pointers to objects.
    const UClass* objectClass = nullptr;
    /// Written as text, to be read as whatever the function takes.
    bool isText = false;
};

template <typename T>
FCallArgument MakeCallArgument(T& value)
{
    using Plain = std::remove_const_t<T>;
    FCallArgument argument{const_cast<Plain*>(&value), typeid(Plain), std::is_const_v<T>};
    if constexpr (std::is_convertible_v<Plain, const UObject*> && !std::is_null_pointer_v<Plain>)
        argument.objectClass = &std::remove_pointer_t<Plain>::StaticClass();
    return argument;
}

/// Literals and variables alike.
inline FCallArgument MakeCallArgument(const char* text)
{
    return {const_cast<char*>(text), typeid(const char*), true, nullptr, true};
}

void CallChecked(UObject* object, const FName& name, std::span<const FCallArgument> arguments,
                 const FCallArgument* result);
void* FindPropertyChecked(UObject& object, std::string_view name, const std::type_info& type);

} // namespace detail

/// Calls a function by its name, as a script does:
///
///     auto* const node = CallFunction<UNode*>(document, "Merge", result, "Streams.Vertices");
///
/// Arguments that are left out take their defaults. A text literal is read as what the function takes, an
/// enumerator by its name. Raises an ArgumentError that names the function when number or types don't fit.
template <typename Result = void, typename... Arguments>
Result CallFunction(UObject* object, const FName& name, Arguments&&... arguments)
{
    const std::array<detail::FCallArgument, sizeof...(Arguments)> given = {
        detail::MakeCallArgument(arguments)...};
    if constexpr (std::is_void_v<Result>)
        detail::CallChecked(object, name, given, nullptr);
    else
    {
        Result result{};
        const detail::FCallArgument place = detail::MakeCallArgument(result);
        detail::CallChecked(object, name, given, &place);
        return result;
    }
}

/// Calls a static function by its name.
template <typename Result = void, typename... Arguments>
Result CallFunction(const UClass& type, const FName& name, Arguments&&... arguments)
{
    return CallFunction<Result>(type.GetDefaultObject(), name, std::forward<Arguments>(arguments)...);
}

/// A member of an object by its name, as a script reaches it. Raises an ArgumentError when there is none of
/// this type.
template <typename T>
T& GetProperty(UObject& object, std::string_view name)
{
    return *static_cast<T*>(detail::FindPropertyChecked(object, name, typeid(T)));
}

/// A member of an object by its name, as a script connects it to a function that takes any array.
inline FArrayReference GetArray(UObject& object, std::string_view name)
{
    const FProperty* const property = object.GetClass().FindProperty(name);
    return property ? FArrayReference{property->In(&object), property} : FArrayReference();
}

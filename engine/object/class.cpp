#include "engine/object/class.hpp"

#include "engine/core/log.hpp"
#include "engine/object/package.hpp"
#include "runtime/bits/container/string/format.hpp"

#include <algorithm>
#include <ranges>

using orvan::rt::bits::str::CoerceFmt;
namespace diag = orvan::rt::diag;

namespace
{

constexpr EClassFlags kInheritedFlags = CLASS_Config | CLASS_DefaultToInstanced | CLASS_EditInlineNew |
                                        CLASS_Transient | CLASS_HasInstancedReference;

/// In the order in which they were first used.
std::vector<const UClass*>& KnownClasses()
{
    static auto& classes = *new std::vector<const UClass*>(); // scripts' classes are never destroyed either
    return classes;
}

/// The class of all classes, itself included. They refer to it from their construction on, even if that comes
/// before its own.
const UClass classOfClasses(FClassRecord{.package = "/Script/CoreUObject",
                                         .name = "Class",
                                         .type = &typeid(UClass),
                                         .super = &UObject::StaticClass(),
                                         .flags = CLASS_Native});

/// Arguments for one call that checks them.
class FCall
{
public:
    explicit FCall(const UFunction& function) : function_(function)
    {
        addresses_.reserve(function.parameters.size() + 1);
    }

    void Pass(const detail::FCallArgument& argument)
    {
        const FProperty& parameter = Next();
        if (parameter.Has(CPF_AnyArrayParm))
        {
            PassArray(parameter, argument);
            return;
        }
        if (argument.isText && parameter.type->type != argument.type)
        {
            PassText(parameter, static_cast<const char*>(argument.value));
            return;
        }
        if (argument.type == typeid(std::nullptr_t) && parameter.type->kind == EValueKind::Object)
        {
            PassDefault(parameter);
            return;
        }
        if (!Fits(parameter, argument))
            Refuse(parameter);
        addresses_.push_back(argument.value);
    }

    /// All that are left take their defaults.
    void PassDefaults()
    {
        const std::size_t count = function_.parameters.size() - (function_.GetResult() ? 1 : 0);
        while (addresses_.size() < count)
        {
            const FProperty& parameter = function_.parameters[addresses_.size()];
            const auto text = function_.metadata.find("CPP_Default_" + parameter.name);
            if (text == function_.metadata.end())
                PassDefault(parameter);
            else
                PassText(parameter, text->second);
        }
    }

    void Run(UObject* object, const detail::FCallArgument* result)
    {
        PassDefaults();
        if (result)
        {
            const FProperty* const property = function_.GetResult();
            if (!property || !Fits(*property, *result))
                ORVAN_RAISE(diag::ArgumentError, "function has another result", MakeName());
        }
        addresses_.push_back(result ? result->value : nullptr);
        ProcessEvent(object, function_, addresses_.data());
    }

private:
    const FProperty& Next() const
    {
        const std::size_t index = addresses_.size();
        if (index >= function_.parameters.size() || function_.parameters[index].Has(CPF_ReturnParm))
            ORVAN_RAISE(diag::ArgumentError, "function takes fewer arguments", MakeName());
        return function_.parameters[index];
    }

    static bool Fits(const FProperty& parameter, const detail::FCallArgument& argument)
    {
        const bool isOut = parameter.Has(CPF_OutParm);
        if (isOut && argument.isConst)
            return false;
        if (parameter.type->kind != EValueKind::Object || !argument.objectClass)
            return parameter.type->type == argument.type;
        const UClass& wanted = parameter.type->objectClass();
        if (isOut)
            return wanted.IsChildOf(*argument.objectClass);
        const UObject* const object = *static_cast<UObject* const*>(argument.value);
        return !object || object->IsA(wanted);
    }

    void PassArray(const FProperty& parameter, const detail::FCallArgument& argument)
    {
        FArrayReference reference;
        if (argument.type == typeid(FArrayReference))
            reference = *static_cast<const FArrayReference*>(argument.value);
        else if (Fits(parameter, argument))
            reference = {argument.value, &parameter};
        if (!reference.property || reference.property->type->kind != EValueKind::Array)
            Refuse(parameter);
        const auto& value = temporaries_.emplace_back(new FArrayReference(reference), [](void* address)
                                                      { delete static_cast<FArrayReference*>(address); });
        addresses_.push_back(value.get());
    }

    void PassDefault(const FProperty& parameter)
    {
        if (parameter.Has(CPF_AnyArrayParm))
            Refuse(parameter);
        const auto& value = temporaries_.emplace_back(parameter.type->create(), parameter.type->destroy);
        addresses_.push_back(value.get());
    }

    void PassText(const FProperty& parameter, std::string_view text)
    {
        PassDefault(parameter);
        if (!parameter.type->parse || !parameter.type->parse(addresses_.back(), text))
            Refuse(parameter);
    }

    [[noreturn]] void Refuse(const FProperty& parameter) const
    {
        ORVAN_RAISE(diag::ArgumentError, "argument has another type", MakeName(),
                    diag::MakeTargetInfo(parameter.type->type), diag::MakeSourceInfo(parameter.name));
    }

    diag::NameInfo MakeName() const { return diag::NameInfo(ToConstString(function_.name)); }

    const UFunction& function_;
    std::vector<void*> addresses_;
    std::vector<std::unique_ptr<void, void (*)(void*)>> temporaries_;
};

} // namespace

const FProperty* UFunction::GetResult() const
{
    return !parameters.empty() && parameters.back().Has(CPF_ReturnParm) ? &parameters.back() : nullptr;
}

bool HasSignature(const UFunction& function, FSignature signature)
{
    return std::equal(
        function.parameters.begin(), function.parameters.end(), signature.begin(), signature.end(),
        [](const FProperty& parameter, const FSignatureParameter& wanted)
        { return parameter.type->type == *wanted.type && parameter.Has(CPF_OutParm) == wanted.isOut; });
}

UEnum::UEnum(const FHeader& header, std::string name, std::vector<FValue> values)
    : header_(header), name_(std::move(name)), values_(std::move(values))
{
}

const UEnum::FValue* UEnum::Find(std::string_view name) const
{
    const auto value = std::ranges::find(values_, name, &FValue::name);
    return value == values_.end() ? nullptr : &*value;
}

UScriptStruct::UScriptStruct(const FHeader& header, std::string name, std::vector<FProperty> properties)
    : header_(header), name_(std::move(name)), properties_(std::move(properties))
{
}

const UClass& UClass::StaticClass()
{
    return classOfClasses;
}

UClass::UClass(FClassRecord record) : UObject(classOfClasses, record.name.c_str()), record_(std::move(record))
{
    for (const UFunction& function : record_.functions)
        functions_.emplace(function.name, &function);
    if (record_.super)
    {
        references_ = record_.super->references_;
        record_.flags = record_.flags | (record_.super->record_.flags & kInheritedFlags);
    }
    for (const FProperty& property : record_.properties)
    {
        if (property.type->visitReferences)
            references_.push_back(&property);
        if (property.type->kind == EValueKind::Delegate || property.type->isInstanced)
            record_.flags = record_.flags | CLASS_HasInstancedReference;
    }
    KnownClasses().push_back(this);
}

FString UClass::GetPathName() const
{
    return ToFString(record_.package + '.' + record_.name);
}

bool UClass::IsChildOf(const UClass& other) const
{
    const UClass* type = this;
    while (type && type != &other)
        type = type->record_.super;
    return type != nullptr;
}

const UFunction* UClass::FindFunction(const FName& name) const
{
    for (const UClass* type = this; type; type = type->record_.super)
    {
        const auto function = type->functions_.find(name);
        if (function != type->functions_.end())
            return function->second;
    }
    return nullptr;
}

const FProperty* UClass::FindProperty(std::string_view name) const
{
    for (const UClass* type = this; type; type = type->record_.super)
    {
        const auto property = std::ranges::find(type->record_.properties, name, &FProperty::name);
        if (property != type->record_.properties.end())
            return &*property;
    }
    return nullptr;
}

UObject* UClass::GetDefaultObject() const
{
    if (!defaultObject_ && record_.construct)
    {
        const FName name(ToFString("Default__" + record_.name));
        defaultObject_ = NewObject(*this, CreatePackage(ToFString(record_.package)), name,
                                   RF_Public | RF_ClassDefaultObject | RF_ArchetypeObject);
    }
    return defaultObject_;
}

const UClass* FindClass(const FString& path)
{
    const auto latestFirst = KnownClasses() | std::views::reverse;
    const auto type = std::ranges::find(latestFirst, path, &UClass::GetPathName);
    return type == latestFirst.end() ? nullptr : *type;
}

std::vector<const UClass*> GetClasses(std::string_view package)
{
    std::vector<const UClass*> classes;
    std::ranges::copy_if(KnownClasses(), std::back_inserter(classes),
                         [&](const UClass* type) { return type->GetPackage() == package; });
    return classes;
}

const UFunction& FindFunctionChecked(const UObject& object, const FName& name)
{
    if (const UFunction* const function = object.GetClass().FindFunction(name))
        return *function;
    ReportFatalError(CoerceFmt("Failed to find function {} in {}", name, object.GetFullName()));
    static const UFunction nothing; // for a handler that doesn't end the process
    return nothing;
}

void NotifyObject(UObject& object, const UFunction& function, UFunction::FArguments arguments) noexcept
{
    Guard([&] { return CoerceFmt("{}: {}", object.GetFullName(), function.name); },
          [&] { ProcessEvent(&object, function, arguments); });
}

namespace detail
{

void CallChecked(UObject* object, const FName& name, std::span<const FCallArgument> arguments,
                 const FCallArgument* result)
{
    const UFunction* const function = object ? object->GetClass().FindFunction(name) : nullptr;
    if (!function)
        ORVAN_RAISE(diag::ArgumentError, "object has no such function", diag::NameInfo(ToConstString(name)));
    FCall call(*function);
    for (const FCallArgument& argument : arguments)
        call.Pass(argument);
    call.Run(object, result);
}

void* FindPropertyChecked(UObject& object, std::string_view name, const std::type_info& type)
{
    const FProperty* const property = object.GetClass().FindProperty(name);
    if (!property || property->type->type != type)
        ORVAN_RAISE(diag::ArgumentError, "object has no such property", diag::MakeNameInfo(name));
    return property->In(&object);
}

} // namespace detail

/*
 * Builds a class at run time in a record that takes its native type and constructor from the
 * super. Add appends functions and raises an error if one doesn't fit the inherited function of
 * its name. Make moves the record out, so a builder serves once.
 */
#include "engine/object/script_class.hpp"

#include "runtime/bits/error/error.hpp"

#include <algorithm>

// "/Game/Listener.Listener_C" gives the package "/Game/Listener" and the name "Listener_C".
// Without a dot the whole path serves as both, as npos + 1 wraps to 0.
FScriptClass::FScriptClass(std::string_view path, const UClass& super)
    : record_{.package = std::string(path.substr(0, path.rfind('.'))),
              .name = std::string(path.substr(path.rfind('.') + 1)),
              .type = super.GetRecord().type,
              .super = &super,
              .construct = super.GetRecord().construct}
{
}

void FScriptClass::Add(const char* name, const std::vector<declare::detail::FParameterType>& types,
                       std::string_view parameters,
                       std::function<void(UObject& object, UFunction::FArguments arguments)> body)
{
    UFunction& function = record_.functions.emplace_back();
    function.name = name;
    function.flags = FUNC_BlueprintCallable;
    function.script = std::move(body);
    function.invoke = &declare::detail::InvokeScript;
    std::string names(parameters);
    if (names.empty()) // which only matter to who calls it by parameters' names
    {
        // Two types without names give "argument0,argument1".
        for (std::size_t index = 0; index < types.size(); ++index)
            names.append(index > 0 ? "," : "").append("argument").append(std::to_string(index));
    }
    declare::detail::AddParameters(function, types, names);

    // Whoever calls the inherited one passes what that takes.
    const UFunction* const inherited = record_.super->FindFunction(function.name);
    // Parameters' names may differ from the inherited ones; type, direction, number and order may
    // not.
    const auto isSame = [](const FProperty& left, const FProperty& right)
    { return left.type == right.type && left.Has(CPF_OutParm) == right.Has(CPF_OutParm); };
    if (inherited && !std::ranges::equal(inherited->parameters, function.parameters, isSame))
        ORVAN_RAISE(orvan::rt::diag::LogicError, "function has other parameters than the inherited one",
                    orvan::rt::diag::MakeNameInfo(name));
}

const UClass& FScriptClass::Make() &&
{
    return *new UClass(std::move(record_));
}

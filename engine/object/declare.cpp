#include "engine/object/declare.hpp"

#include "runtime/bits/error/error.hpp"

namespace declare
{

namespace
{

struct FParameterText
{
    std::string name;
    std::optional<std::string> defaultText;
};

std::string_view Trim(std::string_view text)
{
    const std::size_t first = text.find_first_not_of(' ');
    return first == text.npos ? std::string_view()
                              : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

/// Reads "result, place=(X=0,Y=0), name=": a comma inside brackets belongs to a default.
std::vector<FParameterText> ReadParameters(std::string_view text)
{
    std::vector<FParameterText> parameters;
    for (text = Trim(text); !text.empty();)
    {
        int depth = 0;
        std::size_t end = 0;
        for (; end < text.size() && (text[end] != ',' || depth > 0); ++end)
            depth += text[end] == '(' ? 1 : text[end] == ')' ? -1 : 0;
        const std::string_view parameter = Trim(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));

        const std::size_t equals = parameter.find('=');
        FParameterText& read = parameters.emplace_back();
        read.name = Trim(parameter.substr(0, equals));
        if (equals != parameter.npos)
            read.defaultText = Trim(parameter.substr(equals + 1));
    }
    return parameters;
}

} // namespace

namespace detail
{

void InvokeScript(const UFunction& function, UObject* object, UFunction::FArguments arguments)
{
    function.script(*object, arguments);
}

FProperty MakeProperty(std::string name, const FValueType& type, EPropertyFlags flags, std::ptrdiff_t offset,
                       FMetadata metadata)
{
    if (type.isInstanced)
        metadata.emplace("EditInline", "true");
    if (type.isInstanced && type.kind == EValueKind::Object)
        flags = flags | CPF_InstancedReference;
    return {std::move(name), &type, flags, offset, std::move(metadata)};
}

void AddParameters(UFunction& function, const std::vector<FParameterType>& types, std::string_view text)
{
    const std::vector<FParameterText> parameters = ReadParameters(text);
    const bool hasResult = !types.empty() && (types.back().flags & CPF_ReturnParm);
    if (parameters.size() + hasResult != types.size())
        ORVAN_RAISE(orvan::rt::diag::LogicError, "declaration names another number of parameters",
                    orvan::rt::diag::NameInfo(ToConstString(function.name)));
    for (std::size_t index = 0; index < parameters.size(); ++index)
    {
        function.parameters.push_back(
            MakeProperty(parameters[index].name, *types[index].type, types[index].flags));
        if (parameters[index].defaultText)
            function.metadata.emplace("CPP_Default_" + parameters[index].name,
                                      *parameters[index].defaultText);
    }
    if (hasResult)
        function.parameters.push_back(MakeProperty("ReturnValue", *types.back().type, types.back().flags));
}

} // namespace detail

FClassDeclaration::FClassDeclaration(const FHeader& header, std::string name, std::string category,
                                     const UClass* super, const std::type_info& type, UObject* (*construct)())
    : record_{.package = header.package,
              .name = std::move(name),
              .type = &type,
              .super = super,
              .headerPath = header.path,
              .flags = CLASS_Native | CLASS_MatchedSerializers,
              .construct = construct},
      category_(std::move(category))
{
}

FClassDeclaration&& FClassDeclaration::Flags(EClassFlags flags) &&
{
    record_.flags = record_.flags | flags;
    return std::move(*this);
}

FClassDeclaration&& FClassDeclaration::Metadata(FMetadata metadata) &&
{
    record_.metadata.merge(metadata);
    return std::move(*this);
}

void FClassDeclaration::AddFunction(UFunction function, const char* name,
                                    const std::vector<detail::FParameterType>& types,
                                    std::string_view parameters, const FFunctionOptions& options)
{
    function.name = name;
    function.flags = function.flags | options.flags;
    function.metadata = options.metadata;
    detail::AddParameters(function, types, parameters);
    // An event's body is called by the engine, a private function by those who bind it to an event.
    if (!function.Has(FUNC_BlueprintEvent) && !function.Has(FUNC_Private))
    {
        function.flags = function.flags | FUNC_BlueprintCallable;
        if (!category_.empty())
            function.metadata.emplace("Category", category_);
    }
    if (!function.parameters.empty())
    {
        const FProperty& first = function.parameters.front();
        if (first.name == "result" && first.Has(CPF_OutParm) && first.type->kind == EValueKind::Enum)
            function.metadata.emplace("ExpandEnumAsExecs", first.name);
    }
    record_.functions.push_back(std::move(function));
}

void FClassDeclaration::AddProperty(FProperty property)
{
    if (!category_.empty() && !property.Has(CPF_Private))
        property.metadata.emplace("Category", category_);
    record_.properties.push_back(std::move(property));
}

void FClassDeclaration::AddSignature(const char* name, const std::vector<detail::FParameterType>& types,
                                     std::string_view parameters)
{
    UFunction& signature = record_.signatures.emplace_back();
    signature.name = name;
    detail::AddParameters(signature, types, parameters);
}

} // namespace declare

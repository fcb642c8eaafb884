#pragma once

#include "engine/object/declare.hpp"

/// Makes a class as scripts do: derived from another one at run time, with functions of its own.
///
///     const UClass& listener = FScriptClass("/Game/Listener.Listener_C", UObject::StaticClass())
///         .Function("OnChanged", [&](UObject&, const FString& text) { seen = text; })
///         .Make();
///
/// A function that has the name of an inherited event is that event's body, and must take the same. The class
/// lives as long as the process.
class FScriptClass
{
public:
    FScriptClass(std::string_view path, const UClass& super);

    /// The body takes the object first.
    template <typename Body>
    FScriptClass&& Function(const char* name, Body body, std::string_view parameters = "") &&
    {
        AddBody(name, std::move(body), parameters, &Body::operator());
        return std::move(*this);
    }

    const UClass& Make() &&;

private:
    template <typename Body, typename Result, typename... Arguments>
    void AddBody(const char* name, Body body, std::string_view parameters,
                 Result (Body::*)(UObject&, Arguments...) const)
    {
        Add(name, declare::detail::SignatureOf<Result, Arguments...>(), parameters,
            [body = std::move(body)](UObject& object, UFunction::FArguments arguments)
            {
                declare::detail::Invoke<Result, Arguments...>(
                    [&](Arguments... values) -> Result
                    { return body(object, std::forward<Arguments>(values)...); },
                    arguments, std::index_sequence_for<Arguments...>());
            });
    }

    void Add(const char* name, const std::vector<declare::detail::FParameterType>& types,
             std::string_view parameters,
             std::function<void(UObject& object, UFunction::FArguments arguments)> body);

    FClassRecord record_;
};

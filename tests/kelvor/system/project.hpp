#pragma once

#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/core/paths.hpp"
#include "engine/object/script_class.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "tests/support/temporary_folder.hpp"

#include <string>

namespace orvan::testing
{

/// A project in a folder of its own, whose root framework a test script boots with a configuration. It notes
/// the reports that the framework object broadcasts.
class Project
{
public:
    /// Logs to "log.txt" in the project's folder.
    static constexpr std::string_view kConfiguration =
        "Runtime: {Diagnostics: {Logging: {Severity: {Inert: Info}, Directory: '%ORVAN_KELVOR_PATH%', "
        "Sinks: {TextFile: {File: log.txt}}}}}";

    explicit Project(std::string_view configuration = kConfiguration)
    {
        FPaths::projectUserDir = ToFString(folder.Path().string());
        FPaths::projectLogDir = FPaths::projectUserDir;
        folder.Write("system.tyn", configuration);
        const UClass& listenerClass =
            FScriptClass("/Game/Listener.Listener_C", UObject::StaticClass())
                .Function(
                    "Note",
                    [this](UObject&, const FString& context, const FString&, const FString& message,
                           const FString& details, const FString&)
                    {
                        lastContext = ToConstString(context);
                        messages.append(rt::diag::AddSubject(ToConstString(message), ToConstString(details)))
                            .append("|");
                        if (onReport)
                            onReport();
                    })
                .Make();
        listener = NewObject(listenerClass);
        listener->AddToRoot();
        tarsk->OnException.Add(listener, "Note");
    }

    ~Project()
    {
        if (tarsk)
            CallFunction(tarsk.Get(), "Release");
        listener->RemoveFromRoot();
        CollectGarbage();
    }

    EKelvorResult Boot()
    {
        TArray<std::uint8_t> bootstrap;
        CallFunction(UKelvorTarsk::StaticClass(), "MakeBootstrapConfiguration", bootstrap,
                     FPaths::projectUserDir + "/system.log", FPaths::projectUserDir + "/system.tyn");
        EKelvorResult result{};
        CallFunction(tarsk.Get(), "Setup", result, bootstrap);
        return result;
    }

    /// The messages of all reports since the last call, each with what it is about and a bar behind it.
    std::string TakeMessages() { return std::exchange(messages, {}); }

    TemporaryFolder folder;
    const TWeakObjectPtr<UKelvorTarsk> tarsk = NewObject<UKelvorTarsk>();
    UObject* listener;
    std::string messages;
    std::string lastContext;
    std::function<void()> onReport;
};

} // namespace orvan::testing

#include "Source/Kelvor/kelvor_module.hpp"

#include "engine/object/script_class.hpp"

#include <gmock/gmock.h>

TEST(KelvorModule, TellsTheFunctionLibraryThatTheEngineIsThere)
{
    const std::unique_ptr<IModuleInterface> module(InitializeModule());
    std::vector<std::string> names;
    for (const UClass* const type : GetClasses("/Script/Kelvor"))
        names.emplace_back(ToConstString(type->GetFName()));
    EXPECT_THAT(names, testing::IsSupersetOf({"KelvorTarsk", "KelvorFilesystemService"}));
    EXPECT_TRUE(FindClass("/Script/Kelvor.KelvorMeshComponent")->Has(CLASS_DefaultToInstanced))
        << "as all components";

    module->StartupModule();
    FCoreDelegates::OnPostEngineInit.Broadcast(); // without the library

    int calls = 0;
    const auto make = [&](const char* function)
    {
        FScriptClass("/Pellam/devorareda/Private/PellamFunctionsLibrary.PellamFunctionsLibrary_C",
                     UObject::StaticClass())
            .Function(function, [&](UObject&) { ++calls; })
            .Make();
    };
    make("OnPostEngineInit");
    EXPECT_EQ(calls, 0);
    FCoreDelegates::OnPostEngineInit.Broadcast();
    EXPECT_EQ(calls, 1);
    FCoreDelegates::OnPostEngineInit = {};
}

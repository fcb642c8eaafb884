#include "Source/Kelvor/kelvor_module.hpp"

#include "engine/object/script_class.hpp"

#include <gtest/gtest.h>

TEST(KelvorModule, TellsTheFunctionLibraryThatTheEngineIsThere)
{
    const std::unique_ptr<IModuleInterface> module(InitializeModule());
    const std::vector<const UClass*> classes = GetClasses("/Script/Kelvor");
    for (const UClass* const type : classes)
    {
        for (const UFunction& function : type->GetRecord().functions)
        {
            for (const FProperty& parameter : function.parameters)
            {
                const FValueType& value =
                    parameter.type->element ? *parameter.type->element : *parameter.type;
                if (value.kind == EValueKind::Object)
                    value.objectClass();
            }
        }
    }
    EXPECT_EQ(GetClasses("/Script/Kelvor"), classes) << "one became known only with who makes its objects";
    EXPECT_TRUE(FindClass("/Script/Kelvor.KelvorMeshComponent")->Has(CLASS_DefaultToInstanced))
        << "as all components";
    const UClass& character = *FindClass("/Script/Kelvor.KelvorSkeletalCharacterEntity");
    for (const FProperty* const property :
         {character.FindProperty("meshComponent_"), character.FindFunction("GetMasterPose")->GetResult(),
          &character.FindFunction("Setup")->parameters[2],
          &character.FindFunction("SetupParts")->parameters[3]})
        EXPECT_TRUE(property->metadata.contains("EditInline")) << property->name;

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

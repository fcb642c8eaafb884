// Loads the module as the editor does, and lets a character walk in clothes.

#include "Source/Kelvor/kelvor_module.hpp"
#include "engine/core/module.hpp"
#include "engine/core/paths.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "samples/studio/editor/show.hpp"

#include <boost/filesystem/operations.hpp>

#include <iostream>

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 4)
    {
        std::cerr << "usage: editor CONFIGURATION FOLDER OUTFIT\n";
        return 2;
    }
    try
    {
        using namespace orvan;
        const studio::Outfit outfit = CoerceName(arguments[3], studio::kOutfits, "there is no such outfit");
        const boost::filesystem::path folder = boost::filesystem::absolute(arguments[2]);
        FPaths::projectUserDir = FPaths::projectLogDir = ToFString(folder.string());
        const std::unique_ptr<IModuleInterface> module(InitializeModule());
        module->StartupModule();
        FCoreDelegates::OnPostEngineInit.Broadcast();

        studio::Show show(folder);
        show.Boot(arguments[1]);
        show.Dress(outfit);
        show.Walk(60, 75);
        show.Save();
        show.End();
        return 0;
    }
    catch (...)
    {
        std::cerr << "editor: " << orvan::rt::diag::SummarizeException() << '\n';
    }
    return 1;
}

// Loads the module as the editor does, and lets a character walk in clothes.

#include "Source/Kelvor/kelvor_module.hpp"
#include "engine/core/module.hpp"
#include "engine/core/paths.hpp"
#include "samples/studio/editor/show.hpp"

#include <boost/filesystem/operations.hpp>

#include <iostream>

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 3)
    {
        std::cerr << "usage: editor CONFIGURATION FOLDER\n";
        return 2;
    }
    try
    {
        const boost::filesystem::path folder = boost::filesystem::absolute(arguments[2]);
        FPaths::projectUserDir = FPaths::projectLogDir = ToFString(folder.string());
        const std::unique_ptr<IModuleInterface> module(InitializeModule());
        module->StartupModule();
        FCoreDelegates::OnPostEngineInit.Broadcast();

        orvan::studio::Show show(folder);
        show.Boot(arguments[1]);
        show.Dress();
        show.Walk(60, 75);
        show.Save();
        show.End();
        return 0;
    }
    catch (const std::exception& error)
    {
        std::cerr << "editor: " << error.what() << '\n';
    }
    return 1;
}

#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/delegate.hpp"
#include "engine/core/text.hpp"

#include <memory>

/// A part of the program that starts when it is first asked for.
class IModuleInterface
{
public:
    virtual ~IModuleInterface() = default;

    virtual void StartupModule() {}
};

struct FModuleManager
{
    /// The loaded modules, the first one first. One that is put here by hand takes the usual one's place.
    static inline TMap<FName, std::unique_ptr<IModuleInterface>> modules;

    /// The module of a name, which is made and started the first time. The module under that name must be of
    /// the type.
    template <typename Module>
    static Module& LoadModuleChecked(const FName& name)
    {
        std::unique_ptr<IModuleInterface>& module = modules[name];
        if (!module)
        {
            module = std::make_unique<Module>();
            module->StartupModule();
        }
        return dynamic_cast<Module&>(*module);
    }
};

struct FCoreDelegates
{
    /// The engine has initialised: whoever starts the program broadcasts it, once.
    static inline TMulticastDelegate<> OnPostEngineInit;
};

#pragma once

#include "engine/core/log.hpp"
#include "engine/core/module.hpp"

/// The module as the engine sees it. Scripts do all the rest: once the engine has initialised, the plugin's
/// function library is told so.
class FKelvorModule : public IModuleInterface
{
public:
    void StartupModule() override;
};

/// What the engine calls when it has loaded the module's library. The caller owns the result.
extern "C" IModuleInterface* InitializeModule();

/// Stays silent: the module writes to the runtime's log.
inline FLogCategory KelvorLog = {"KelvorLog"};

namespace orvan::kelvor
{

/// Makes all classes of the module known to the engine.
void RegisterClasses();

} // namespace orvan::kelvor

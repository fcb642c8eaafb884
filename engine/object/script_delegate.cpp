/*
 * Binds an object's function to a script event and checks its signature here, once. A missing or
 * unsuitable function gives a warning and a binding without a function; a null object gives one
 * silently.
 */
#include "engine/object/script_delegate.hpp"

#include "engine/core/log.hpp"
#include "runtime/bits/container/string/format.hpp"

FScriptBinding MakeScriptBinding(UObject* object, const FName& functionName, FSignature signature)
{
    FScriptBinding binding{object, functionName};
    if (!object)
        return binding;
    const UFunction* const function = object->GetClass().FindFunction(functionName);
    if (function && HasSignature(*function, signature))
        binding.function = function;
    else
        ReportScriptWarning(orvan::rt::bits::str::CoerceFmt("{} has no function {} that suits the event",
                                                            object->GetFullName(), functionName));
    return binding;
}

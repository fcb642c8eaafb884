#pragma once

#include "runtime/system/framework.hpp"

namespace orvan::rt
{

/// Runs the components that a configuration asks for, until the process is told to end: what a program's main
/// function does, with its arguments and its result.
///
/// A process may have work of its own, which is polled all the time; it then rests only while there is none,
/// and no message.
int RunProcess(int argumentCount, char** arguments, const PeerFactory& createWorker = {});

} // namespace orvan::rt

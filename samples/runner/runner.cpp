/*
 * Runs the configured components in a process without work of its own.
 */
#include "samples/runner/process.hpp"

int main(int argumentCount, char** arguments)
{
    return orvan::rt::RunProcess(argumentCount, arguments);
}

// Simulates cloth for modules that connect to it.

#include "samples/physics/server.hpp"
#include "samples/runner/process.hpp"

int main(int argumentCount, char** arguments)
{
    return orvan::rt::RunProcess(argumentCount, arguments, orvan::simulator::CreateServer);
}

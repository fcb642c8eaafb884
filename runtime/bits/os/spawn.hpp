#pragma once

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace orvan::rt::bits::os
{

/// A program to start.
struct Command
{
    /// Searched for as the system does, unless it names a folder.
    std::string program;
    std::vector<std::string> arguments;
    /// Where it runs; if empty, where this process does.
    boost::filesystem::path folder = {};
    /// The process group that it joins: that of a child, one that it leads itself (0), or ours (-1).
    int group = -1;
    /// The open file that it reads from; if -1, it has no input.
    int input = -1;
    /// The socket, if any, that gets a line with its process id before it runs.
    int announcement = -1;
    /// Whether it ignores the signals that usually end a program or a group, from the very start.
    bool ignoresEndings = false;
    /// Whether it is killed when the calling thread ends, however that happens.
    bool endsWithThread = true;
};

/// A text as an argument of a program. Raises diag::CastError for one that no program can receive.
std::string CoerceArgument(std::string_view text);

/// Starts a program and returns its process id. It has our environment and our output streams, but none of
/// our other files. Raises diag::OsError "process creation failed" with the name of the program or the folder
/// at fault.
int StartChild(const Command& command);

/// Runs a command line to its end and returns the exit code of the program, or 128 and the number of the
/// signal that ended it.
///
/// There is no shell. Blanks separate arguments; double quotes hold one together. A backslash is an ordinary
/// character, but for those right before a quote: there two stand for one, and a last single one makes the
/// quote an ordinary character.
///
/// Raises diag::OsError "process creation failed" or "process wait failed".
std::int32_t Spawn(std::string_view commandLine);

} // namespace orvan::rt::bits::os

#include "samples/physics/shared_names.hpp"

#include "physics/engine/remote/shared_memory.hpp"

#include <boost/filesystem/directory.hpp>

namespace orvan::simulator
{

namespace fs = boost::filesystem;
using rt::bits::os::LockFile;

namespace
{

constexpr const char* kLock = ".Lock";

/// Where the system keeps all that has a name and is shared.
const fs::path& GetFolder()
{
    static const fs::path folder = "/dev/shm";
    return folder;
}

} // namespace

SharedNames::SharedNames()
    : prefix_(physics::MakeUniqueName("Kelvor.{}")), lock_(LockFile::TryHold(GetFolder() / (prefix_ + kLock)))
{
    RemoveAbandoned();
}

SharedNames::~SharedNames()
{
    physics::SharedMemory::RemoveName(GetMemory());
    physics::SharedMutex::RemoveName(GetInputMutex());
    physics::SharedMutex::RemoveName(GetOutputMutex());
}

void SharedNames::RemoveAbandoned()
{
    boost::system::error_code error; // of a folder that can't be read, which is nobody's concern here
    for (fs::directory_iterator file(GetFolder(), error), end; !error && file != end; file.increment(error))
    {
        const fs::path& path = file->path();
        if (path.extension() != kLock || path.filename().string().rfind("Kelvor.", 0) != 0)
            continue;
        if (auto lock = LockFile::TryHold(path))
            SharedNames(path.stem().string(), std::move(lock));
    }
}

} // namespace orvan::simulator

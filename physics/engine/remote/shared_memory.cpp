/*
 * Wraps the shared memory objects and named mutexes of Boost.Interprocess in handles whose copies
 * share one object. A handle starts empty and gets its object from Create() or Open(). Regions
 * come from Map() and hold their own mapping, so they outlive the handle. Names are removed
 * separately, since the system keeps them when the last handle closes.
 */
#include "physics/engine/remote/shared_memory.hpp"

#include "runtime/bits/container/array/array.hpp"
#include "runtime/bits/container/string/format.hpp"

#include <boost/interprocess/mapped_region.hpp>
#include <boost/interprocess/shared_memory_object.hpp>
#include <boost/interprocess/sync/named_mutex.hpp>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <chrono>

namespace orvan::physics
{

namespace ipc = boost::interprocess;

SharedMemory SharedMemory::Create(const std::string& name, std::uint64_t size)
{
    SharedMemory memory;
    memory.object_ =
        std::make_shared<ipc::shared_memory_object>(ipc::create_only, name.c_str(), ipc::read_write);
    // A new object has no bytes until it is given a size.
    memory.object_->truncate(static_cast<ipc::offset_t>(size));
    return memory;
}

SharedMemory SharedMemory::Open(const std::string& name)
{
    SharedMemory memory;
    memory.object_ =
        std::make_shared<ipc::shared_memory_object>(ipc::open_only, name.c_str(), ipc::read_write);
    return memory;
}

void SharedMemory::RemoveName(const std::string& name)
{
    ipc::shared_memory_object::remove(name.c_str());
}

SharedRegion SharedMemory::Map(std::uint64_t offset, std::uint64_t size) const
{
    // Comes before the checks, since size - 1 would wrap around for zero; so an empty region is
    // given for any offset, even without memory.
    if (size == 0)
        return {};
    // Memory behind the end can be mapped, but not touched.
    ipc::offset_t end = 0;
    if (object_)
        object_->get_size(end);
    const auto total = static_cast<std::uint64_t>(end);
    // Without an object the total is 0 and no offset passes, so object_ isn't dereferenced below.
    rt::bits::CheckIndex(offset, total);
    // Subtracts rather than adds, as offset + size could overflow. Of 4096 bytes, offset 4000
    // leaves 96: size 96 passes as index 95, size 97 fails as 96.
    rt::bits::CheckIndex(size - 1, total - offset);

    const auto mapping = std::make_shared<ipc::mapped_region>(*object_, ipc::read_write,
                                                              static_cast<ipc::offset_t>(offset), size);
    return {{static_cast<char*>(mapping->get_address()), mapping->get_size()}, mapping};
}

SharedMutex SharedMutex::Create(const std::string& name)
{
    SharedMutex mutex;
    mutex.mutex_ = std::make_shared<ipc::named_mutex>(ipc::create_only, name.c_str());
    return mutex;
}

SharedMutex SharedMutex::Open(const std::string& name)
{
    SharedMutex mutex;
    mutex.mutex_ = std::make_shared<ipc::named_mutex>(ipc::open_only, name.c_str());
    return mutex;
}

void SharedMutex::RemoveName(const std::string& name)
{
    ipc::named_mutex::remove(name.c_str());
}

void SharedMutex::lock()
{
    // An empty handle fails at once, with the same error as a wait of three seconds.
    if (!mutex_ || !mutex_->try_lock_for(std::chrono::seconds(3)))
        ORVAN_RAISE(rt::diag::RuntimeError, "shared mutex is abandoned");
}

void SharedMutex::unlock()
{
    mutex_->unlock();
}

std::string MakeUniqueName(const char* format)
{
    return rt::bits::str::CoerceFmt(const_string::View(format),
                                    to_string(boost::uuids::random_generator()()));
}

} // namespace orvan::physics

/*
 * Looks up the pointer stored at a registry path for the typed templates of the header, and raises
 * when it is null.
 */
#include "runtime/model/data/object.hpp"

#include "runtime/bits/container/ttree/error.hpp"

namespace orvan::rt::bits::ttree::detail
{

void* FetchObject(const ObjectTree& objects, const Path& path, const std::type_info& type)
{
    if (void* const object = Resolve(objects, path).payload)
        return object;
    ORVAN_RAISE(PayloadError, "unable to dereference nullptr", diag::MakeTargetInfo(type));
}

} // namespace orvan::rt::bits::ttree::detail

#pragma once

#include "runtime/bits/container/ttree/navigation.hpp"

#include <typeinfo>

// The registry of a process: each component sits at one fixed path, and others find it there by its type.

namespace orvan::rt::bits::ttree
{

/// Where the objects of a type are registered. Each component's header specialises it:
///
///     template <>
///     struct RegistryPath<comm::Router>
///     {
///         static constexpr auto kPath = Tag("Runtime") / "Communication" / "Router";
///     };
template <typename T>
struct RegistryPath;

/// The configuration of the process.
template <>
struct RegistryPath<TagTree>
{
    static constexpr auto kPath = Tag("Runtime") / "Configuration";
};

namespace detail
{

void* FetchObject(const ObjectTree& objects, const Path& path, const std::type_info& type);

} // namespace detail

/// The registered object of a type. Raises NavigationError "path resolution failed" when there is none, and
/// PayloadError "unable to dereference nullptr" for one that was registered as null.
template <typename T>
T& Fetch(const ObjectTree& objects)
{
    return *static_cast<T*>(detail::FetchObject(objects, RegistryPath<T>::kPath, typeid(T)));
}

/// The registered object of a type, or null.
template <typename T>
T* TryFetch(const ObjectTree& objects)
{
    const ObjectTree* const node = Find(objects, RegistryPath<T>::kPath);
    return node ? static_cast<T*>(node->payload) : nullptr;
}

/// Registers an object, which somebody else owns, in place of the one that may be there.
template <typename T>
void Register(ObjectTree& objects, T* object)
{
    Merge(objects, RegistryPath<T>::kPath).payload = object;
}

/// Removes the entry of a type with all below it.
template <typename T>
void Unregister(ObjectTree& objects)
{
    Erase(objects, RegistryPath<T>::kPath);
}

} // namespace orvan::rt::bits::ttree

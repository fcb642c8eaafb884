#pragma once

#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"

#include <chrono>
#include <concepts>
#include <optional>
#include <string>
#include <typeinfo>

// Values in documents. Numbers, flags and names are stored as text and converted on access; bulk data is
// stored as the bytes of an array and used in place, without a copy. What is returned by reference lives in
// the node's payload, until that is replaced.
//
//                 | a node             | its value                                   | when it is missing
//  ---------------|--------------------|---------------------------------------------|-------------------
//  must exist     | Resolve            | Fetch                                       | an error
//  may be missing | Find               | TryFetch (in place), FetchOptional (a copy) | null, nothing
//                 | FindOr             | FetchOr, FetchNameOr                        | the fallback
//  is made        | Merge, DocComposer | MergeAssign, FetchResized                   | created
//
// A tag that several children carry counts as missing, and can't be made. A value that doesn't fit the type
// is an error for Fetch and FetchNameOr, and counts as missing for the others.

namespace orvan::rt::bits::ttree
{

namespace detail
{

template <typename T>
inline constexpr bool kIsArray = false;
template <typename T, typename Tag>
inline constexpr bool kIsArray<Array<T, Tag>> = true;
template <typename T>
inline constexpr bool kIsArrayView = false;
template <typename T, typename Tag>
inline constexpr bool kIsArrayView<ArrayView<const T, Tag>> = true;

/// A document, constant or not.
template <typename Tree>
concept Document = std::same_as<std::remove_const_t<Tree>, TagTree>;

/// What is used in a payload, and not converted from its text.
template <typename T>
concept InPlace = kIsArray<T> || std::is_reference_v<T>;

void CheckArraySize(const TagTree& node, std::size_t elementSize, const std::type_info& element);
void CheckValueSize(const TagTree& node, std::size_t size, const std::type_info& value);
/// The path, if there is one, tells which value it is.
[[noreturn]] void RaiseCoercionFailed(const std::type_info& target, const Path* path);

template <typename T>
T CoercePayload(const TagTree& node, const Path* path = nullptr)
{
    const std::optional<T> value = str::TryCoerce<T>(Text(node));
    if (!value)
        RaiseCoercionFailed(typeid(T), path);
    return *value;
}

} // namespace detail

/// A node's value as T, which also says how it is stored:
///
///     Fetch<Array<Vector3, PositionsTag>>(node)            the payload in place, by reference
///     Fetch<ArrayView<const Vector3, PositionsTag>>(node)  a view of it
///     Fetch<const Matrix&>(node)                           one binary value in place
///     Fetch<float>(node)                                   a number or flag written as text
///     Fetch<const_string>(node)                            a copy of all bytes
///
/// Raises PayloadError when the payload doesn't fit.
template <typename T, detail::Document Tree>
decltype(auto) Fetch(Tree& node)
{
    using Plain = std::remove_cvref_t<T>;
    if constexpr (detail::kIsArray<T>)
    {
        using Element = typename T::value_type;
        static_assert(std::is_trivially_copyable_v<Element>);
        detail::CheckArraySize(node, sizeof(Element), typeid(Element));
        return reinterpret_cast<std::conditional_t<std::is_const_v<Tree>, const T, T>&>(node.payload);
    }
    else if constexpr (detail::kIsArrayView<T>)
    {
        using Element = typename T::value_type;
        detail::CheckArraySize(node, sizeof(Element), typeid(Element));
        const auto* const first = reinterpret_cast<const Element*>(node.payload.data());
        return T(first, node.payload.size() / sizeof(Element));
    }
    else if constexpr (std::is_reference_v<T>)
    {
        static_assert(std::is_trivially_copyable_v<Plain>);
        detail::CheckValueSize(node, sizeof(Plain), typeid(Plain));
        return static_cast<T>(*reinterpret_cast<std::remove_reference_t<T>*>(node.payload.data()));
    }
    else if constexpr (std::same_as<T, const_string>)
    {
        return const_string::Copy(Text(node));
    }
    else
    {
        return detail::CoercePayload<T>(node);
    }
}

template <typename T, detail::Document Tree>
decltype(auto) Fetch(Tree& tree, const Path& path)
{
    if constexpr (std::is_arithmetic_v<T>)
        return detail::CoercePayload<T>(Resolve(tree, path), &path);
    else
        return Fetch<T>(Resolve(tree, path));
}

/// The array or the binary value in a payload, or null when the payload's size doesn't fit it.
template <detail::InPlace T, typename Tree>
auto TryFetch(Tree& node) -> std::remove_reference_t<decltype(Fetch<T>(node))>*
{
    bool fits;
    if constexpr (detail::kIsArray<T>)
        fits = node.payload.size() % sizeof(typename T::value_type) == 0;
    else
        fits = node.payload.size() == sizeof(T);
    return fits ? &Fetch<T>(node) : nullptr;
}

template <detail::InPlace T, typename Tree>
auto TryFetch(Tree& tree, const Path& path) -> decltype(TryFetch<T>(tree))
{
    auto* const node = Find(tree, path);
    return node ? TryFetch<T>(*node) : nullptr;
}

/// The array at a path, made to hold exactly `count` elements. It keeps the first ones of an array that was
/// there; new ones have unspecified values.
template <typename T>
T& FetchResized(TagTree& tree, const Path& path, std::size_t count)
{
    if (T* const array = TryFetch<T>(tree, path))
    {
        array->Resize(count);
        return *array;
    }
    T fresh(count);
    return reinterpret_cast<T&>(Merge(tree, path).payload) = std::move(fresh);
}

/// An optional setting. It is absent, without an error, unless the path leads to one node whose whole text is
/// a value of the type.
template <typename T>
std::optional<T> FetchOptional(const TagTree& tree, const Path& path)
{
    const TagTree* const node = Find(tree, path);
    if (!node)
        return std::nullopt;
    if constexpr (std::same_as<T, const_string>)
        return const_string::Copy(Text(*node));
    else if constexpr (std::same_as<T, std::string>)
        return std::string(Text(*node));
    else
        return str::TryCoerce<T>(Text(*node));
}

template <typename T>
T FetchOr(const TagTree& tree, const Path& path, T fallback)
{
    return FetchOptional<T>(tree, path).value_or(std::move(fallback));
}

/// A setting that is one of a few names. Raises CastError with the phrase for any other text.
template <typename Enum>
struct NamedValue
{
    std::string_view name;
    Enum value;
};

/// The path, if there is one, tells which setting it is.
[[noreturn]] void RaiseUnknownName(std::string_view text, const const_string& phrase,
                                   const Path* path = nullptr);

template <typename Enum, std::size_t Count>
Enum CoerceName(std::string_view text, const NamedValue<Enum> (&names)[Count], const const_string& phrase,
                const Path* path = nullptr)
{
    for (const NamedValue<Enum>& named : names)
    {
        if (named.name == text)
            return named.value;
    }
    RaiseUnknownName(text, phrase, path);
}

template <typename Enum, std::size_t Count>
Enum FetchNameOr(const TagTree& tree, const Path& path, const NamedValue<Enum> (&names)[Count],
                 const const_string& phrase, std::type_identity_t<Enum> fallback)
{
    const TagTree* const node = Find(tree, path);
    return node ? CoerceName(Text(*node), names, phrase, &path) : fallback;
}

/// The sum of a node's children "Nanoseconds" to "Hours", each of which counts as zero when it is no number.
/// A sum out of range is the longest duration of its sign.
template <typename Duration>
Duration FetchDuration(const TagTree& node);
template <>
std::chrono::nanoseconds FetchDuration(const TagTree& node);
/// Each unit is cut to whole milliseconds on its own.
template <>
std::chrono::milliseconds FetchDuration(const TagTree& node);
template <>
std::chrono::duration<float> FetchDuration(const TagTree& node);

/// The node that FetchDuration reads back, with a child for each unit that isn't zero.
TagTree MakeDurationTree(std::chrono::microseconds duration);

/// Makes a value the node's payload: a text or the bytes of an array as they are, a number or flag as text.
/// An array that is moved in hands over its storage. Returns the node.
template <typename Value>
TagTree& Assign(TagTree& node, Value&& value)
{
    using Plain = std::remove_cvref_t<Value>;
    if constexpr (detail::kIsArray<Plain>)
    {
        static_assert(std::is_trivially_copyable_v<typename Plain::value_type>);
        reinterpret_cast<Plain&>(node.payload) = std::forward<Value>(value);
    }
    else if constexpr (std::convertible_to<const Plain&, std::string_view>)
        node.payload = Array<char>(std::string_view(value));
    else
        node.payload = Array<char>(str::Coerce<std::string>(value));
    return node;
}

/// Gets or creates the node at a path and assigns the value to it.
template <typename Value>
TagTree& MergeAssign(TagTree& tree, const Path& path, Value&& value)
{
    return Assign(Merge(tree, path), std::forward<Value>(value));
}

/// A path that knows how the value at its end is stored, so that a schema says both once:
///
///     constexpr auto kPositions = Typed<Array<Vector3>>(Tag("Streams") / "Vertices" / "Positions");
///     Fetch(mesh, kPositions)[0].x = 1;
///
/// The type is one that Fetch takes. Everything that takes a path takes this one too.
template <std::size_t Count, typename T>
struct TypedPath : PathExpr<Count>
{
};

template <typename T, std::size_t Count>
constexpr TypedPath<Count, T> Typed(const PathExpr<Count>& path)
{
    return {path};
}

template <std::size_t Count, typename T, typename Tree>
decltype(auto) Fetch(Tree& tree, const TypedPath<Count, T>& path)
{
    return Fetch<T>(tree, Path(path));
}

template <std::size_t Count, typename T, typename Tree>
auto* TryFetch(Tree& tree, const TypedPath<Count, T>& path)
{
    return TryFetch<T>(tree, Path(path));
}

template <std::size_t Count, typename T>
T& FetchResized(TagTree& tree, const TypedPath<Count, T>& path, std::size_t count)
{
    return FetchResized<T>(tree, Path(path), count);
}

template <std::size_t Count, typename T, typename Value = std::remove_cvref_t<T>>
TagTree& MergeAssign(TagTree& tree, const TypedPath<Count, T>& path, Value&& value)
{
    TagTree& node = Merge(tree, path);
    std::remove_cvref_t<T> stored = std::forward<Value>(value);
    if constexpr (std::is_reference_v<T>)
        return Assign(node, Array<std::remove_cvref_t<T>>{stored});
    else
        return Assign(node, std::move(stored));
}

/// Adds new nodes to a tree, one call after another: DocComposer{tree}("Host", host)("Port", 80). Raises
/// NavigationError for a node that is there already.
class DocComposer
{
public:
    explicit DocComposer(TagTree& tree) noexcept : tree_(tree) {}

    const DocComposer& operator()(const Path& path) const
    {
        Merge(tree_, path, ExtendEmptySource());
        return *this;
    }

    template <typename Value>
    const DocComposer& operator()(const Path& path, Value&& value) const
    {
        if constexpr (std::same_as<std::remove_cvref_t<Value>, TagTree>)
            Merge(tree_, path, std::forward<Value>(value));
        else
            Assign(Merge(tree_, path, ExtendEmptySource()), std::forward<Value>(value));
        return *this;
    }

private:
    TagTree& tree_;
};

} // namespace orvan::rt::bits::ttree

namespace orvan
{

using rt::bits::ttree::DocComposer;
using rt::bits::ttree::NamedValue;
using rt::bits::ttree::Typed;

} // namespace orvan

#include "engine/core/paths.hpp"

namespace
{

/// The place of the dot before the extension, or npos.
std::size_t FindExtension(std::u16string_view path)
{
    const std::size_t dot = path.find_last_of(u"./\\");
    return dot != path.npos && path[dot] == u'.' ? dot : path.npos;
}

} // namespace

FString FPaths::GetExtension(const FString& path)
{
    const std::u16string_view text = path;
    const std::size_t dot = FindExtension(text);
    return dot == text.npos ? FString() : FString(std::u16string(text.substr(dot + 1)));
}

FString FPaths::ChangeExtension(const FString& path, const FString& extension)
{
    const std::u16string_view text = path;
    const std::size_t dot = FindExtension(text);
    if (dot == text.npos)
        return path;
    const FString stem(std::u16string(text.substr(0, dot)));
    return extension.IsEmpty() ? stem : stem + "." + extension;
}

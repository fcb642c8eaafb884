#include "runtime/bits/storage/filesystem/asset_directories.hpp"

#include "runtime/bits/container/ttree/navigation.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"

namespace orvan::rt::bits::fs
{

namespace
{

constexpr auto kParent = ttree::Dotted("Runtime.Filesystem.AssetsDirectory.StoreParentDirectory");
constexpr auto kLocalParent = ttree::Dotted("Runtime.Filesystem.AssetsDirectory.LocalStoreParentDirectory");

boost::filesystem::path ReadPath(const TagTree& configuration, const ttree::Path& key)
{
    const Array<char>& text = ttree::Resolve(configuration, key).payload;
    return CoercePath({text.data(), text.size()});
}

} // namespace

boost::filesystem::path GetStoreDirectory(const TagTree& configuration)
{
    return ReadPath(configuration, kParent) / "store";
}

boost::filesystem::path GetVarDirectory(const TagTree& configuration)
{
    return ReadPath(configuration, kParent) / "var";
}

boost::filesystem::path GetLocalStoreDirectory(const TagTree& configuration)
{
    return ReadPath(configuration, kLocalParent) / "store";
}

boost::filesystem::path GetLocalVarDirectory(const TagTree& configuration)
{
    return ReadPath(configuration, kLocalParent) / "var";
}

} // namespace orvan::rt::bits::fs

/*
 * Creates an asset in its package, marks the package dirty and announces both; null if either
 * can't be made.
 */
#include "Source/Kelvor/system/asset.hpp"

#include "engine/core/paths.hpp"
#include "engine/object/package.hpp"

UObject* orvan::kelvor::MakeAsset(const UClass& type, const FString& path)
{
    // The path without its extension names the package, the extension the object.
    UPackage* const package = CreatePackage(FPaths::ChangeExtension(path, ""));
    if (!package)
        return nullptr;
    package->SetDirtyFlag(true);
    UPackage::PackageMarkedDirtyEvent.Broadcast(*package, true);
    UObject* const asset =
        NewObject(type, package, FName(FPaths::GetExtension(path)), RF_Public | RF_Standalone);
    if (asset)
        IAssetRegistry::AssetCreated(*asset);
    return asset;
}

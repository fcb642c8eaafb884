#pragma once

#include "engine/core/delegate.hpp"
#include "engine/object/object.hpp"

#include <vector>

/// The outermost outer: what an asset's file holds. Its name is its path.
class UPackage : public UObject
{
public:
    static const UClass& StaticClass();

    bool IsDirty() const { return isDirty_; }

    /// Whoever marks a package as changed also broadcasts the event.
    void SetDirtyFlag(bool isDirty) { isDirty_ = isDirty; }

    static inline TMulticastDelegate<UPackage&, bool> PackageMarkedDirtyEvent;

private:
    bool isDirty_ = false;
};

/// The package of a name, which is made when it doesn't exist. Null without a name, and when a test has asked
/// for a failure.
UPackage* CreatePackage(const FString& name);

/// Where objects belong that aren't part of any asset.
UPackage& GetTransientPackage();

/// Knows all assets, also those that were never saved.
struct IAssetRegistry
{
    static inline TMulticastDelegate<UObject&> OnAssetAdded;

    /// Whoever makes an asset announces it here.
    static void AssetCreated(UObject& asset) { OnAssetAdded.Broadcast(asset); }
};

/// An object by its path, such as "/Game/Clothes/Shirt.Shirt", or null. "Default__" before the name of a
/// class finds the object with its defaults.
UObject* FindObject(const FString& path);

#pragma once

#include "engine/object/object.hpp"

namespace orvan::kelvor
{

/// Makes an asset that the editor knows and will offer to save. A path such as "/Game/Clothes/Shirt.Shirt"
/// names its package and, behind the dot, the asset itself, which otherwise gets a name of its own. Null when
/// there can be no such package.
UObject* MakeAsset(const UClass& type, const FString& path);

template <typename T>
T* MakeAsset(const FString& path)
{
    return static_cast<T*>(MakeAsset(T::StaticClass(), path));
}

} // namespace orvan::kelvor

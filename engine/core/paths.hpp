#pragma once

#include "engine/core/text.hpp"

/// The folders of the project that is open, and what can be done to a path without looking at the disk.
struct FPaths
{
    static inline FString projectDir = ".";
    static inline FString projectSavedDir = "Saved";
    static inline FString projectLogDir = "Saved/Logs";
    static inline FString projectUserDir = ".";
    static inline FString projectPluginsDir = "Plugins";

    /// What follows the last dot of the path's last element.
    static FString GetExtension(const FString& path);

    /// Replaces the extension and its dot, or removes them for an empty one. A path without an extension
    /// stays.
    static FString ChangeExtension(const FString& path, const FString& extension);
};

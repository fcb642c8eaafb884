#pragma once

#include "engine/world/world.hpp"

#include <memory>

/// A world that the editor shows, if there is one.
struct FWorldContext
{
    TWeakObjectPtr<UWorld> world;
};

/// What a user has open and selected.
class UEditorEngine
{
public:
    FWorldContext& GetEditorWorldContext() { return editorWorld_; }

    /// A game that is played within the editor: null when there are fewer.
    FWorldContext* GetPIEWorldContext(std::size_t instance = 0)
    {
        return instance < playWorlds.size() ? &playWorlds[instance] : nullptr;
    }

    TArray<FWorldContext> playWorlds;

private:
    FWorldContext editorWorld_;
};

/// Null in a program without an editor.
inline std::unique_ptr<UEditorEngine> GEditor;

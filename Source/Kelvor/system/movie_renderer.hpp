#pragma once

#include "engine/editor/sequencer.hpp"
#include "engine/object/script_delegate.hpp"

using FKelvorRenderMovieDelegate =
    TMulticastScriptDelegate<UMovieSceneSequence*, const TArray<UMovieSceneCinematicShotSection*>&>;

/// Whether the capture has succeeded.
using FKelvorCaptureStoppedDelegate = TScriptDelegate<bool>;

/// A way to render films that a script offers. Whoever wants to render keeps this object: without it the
/// sequencer's entry does nothing.
class UKelvorMovieRendererRegistration : public UObject
{
public:
    static const UClass& StaticClass();

    /// Adds an entry to the sequencer's list; null when the object can't be made.
    static UKelvorMovieRendererRegistration* Register(const FString& displayName);

    /// Removes the entry. Does nothing the second time.
    void Unregister();

    FKelvorRenderMovieDelegate OnRenderMovie;

private:
    FDelegateHandle handle_;
};

namespace orvan::kelvor
{

/// Tells a script when the capture that this call has started stops; never, if none has.
void StartCapture(UMovieSceneCapture* settings, const FKelvorCaptureStoppedDelegate& onStopped);

} // namespace orvan::kelvor

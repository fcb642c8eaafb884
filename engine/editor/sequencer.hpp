#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/module.hpp"
#include "engine/object/object.hpp"

#include <memory>

/// What happens over time, as a film.
class UMovieSceneSequence : public UObject
{
public:
    static const UClass& StaticClass();
};

/// A part of a film that is a sequence of its own.
class UMovieSceneCinematicShotSection : public UObject
{
public:
    static const UClass& StaticClass();
};

/// How a film is to be captured.
class UMovieSceneCapture : public UObject
{
public:
    static const UClass& StaticClass();
};

/// A way to render films, which the sequencer offers to the user.
class IMovieRendererInterface
{
public:
    virtual ~IMovieRendererInterface() = default;

    virtual void RenderMovie(UMovieSceneSequence* sequence,
                             const TArray<UMovieSceneCinematicShotSection*>& sections) = 0;
    virtual FString GetDisplayName() const = 0;
};

/// Loaded as "Sequencer".
class ISequencerModule : public IModuleInterface
{
public:
    FDelegateHandle RegisterMovieRenderer(std::unique_ptr<IMovieRendererInterface> renderer)
    {
        return renderers_.Add(std::move(renderer));
    }

    /// Does nothing once the renderer is gone.
    void UnregisterMovieRenderer(FDelegateHandle handle) { renderers_.Remove(handle); }

    /// What a user can choose from, in the order of registration.
    TArray<FString> GetRendererNames() const;

    /// Renders with the renderer that stands there in the list. It may unregister itself meanwhile.
    void RenderMovie(std::size_t index, UMovieSceneSequence* sequence,
                     const TArray<UMovieSceneCinematicShotSection*>& sections);

private:
    TBindingList<std::shared_ptr<IMovieRendererInterface>> renderers_;
};

/// A capture that is running.
struct FMovieSceneCaptureBase
{
    /// Is told whether it has succeeded.
    TMulticastDelegate<bool> OnCaptureStopped;
};

/// Loaded as "MovieSceneCaptureDialog".
class IMovieSceneCaptureDialogModule : public IModuleInterface
{
public:
    /// Nothing starts without settings, or while another capture is running.
    void StartCapture(UMovieSceneCapture* settings);

    /// Null when nothing is running.
    std::shared_ptr<FMovieSceneCaptureBase> GetCurrentCapture() const { return currentCapture_; }

    /// Ends the capture, as when all is captured or the user cancels it.
    void StopCapture(bool hasSucceeded);

private:
    std::shared_ptr<FMovieSceneCaptureBase> currentCapture_;
};

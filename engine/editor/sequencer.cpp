#include "engine/editor/sequencer.hpp"

#include "engine/object/declare.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/MovieScene", "editor/sequencer"};

} // namespace

const UClass& UMovieSceneSequence::StaticClass()
{
    static const UClass type = declare::Class<UMovieSceneSequence, UObject>(kHeader, "MovieSceneSequence");
    return type;
}

const UClass& UMovieSceneCinematicShotSection::StaticClass()
{
    static const UClass type =
        declare::Class<UMovieSceneCinematicShotSection, UObject>(kHeader, "MovieSceneCinematicShotSection");
    return type;
}

const UClass& UMovieSceneCapture::StaticClass()
{
    static const UClass type = declare::Class<UMovieSceneCapture, UObject>(kHeader, "MovieSceneCapture");
    return type;
}

TArray<FString> ISequencerModule::GetRendererNames() const
{
    TArray<FString> names;
    renderers_.Visit(
        [&](const std::shared_ptr<IMovieRendererInterface>& renderer)
        {
            names.push_back(renderer->GetDisplayName());
            return true;
        });
    return names;
}

void ISequencerModule::RenderMovie(std::size_t index, UMovieSceneSequence* sequence,
                                   const TArray<UMovieSceneCinematicShotSection*>& sections)
{
    renderers_.Visit(
        [&](const std::shared_ptr<IMovieRendererInterface>& renderer)
        {
            if (index-- == 0)
                renderer->RenderMovie(sequence, sections);
            return true;
        });
}

void IMovieSceneCaptureDialogModule::StartCapture(UMovieSceneCapture* settings)
{
    if (IsLive(settings) && !currentCapture_)
        currentCapture_ = std::make_shared<FMovieSceneCaptureBase>();
}

void IMovieSceneCaptureDialogModule::StopCapture(bool hasSucceeded)
{
    if (const auto capture = std::exchange(currentCapture_, nullptr))
        capture->OnCaptureStopped.Broadcast(hasSucceeded);
}

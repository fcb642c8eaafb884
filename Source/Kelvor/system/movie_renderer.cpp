/*
 * Connects scripts with the editor's tools for films, in both directions. Register puts an entry
 * into the sequencer's list, and a request to render goes from that entry to the registration's
 * OnRenderMovie event. The handle that comes back is what Unregister needs later to take the entry
 * out. StartCapture goes the other way: a script starts a capture and hears through a delegate how
 * it ended.
 */
#include "Source/Kelvor/system/movie_renderer.hpp"

#include "engine/object/declare.hpp"

namespace
{

// The sequencer owns this entry, which can outlive the script's object; hence the weak pointer,
// tested before each broadcast.
class FKelvorMovieRenderer : public IMovieRendererInterface
{
public:
    FKelvorMovieRenderer(const FString& displayName, UKelvorMovieRendererRegistration& registration)
        : displayName_(displayName), registration_(&registration)
    {
    }

    void RenderMovie(UMovieSceneSequence* sequence,
                     const TArray<UMovieSceneCinematicShotSection*>& sections) override
    {
        if (registration_)
            registration_->OnRenderMovie.Broadcast(sequence, sections);
    }

    FString GetDisplayName() const override { return displayName_; }

private:
    FString displayName_;
    TWeakObjectPtr<UKelvorMovieRendererRegistration> registration_;
};

ISequencerModule& GetSequencer()
{
    return FModuleManager::LoadModuleChecked<ISequencerModule>("Sequencer");
}

} // namespace

const UClass& UKelvorMovieRendererRegistration::StaticClass()
{
    using namespace declare;
    using Self = UKelvorMovieRendererRegistration;
    static const UClass type =
        Class<Self, UObject>({"/Script/Kelvor", "system/fundamental_260419"},
                             "KelvorMovieRendererRegistration", "Kelvor|Editor")
            .Metadata({{"BlueprintType", "true"}})
            .Signature<FKelvorRenderMovieDelegate>("KelvorRenderMovieDelegate", "sequence, sections")
            .Signature<FKelvorCaptureStoppedDelegate>("KelvorCaptureStoppedDelegate", "success")
            .Function("Unregister", &Self::Unregister, "", Meta("Category", "Kelvor|System"))
            .Property("OnRenderMovie", &Self::OnRenderMovie, CPF_BlueprintAssignable);
    return type;
}

UKelvorMovieRendererRegistration* UKelvorMovieRendererRegistration::Register(const FString& displayName)
{
    // Nothing here keeps a strong reference to the object, so that is up to the caller.
    auto* const registration = NewObject<UKelvorMovieRendererRegistration>(nullptr, {}, RF_Transient);
    if (registration)
        registration->handle_ = GetSequencer().RegisterMovieRenderer(
            std::make_unique<FKelvorMovieRenderer>(displayName, *registration));
    return registration;
}

void UKelvorMovieRendererRegistration::Unregister()
{
    GetSequencer().UnregisterMovieRenderer(handle_);
}

namespace orvan::kelvor
{

void StartCapture(UMovieSceneCapture* settings, const FKelvorCaptureStoppedDelegate& onStopped)
{
    auto& dialog =
        FModuleManager::LoadModuleChecked<IMovieSceneCaptureDialogModule>("MovieSceneCaptureDialog");
    const auto running = dialog.GetCurrentCapture(); // in whose place none may have started
    dialog.StartCapture(settings);
    const auto capture = dialog.GetCurrentCapture();
    // The same capture before and after means that this call has started none, and the script must
    // not hear of another's end. The delegate is captured by value, as the caller's may be gone
    // when the capture stops.
    if (capture && capture != running)
        capture->OnCaptureStopped.Add([onStopped](bool success) { onStopped.Execute(success); });
}

} // namespace orvan::kelvor

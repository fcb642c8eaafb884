#include "samples/studio/editor/show.hpp"

#include "Source/Kelvor/services/messaging.hpp"
#include "Source/Kelvor/services/numeric.hpp"
#include "Source/Kelvor/services/texture.hpp"
#include "engine/object/script_class.hpp"
#include "engine/world/world.hpp"
#include "runtime/bits/os/console.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "samples/studio/drawing.hpp"
#include "samples/studio/mannequin.hpp"
#include "samples/studio/wardrobe.hpp"

#include <boost/filesystem/operations.hpp>

#include <chrono>
#include <cstdio>
#include <stdexcept>
#include <thread>

namespace orvan::studio
{

namespace
{

constexpr double kFrameTime = 1.0 / 30;
/// Between the cloth's vertices, in centimetres.
constexpr float kSpacing = 1.2f;

std::string GetSimulatorAddress(const ObjectTree& objects)
{
    const TagTree& peer = Resolve(Fetch<TagTree>(objects),
                                  Dotted("Runtime.Communication.Tcp.Gateway.Peers") / Nth(0) / "Resolver");
    return std::string(Text(Resolve(peer, "Hostname"))) + ":" + std::string(Text(Resolve(peer, "Port")));
}

/// Tells how far the show is: on a terminal in a line that is written again and again, and elsewhere in a
/// line for each act.
class Progress
{
public:
    ~Progress()
    {
        if (isOnTerminal_ && !act_.empty())
            std::fputc('\n', stderr);
    }

    void Tell(const std::string& act, int percent)
    {
        if (isOnTerminal_)
            std::fprintf(stderr, "\r%-8s %3d %%", act.c_str(), percent);
        else if (act != act_)
            std::fprintf(stderr, "%s\n", act.c_str());
        act_ = act;
    }

private:
    const bool isOnTerminal_ = rt::bits::os::ShowsErrors();
    std::string act_;
};

} // namespace

Show::Show(const boost::filesystem::path& folder) : folder_(folder) {}

FString Show::PathOf(const std::string& name) const
{
    return ToFString((folder_ / name).string());
}

template <typename... Arguments>
void Show::Call(UObject* object, const char* function, Arguments&&... arguments)
{
    EKelvorResult result{};
    CallFunction(object, function, result, std::forward<Arguments>(arguments)...);
    if (result != EKelvorResult::then)
        throw std::runtime_error(std::string(function) + " failed: " + reason_);
}

template <typename T, typename... Arguments>
T* Show::Make(Arguments&&... arguments)
{
    T* const object = NewObject<T>();
    object->AddToRoot();
    Call(object, "Setup", std::forward<Arguments>(arguments)...);
    return object;
}

void Show::Boot(const std::string& configuration)
{
    const UClass& reporterClass =
        FScriptClass("/Game/Reporter.Reporter_C", UObject::StaticClass())
            .Function("Report", [this](UObject&, const FString&, const FString&, const FString& message,
                                       const FString& details, const FString&)
                      { reason_ = rt::diag::AddSubject(ToConstString(message), ToConstString(details)); })
            .Make();
    UObject* const reporter = NewObject(reporterClass);
    reporter->AddToRoot();
    tarsk_ = NewObject<UKelvorTarsk>();
    tarsk_->OnException.Add(reporter, "Report");

    TArray<std::uint8_t> bootstrap;
    CallFunction(UKelvorTarsk::StaticClass(), "MakeBootstrapConfiguration", bootstrap, PathOf("boot.log"),
                 ToFString(configuration));
    Call(tarsk_, "Setup", bootstrap);
    Make<UKelvorMessagingService>(tarsk_);
    WaitForSimulator();
    world_ = &UWorld::CreateWorld(EWorldType::Editor);
    actor_ = world_->SpawnActor<AActor>();
    simulation_ = Make<UKelvorSimulationService>(tarsk_, static_cast<UObject*>(world_));
}

void Show::WaitForSimulator()
{
    bool isConnected = false;
    const ObjectTree& objects = tarsk_->GetFramework()->Objects();
    auto& gateway = Fetch<rt::comm::tcp::TcpGateway>(objects);
    const boost::signals2::scoped_connection connection =
        gateway.PeerConnected().connect([&](const const_string&) { isConnected = true; });
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!isConnected)
    {
        if (std::chrono::steady_clock::now() > deadline)
            throw std::runtime_error("no simulator answers at " + GetSimulatorAddress(objects));
        RunFrame(kFrameTime);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

void Show::Dress(Outfit outfit)
{
    mesh_ = NewObject<USkeletalMeshComponent>(actor_);
    mesh_->skeletalMesh = MakeSkeletalMesh(MakeFigure());
    mesh_->SetBoneTransforms(MakePose(0));
    mesh_->RegisterComponent();
    character_ = Make<UKelvorSkeletalCharacterEntity>(tarsk_, mesh_);
    AddModel(character_, {"Skin"});
    paints_["Skin"] = [](const Vector2&) { return Vector3{0.80f, 0.62f, 0.52f}; };

    const std::vector<Garment> garments = outfit(kSpacing);
    SavePatterns(garments, folder_ / "pattern.svg");
    SaveColors(garments, folder_ / "garment.mtl"); // a mesh file that is written here leaves them as they are
    for (const Garment& garment : garments)
    {
        const std::string& name = garment.design.name;
        boost::filesystem::create_directories(folder_ / name);
        // With the settings that it is loaded with, which allow for more nodes.
        Fetch<rt::DocSerializer>(tarsk_->GetFramework()->Objects())
            .Save(folder_ / name / "mesh0.tbn", MakeGarmentDocument(garment));
        auto* const entity = Make<UKelvorGarmentEntity>(tarsk_, PathOf(name));
        Call(character_, "Snap", entity);

        std::vector<std::string> materials;
        for (std::size_t piece = 0; piece < garment.pieces.size(); ++piece)
        {
            materials.push_back(name + " " + std::to_string(piece));
            paints_[materials.back()] = MakePaint(garment, static_cast<int>(piece));
        }
        AddModel(entity, materials);
    }
}

void Show::AddModel(UObject* entity, const std::vector<std::string>& materials)
{
    auto* const component = NewObject<UKelvorMeshComponent>(actor_);
    for (const std::string& material : materials)
        component->overrideMaterials.push_back(NewObject<UMaterial>(actor_, FName(ToFString(material))));
    // The edges of a garment's pieces follow the pieces, and are of the same materials.
    const TArray<UMaterialInterface*> ofPieces = component->overrideMaterials;
    component->overrideMaterials.insert(component->overrideMaterials.end(), ofPieces.begin(), ofPieces.end());
    component->RegisterComponent();
    models_.push_back({entity, component, {}});
}

/// Brings what an entity looks like now to the render thread.
void Show::Draw(Model& model)
{
    UKelvorDocumentReference* document = nullptr;
    TArray<UKelvorNumericGeometry*> geometries;
    TArray<UKelvorNumericGeometry*> edges;
    if (model.entity == character_)
        Call(model.entity, "Yield", document, geometries);
    else
        Call(model.entity, "Yield", document, geometries, edges);
    geometries.insert(geometries.end(), edges.begin(), edges.end());
    for (std::size_t section = 0; section < geometries.size(); ++section)
    {
        if (section >= model.geometries.size())
            CallFunction<bool>(model.component, "CreateMeshSection", static_cast<std::int32_t>(section),
                               geometries[section]);
        else
            CallFunction<bool>(model.component, "StreamMeshGeometry", geometries[section], true, true, false,
                               false, true);
    }
    model.geometries = geometries;
}

void Show::Take(const std::string& name, int width)
{
    FVector target = models_[0].component->bounds.origin;
    target.z = 86;
    SavePhoto(*world_->scene->GetDrawnFrame(), target, paints_, width, (folder_ / name).string());
}

void Show::Walk(int standingFrames, int walkingFrames)
{
    Call(simulation_, "Start");
    // Two steps, after which everything begins again.
    constexpr int kFilmFrames = 36;
    const int frames = standingFrames + walkingFrames;
    Progress progress;
    for (int frame = 0; frame < frames; ++frame)
    {
        if (frame == standingFrames / 3)
            Call(simulation_, "SelectPhase", "Idle");
        const int walked = std::max(0, frame - standingFrames);
        mesh_->SetBoneTransforms(MakePose(static_cast<float>(walked * kFrameTime)));
        RunFrame(kFrameTime);
        if (!CallFunction<bool>(simulation_, "Running"))
            throw std::runtime_error("the simulation has ended: " + reason_);
        if (frame >= frames - kFilmFrames)
            Take(film_.emplace_back("walk" + std::to_string(frame) + ".png"), 330);
        for (Model& model : models_)
            Draw(model);
        progress.Tell(frame < standingFrames ? "Dressing" : "Walking", (frame + 1) * 100 / frames);
    }
}

void Show::Save()
{
    // The last frame's data is drawn by one that simulates nothing.
    Call(simulation_, "Stop");
    RunFrame(kFrameTime);
    Take("picture.png", 900);
    SaveFilm();
    SaveClothes();
}

void Show::SaveFilm()
{
    auto* const textures = Make<UKelvorTextureService>(tarsk_);
    TArray<UTexture2D*> frames;
    for (const std::string& name : film_)
    {
        EKelvorResult result{};
        FIntPoint size;
        FVector2D resolution;
        frames.push_back(CallFunction<UTexture2D*>(textures, "Read", result, size, resolution, PathOf(name),
                                                   false, "Walk", true, "wrap", false, false));
        boost::filesystem::remove(folder_ / name);
    }
    // Each is shown for three hundredths of a second.
    Call(textures, "WriteFrames", frames, PathOf("walk.gif"), FString(), FString("3"),
         FString("/grctlext/Delay"));
}

void Show::SaveClothes()
{
    std::vector<const TagTree*> documents;
    for (const Model& model : models_)
        if (const auto* const garment = dynamic_cast<UKelvorGarmentEntity*>(model.entity))
            documents.push_back(garment->GetDocument().get());
    UKelvorDocument* const document = kelvor::MakeDocument(*tarsk_, CombineGarments(documents));
    Call(Make<UKelvorNumericService>(tarsk_), "Write", document, PathOf("garment.obj"));
}

void Show::End()
{
    CallFunction(tarsk_, "Release");
}

} // namespace orvan::studio

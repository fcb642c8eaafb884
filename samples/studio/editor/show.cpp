#include "samples/studio/editor/show.hpp"

#include "Source/Kelvor/services/messaging.hpp"
#include "Source/Kelvor/services/numeric.hpp"
#include "engine/object/script_class.hpp"
#include "engine/world/world.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/serializer.hpp"
#include "samples/studio/editor/photo.hpp"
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

} // namespace

Show::Show(const boost::filesystem::path& folder) : folder_(folder) {}

FString Show::PathOf(const char* name) const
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
                                       const FString&, const FString&) { reason_ = ToConstString(message); })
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

void Show::Dress()
{
    mesh_ = NewObject<USkeletalMeshComponent>(actor_);
    mesh_->skeletalMesh = MakeSkeletalMesh(MakeFigure());
    mesh_->SetBoneTransforms(MakePose(0));
    mesh_->RegisterComponent();
    character_ = Make<UKelvorSkeletalCharacterEntity>(tarsk_, mesh_);
    AddModel(character_, "Skin", 1);

    const TagTree documents[] = {MakeGarmentDocument(MakeBlouse(kSpacing)),
                                 MakeGarmentDocument(MakeSkirt(kSpacing))};
    SavePatterns(documents, folder_ / "pattern.svg");
    const char* const names[] = {"Blouse", "Skirt"};
    for (std::size_t index = 0; index < std::size(names); ++index)
    {
        boost::filesystem::create_directories(folder_ / names[index]);
        rt::SaveDocument(folder_ / names[index] / "mesh0.tbn", documents[index]);
        auto* const garment = Make<UKelvorGarmentEntity>(tarsk_, PathOf(names[index]));
        Call(character_, "Snap", garment);
        AddModel(garment, names[index], 4);
    }
}

void Show::AddModel(UObject* entity, const char* material, int sections)
{
    auto* const component = NewObject<UKelvorMeshComponent>(actor_);
    component->overrideMaterials.assign(static_cast<std::size_t>(sections),
                                        NewObject<UMaterial>(actor_, FName(material)));
    component->RegisterComponent();
    models_.push_back({entity, component, {}});
}

/// Brings what an entity looks like now to the render thread.
void Show::Draw(Model& model)
{
    UKelvorDocumentReference* document = nullptr;
    TArray<UKelvorNumericGeometry*> geometries;
    Call(model.entity, "Yield", document, geometries);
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

void Show::Walk(int standingFrames, int walkingFrames)
{
    Call(simulation_, "Start");
    const int frames = standingFrames + walkingFrames;
    for (int frame = 0; frame < frames; ++frame)
    {
        if (frame == standingFrames / 3)
            Call(simulation_, "SelectPhase", "Idle");
        const int walked = std::max(0, frame - standingFrames);
        mesh_->SetBoneTransforms(MakePose(static_cast<float>(walked * kFrameTime)));
        RunFrame(kFrameTime);
        if (!CallFunction<bool>(simulation_, "Running"))
            throw std::runtime_error("the simulation has ended: " + reason_);
        for (Model& model : models_)
            Draw(model);
        std::fprintf(stderr, "\r%s %3d %%", frame < standingFrames ? "Dressing" : "Walking ",
                     (frame + 1) * 100 / frames);
    }
    std::fputc('\n', stderr);
}

void Show::Save()
{
    // The last frame's data is drawn by one that simulates nothing.
    Call(simulation_, "Stop");
    RunFrame(kFrameTime);
    FVector target = models_[0].component->bounds.origin;
    target.z = 86;
    SavePhoto(*world_->scene->GetDrawnFrame(), target, (folder_ / "picture.png").string());

    TArray<UKelvorNumericGeometry*> clothes;
    for (std::size_t garment = 1; garment < models_.size(); ++garment)
        clothes.insert(clothes.end(), models_[garment].geometries.begin(), models_[garment].geometries.end());
    auto* const numeric = Make<UKelvorNumericService>(tarsk_);
    EKelvorResult result{};
    auto* const document = CallFunction<UKelvorDocument*>(numeric, "Construe", result, clothes);
    Call(numeric, "Write", document, PathOf("garment.obj"));
}

void Show::End()
{
    CallFunction(tarsk_, "Release");
}

} // namespace orvan::studio

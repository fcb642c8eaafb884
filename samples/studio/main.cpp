// An editor without windows, in which a character walks in clothes that another process simulates.

#include "Source/Kelvor/entities/character.hpp"
#include "Source/Kelvor/kelvor_module.hpp"
#include "Source/Kelvor/services/messaging.hpp"
#include "Source/Kelvor/services/numeric.hpp"
#include "engine/core/module.hpp"
#include "engine/core/paths.hpp"
#include "engine/object/script_class.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"
#include "numeric/geometry/schema.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/serializer.hpp"
#include "samples/studio/mannequin.hpp"
#include "samples/studio/picture.hpp"
#include "samples/studio/wardrobe.hpp"

#include <boost/filesystem/operations.hpp>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <iostream>
#include <thread>

namespace orvan::studio
{

namespace
{

constexpr double kFrameTime = 1.0 / 30;
constexpr float kSpacing = 1.2f; // of the cloth's vertices, in centimetres

/// What a script would do in the editor: each step is a call by name, and a failure ends it all.
class Script
{
public:
    explicit Script(const boost::filesystem::path& folder) : folder_(folder) {}

    void Boot(const char* configuration)
    {
        tarsk_ = NewObject<UKelvorTarsk>();
        tarsk_->AddToRoot();
        const UClass& reporter =
            FScriptClass("/Game/Reporter.Reporter_C", UObject::StaticClass())
                .Function("Report",
                          [this](UObject&, const FString&, const FString&, const FString& message,
                                 const FString& details, const FString&) {
                              reason_ = std::string(ToConstString(message)) + "\n" +
                                        std::string(ToConstString(details));
                          })
                .Make();
        reporter_ = NewObject(reporter);
        reporter_->AddToRoot();
        tarsk_->OnException.Add(reporter_, "Report");

        TArray<std::uint8_t> bootstrap;
        CallFunction(UKelvorTarsk::StaticClass(), "MakeBootstrapConfiguration", bootstrap,
                     PathOf("studio-boot.log"), ToFString(configuration));
        Call(tarsk_, "Setup", bootstrap);
        Make<UKelvorMessagingService>("Setup", tarsk_);
        WaitForSimulator();
        world_ = &UWorld::CreateWorld(EWorldType::Editor);
        simulation_ = Make<UKelvorSimulationService>("Setup", tarsk_, static_cast<UObject*>(world_));
    }

    void Dress()
    {
        AActor* const actor = world_->SpawnActor<AActor>();
        mesh_ = NewObject<USkeletalMeshComponent>(actor);
        mesh_->skeletalMesh = MakeSkeletalMesh(MakeFigure());
        mesh_->SetBoneTransforms(MakePose(0));
        mesh_->RegisterComponent();
        character_ = Make<UKelvorSkeletalCharacterEntity>("Setup", tarsk_, mesh_);

        const TagTree documents[] = {MakeGarmentDocument(MakeBlouse(kSpacing)),
                                     MakeGarmentDocument(MakeSkirt(kSpacing))};
        SavePatterns(documents, folder_ / "pattern.svg");
        for (const auto& [name, document] :
             {std::pair("blouse", &documents[0]), std::pair("skirt", &documents[1])})
        {
            const boost::filesystem::path folder = folder_ / name;
            boost::filesystem::create_directories(folder);
            rt::SaveDocument(folder / "mesh0.tbn", *document);
            garments_.push_back(Make<UKelvorGarmentEntity>("Setup", tarsk_, PathOf(name)));
            Call(character_, "Snap", garments_.back());
        }
    }

    /// Lets the character stand, then walk.
    void Run(int standing, int walking)
    {
        Call(simulation_, "Start");
        for (int frame = 0; frame < standing + walking; ++frame)
        {
            if (frame == standing / 3)
                Call(simulation_, "SelectPhase", FString("Idle"));
            const int steps = std::max(0, frame - standing);
            mesh_->SetBoneTransforms(MakePose(static_cast<float>(steps * kFrameTime)));
            RunFrame(kFrameTime);
            if (!CallFunction<bool>(simulation_, "Running"))
                throw std::runtime_error("the simulation has ended: " + reason_);
            std::fprintf(stderr, "\r%s %3d %%", frame < standing ? "Dressing" : "Walking ",
                         (frame + 1) * 100 / (standing + walking));
        }
        std::fputs("\n", stderr);
    }

    void TakePicture()
    {
        TArray<UKelvorNumericGeometry*> all;
        const auto yield = [&](UObject* entity, auto&... more)
        {
            UKelvorDocumentReference* document = nullptr;
            TArray<UKelvorNumericGeometry*> geometries;
            Call(entity, "Yield", document, geometries, more...);
            all.insert(all.end(), geometries.begin(), geometries.end());
        };
        yield(character_);
        TArray<UKelvorNumericGeometry*> boundaries;
        for (UKelvorGarmentEntity* const garment : garments_)
            yield(garment, boundaries);

        std::vector<std::vector<Vector3>> positions, normals;
        std::vector<Model> models;
        positions.reserve(all.size());
        normals.reserve(all.size());
        Vector3 target{};
        for (std::size_t index = 0; index < all.size(); ++index)
        {
            const kelvor::GeometryView view(*all[index]);
            positions.emplace_back();
            normals.emplace_back();
            std::ranges::transform(view.vertices, std::back_inserter(positions.back()),
                                   numeric::geometry::SwapAxes);
            std::ranges::transform(view.normals, std::back_inserter(normals.back()),
                                   numeric::geometry::SwapAxes);
            if (index == 0)
            {
                const FVector& origin = all[0]->bounds.origin;
                target = {static_cast<float>(origin.x), 88, static_cast<float>(origin.y)};
            }
            const Vector3 color = index == 0  ? Vector3{0.8f, 0.62f, 0.52f}
                                  : index < 5 ? Vector3{0.85f, 0.85f, 0.9f}
                                              : Vector3{0.25f, 0.35f, 0.6f};
            models.push_back({.positions = positions.back(),
                              .triangles = view.triangles,
                              .normals = normals.back(),
                              .texture = [color](const Vector2&) { return color; }});
        }
        Picture picture(900, 1200);
        const Camera camera{target + Vector3{280, 40, 420}, target, 0.4f};
        picture.Draw({0, 0, 900, 1200}, camera, models);
        picture.Save((folder_ / "picture.png").string());
    }

    void End()
    {
        Call(simulation_, "Stop");
        CallFunction(tarsk_, "Release");
    }

private:
    void WaitForSimulator()
    {
        bool isConnected = false;
        auto& gateway = Fetch<rt::comm::tcp::TcpGateway>(tarsk_->GetFramework()->Objects());
        gateway.PeerConnected().connect([&](const const_string&) { isConnected = true; });
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!isConnected)
        {
            if (std::chrono::steady_clock::now() > deadline)
                throw std::runtime_error("the process that simulates can't be reached");
            RunFrame(kFrameTime);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    FString PathOf(const char* name) const { return ToFString((folder_ / name).string()); }

    template <typename... Arguments>
    void Call(UObject* object, const char* function, Arguments&&... arguments)
    {
        EKelvorResult result{};
        CallFunction(object, function, result, std::forward<Arguments>(arguments)...);
        if (result != EKelvorResult::then)
            throw std::runtime_error(std::string(function) + " failed: " + reason_);
    }

    template <typename T, typename... Arguments>
    T* Make(const char* setup, Arguments&&... arguments)
    {
        T* const object = NewObject<T>();
        object->AddToRoot();
        Call(object, setup, std::forward<Arguments>(arguments)...);
        return object;
    }

    const boost::filesystem::path folder_;
    std::string reason_;
    UObject* reporter_ = nullptr;
    UKelvorTarsk* tarsk_ = nullptr;
    UWorld* world_ = nullptr;
    UKelvorSimulationService* simulation_ = nullptr;
    USkeletalMeshComponent* mesh_ = nullptr;
    UKelvorSkeletalCharacterEntity* character_ = nullptr;
    std::vector<UKelvorGarmentEntity*> garments_;
};

} // namespace

} // namespace orvan::studio

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 3)
    {
        std::cerr << "usage: editor CONFIGURATION FOLDER\n";
        return 2;
    }
    try
    {
        const auto start = std::chrono::steady_clock::now();
        const auto lap = [&](const char* what)
        {
            std::cerr << what << " "
                      << std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count()
                      << " s\n";
        };
        const boost::filesystem::path folder = boost::filesystem::absolute(arguments[2]);
        FPaths::projectUserDir = FPaths::projectLogDir = ToFString(folder.string());
        const std::unique_ptr<IModuleInterface> module(InitializeModule());
        module->StartupModule();
        FCoreDelegates::OnPostEngineInit.Broadcast();
        orvan::studio::Script script(folder);
        script.Boot(arguments[1]);
        lap("boot");
        script.Dress();
        lap("dress");
        script.Run(60, 60);
        lap("run");
        script.TakePicture();
        script.End();
        lap("end");
        return 0;
    }
    catch (const std::exception& error)
    {
        std::cerr << "editor: " << error.what() << '\n';
    }
    return 1;
}

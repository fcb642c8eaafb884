#pragma once

#include "Source/Kelvor/entities/character.hpp"
#include "Source/Kelvor/system/mesh.hpp"
#include "samples/studio/editor/photo.hpp"
#include "samples/studio/outfit.hpp"

#include <boost/filesystem/path.hpp>

#include <string>
#include <vector>

namespace orvan::studio
{

/// What scripts do in the editor to let a character walk in clothes. Every step is made of calls by name.
/// Functions raise a std::runtime_error with the reason when a call has failed.
class Show
{
public:
    /// Files go to the folder.
    explicit Show(const boost::filesystem::path& folder);

    /// Boots the module, and waits for the process that simulates.
    void Boot(const std::string& configuration);
    void Dress(Outfit outfit);

    /// Lets the character stand for some frames, and then walk.
    void Walk(int standingFrames, int walkingFrames);

    /// Saves the walk as a moving picture, and the last frame: a picture, and the clothes as they are.
    void Save();
    void End();

private:
    /// Something that is drawn, section by section, in a component of its own.
    struct Model
    {
        UObject* entity;
        UKelvorMeshComponent* component;
        TArray<UKelvorNumericGeometry*> geometries;
    };

    FString PathOf(const std::string& name) const;
    template <typename... Arguments>
    void Call(UObject* object, const char* function, Arguments&&... arguments);
    template <typename T, typename... Arguments>
    T* Make(Arguments&&... arguments);
    void WaitForSimulator();
    /// Each section has a material, by its name.
    void AddModel(UObject* entity, const std::vector<std::string>& materials);
    void Draw(Model& model);
    /// Takes a picture of the last frame that was drawn.
    void Take(const std::string& name, int width);
    void SaveFilm();
    void SaveClothes();

    const boost::filesystem::path folder_;
    std::string reason_; // of the last failure
    UKelvorTarsk* tarsk_ = nullptr;
    UWorld* world_ = nullptr;
    AActor* actor_ = nullptr;
    UKelvorSimulationService* simulation_ = nullptr;
    USkeletalMeshComponent* mesh_ = nullptr;
    UKelvorSkeletalCharacterEntity* character_ = nullptr;
    std::vector<Model> models_;
    Paints paints_;
    std::vector<std::string> film_; // names of files
};

} // namespace orvan::studio

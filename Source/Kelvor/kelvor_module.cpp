/*
 * Registers the module's classes with the engine and passes one engine event on to a function
 * library. InitializeModule registers first and then creates the module, so the classes are known
 * before StartupModule can run. StartupModule only subscribes; the library is looked up when the
 * event comes.
 */
#include "Source/Kelvor/kelvor_module.hpp"

#include "Source/Kelvor/entities/character.hpp"
#include "Source/Kelvor/entities/garment.hpp"
#include "Source/Kelvor/entities/solid.hpp"
#include "Source/Kelvor/services/document.hpp"
#include "Source/Kelvor/services/filesystem.hpp"
#include "Source/Kelvor/services/geometry_cache_composer.hpp"
#include "Source/Kelvor/services/messaging.hpp"
#include "Source/Kelvor/services/numeric.hpp"
#include "Source/Kelvor/services/numeric_geometry.hpp"
#include "Source/Kelvor/services/simulation.hpp"
#include "Source/Kelvor/services/texture.hpp"
#include "Source/Kelvor/system/fundamental_library.hpp"
#include "Source/Kelvor/system/mesh.hpp"
#include "Source/Kelvor/system/scripted_component.hpp"
#include "Source/Kelvor/system/tarsk.hpp"
#include "Source/Kelvor/system/viewport.hpp"
#include "Source/Kelvor/system/world_object.hpp"
#include "engine/object/package.hpp"

namespace
{

void TellFunctionLibrary()
{
    orvan::kelvor::Try(
        []
        {
            // The function is found by name at run time. If the library or the function isn't
            // there, nothing is called and nothing is raised.
            const FName function = "OnPostEngineInit";
            UObject* const library = FindObject(
                "/Pellam/devorareda/Private/PellamFunctionsLibrary.Default__PellamFunctionsLibrary_C");
            if (library && library->GetClass().FindFunction(function))
                CallFunction(library, function);
        });
}

} // namespace

void FKelvorModule::StartupModule()
{
    // The handler is a free function, so it doesn't depend on the life of the module object.
    FCoreDelegates::OnPostEngineInit.Add(TellFunctionLibrary);
}

IModuleInterface* InitializeModule()
{
    orvan::kelvor::RegisterClasses();
    return new FKelvorModule();
}

void orvan::kelvor::RegisterClasses()
{
    // The results are dropped, as the calls are made for their effect: a class such as
    // UKelvorSolidEntity builds its description on the first call. The list is sorted by name and
    // not by inheritance, so UKelvorDocument comes before its base UKelvorDocumentReference. A new
    // class needs its own line here.
    AKelvorActor::StaticClass();
    UGeometryCacheComposer::StaticClass();
    UKelvorActorComponent::StaticClass();
    UKelvorAdjointMeshComponent::StaticClass();
    UKelvorAttachedObject::StaticClass();
    UKelvorCharacterEntity::StaticClass();
    UKelvorCustomLayout::StaticClass();
    UKelvorDetachedObject::StaticClass();
    UKelvorDocument::StaticClass();
    UKelvorDocumentReference::StaticClass();
    UKelvorDocumentService::StaticClass();
    UKelvorFilesystemService::StaticClass();
    UKelvorFilesystemWatcher::StaticClass();
    UKelvorFundamentalLibrary::StaticClass();
    UKelvorGarmentEntity::StaticClass();
    UKelvorIdentityScalingRule::StaticClass();
    UKelvorMeshComponent::StaticClass();
    UKelvorMessagingService::StaticClass();
    UKelvorMovieRendererRegistration::StaticClass();
    UKelvorNumericGeometry::StaticClass();
    UKelvorNumericService::StaticClass();
    UKelvorSceneComponent::StaticClass();
    UKelvorSimulationEntity::StaticClass();
    UKelvorSimulationService::StaticClass();
    UKelvorSkeletalCharacterEntity::StaticClass();
    UKelvorSkeletalMeshComponent::StaticClass();
    UKelvorSolidEntity::StaticClass();
    UKelvorTarsk::StaticClass();
    UKelvorTarskBase::StaticClass();
    UKelvorTextureService::StaticClass();
    UKelvorViewportClient::StaticClass();
}

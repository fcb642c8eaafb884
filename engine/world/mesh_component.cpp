#include "engine/world/mesh_component.hpp"

#include "engine/object/declare.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "world/mesh_component"};

} // namespace

const UClass& UMaterialInterface::StaticClass()
{
    static const UClass type =
        declare::Class<UMaterialInterface, UObject>(kHeader, "MaterialInterface").Flags(CLASS_Abstract);
    return type;
}

const UClass& UMaterial::StaticClass()
{
    static const UClass type = declare::Class<UMaterial, UMaterialInterface>(kHeader, "Material");
    return type;
}

UMaterial& UMaterial::GetDefaultMaterial()
{
    static UMaterial& material = []() -> UMaterial&
    {
        UMaterial& made = *NewObject<UMaterial>(nullptr, "DefaultMaterial");
        made.AddToRoot();
        return made;
    }();
    return material;
}

const UClass& UPrimitiveComponent::StaticClass()
{
    static const UClass type =
        declare::Class<UPrimitiveComponent, USceneComponent>(kHeader, "PrimitiveComponent")
            .Flags(CLASS_Abstract | CLASS_Config | CLASS_DefaultToInstanced)
            .Property("BoundsScale", &UPrimitiveComponent::boundsScale, CPF_Edit);
    return type;
}

bool UPrimitiveComponent::LineTraceComponent(FHitResult& hit, const FVector&, const FVector&)
{
    hit = {};
    return false;
}

const UClass& UMeshComponent::StaticClass()
{
    static const UClass type =
        declare::Class<UMeshComponent, UPrimitiveComponent>(kHeader, "MeshComponent")
            .Flags(CLASS_Abstract | CLASS_Config | CLASS_DefaultToInstanced)
            .Property("OverrideMaterials", &UMeshComponent::overrideMaterials, CPF_Edit);
    return type;
}

UMaterialInterface* UMeshComponent::GetMaterial(std::int32_t index) const
{
    return index >= 0 && index < GetNumOverrideMaterials() ? overrideMaterials[index] : nullptr;
}

void UMeshComponent::GetUsedMaterials(TArray<UMaterialInterface*>& materials, bool) const
{
    for (std::int32_t index = 0; index < GetNumMaterials(); ++index)
    {
        if (UMaterialInterface* const material = GetMaterial(index))
            materials.push_back(material);
    }
}

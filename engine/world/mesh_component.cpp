/*
 * Connects components in the world with the proxies that stand for them in a scene. A component
 * that changes is only marked; SendRenderUpdates later turns its marks into either a new proxy or
 * a transform update. Proxies are made and replaced here but deleted by a render command, and each
 * belongs to the scene in scene_, so it has to go before scene_ changes. Mesh components also sum
 * up their materials, with the default one standing in where there are none.
 */
#include "engine/world/mesh_component.hpp"

#include "engine/core/log.hpp"
#include "engine/object/declare.hpp"
#include "engine/render/command.hpp"
#include "engine/render/scene_proxy.hpp"
#include "engine/world/world.hpp"
#include "runtime/bits/container/string/format.hpp"

using orvan::rt::bits::str::CoerceFmt;

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "world/mesh_component"};

FRenderCommand updateTransform("UpdatePrimitiveTransform");
FRenderCommand destroyProxy("DestroyPrimitiveSceneProxy");

/// Those with a mark, each once.
std::vector<TWeakObjectPtr<UPrimitiveComponent>> markedComponents;

UMaterial& MakeMaterial(const char* name)
{
    UMaterial& material = *NewObject<UMaterial>(nullptr, name);
    // Keeps the material from being collected, as the static references to it are nothing that the
    // collector follows.
    material.AddToRoot();
    return material;
}

} // namespace

const UClass& UMaterialInterface::StaticClass()
{
    static const UClass type =
        declare::Class<UMaterialInterface, UObject>(kHeader, "MaterialInterface").Flags(CLASS_Abstract);
    return type;
}

UMaterialInterface::UMaterialInterface()
    : renderProxy_(std::make_shared<FMaterialRenderProxy>(FMaterialRenderProxy{this, {}}))
{
}

const UClass& UMaterial::StaticClass()
{
    static const UClass type = declare::Class<UMaterial, UMaterialInterface>(kHeader, "Material");
    return type;
}

UMaterial& UMaterial::GetDefaultMaterial()
{
    static UMaterial& material = MakeMaterial("DefaultMaterial");
    return material;
}

UMaterial& UMaterial::GetWireframeMaterial()
{
    static UMaterial& material = MakeMaterial("WireframeMaterial");
    return material;
}

const UClass& UPrimitiveComponent::StaticClass()
{
    static const UClass type =
        declare::Class<UPrimitiveComponent, USceneComponent>(kHeader, "PrimitiveComponent")
            .Flags(CLASS_Abstract)
            .Property("BoundsScale", &UPrimitiveComponent::boundsScale, CPF_Edit);
    return type;
}

bool UPrimitiveComponent::LineTraceComponent(FHitResult& hit, const FVector&, const FVector&)
{
    hit = {};
    return false;
}

std::unique_ptr<FPrimitiveSceneProxy> UPrimitiveComponent::CreateSceneProxy()
{
    return nullptr;
}

void UPrimitiveComponent::OnRegister()
{
    USceneComponent::OnRegister();
    // Takes the proxy out of the old scene while scene_ still points there.
    DestroySceneProxy();
    const UWorld* const world = GetWorld();
    scene_ = world ? world->scene : nullptr;
    UpdateBounds();
    MarkRenderStateDirty();
}

void UPrimitiveComponent::OnUnregister()
{
    DestroySceneProxy();
    scene_ = nullptr;
    // The component may still be listed in markedComponents; without flags, SendRenderUpdate does
    // nothing for it.
    isRenderStateDirty_ = isRenderTransformDirty_ = false;
    USceneComponent::OnUnregister();
}

void UPrimitiveComponent::Mark(bool& isDirty)
{
    if (!IsRegistered())
        return;
    // Tests both flags before either is set, so a component that changes its state and then moves
    // is listed once, with both flags true.
    if (!isRenderStateDirty_ && !isRenderTransformDirty_)
        markedComponents.emplace_back(this);
    isDirty = true;
}

void UPrimitiveComponent::SendRenderUpdates()
{
    // Empties the list first, so that marks set during the loop go to a new list for the next call
    // and don't disturb this one.
    for (const TWeakObjectPtr<UPrimitiveComponent>& component : std::exchange(markedComponents, {}))
    {
        if (!component)
            continue;
        Guard([&] { return CoerceFmt("{}: its scene proxy", component->GetFullName()); },
              [&] { component->SendRenderUpdate(); });
    }
}

void UPrimitiveComponent::SendRenderUpdate()
{
    // Cleared before the work, which may raise: a flag left true would keep Mark from listing the
    // component again.
    const bool needsProxy = std::exchange(isRenderStateDirty_, false);
    const bool hasMoved = std::exchange(isRenderTransformDirty_, false);
    if (needsProxy)
    {
        DestroySceneProxy();
        // Without a scene there is no proxy. The raw pointer owns it from here until
        // DestroySceneProxy.
        sceneProxy_ = scene_ ? CreateSceneProxy().release() : nullptr;
        if (sceneProxy_)
            scene_->AddPrimitive(*sceneProxy_);
    }
    else if (hasMoved && sceneProxy_)
    {
        // Copies the values now, since the command may run when the component has already changed
        // or is gone.
        updateTransform.Enqueue([proxy = sceneProxy_, transform = GetComponentTransform(), world = bounds,
                                 local = CalcBounds({})](FRHICommandList&)
                                { proxy->SetTransform(transform, world, local); });
    }
}

void UPrimitiveComponent::DestroySceneProxy()
{
    FPrimitiveSceneProxy* const proxy = std::exchange(sceneProxy_, nullptr);
    if (!proxy)
        return;
    scene_->RemovePrimitive(*proxy);
    // Queued behind earlier commands that may still use the proxy, such as a transform update.
    destroyProxy.Enqueue([proxy](FRHICommandList&) { delete proxy; });
}

const UClass& UMeshComponent::StaticClass()
{
    static const UClass type =
        declare::Class<UMeshComponent, UPrimitiveComponent>(kHeader, "MeshComponent")
            .Flags(CLASS_Abstract)
            .Property("OverrideMaterials", &UMeshComponent::overrideMaterials, CPF_Edit);
    return type;
}

UMaterialInterface* UMeshComponent::GetMaterial(std::int32_t index) const
{
    return index >= 0 && index < GetNumOverrideMaterials() ? overrideMaterials[index] : nullptr;
}

void UMeshComponent::GetUsedMaterials(TArray<UMaterialInterface*>& materials, bool) const
{
    // Appends to what the caller passed in. Slots without a material are skipped, and a material
    // in two slots appears twice.
    for (std::int32_t index = 0; index < GetNumMaterials(); ++index)
    {
        if (UMaterialInterface* const material = GetMaterial(index))
            materials.push_back(material);
    }
}

FMaterialRelevance UMeshComponent::GetMaterialRelevance() const
{
    TArray<UMaterialInterface*> materials;
    GetUsedMaterials(materials, false);
    if (materials.empty())
        return UMaterial::GetDefaultMaterial().relevance;
    // Starts from false because |= can't take back a true. A single opaque material among several
    // is enough to make the sum opaque.
    FMaterialRelevance sum{.isOpaque = false};
    for (const UMaterialInterface* const material : materials)
    {
        sum.isOpaque |= material->relevance.isOpaque;
        sum.disablesDepthTest |= material->relevance.disablesDepthTest;
    }
    return sum;
}

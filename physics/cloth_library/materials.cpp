/*
 * Lets a caller read and change the properties of a body, switch its simulation and collisions,
 * and set how pairs of layers collide. Work on a body goes through At(material) inside Try, and
 * what Try returns is the caller's status. Layer states are kept in layers_ and reach the cloths
 * through ArrangeLayers.
 */
#include "physics/cloth_library/library.hpp"

namespace orvan::physics::rir
{

Status Library::QV_ClearMaterialProperties(MaterialProperties& properties)
{
    properties = {};
    return kSuccess;
}

Status Library::QV_GetMaterialProperties(unsigned material, MaterialProperties& properties)
{
    return Try([&] { properties = At(material).GetState().properties; });
}

Status Library::QV_SetMaterialProperties(unsigned material, const MaterialProperties& properties)
{
    return Try(
        [&]
        {
            RestoredBody& body = At(material);
            // All checks come before the first change, so refused properties leave both the body
            // and its connections as they were.
            for (const MaterialProperty& property : kMaterialProperties)
                CheckNumbers(std::span(&(properties.*property.member), 1));
            Check(properties.bodyType == body.GetState().properties.bodyType, "body type can't change");
            body.SetProperties(properties);
            // Each list holds connections with a stiffness of their own, so both are rewritten.
            // Every kind but kStretch takes the bending stiffness.
            for (auto* const connections : {&bonds_[material].all, &bonds_[material].applied})
                for (Connection& connection : *connections)
                    connection.stiffness = connection.kind == Connection::kStretch
                                               ? properties.stretchStiffness
                                               : properties.bendingStiffness;
        });
}

Status Library::QV_EnableSimulation(unsigned material, bool isOn)
{
    return Try([&] { At(material).EnableSimulation(isOn); });
}

Status Library::QV_EnableCollision(unsigned material, bool isOn)
{
    return Try([&] { At(material).GetShape().EnableCollisions(isOn); });
}

Status Library::QV_EnableSelfCollision(unsigned material, bool isOn)
{
    return Try(
        [&]
        {
            // Nothing else can reach itself.
            if (solver::Cloth* const cloth = At(material).GetCloth())
                cloth->EnableSelfCollisions(isOn);
        });
}

Status Library::QV_GetCollisionGlobal(unsigned layer, unsigned other, CollisionState& state)
{
    return Try([&] { state = layers_.Get(layer, other); });
}

Status Library::QV_SetCollisionGlobal(unsigned layer, unsigned other, const CollisionState& state)
{
    return Try(
        [&]
        {
            layers_.Set(layer, other, state);
            // Before the first arrangement a state is only stored, and
            // QV_EnableCollisionFromCollisionState applies it later.
            if (layers_.AreArranged())
                ArrangeLayers();
        });
}

Status Library::QV_EnableCollisionFromCollisionState()
{
    return Try([&] { ArrangeLayers(); });
}

void Library::ArrangeLayers()
{
    // One entry for each body, null where it isn't cloth, so that an index here is also the body's
    // number in numbering_.
    std::vector<solver::Cloth*> cloths(bodies_.size());
    std::ranges::transform(bodies_, cloths.begin(), &RestoredBody::GetCloth);
    layers_.Arrange(cloths, numbering_);
}

Status Library::QV_FreezeMaterial(unsigned material)
{
    return Try([&] { At(material).Stop(); });
}

} // namespace orvan::physics::rir

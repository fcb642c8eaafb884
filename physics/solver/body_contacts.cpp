#include "physics/solver/body_contacts.hpp"

#include "physics/solver/tuning.hpp"

namespace orvan::physics::solver
{

namespace
{

/// The part of a contact with a sharp edge, which may be anywhere on the body.
constexpr std::size_t kEdges = -1;

constexpr float kReach = 3;
/// What a vertex may gain on its way, and its distance from the body.
constexpr float kRoom = 1;

/// What a vertex slides along, and how far that has moved in the sub-step.
struct Obstacle
{
    Lanes normal;
    Lanes motion;
    /// How deep a vertex is pressed into it at most, as far as friction counts.
    float mostPressed = std::numeric_limits<float>::infinity();
};

/// Pushes a vertex out of an obstacle. This doesn't make it any faster than the obstacle is, or cloth would
/// jump off what it has only come too near to.
void Push(Particle& particle, float distance, const Obstacle& obstacle, const Material& material)
{
    const auto& [normal, motion, mostPressed] = obstacle;
    const float leaving = Dot(particle.position - particle.previous - motion, normal);
    const float gained = leaving + distance - std::max(leaving, 0.0f);
    if (gained > 0)
        particle.previous += normal * gained;
    particle.position += normal * distance;

    Lanes slip = WithoutMass(particle.position - particle.previous - motion);
    slip -= normal * Dot(slip, normal);
    const float length = Length(slip);
    if (length < 1e-9f)
        return;
    const float pressed = std::min(distance, mostPressed);
    const float held = length < material.staticFriction * pressed
                           ? 1
                           : std::min(1.0f, material.dynamicFriction * pressed / length);
    particle.position -= slip * held;
}

/// Pushes a vertex out of the room around a table's edge, along the normal of the face below. Straight away
/// from the edge, the steep sides of this room would catch what slides. Returns how far.
float PushOffRim(Particle& particle, float room, Lanes point, const Obstacle& face, Material material)
{
    const Lanes way = particle.position - point;
    const float missing = room * room - Dot(way, way);
    if (missing <= 0)
        return 0;
    const float height = Dot(way, face.normal);
    const float distance = std::sqrt(height * height + missing) - height;
    material.staticFriction *= tuning::kRimFriction;
    material.dynamicFriction *= tuning::kRimFriction;
    Push(particle, distance, face, material);
    return distance;
}

} // namespace

void BodyContacts::Add(const Touch& touch, const BodySurface* body, std::size_t part)
{
    int place = bodiesNum_;
    while (place > 0 && touch.height < bodies_[place - 1].height)
        --place;
    if (place == kMostBodies)
        return;
    bodiesNum_ = std::min(bodiesNum_ + 1, kMostBodies);
    std::copy_backward(bodies_ + place, bodies_ + bodiesNum_ - 1, bodies_ + bodiesNum_);
    bodies_[place] = {touch.point,    touch.motion, touch.normal, touch.turn,    touch.height,
                      part == kEdges, body,         part,         touch.triangle};
}

void BodyContacts::Find(Lanes position, float way, std::span<const BodySurface* const> bodies)
{
    const BodyContacts previous = *this;
    bodiesNum_ = 0;
    for (const BodySurface* const body : bodies)
    {
        for (std::size_t part = 0; part < body->GetPartsNum(); ++part)
            FindOnPart(position, std::max(reach_, kRoom + way + body->GetLongestWay()), body, part,
                       previous.GetTriangle(body, part));
        if (bodiesNum_ > 0 && bodies_[0].height >= 0)
            FindOnEdges(position, body);
    }
    reach_ = kReach;
    if (bodiesNum_ > 0)
        reach_ -= std::min(bodies_[0].height, 0.0f);
}

int BodyContacts::GetTriangle(const BodySurface* body, std::size_t part) const
{
    const auto found =
        std::find_if(bodies_, bodies_ + bodiesNum_,
                     [&](const Contact& contact) { return contact.body == body && contact.part == part; });
    return found != bodies_ + bodiesNum_ ? found->triangle : -1;
}

void BodyContacts::FindOnPart(Lanes position, float reach, const BodySurface* body, std::size_t part,
                              int likelyTriangle)
{
    // Where there may be a second side of the same body to meet.
    constexpr float kCloseReach = 1;
    const auto touch = body->Find(part, position, reach, likelyTriangle);
    if (!touch)
        return;
    Add(*touch, body, part);
    if (touch->height > kCloseReach)
        return;
    if (const auto opposite = body->FindOpposite(part, position, *touch))
        Add(*opposite, body, part);
}

void BodyContacts::FindOnEdges(Lanes position, const BodySurface* body)
{
    const auto edge = body->FindEdge(position, kReach);
    if (!edge)
        return;
    Add(*edge, body, kEdges);
    // A plate has two of them. Pushed by either in turn, cloth would tremble.
    if (const auto other = body->FindEdge(position, kReach, &*edge))
        Add(*other, body, kEdges);
}

float BodyContacts::Push(Particle& particle, float progress, float substep, float edgeDistance,
                         const Material& material) const
{
    const auto measure = [&](const Contact& body)
    { return Dot(particle.position - body.point - body.motion * progress, body.normal); };
    float distance = GetBodyDistance(material);
    if (bodiesNum_ > 1 && !bodies_[0].isEdge && !bodies_[1].isEdge &&
        Dot(bodies_[0].normal, bodies_[1].normal) < tuning::kSqueezing)
        distance = std::min(distance, (measure(bodies_[0]) + measure(bodies_[1])) / 2); // squeezed in between

    // Between two edges, there may be no place that is far enough away from both.
    float toEdges = 0;
    int edgesNum = 0;
    bool isAtRim = false;
    for (const Contact& body : std::span(bodies_, bodiesNum_))
        if (body.isEdge)
        {
            toEdges += measure(body);
            ++edgesNum;
            isAtRim = body.body->IsRim(body.triangle);
        }
    if (edgesNum > 1)
    {
        edgeDistance = std::min(edgeDistance, toEdges / static_cast<float>(edgesNum));
        isAtRim = false; // on a thin bar, cloth would tremble
    }

    float pushed = 0;
    for (const Contact& body : std::span(bodies_, bodiesNum_))
    {
        const float room = body.isEdge ? std::max(distance, edgeDistance) : distance;
        const float missing = room - measure(body);
        const bool isRim = isAtRim && body.isEdge;
        if (missing <= 0 && !isRim)
            continue;
        // Cloth lies over the surface, and has the longer way around a body that turns. Held to the motion of
        // the surface itself, it would creep backwards.
        Obstacle obstacle = {body.normal, (body.motion + Cross(body.turn, body.normal) * room) * substep};
        if (isAtRim)
            obstacle.mostPressed = tuning::kMostPressed;
        if (isRim)
        {
            // The nearest place of this body is a face; that of another one may face anywhere.
            obstacle.normal = std::find_if(bodies_, bodies_ + bodiesNum_,
                                           [&](const Contact& contact) { return contact.body == body.body; })
                                  ->normal;
            pushed += PushOffRim(particle, room, body.point + body.motion * progress, obstacle, material);
            continue;
        }
        solver::Push(particle, missing, obstacle, material);
        pushed += missing;
    }
    return pushed;
}

void PushOffFloor(Particle& particle, const Floor& floor, const Material& material)
{
    const Lanes normal = Normalized(ToLanes(floor.normal));
    const float missing = GetBodyDistance(material) - Dot(particle.position - ToLanes(floor.point), normal);
    if (missing > 0)
        Push(particle, missing, {normal, Lanes{}}, material);
}

} // namespace orvan::physics::solver

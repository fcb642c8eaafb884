/*
 * Advances the simulation by a step and reads results back for the whole scene. A step passes
 * settings to the cloth, moves the other bodies, runs the solver and then tells the bodies that
 * they have moved. Results for all vertices go into one flat array, of which ForEachPart hands
 * each body its own stretch.
 */
#include "physics/cloth_library/library.hpp"

namespace orvan::physics::rir
{

Status Library::QV_EnableSkinning(bool isOn)
{
    isSkinned_ = isOn;
    return kSuccess;
}

Status Library::QV_EnableSnapping(bool isOn)
{
    return ChangeParameters([&](solver::Parameters& parameters) { parameters.snapping = isOn; });
}

Status Library::QV_Simulate()
{
    return Try(
        [&]
        {
            UpdateCloths();
            for (RestoredBody& body : bodies_)
            {
                // With skinning off, a guided body gets no bones and so moves by its speed, like
                // the others.
                const bool hasBones = isSkinned_ && body.GetState().IsGuided();
                if (!body.GetCloth())
                    body.Move(timeStep_, hasBones ? bones_ : std::span<const Matrix34>());
            }
            solver_->Step(timeStep_);
            ++stepsNum_;
            // Comes after the solver's step, so that positions and velocities asked for from now
            // on are the new ones.
            std::ranges::for_each(bodies_, &RestoredBody::MarkMoved);
        });
}

void Library::UpdateCloths()
{
    std::optional<Wearer> wearer;
    for (unsigned material = 0; material < bodies_.size(); ++material)
    {
        const RestoredBody& body = bodies_[material];
        const unsigned firstFace = numbering_.GetRun(material, &Counts::faces).first;
        // Bodies are taken in order: the first guided one becomes the wearer, later guided ones
        // change nothing, and cloth that follows the wearer is entered under its first face's
        // number. A cloth without faces shares that number with the body after it, and if that is
        // cloth, too, it takes over the entry.
        if (!wearer && body.GetState().IsGuided())
            wearer = {body.GetCollider(), firstFace};
        else if (wearer && body.GetCloth())
            wearer->garments.insert_or_assign(firstFace, body.GetCloth()); // one may have no faces
    }
    // A second pass, because each cloth is to get the wearer with its list of garments complete.
    for (RestoredBody& body : bodies_)
    {
        if (body.GetCloth())
            body.Update(wearer);
    }
}

Status Library::QV_GetPerfomanceCounters(unsigned& solver, unsigned& cd, unsigned& cr, unsigned& other)
{
    using Duration = solver::Timings::Duration;
    const solver::Timings timings = isProfiled_ ? solver_->GetTimings() : solver::Timings();
    const auto count = [](Duration duration) {
        // The cast cuts fractions off: 1999 nanoseconds count as 1 microsecond.
        return static_cast<unsigned>(std::chrono::duration_cast<std::chrono::microseconds>(duration).count());
    };
    solver = count(timings.cloth);
    cd = count(timings.findingContacts);
    cr = count(timings.contacts);
    other = count(timings.other);
    return kSuccess;
}

Status Library::QV_GetVerticesTotal(std::span<Vector3> positions)
{
    return Try(
        [&]
        {
            ForEachPart(positions, &Counts::vertices,
                        [](const RestoredBody& body, std::span<Vector3> own, unsigned)
                        { body.GetPositions(own); });
        });
}

Status Library::QV_GetVelocitiesTotal(std::span<Vector3> velocities)
{
    return Try(
        [&]
        {
            ForEachPart(velocities, &Counts::vertices,
                        [](const RestoredBody& body, std::span<Vector3> own, unsigned)
                        { body.GetVelocities(own); });
        });
}

Status Library::QV_GetVelocitiesOverLimitTotal(std::span<Vector3> velocities)
{
    const Status status = QV_GetVelocitiesTotal(velocities);
    const float limit = solver_->GetVelocityLimit();
    for (Vector3& velocity : velocities)
    {
        const float speed = Length(velocity);
        // Keeps the direction and just the excess: at a limit of 10, a speed of 15 is scaled by 1
        // - 10 / 15 and leaves 5. Slower vertices get zero.
        velocity = speed > limit ? velocity * (1 - limit / speed) : Vector3{};
    }
    return status;
}

Status Library::QV_GetVerticesTensionAvg(std::span<float> tensions)
{
    return Try(
        [&]
        {
            ForEachPart(tensions, &Counts::vertices,
                        [](const RestoredBody& body, std::span<float> own, unsigned)
                        { body.GetMeasure(&solver::Cloth::GetTensions, own); });
        });
}

Status Library::QV_GetVerticesPressuresAvg(std::span<float> pressures)
{
    return Try(
        [&]
        {
            ForEachPart(pressures, &Counts::vertices,
                        [](const RestoredBody& body, std::span<float> own, unsigned)
                        { body.GetMeasure(&solver::Cloth::GetPressures, own); });
        });
}

Status Library::QV_BlurVerticesMap(std::span<float> values, float distance, unsigned iterations)
{
    return Try(
        [&]
        {
            // The blur works on the array of the whole scene at once, not on a body's part, so the
            // size is checked here.
            CheckSize(values.size(), GetVerticesNum());
            blur_.Run(values, distance, iterations, bodies_, numbering_);
        });
}

Status Library::QV_SetVelocities(unsigned material, std::span<const Vector3> velocities)
{
    return Try(
        [&]
        {
            // Both checks come before the body is touched.
            CheckSize(velocities.size(), At(material).GetVerticesNum());
            CheckNumbers(velocities);
            At(material).SetVelocities(velocities);
        });
}

Status Library::QV_GetPositionWhole(Vector3& position)
{
    return Try([&] { position = GetMean(&RestoredBody::GetOwnPositions); });
}

Status Library::QV_GetLinearVelocityWhole(Vector3& velocity)
{
    return Try([&] { velocity = GetMean(&RestoredBody::GetOwnVelocities); });
}

// Averages over the vertices of all cloth together, so a garment of 300 vertices weighs three
// times as much as one of 100. Welded vertices count once.
Vector3 Library::GetMean(std::span<const Vector3> (RestoredBody::*get)() const) const
{
    Vector3 sum = {};
    std::size_t count = 0;
    for (const RestoredBody& body : bodies_)
    {
        // One vertex that has left excludes its whole cloth. The test looks at positions even when
        // velocities are averaged, so both means cover the same bodies.
        if (!body.GetCloth() || std::ranges::any_of(body.GetOwnPositions(), solver::HasLeft))
            continue;
        const std::span<const Vector3> own = (body.*get)();
        for (const Vector3& vector : own)
            sum += vector;
        count += own.size();
    }
    // Without any cloth to count, the result is zero rather than a division by 0.
    return count > 0 ? sum / static_cast<float>(count) : sum;
}

} // namespace orvan::physics::rir

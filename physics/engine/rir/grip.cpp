#include "physics/engine/rir/grip.hpp"

#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

namespace
{

class RirGripImpl : public Grip
{
public:
    RirGripImpl(RirKernel& kernel, unsigned particle, const TagTree& profile)
        : kernel_(&kernel), particle_(particle)
    {
        kernel.CheckChange(kernel.GetSimulator().QV_GripVertexCatch(
                               particle, {.braceDistance = FetchOr(profile, "BraceDistance", 3u),
                                          .braceMinRatio = FetchOr(profile, "BraceMinRatio", 0.1f),
                                          .braceMaxRatio = FetchOr(profile, "BraceMaxRatio", 0.7f),
                                          .amplifyDistance = FetchOr(profile, "AmplifyDistance", 100.0f),
                                          .amplifySteps = FetchOr(profile, "AmplifySteps", 0u)}),
                           "QV_GripVertexCatch");
    }

    ~RirGripImpl() override
    {
        if (!kernel_)
            return;
        kernel_->GetSimulator().QV_GripVertexRelease();
        kernel_->ResetSuspension();
    }

    void Release() override
    {
        if (!kernel_)
            return;
        kernel_->CheckChange(kernel_->GetSimulator().QV_GripVertexRelease(), "QV_GripVertexRelease");
        kernel_ = nullptr;
    }

    void DragByPointer(const Ray& pointer) override
    {
        const auto place = grabPoint_ ? MeetPlane(pointer, *grabPoint_) : std::nullopt;
        if (!place)
            return;
        grabPoint_ = place;
        Move(*place);
    }

    void Move(const Vector3& position) override
    {
        if (!kernel_)
            return;
        kernel_->CheckChange(kernel_->GetSimulator().QV_GripVertexMove(position), "QV_GripVertexMove");
    }

    bool SetupPointer(const Ray& pointer) override
    {
        if (!kernel_)
            return false;
        Vector3 position = {};
        kernel_->Check(kernel_->GetSimulator().QV_GetVertexGlobal(particle_, position), "QV_GetVertexGlobal");
        kernel_->ResetSuspension();
        const auto place = MeetPlane(pointer, position);
        grabPoint_ = place.value_or(position);
        return place.has_value();
    }

private:
    /// Null once the particle is let go.
    RirKernel* kernel_;
    const unsigned particle_;
    /// Where the pointer has last held it.
    std::optional<Vector3> grabPoint_;
};

} // namespace

std::unique_ptr<Grip> CreateRirGrip(RirKernel& kernel, unsigned particle, const TagTree& profile)
{
    return std::make_unique<RirGripImpl>(kernel, particle, profile);
}

} // namespace orvan::physics

// Snapping, fasteners, pleats and bones.

#include "numeric/geometry/schema.hpp"
#include "physics/common/rir/kernel_impl.hpp"
#include "physics/common/rir/layered_places.hpp"

namespace orvan::physics
{

namespace geometry = numeric::geometry;

namespace
{

/// Copies a source to the front of a target. Returns what is left of that.
template <typename T>
std::span<T> Overwrite(std::span<const T> source, std::span<T> target)
{
    // Checked before copying, so a source that is too long writes nothing. Otherwise it would run
    // into the elements of the next material.
    if (source.size() > target.size())
        ORVAN_RAISE(rt::diag::LogicError, "invalid target length",
                    rt::diag::ValueInfo<std::uint64_t>(target.size()));
    std::ranges::copy(source, target.begin());
    return target.subspan(source.size());
}

// Three unit axes and no translation.
constexpr Matrix34 kIdentity = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}};

} // namespace

void RirKernelImpl::SetupLayeredSnapping(unsigned material, std::span<const Vector3> barycentrics,
                                         std::span<const float> heights, std::span<const int> faces)
{
    // Places are set once for each material, and later calls are ignored.
    if (arePlacesSet_.test(material))
        return;
    arePlacesSet_.set(material);
    Array<SnapRecord>& snaps = bodyData_.GetSnaps();
    const auto [first, count] = simulator_->GetVertices(material);
    // Vertices that get no valid place below must not keep an old one, so the whole range starts
    // from the default record.
    std::fill_n(snaps.begin() + first, count, SnapRecord());
    // The shortest input decides. With 100 vertices and 80 faces, the last 20 vertices keep the
    // default record.
    const std::size_t given =
        std::min({std::size_t{count}, barycentrics.size(), heights.size(), faces.size()});
    for (std::size_t vertex = 0; vertex < given; ++vertex)
    {
        // The faces are those of material 0, and an index outside them leaves the default record.
        // Only two of the three barycentric weights are stored.
        if (geometry::IsInside(faces[vertex], simulator_->GetFaces(0).count))
            snaps[first + vertex] = {static_cast<unsigned>(faces[vertex]), barycentrics[vertex].y,
                                     barycentrics[vertex].z, heights[vertex]};
    }
    // Runs after the given places are filled in, since it works on the same records.
    if (Find(configuration_, Dotted("Physics.Rir.Engine.Snapping.Layered")) && simulator_->GetLayersNum() > 2)
        rir::FindLayeredPlaces(*this, material, GetVerticesTotal(), snaps);
    // The records were changed through a reference, which bodyData_ can't notice. Without the mark
    // they wouldn't be handed over.
    bodyData_.MarkSnappingChanged(material);
}

// This and the next three methods pass their changes to bodyData_, which gathers them until its
// Commit. The setters for fasteners, pleats and bones below call the simulator themselves.
void RirKernelImpl::SetProperties(unsigned material, const TagTree& properties)
{
    bodyData_.SetProperties(material, properties);
}

void RirKernelImpl::SetVerticesProperties(unsigned material, std::span<const int> vertices,
                                          const TagTree& properties)
{
    bodyData_.SetVerticesProperties(material, vertices, properties);
}

void RirKernelImpl::SetConnectionsStiffness(unsigned material, std::span<const Edge> pairs,
                                            std::span<const float> stiffness)
{
    bodyData_.SetConnectionsStiffness(material, pairs, stiffness);
}

void RirKernelImpl::SetConnectionsLengths(unsigned material, std::span<const Triangle> triangles,
                                          std::span<const float> lengths)
{
    bodyData_.SetConnectionsLengths(material, triangles, lengths);
}

void RirKernelImpl::SetButtonsStates(unsigned material, const TagTree& buttons, const TagTree& zippers)
{
    // The simulator takes the states of all materials at once, so those of the others are read
    // first and sent back unchanged.
    if (buttonsStates_.empty())
    {
        buttonsStates_.Resize(simulator_->GetButtonsNum());
        simulator_->GetButtonsStates(buttonsStates_);
    }
    const auto [first, count] = simulator_->GetButtons(material);
    // Each set moves the target on by its length: first the buttons, then the zippers in the order
    // of their document. With 4 buttons and zippers of 10 and 6, they start at 0, 4 and 14 of the
    // material's range. States that aren't given keep their values.
    std::span<unsigned char> target = std::span(buttonsStates_).subspan(first, count);
    const auto overwrite = [&](const TagTree& set)
    { target = Overwrite<unsigned char>(Fetch(set, geometry::kFastenersStates), target); };
    if (buttons.Size() > 0)
        overwrite(buttons);
    for (const auto& [tag, zipper] : zippers)
        overwrite(zipper);
    CheckChange(simulator_->QV_SetButtonsStatesTotal(buttonsStates_), "QV_SetButtonsStatesTotal");
    // Follows the new states, because the braces are updated from them.
    CheckChange(simulator_->QV_UpdateConnectionsBraces(), "QV_UpdateConnectionsBraces");
}

void RirKernelImpl::SetPleatsAngles(unsigned material, const TagTree& pleats)
{
    if (pleatsAngles_.empty())
    {
        // Read into a local array first. If the check raises, the member stays empty and the next
        // call reads again, instead of taking zeros for angles.
        Array<float> angles(simulator_->GetPleatsNum(), 0);
        Check(simulator_->QV_GetPleatsAnglesTotal(angles), "QV_GetPleatsAnglesTotal");
        pleatsAngles_ = std::move(angles);
    }
    const auto [first, count] = simulator_->GetPleats(material);
    std::span<float> target = std::span(pleatsAngles_).subspan(first, count);
    // The pleats fill the material's range one after another, in the order of their document, as
    // the fasteners do above.
    for (const auto& [tag, pleat] : pleats)
        target = Overwrite<float>(Fetch(pleat, geometry::kPleatsAngles), target);
    CheckChange(simulator_->QV_SetPleatsAnglesTotal(pleatsAngles_), "QV_SetPleatsAnglesTotal");
    CheckChange(simulator_->QV_UpdateConnectionsPleats(), "QV_UpdateConnectionsPleats");
}

template <typename T, typename Value, typename Convert>
void RirKernelImpl::PutBoneData(Array<T>& total, const T& missing, unsigned material,
                                std::span<const Value> values, const Convert& convert)
{
    // The simulator takes an array for all vertices, so those of materials without bone data need
    // an element too, which is the missing value.
    total.Resize(simulator_->GetVerticesNum(), missing);
    const auto [first, count] = simulator_->GetVertices(material);
    // Values beyond the material's vertices are dropped, as they would overwrite the next
    // material. If there are fewer, the remaining vertices keep what they had.
    std::ranges::transform(values.first(std::min<std::size_t>(count, values.size())), total.begin() + first,
                           convert);
    isSkinningRequested_ = true;
}

void RirKernelImpl::SetBonesIndices(unsigned material, std::span<const Bytes4> indices)
{
    // Indices come as bytes and are widened for the simulator. A vertex without data gets kNone
    // four times, since 0 would be a real bone.
    PutBoneData(boneIndices_, {rir::kNone, rir::kNone, rir::kNone, rir::kNone}, material, indices,
                [](const Bytes4& bones)
                { return Map([](unsigned char bone) { return unsigned{bone}; }, bones); });
    CheckChange(simulator_->QV_SetBonesIndicesTotal(boneIndices_), "QV_SetBonesIndicesTotal");
}

void RirKernelImpl::SetBonesWeights(unsigned material, std::span<const Vector4> weights)
{
    PutBoneData(boneWeights_, {}, material, weights, std::identity());
    CheckChange(simulator_->QV_SetBonesWeightsTotal(boneWeights_), "QV_SetBonesWeightsTotal");
}

void RirKernelImpl::SetBonesSourceVertices(unsigned material, std::span<const Vector3> positions)
{
    PutBoneData(boneSources_, {}, material, positions, std::identity());
    CheckChange(simulator_->QV_SetBonesSourceVerticesTotal(boneSources_), "QV_SetBonesSourceVerticesTotal");
}

void RirKernelImpl::SetSkinningBones(std::span<const Matrix34> bones)
{
    // The first call fixes the number of bones. On the processor, later calls with more are cut to
    // it, and with fewer the remaining bones keep their matrices.
    if (bones_.empty())
        bones_ = Array<Matrix34>(bones.size(), kIdentity);
    if (hardwareType_ == kGpuSimulator)
    {
        // The matrices are written straight into memory mapped by the simulator, with no call to
        // set them, so it is synchronized before that memory is touched.
        Synchronize();
        const std::span<Matrix34> mapped = simulator_->GetMappedBones(static_cast<unsigned>(bones.size()));
        std::ranges::copy(bones.first(std::min(bones.size(), mapped.size())), mapped.begin());
    }
    else
    {
        std::ranges::copy(bones.first(std::min(bones.size(), bones_.size())), bones_.begin());
        CheckChange(simulator_->QV_SetBonesTotal(bones_), "QV_SetBonesTotal");
    }
    isSkinningRequested_ = true;
}

} // namespace orvan::physics

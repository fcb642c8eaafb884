/*
 * Keeps the settings that cloth bodies share and computes no tensions itself. The setters feed
 * tension_ or set flags for deriving classes to read; setting an anisotropy, for one component or
 * for all, also switches computesTensions_ on.
 */
#pragma once

#include "physics/common/tension.hpp"
#include "physics/engine/body.hpp"

namespace orvan::physics
{

/// What cloth bodies of all engines have in common.
class ClothBodyBase : public ClothBody
{
public:
    void Setup(const TagTree& properties, const TagTree& mesh) override
    {
        SetProperties(properties);
        UpdateProperties(mesh, std::span<const int>(), std::nullopt, std::nullopt, true);
    }

    void SetTensionAnisotropy(const std::optional<Vector2>& anisotropy) override
    {
        // Without a value only the flag goes off; weights that were set earlier stay in tension_.
        if (anisotropy)
            tension_->SetAnisotropy(*anisotropy);
        computesTensions_ = anisotropy.has_value();
    }

    void SetTensionAnisotropy(unsigned component, const Vector2& anisotropy) override
    {
        tension_->SetAnisotropy(component, anisotropy);
        computesTensions_ = true;
    }

    void SetMeshFilter(bool blurTensions, bool blurPressures) override
    {
        blursTensions_ = blurTensions;
        blursPressures_ = blurPressures;
    }

protected:
    const std::unique_ptr<TensionAlgorithm> tension_ = CreateTensionAlgorithm();
    bool computesTensions_ = false;
    bool blursTensions_ = true;
    bool blursPressures_ = true;
};

} // namespace orvan::physics

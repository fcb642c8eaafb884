#pragma once

#include "samples/physics/body.hpp"
#include "samples/physics/shared_names.hpp"

namespace orvan::simulator
{

/// What a module wants to be simulated. Contents are those of its commands, and of the answers to them.
class Scene
{
public:
    /// Makes the bodies that "SetScene" describes.
    Scene(const ObjectTree& objects, const TagTree& content);
    Scene(const Scene&) = delete;

    /// Answers "SetScene", once.
    TagTree TakeDescription() { return std::move(description_); }

    /// Replaces the parameters that are given. Raises diag::ArgumentError, and changes nothing, for values
    /// that can't be.
    void SetParameters(const TagTree& parameters);

    /// Does what a command about a body says.
    void Perform(std::string_view command, const TagTree& content);

    /// Answers "CastRay".
    TagTree CastRay(const TagTree& content) const;

private:
    friend class Advance;

    struct NamedBody
    {
        std::string name;
        std::unique_ptr<Body> body;
    };

    /// Returns where each body is described.
    std::vector<TagTree*> CreateBodies(const TagTree& graph, TagTree& description);
    /// Gives each body a region for its positions.
    void ShareMemory(std::span<TagTree* const> descriptions);
    void ApplyParameters(TagTree parameters);

    World world_;
    std::vector<NamedBody> bodies_;
    TagTree description_;
    std::optional<SharedNames> sharedNames_;
};

} // namespace orvan::simulator

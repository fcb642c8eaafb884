/*
 * Declares the maker of remote garment bodies, whose class stays local to its source.
 */
#pragma once

#include "physics/engine/remote/body.hpp"

namespace orvan::physics
{

std::unique_ptr<RemotePolyhedralBodyImpl> CreateRemoteClothBody(const ObjectTree& objects,
                                                                RemoteSession& session, TagTree& node);

} // namespace orvan::physics

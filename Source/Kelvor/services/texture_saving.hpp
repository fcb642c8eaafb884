#pragma once

#include "codec/metadata.hpp"
#include "engine/texture/texture.hpp"

#include <boost/filesystem/path.hpp>

#include <vector>

namespace orvan::kelvor
{

/// Writes the largest level of each texture into one image file, whose kind the extension tells. The target
/// is replaced only once the whole file is there. Returns the name of the writer.
const char* SaveImage(const std::vector<const FTexturePlatformData*>& frames,
                      const boost::filesystem::path& target, const FString& extension,
                      const codec::MetadataItem& item);

} // namespace orvan::kelvor

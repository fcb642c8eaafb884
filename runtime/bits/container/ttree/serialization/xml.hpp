#pragma once

#include <string_view>

// Names that the XML form reserves.

namespace orvan::rt::bits::ttree::xml
{

// In texts.
inline constexpr std::string_view kNamespace = "orvan:";
inline constexpr std::string_view kRoot = "orvan:root";
inline constexpr std::string_view kEmptyTag = "orvan:empty";
inline constexpr std::string_view kDataType = "orvan:dt";
inline constexpr std::string_view kBase64 = "bin.base64";

// In trees, for what tags and payloads alone can't express.
inline constexpr std::string_view kAttributes = "$attributes";
inline constexpr std::string_view kElements = "$elements";
inline constexpr std::string_view kData = "$data";
inline constexpr std::string_view kInstruction = "$instruction";
inline constexpr std::string_view kTarget = "$target";

} // namespace orvan::rt::bits::ttree::xml

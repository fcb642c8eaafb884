/*
 * Recognises DDS files that hold one plain texture and splits them into views of their levels,
 * without copying pixels. DdsHeader reads the fields at fixed offsets whenever they are asked for,
 * and ReadDds calls IsTexture before it uses any other. A file that fails this test gives none, so
 * the caller can try another reader, while one that passes but has an unknown format or too few
 * bytes raises.
 */
#include "Source/Kelvor/services/texture_dds.hpp"

#include "codec/bytes.hpp"
#include "codec/image.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>

namespace orvan::kelvor
{

namespace
{

/// The fields of a DDS file's header.
class DdsHeader
{
public:
    explicit DdsHeader(std::string_view file) : reader_{file} {}

    /// Whether it is the file of a plain texture. Cube maps, volumes and arrays aren't.
    bool IsTexture() const
    {
        constexpr std::uint32_t kRequired = 0x1007, kCubeOrVolume = 0x200200, kTexture2D = 3;
        // The size comes first, as the tests after it read at fixed offsets. All bits of kRequired
        // must be set, while a single one of kCubeOrVolume rules the file out.
        return reader_.bytes.size() > kSize && reader_.bytes.starts_with("DDS ") && reader_.Get32(4) == 124 &&
               reader_.Get32(76) == 32 && (reader_.Get32(8) & kRequired) == kRequired &&
               (reader_.Get32(112) & kCubeOrVolume) == 0 &&
               (!HasExtension() ||
                (reader_.Get32(kSize + 4) == kTexture2D && reader_.Get32(kSize + 12) == 1));
    }

    EPixelFormat GetFormat() const
    {
        constexpr std::uint32_t kHasCode = 0x4;
        const std::string_view code = GetCode();
        // This code counts even without the flag that the others need.
        if (code == "BC5U")
            return PF_BC5;
        EPixelFormat format = PF_Unknown;
        if (reader_.Get32(80) & kHasCode)
        {
            // One code below contains zeros, so its length is given; without it the view would end
            // after the first letter and never match four bytes.
            if (HasExtension())
                format = GetExtendedFormat();
            else if (code == std::string_view("q\0\0\0", 4))
                format = PF_FloatRGBA;
            else if (code == "DXT1")
                format = PF_DXT1;
            else if (code == "DXT3")
                format = PF_DXT3;
            else if (code == "DXT5")
                format = PF_DXT5;
            else if (code == "ATI1" || code == "BC4U" || code == "BC4S")
                format = PF_BC4;
            else if (code == "ATI2" || code == "BC5S")
                format = PF_BC5;
        }
        // A code that isn't known, or none at all, leaves the colour masks to decide.
        return format != PF_Unknown ? format : GetColorFormat();
    }

    std::uint32_t GetWidth() const { return reader_.Get32(16); }

    std::uint32_t GetHeight() const { return reader_.Get32(12); }

    // A count of 0 is taken as the first level alone.
    std::uint32_t GetMipCount() const { return std::max(reader_.Get32(28), 1u); }

    // Levels start at byte 128, or at 148 behind the extension.
    std::uint64_t GetPixelOffset() const { return HasExtension() ? kSize + kExtensionSize : kSize; }

private:
    static constexpr std::uint64_t kSize = 128, kExtensionSize = 20;

    std::string_view GetCode() const { return reader_.GetBytes(84, 4); }

    bool HasExtension() const { return GetCode() == "DX10"; }

    EPixelFormat GetExtendedFormat() const
    {
        switch (reader_.Get32(kSize))
        {
        case 10:
            return PF_FloatRGBA;
        case 71:
        case 72:
            return PF_DXT1;
        case 74:
        case 75:
            return PF_DXT3;
        case 77:
        case 78:
            return PF_DXT5;
        case 80:
        case 81:
            return PF_BC4;
        case 83:
        case 84:
            return PF_BC5;
        case 87:
        case 88:
        case 91:
        case 93:
            return PF_B8G8R8A8;
        default:
            return PF_Unknown;
        }
    }

    EPixelFormat GetColorFormat() const
    {
        constexpr std::uint32_t kIsRgb = 0x40;
        // The mask for alpha isn't looked at, so files with an unused fourth byte count as BGRA
        // too.
        const bool isBgra = (reader_.Get32(80) & kIsRgb) && reader_.Get32(88) == 32 &&
                            reader_.Get32(92) == 0xff0000 && reader_.Get32(96) == 0xff00 &&
                            reader_.Get32(100) == 0xff;
        return isBgra ? PF_B8G8R8A8 : PF_Unknown;
    }

    codec::ByteReader reader_;
};

} // namespace

std::optional<DdsTexture> ReadDds(std::string_view file, bool withAllLevels)
{
    const DdsHeader header(file);
    if (!header.IsTexture())
        return {};
    DdsTexture texture{header.GetFormat(), header.GetWidth(), header.GetHeight(), {}};
    if (texture.format == PF_Unknown)
        ORVAN_RAISE(rt::diag::NotImplementedError, "image format is not supported");
    codec::CheckSize(texture.width, texture.height, 1);
    const std::uint32_t count = withAllLevels ? header.GetMipCount() : 1;
    std::uint64_t offset = header.GetPixelOffset();
    for (std::uint32_t i = 0; i < count; ++i)
    {
        // Levels lie one after another, largest first. For BGRA of 4 x 2 they take 32, 8 and 4
        // bytes and begin at 128, 160 and 168.
        const std::uint64_t size =
            GetMipSize(texture.format, std::max(texture.width >> i, 1u), std::max(texture.height >> i, 1u));
        // Stops at a header that claims more levels than the sides allow. The sum has 64 bits, so
        // a huge size can't wrap round to a small one. Bytes after the last level are ignored.
        if (std::cmp_greater_equal(i, GetMaxMipCount(texture.width, texture.height)) ||
            offset + size > file.size())
            ORVAN_RAISE(rt::diag::IoError, "image file is malformed or not supported");
        texture.levels.push_back(file.substr(offset, size));
        offset += size;
    }
    return texture;
}

} // namespace orvan::kelvor

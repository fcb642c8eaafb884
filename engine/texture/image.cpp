#include "engine/texture/image.hpp"

#include "codec/image.hpp"

#include <Imath/ImathBox.h>
#include <OpenEXR/ImfIO.h>
#include <OpenEXR/ImfRgbaFile.h>
#include <cstring>
#include <exception>
#include <optional>

namespace
{

constexpr std::string_view kExrSignature = "\x76\x2f\x31\x01";

class MemoryStream : public Imf::IStream
{
public:
    explicit MemoryStream(std::string_view bytes) : IStream("image"), bytes_(bytes) {}

    bool read(char target[], int size) override
    {
        const auto wanted = static_cast<std::size_t>(size);
        if (position_ > bytes_.size() || wanted > bytes_.size() - position_)
            throw std::runtime_error("unexpected end of file");
        std::memcpy(target, bytes_.data() + position_, wanted);
        position_ += wanted;
        return position_ < bytes_.size();
    }

    std::uint64_t tellg() override { return position_; }

    void seekg(std::uint64_t position) override { position_ = position; }

private:
    std::string_view bytes_;
    std::uint64_t position_ = 0;
};

class ExrWrapper : public IImageWrapper
{
public:
    bool SetCompressed(std::string_view bytes) override
    {
        try
        {
            stream_.emplace(bytes);
            file_.emplace(*stream_);
            const Imath::Box2i& window = file_->dataWindow();
            const std::int64_t width = std::int64_t{window.max.x} - window.min.x + 1;
            const std::int64_t height = std::int64_t{window.max.y} - window.min.y + 1;
            orvan::codec::CheckSize(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height),
                                    sizeof(Imf::Rgba));
            width_ = static_cast<std::int32_t>(width);
            height_ = static_cast<std::int32_t>(height);
            return true;
        }
        catch (const std::exception&)
        {
            return false;
        }
    }

    std::int32_t GetWidth() const override { return width_; }

    std::int32_t GetHeight() const override { return height_; }

    bool GetRaw(orvan::Array<std::uint8_t>& pixels) override
    {
        try
        {
            const auto width = static_cast<std::size_t>(width_), height = static_cast<std::size_t>(height_);
            pixels = orvan::Array<std::uint8_t>(width * height * sizeof(Imf::Rgba), 0);
            const Imath::Box2i& window = file_->dataWindow();
            // The library counts from the corner of a larger window that the pixels are a part of.
            auto* const first = reinterpret_cast<Imf::Rgba*>(pixels.data());
            file_->setFrameBuffer(first - window.min.x - std::int64_t{window.min.y} * width_, 1, width);
            file_->readPixels(window.min.y, window.max.y);
            return true;
        }
        catch (const std::exception&)
        {
            return false;
        }
    }

private:
    std::optional<MemoryStream> stream_;
    std::optional<Imf::RgbaInputFile> file_;
    std::int32_t width_ = 0;
    std::int32_t height_ = 0;
};

} // namespace

TArray<FColor> FImageUtils::ImageResize(std::int32_t width, std::int32_t height, const TArray<FColor>& colors,
                                        std::int32_t newWidth, std::int32_t newHeight)
{
    using namespace orvan::codec;
    Image image =
        MakeImage(PixelFormat::Bgra8, static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    std::memcpy(image.pixels.data(), colors.data(), image.pixels.size());
    const Image scaled = Scale(image, newWidth, newHeight);
    const auto* const pixels = reinterpret_cast<const FColor*>(scaled.pixels.data());
    TArray<FColor> result(pixels, pixels + scaled.pixels.size() / sizeof(FColor));
    for (FColor& color : result)
        color.A = 255;
    return result;
}

EImageFormat IImageWrapperModule::DetectImageFormat(std::string_view bytes) const
{
    return bytes.starts_with(kExrSignature) ? EImageFormat::EXR : EImageFormat::Invalid;
}

std::unique_ptr<IImageWrapper> IImageWrapperModule::CreateImageWrapper(EImageFormat format) const
{
    return format == EImageFormat::EXR ? std::make_unique<ExrWrapper>() : nullptr;
}

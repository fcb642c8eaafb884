#pragma once

#include "codec/budget.hpp"
#include "codec/reader.hpp"
#include "codec/writer.hpp"
#include "runtime/bits/error/error.hpp"

#include <span>

// What stands behind ReadFrames and WriteFrames, for each format. It keeps their promises, for files of its
// own.

namespace orvan::codec
{

bool ReadPng(std::string_view file, Budget& budget, const Receiver& receiver);
bool ReadJpeg(std::string_view file, Budget& budget, const Receiver& receiver);
bool ReadTiff(std::string_view file, Budget& budget, const Receiver& receiver);
bool ReadGif(std::string_view file, Budget& budget, const Receiver& receiver);
bool ReadBmp(std::string_view file, Budget& budget, const Receiver& receiver);
bool ReadIco(std::string_view file, Budget& budget, const Receiver& receiver);

/// Each takes as many frames, and in such formats, as its file can hold. It may change the pixels.
std::string WriteBmp(std::span<Image> frames, const MetadataItem& item);
std::string WritePng(std::span<Image> frames, const MetadataItem& item);
std::string WriteIco(std::span<Image> frames, const MetadataItem& item);
std::string WriteJpeg(std::span<Image> frames, const MetadataItem& item);
std::string WriteTiff(std::span<Image> frames, const MetadataItem& item);
std::string WriteGif(std::span<Image> frames, const MetadataItem& item);

/// A TIFF structure that holds one tag and no picture. The item's query is what would follow "/ifd/" for a
/// TIFF file.
std::string WriteTiffTag(const MetadataItem& item);

/// An image for the pixels of a frame, which its file must be able to hold.
inline Image MakeImage(Budget& budget, PixelFormat format, std::uint64_t width, std::uint64_t height)
{
    const auto pixelSize = static_cast<std::uint64_t>(GetPixelSize(format));
    CheckSize(width, height, pixelSize);
    budget.TakeMemory(width * height * pixelSize);
    return MakeImage(format, width, height);
}

/// The failure to get at the pixels of a frame whose header could be read.
[[noreturn]] inline void RaiseUnreadablePixels(std::string_view reason)
{
    ORVAN_RAISE(rt::diag::OsError, "IWICBitmapSource::CopyPixels", rt::diag::MakeDetailsInfo(reason));
}

[[noreturn]] inline void RaiseUnwritable(const const_string& step, std::string_view reason)
{
    ORVAN_RAISE(rt::diag::OsError, step, rt::diag::MakeDetailsInfo(reason));
}

} // namespace orvan::codec

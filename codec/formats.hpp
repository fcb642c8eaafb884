#pragma once

#include "codec/reader.hpp"
#include "codec/writer.hpp"
#include "runtime/bits/error/error.hpp"

#include <span>

// What stands behind ReadFrames and WriteFrames, for each format. It keeps their promises, for files of its
// own.

namespace orvan::codec
{

bool ReadPng(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadJpeg(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadTiff(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadGif(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadBmp(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadIco(std::string_view file, bool withPixels, const FrameHandler& handle);

/// Each takes as many frames, and in such formats, as its file can hold. It may change the pixels.
std::string WriteBmp(std::span<Image> frames, const MetadataItem& item);
std::string WritePng(std::span<Image> frames, const MetadataItem& item);
std::string WriteIco(std::span<Image> frames, const MetadataItem& item);
std::string WriteJpeg(std::span<Image> frames, const MetadataItem& item);
std::string WriteTiff(std::span<Image> frames, const MetadataItem& item);
std::string WriteGif(std::span<Image> frames, const MetadataItem& item);

/// A TIFF structure that holds one tag and no picture. The item's query is the tag's number.
std::string WriteTiffTag(const MetadataItem& item);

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

#pragma once

#include "codec/reader.hpp"
#include "runtime/bits/error/error.hpp"

// The readers behind ReadFrames, one for each format. They keep its promises, for files of their own.

namespace orvan::codec
{

bool ReadPng(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadJpeg(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadTiff(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadGif(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadBmp(std::string_view file, bool withPixels, const FrameHandler& handle);
bool ReadIco(std::string_view file, bool withPixels, const FrameHandler& handle);

/// The failure to get at the pixels of a frame whose header could be read.
[[noreturn]] inline void RaiseUnreadablePixels(std::string_view reason)
{
    ORVAN_RAISE(rt::diag::OsError, "IWICBitmapSource::CopyPixels", rt::diag::MakeDetailsInfo(reason));
}

} // namespace orvan::codec

#pragma once

#include <cstdint>
#include <cstring>
#include <exception>
#include <string>
#include <string_view>

namespace orvan::codec
{

/// Reads numbers anywhere in bytes from outside. Behind their end there are zeros.
struct ByteReader
{
    std::string_view bytes;
    bool isBigEndian = false;

    std::uint32_t Get(std::uint64_t offset, int size) const
    {
        std::uint32_t value = 0;
        for (int i = 0; i < size; ++i)
        {
            const std::uint64_t at = offset + static_cast<std::uint64_t>(isBigEndian ? i : size - 1 - i);
            value = value << 8 | (at < bytes.size() ? static_cast<std::uint8_t>(bytes[at]) : 0u);
        }
        return value;
    }

    std::uint32_t Get8(std::uint64_t offset) const { return Get(offset, 1); }

    std::uint32_t Get16(std::uint64_t offset) const { return Get(offset, 2); }

    std::uint32_t Get32(std::uint64_t offset) const { return Get(offset, 4); }

    std::uint64_t Get64(std::uint64_t offset) const
    {
        const std::uint64_t first = Get32(offset), second = Get32(offset + 4);
        return isBigEndian ? first << 32 | second : second << 32 | first;
    }

    /// As many bytes as there are, up to a size.
    std::string_view GetBytes(std::uint64_t offset, std::uint64_t size) const
    {
        return offset < bytes.size() ? bytes.substr(offset, size) : std::string_view();
    }
};

/// Appends a number, its low byte first.
inline void Append(std::string& bytes, std::uint32_t value, int size)
{
    for (int i = 0; i < size; ++i)
        bytes += static_cast<char>(value >> (i * 8) & 0xff);
}

/// Writes bytes at a place in a file in memory, which grows if need be. For libraries in C, which can't take
/// an exception: false without enough memory.
inline bool Put(std::string& file, std::size_t position, const void* bytes, std::size_t size) noexcept
{
    try
    {
        if (file.size() < position + size)
            file.resize(position + size);
        std::memcpy(file.data() + position, bytes, size);
        return true;
    }
    catch (const std::exception&)
    {
        return false;
    }
}

} // namespace orvan::codec

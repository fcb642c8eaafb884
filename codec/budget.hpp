#pragma once

#include <cstdint>

namespace orvan::codec
{

/// What reading one file may cost, so that a few bytes from outside can't take all memory or all time.
/// Readers ask before they decode.
///
/// Both methods raise IoError "image file is malformed or not supported" once it is too much.
class Budget
{
public:
    explicit Budget(std::uint64_t fileSize);

    /// For bytes that are unpacked, such as pixels and texts.
    void TakeMemory(std::uint64_t size);

    /// For a part of the file that is read. Parts may overlap, but not without end.
    void TakePart(std::uint64_t size);

    /// What is left to be unpacked.
    std::uint64_t GetMemory() const { return memory_; }

private:
    std::uint64_t memory_;
    std::uint64_t parts_;
};

} // namespace orvan::codec

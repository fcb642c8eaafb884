#include "runtime/bits/container/string/const_string.hpp"

#include <atomic>
#include <memory>
#include <ostream>
#include <stdexcept>

namespace orvan
{

namespace
{

// A shared text is a block of whole words: its use count, the characters and a NUL.
using UseCount = std::uint32_t;

std::size_t BlockWords(std::size_t size)
{
    return 1 + (size + sizeof(UseCount)) / sizeof(UseCount);
}

UseCount* BlockOf(const char* text)
{
    return reinterpret_cast<UseCount*>(const_cast<char*>(text)) - 1;
}

} // namespace

void const_string::ThrowTooLong()
{
    throw std::length_error("const_string: the source string is way too long");
}

char* const_string::Allocate(std::size_t size)
{
    CheckedSize(size);
    if (size < sizeof(Word))
    {
        size_ = kInplace | size;
        word_.inplace[size] = '\0';
        return word_.inplace;
    }
    UseCount* const block = std::allocator<UseCount>().allocate(BlockWords(size));
    *block = 1;
    char* const text = reinterpret_cast<char*>(block + 1);
    text[size] = '\0';
    word_.text = text;
    size_ = kShared | size;
    return text;
}

void const_string::AddReference() const noexcept
{
    ++std::atomic_ref(*BlockOf(word_.text));
}

void const_string::DropReference() noexcept
{
    UseCount* const block = BlockOf(word_.text);
    if (--std::atomic_ref(*block) == 0)
        std::allocator<UseCount>().deallocate(block, BlockWords(size()));
}

const char* const_string::c_str()
{
    if (data()[size()] != '\0')
        *this = Copy(*this);
    return data();
}

std::ostream& operator<<(std::ostream& stream, const const_string& text)
{
    return stream << std::string_view(text);
}

} // namespace orvan

#pragma once

#include "runtime/bits/os/memory.hpp"

#include <cstdint>
#include <cstring>
#include <ostream>
#include <streambuf>
#include <string>
#include <string_view>

namespace orvan::rt::bits::ttree
{

/// Gathers what a document writer writes into blocks for a file, a stream or memory, each behind its stream
/// buffer.
class ByteSink
{
public:
    explicit ByteSink(std::streambuf& target) : target_(target) {}

    ByteSink(const ByteSink&) = delete;
    ByteSink& operator=(const ByteSink&) = delete;

    void Write(char character)
    {
        if (used_ == sizeof(buffer_))
            Flush();
        buffer_[used_++] = character;
    }

    void Write(std::string_view text)
    {
        if (text.size() > sizeof(buffer_) - used_)
            return WriteBehindOthers(text);
        std::memcpy(buffer_ + used_, text.data(), text.size());
        used_ += text.size();
    }

    void Fill(std::uint64_t count, char character)
    {
        while (count > sizeof(buffer_) - used_)
        {
            const std::size_t room = sizeof(buffer_) - used_;
            std::memset(buffer_ + used_, character, room);
            used_ += room;
            count -= room;
            Flush();
        }
        std::memset(buffer_ + used_, character, count);
        used_ += count;
    }

    /// Hands on what is left. False if any of the document was not taken; after a failure nothing more is
    /// written.
    bool Flush()
    {
        Forward({buffer_, used_});
        used_ = 0;
        return !hasFailed_;
    }

private:
    /// Apart from Write, so that the compiler puts that into its callers.
    [[gnu::noinline]] void WriteBehindOthers(std::string_view text)
    {
        Flush();
        if (text.size() > sizeof(buffer_))
            Forward(text);
        else
            Write(text);
    }

    void Forward(std::string_view text)
    {
        const auto size = static_cast<std::streamsize>(text.size());
        hasFailed_ = hasFailed_ || target_.sputn(text.data(), size) != size;
    }

    std::streambuf& target_;
    bool hasFailed_ = false;
    std::size_t used_ = 0;
    char buffer_[4096];
};

/// Lets `write` write a document to a stream, which is left bad if it doesn't take all bytes.
template <typename Write>
void WriteToStream(std::ostream& stream, Write&& write)
{
    const std::ostream::sentry isReady(stream);
    bool isComplete = false;
    if (isReady)
    {
        ByteSink sink(*stream.rdbuf());
        write(sink);
        isComplete = sink.Flush();
    }
    if (!isComplete)
        stream.setstate(std::ios_base::badbit);
}

/// Memory to write a document into.
class MemoryBuffer final : public std::streambuf
{
public:
    std::string bytes;

    void Reserve(std::size_t size)
    {
        bytes.reserve(size);
        os::PreferLargePages(bytes.data(), bytes.capacity());
    }

protected:
    int_type overflow(int_type character) override
    {
        bytes.push_back(traits_type::to_char_type(character));
        return character;
    }

    std::streamsize xsputn(const char* text, std::streamsize size) override
    {
        const std::size_t needed = bytes.size() + static_cast<std::size_t>(size);
        if (needed > bytes.capacity())
            Reserve(2 * needed);
        bytes.append(text, static_cast<std::size_t>(size));
        return size;
    }
};

} // namespace orvan::rt::bits::ttree

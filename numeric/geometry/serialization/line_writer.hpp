#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/container/ttree/serialization/byte_sink.hpp"

#include <cassert>

namespace orvan::numeric::geometry
{

/// Writes the lines of a text mesh file: fields with a blank between them.
class LineWriter
{
public:
    explicit LineWriter(rt::bits::ttree::ByteSink& sink) : sink_(sink) {}

    /// Writes a whole line, or the end of one; there must be a field in it. A vector is a field for each of
    /// its numbers; what else CoerceTo takes is one.
    template <typename... Fields>
    void Write(const Fields&... fields)
    {
        Begin(fields...);
        assert(!line_.empty());
        line_.back() = '\n';
        sink_.Write(line_);
        line_.clear();
    }

    /// Writes the first fields of a line.
    template <typename... Fields>
    void Begin(const Fields&... fields)
    {
        (Append(fields), ...);
    }

private:
    template <typename Field>
    void Append(const Field& field)
    {
        using rt::bits::str::CoerceTo;
        CoerceTo(line_, field) += ' ';
    }

    template <int N, typename T>
    void Append(const sda::Vector<N, T>& vector)
    {
        Map([this](T number) { return Append(+number), number; }, vector);
    }

    rt::bits::ttree::ByteSink& sink_;
    std::string line_;
};

} // namespace orvan::numeric::geometry

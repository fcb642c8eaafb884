#include "runtime/bits/container/string/format.hpp"

#include <algorithm>

namespace orvan::rt::bits::str
{

std::string Format(std::string_view format, std::initializer_list<FormatArgument> arguments)
{
    std::string output;
    output.reserve(format.size() + format.size() / 5);
    std::uint64_t nextIndex = 0;

    const char* position = format.data();
    const char* const end = position + format.size();
    while (true)
    {
        const char* const brace =
            std::find_if(position, end, [](char character) { return character == '{' || character == '}'; });
        output.append(position, brace);
        if (brace == end)
            return output;

        position = brace + 1;
        if (position == end)
            ORVAN_RAISE(FormatError, "end of format string unexpected");
        if (*position == *brace)
        {
            output += *brace;
            ++position;
            continue;
        }
        if (*brace == '}')
            ORVAN_RAISE(FormatError, "invalid format string");

        const char* const fieldEnd = std::find(position, end, '}');
        if (fieldEnd == end)
            ORVAN_RAISE(FormatError, "end of format field unexpected");
        const auto index =
            fieldEnd == position ? nextIndex++ : TryCoerce<std::uint64_t>({position, fieldEnd});
        if (!index)
            ORVAN_RAISE(FormatError, "invalid format field");
        if (*index >= arguments.size())
            ORVAN_RAISE(diag::LookupError, "field index is out of range",
                        diag::OrdinalInfo(static_cast<std::int64_t>(*index)),
                        diag::SizeInfo(arguments.size()));
        arguments.begin()[*index].AppendTo(output);
        position = fieldEnd + 1;
    }
}

} // namespace orvan::rt::bits::str

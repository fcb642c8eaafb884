#pragma once

#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/error/error.hpp"

#include <initializer_list>

namespace orvan::rt::bits::str
{

/// A format text with a brace astray or a field that is no number.
struct FormatError : virtual diag::ParseError
{
};

/// An argument of any type that CoerceTo takes. It must outlive this view of it.
class FormatArgument
{
public:
    template <typename Value>
    explicit FormatArgument(const Value& value)
        : value_(&value),
          append_([](std::string& target, const void* argument)
                  { CoerceTo(target, *static_cast<const Value*>(argument)); })
    {
    }

    // One instance serves literals of every length.
    explicit FormatArgument(const char* text)
        : value_(text),
          append_([](std::string& target, const void* argument)
                  { target += static_cast<const char*>(argument); })
    {
    }

    void AppendTo(std::string& target) const { append_(target, value_); }

private:
    const void* value_;
    void (*append_)(std::string& target, const void* value);
};

/// The format with every field replaced by the text of an argument, as CoerceTo writes it.
///
/// "{}" takes the next argument, "{1}" the second one; "{{" and "}}" stand for a brace. A wrong format raises
/// a FormatError, a field without an argument a LookupError, so a format may come from a configuration.
std::string Format(std::string_view format, std::initializer_list<FormatArgument> arguments);

/// Format with the arguments one after another.
template <typename... Arguments>
std::string CoerceFmt(const const_string& format, const Arguments&... arguments)
{
    return Format(format, {FormatArgument(arguments)...});
}

} // namespace orvan::rt::bits::str

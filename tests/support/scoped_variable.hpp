#pragma once

#include <cstdlib>
#include <optional>
#include <string>

namespace orvan::testing
{

/// An environment variable for the length of a test; null removes it.
class ScopedVariable
{
public:
    ScopedVariable(const char* name, const char* value) : name_(name)
    {
        if (const char* old = std::getenv(name))
            old_ = old;
        Set(value);
    }

    ~ScopedVariable() { Set(old_ ? old_->c_str() : nullptr); }

private:
    void Set(const char* value) { value ? ::setenv(name_, value, 1) : ::unsetenv(name_); }

    const char* const name_;
    std::optional<std::string> old_;
};

} // namespace orvan::testing

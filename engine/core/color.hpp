#pragma once

#include "engine/core/math.hpp"

#include <algorithm>
#include <cstdint>
#include <string_view>

/// A pixel as textures hold it.
struct FColor
{
    std::uint8_t B = 0;
    std::uint8_t G = 0;
    std::uint8_t R = 0;
    std::uint8_t A = 0;

    friend bool operator==(const FColor&, const FColor&) = default;
};

/// Reads "(R=255,G=127,B=0,A=255)".
bool ParseText(std::string_view text, FColor& color);

struct FLinearColor
{
    float R = 0;
    float G = 0;
    float B = 0;
    float A = 0;

    friend bool operator==(const FLinearColor&, const FLinearColor&) = default;
};

/// A direction in four bytes, as vertex buffers hold it.
struct FPackedNormal
{
    std::int8_t x = 0;
    std::int8_t y = 0;
    std::int8_t z = 0;
    std::int8_t w = 0;

    FPackedNormal() = default;

    explicit FPackedNormal(const orvan::numeric::Vector4& vector)
        : x(Pack(vector.x)), y(Pack(vector.y)), z(Pack(vector.z)), w(Pack(vector.w))
    {
    }

    explicit FPackedNormal(const FVector3f& normal) : FPackedNormal(Extended(normal, 1)) {}

    friend bool operator==(const FPackedNormal&, const FPackedNormal&) = default;

private:
    /// Halves are rounded upward. What is no number becomes 127.
    static std::int8_t Pack(float element)
    {
        const float scaled = element * 127 + 0.5f;
        const float limited = std::max(scaled < 127 ? scaled : 127, -128.f);
        // Above zero, cutting off the fraction rounds down; a double holds the sum exactly.
        return static_cast<std::int8_t>(static_cast<int>(limited + 128.0) - 128);
    }
};

static_assert(sizeof(FColor) == 4 && sizeof(FPackedNormal) == 4);

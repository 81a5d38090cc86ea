// How this chip's pins reach the interrupt controller.
#pragma once

#include <cstdint>

#include "platform/hw/pins.h"

struct GpioIntPlatform {
    std::uint32_t pin_count;
};
inline constexpr GpioIntPlatform kGpioIntPlatform{hw::kPinCount};

// The place in the list is the pin block's direct line.
struct GpioIntDirect {
    std::uint32_t pin;
    std::uint32_t interrupt;
};
inline constexpr GpioIntDirect kGpioIntDirect[hw::kPinDirectLines] = {
    {40, hw::kPinDirectLine},     {41, hw::kPinDirectLine + 1}, {42, hw::kPinDirectLine + 2},
    {43, hw::kPinDirectLine + 3}, {44, hw::kPinDirectLine + 4}, {45, hw::kPinDirectLine + 5},
    {46, hw::kPinDirectLine + 6}, {47, hw::kPinDirectLine + 7},
};

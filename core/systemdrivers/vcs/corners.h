// Voltage corners: the levels in which clocks, rails and thermal limits speak of voltage.
#pragma once

#include <array>
#include <cstdint>

enum VoltageCorner : std::uint8_t {
    kCornerOff,
    kCornerRetention,
    kCornerRetentionPlus,
    kCornerLowMin,
    kCornerLowMinus,
    kCornerLow,
    kCornerLowPlus,
    kCornerNominal,
    kCornerNominalPlus,
    kCornerTurbo,
};
inline constexpr std::uint32_t kCornerCount = 10;

inline constexpr std::array<const char*, kCornerCount> kCornerNames = {
    "OFF", "RETENTION", "RETENTION_PLUS", "LOW_MIN",      "LOW_MINUS",
    "LOW", "LOW_PLUS",  "NOMINAL",        "NOMINAL_PLUS", "TURBO"};

// What the power manager calls them.
inline constexpr std::array<std::uint32_t, kCornerCount> kCornerRpmLevels = {
    0, 16, 32, 48, 64, 128, 192, 256, 320, 384};

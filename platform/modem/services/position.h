// Where the module is.
#pragma once

#include <cstdint>

namespace modem {

struct Position {
    double latitude = 0;  // degrees
    double longitude = 0;
    float altitude = 0;  // metres
};

double distance(const Position& one, const Position& other);  // metres along the ground

// What a fix is made of.
inline constexpr std::uint16_t kSatellites[] = {3, 7, 12, 19, 22, 28};
inline constexpr float kAccuracy = 5, kVerticalAccuracy = 8;
inline constexpr float kPositionDilution = 1.8F;
inline constexpr float kHorizontalDilution = 0.9F;
inline constexpr float kVerticalDilution = 1.6F;

}  // namespace modem

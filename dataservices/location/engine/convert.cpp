#include "dataservices/location/engine/convert.h"

#include <cstring>

namespace geon_core {

UsedSatellites toUsedSatellites(std::span<const std::uint16_t> numbers) {
    constexpr struct {
        std::uint16_t first, last;
        std::uint64_t UsedSatellites::*set;
    } kRanges[] = {
        {1, 32, &UsedSatellites::gps},       {65, 96, &UsedSatellites::glonass},
        {201, 235, &UsedSatellites::beidou}, {301, 336, &UsedSatellites::galileo},
        {193, 197, &UsedSatellites::qzss},
    };
    UsedSatellites used{};
    for (const std::uint16_t number : numbers) {
        for (const auto& [first, last, set] : kRanges) {
            if (number >= first && number <= last) used.*set |= 1ull << (number - first);
        }
    }
    return used;
}

Location toLocation(const loc_batched_position& in) {
    // The entry marks its values with the position's own flags.
    Location out{.timestamp = in.utc_ms};
    const auto copy = [&](std::uint16_t flag, auto& field, auto value) {
        take(out, flag, field, (in.present & flag) != 0, value);
    };
    copy(DXI_LOCATION_HAS_LAT_LONG_BIT, out.latitude, in.latitude);
    copy(DXI_LOCATION_HAS_LAT_LONG_BIT, out.longitude, in.longitude);
    copy(DXI_LOCATION_HAS_ALTITUDE_BIT, out.altitude, in.altitude);
    copy(DXI_LOCATION_HAS_SPEED_BIT, out.speed, in.speed);
    copy(DXI_LOCATION_HAS_BEARING_BIT, out.bearing, in.bearing);
    copy(DXI_LOCATION_HAS_ACCURACY_BIT, out.accuracy, in.accuracy);
    return out;
}

Location toLocation(const loc_terrestrial_fix_ind& in) {
    Location out{.flags = DXI_LOCATION_HAS_LAT_LONG_BIT | DXI_LOCATION_HAS_ACCURACY_BIT,
                 .latitude = in.latitude,
                 .longitude = in.longitude,
                 .accuracy = in.accuracy};
    take(out, DXI_LOCATION_HAS_ALTITUDE_BIT, out.altitude, in.altitude_present, in.altitude);
    take(out, DXI_LOCATION_HAS_VERTICAL_ACCURACY_BIT, out.vertical_accuracy,
         in.vertical_accuracy_present, in.vertical_accuracy);
    return out;
}

Location toLocation(const loc_breach_ind& in) {
    constexpr double kDegreesPerUnit = 5.364418e-6;
    Location out;
    if (in.position_present) {
        const loc_breach_position& place = in.position;
        const bool in_degrees = std::abs(place.latitude) <= 90 && std::abs(place.longitude) <= 180;
        out.flags = DXI_LOCATION_HAS_LAT_LONG_BIT | DXI_LOCATION_HAS_ACCURACY_BIT;
        out.latitude = place.latitude * (in_degrees ? 1 : kDegreesPerUnit);
        out.longitude = place.longitude * (in_degrees ? 1 : kDegreesPerUnit);
        out.accuracy = std::hypot(place.semi_major, place.semi_minor);
    }
    take(out, DXI_LOCATION_HAS_ALTITUDE_BIT, out.altitude, in.altitude_present, in.altitude);
    take(out, DXI_LOCATION_HAS_SPEED_BIT, out.speed, in.speed_present, in.speed);
    take(out, DXI_LOCATION_HAS_BEARING_BIT, out.bearing, in.bearing_present, in.bearing);
    return out;
}

dxi_loc_breach_type toBreachType(std::uint32_t kind) {
    constexpr std::uint32_t kEntered = 1, kLeft = 2;
    return kind == kEntered ? DXI_GEOFENCE_ENTER
           : kind == kLeft  ? DXI_GEOFENCE_EXIT
                            : DXI_GEOFENCE_UNKNOWN;
}

ServerNames toServerNames(std::span<const pcx_text<255>> names) {
    ServerNames out{};
    for (std::size_t i = 0; i < names.size(); ++i) std::strcpy(out.names[i], names[i]);
    return out;
}

}  // namespace geon_core

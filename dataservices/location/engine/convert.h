// The modem's records as the adapters get them.
#pragma once

#include <cmath>
#include <span>

#include "dataservices/location/engine/listener.h"

namespace geon_core {

// Sets a field and its flag when the message has the value.
template <typename Record, typename Field, typename Value>
void take(Record& record, std::uint32_t flag, Field& field, bool is_present, Value value) {
    if (!is_present) return;
    record.flags |= flag;
    field = value;
}

// For the messages that begin with the elements of a position. Both coordinates are there.
template <typename Message>
Location toLocation(const Message& in) {
    Location out{.flags = DXI_LOCATION_HAS_LAT_LONG_BIT,
                 .timestamp = in.utc_ms_present ? in.utc_ms : 0,
                 .latitude = in.latitude,
                 .longitude = in.longitude};
    take(out, DXI_LOCATION_HAS_ALTITUDE_BIT, out.altitude, in.altitude_present, in.altitude);
    take(out, DXI_LOCATION_HAS_ALTITUDE_MSL_BIT, out.altitude_msl, in.sea_level_altitude_present,
         in.sea_level_altitude);
    take(out, DXI_LOCATION_HAS_SPEED_BIT, out.speed, in.speed_present, in.speed);
    take(out, DXI_LOCATION_HAS_BEARING_BIT, out.bearing, in.heading_present, in.heading);
    take(out, DXI_LOCATION_HAS_ACCURACY_BIT, out.accuracy,
         in.accuracy_present || in.ellipse_present,
         in.accuracy_present ? in.accuracy
                             : std::hypot(in.ellipse.semi_major, in.ellipse.semi_minor));
    take(out, DXI_LOCATION_HAS_VERTICAL_ACCURACY_BIT, out.vertical_accuracy,
         in.vertical_accuracy_present, in.vertical_accuracy);
    take(out, DXI_LOCATION_HAS_SPEED_ACCURACY_BIT, out.speed_accuracy, in.speed_accuracy_present,
         in.speed_accuracy);
    if constexpr (requires { in.heading_accuracy; }) {
        take(out, DXI_LOCATION_HAS_BEARING_ACCURACY_BIT, out.bearing_accuracy,
             in.heading_accuracy_present, in.heading_accuracy);
    }
    return out;
}

// Numbers outside the five ranges are left out.
UsedSatellites toUsedSatellites(std::span<const std::uint16_t> numbers);

template <typename Message>
LocationExtended toExtended(const Message& in) {
    using enum LocationExtended::Flag;
    LocationExtended out{};
    take(out, kAltitudeMsl, out.altitudeMsl, in.sea_level_altitude_present, in.sea_level_altitude);
    take(out, kDilution, out.pdop, in.dilution_present, in.dilution.position);
    take(out, kDilution, out.hdop, in.dilution_present, in.dilution.horizontal);
    take(out, kDilution, out.vdop, in.dilution_present, in.dilution.vertical);
    take(out, kMagneticDeviation, out.magneticDeviation, in.magnetic_deviation_present,
         in.magnetic_deviation);
    take(out, kHorizontalReliability, out.horizontalReliability, in.horizontal_reliability_present,
         in.horizontal_reliability);
    take(out, kVerticalReliability, out.verticalReliability, in.vertical_reliability_present,
         in.vertical_reliability);
    take(out, kEllipse, out.semiMajor, in.ellipse_present, in.ellipse.semi_major);
    take(out, kEllipse, out.semiMinor, in.ellipse_present, in.ellipse.semi_minor);
    take(out, kEllipse, out.azimuth, in.ellipse_present, in.ellipse.azimuth);
    take(out, kSolutionMask, out.solutionMask, in.solution_mask_present, in.solution_mask);
    take(out, kTechnologyMask, out.technologyMask, in.technology_mask_present, in.technology_mask);
    take(out, kUsedSatellites, out.used, in.satellites_present,
         toUsedSatellites({in.satellites, in.satellites_count}));
    return out;
}

Location toLocation(const loc_batched_position& in);
Location toLocation(const loc_terrestrial_fix_ind& in);
Location toLocation(const loc_breach_ind& in);
dxi_loc_breach_type toBreachType(std::uint32_t kind);
ServerNames toServerNames(std::span<const pcx_text<255>> names);

}  // namespace geon_core

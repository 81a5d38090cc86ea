// Positions and satellites as sentences of NMEA 0183.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "dataservices/location/records/engine_records.h"
#include "dataservices/location/task/list.h"

struct NmeaSentence {
    char text[200];  // with checksum, line end and NUL
    std::uint32_t length;
};
using NmeaSentences = loc::List<NmeaSentence>;

// Appends GSA for each constellation in use, VTG, RMC and GGA; without a valid position a set of
// empty sentences. What has no time of its own gets the clock's, and gives nothing while that has
// not been set, unless that check is skipped.
void loc_nmea_generate_pos(const Location& position, const LocationExtended& extended,
                           bool is_valid, NmeaSentences& out, bool skip_time_check);
// Appends GSV for each constellation and signal.
void loc_nmea_generate_sv(std::span<const GnssSv> satellites, NmeaSentences& out);

// Ends a sentence that begins with "$". Its whole length; 0 when the end does not fit.
std::uint32_t loc_nmea_put_checksum(NmeaSentence& sentence);

// Whether it is one of the engine's own status sentences.
bool loc_nmea_is_debug(std::string_view text);

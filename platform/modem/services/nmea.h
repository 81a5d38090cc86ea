// A position as the sentences of a satellite receiver.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "platform/modem/services/position.h"

namespace modem {

// $GPGGA, $GPRMC, $GPGSA and $GPGSV, each with its checksum and line end.
std::vector<std::string> nmea_sentences(const Position& position,
                                        std::chrono::sys_time<std::chrono::milliseconds> time);

}  // namespace modem

// What the writers of positions and of satellites share.
#pragma once

#include "dataservices/location/nmea/nmea.h"

namespace nmea {

struct System {
    Constellation constellation;
    const char* talker;
    int id;
    int offset;  // of its satellites' numbers
    std::uint32_t signal_kinds[2];
};
// In the order of their sentences.
inline constexpr System kSystems[] = {
    {Constellation::kGps, "GP", 1, 0, {1, 8}},
    {Constellation::kGlonass, "GL", 2, 64, {16, 32}},
    {Constellation::kGalileo, "GA", 3, 0, {64, 128}},
    {Constellation::kQzss, "PK", 5, 0, {8192, 0x10000}},
    {Constellation::kBeidou, "PK", 4, 0, {512, 4096}},
};

// Cut to an integer, whatever the modem has sent.
int whole(double value);

class Writer {
  public:
    [[gnu::format(printf, 2, 3)]] void put(const char* format, ...);
    // False when the sentence has not fit, or there is no memory.
    bool finish(NmeaSentences& out);

  private:
    NmeaSentence sentence_{};
    bool fits_ = true;
};

}  // namespace nmea

#include "dataservices/location/nmea/sentence.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("loc_nmea");

namespace nmea {
namespace {

constexpr int kPerSentence = 4;

int signal_id(std::uint32_t kind) {
    constexpr std::pair<std::uint32_t, int> kIds[] = {
        {1, 1},    {16, 1},   {128, 1}, {512, 1},    {8192, 1}, {256, 2}, {1024, 2},    {32, 3},
        {2048, 3}, {4096, 4}, {4, 6},   {0x8000, 6}, {64, 7},   {8, 8},   {0x10000, 8},
    };
    const auto row = std::ranges::find(kIds, kind, &std::pair<std::uint32_t, int>::first);
    return row != std::end(kIds) ? row->second : 0;
}

int rounded(float value) { return whole(value + 0.5); }

void put_satellite(Writer& line, const System& system, const GnssSv& satellite) {
    line.put(",%02d,%02d,%03d,", satellite.number + system.offset, rounded(satellite.elevation),
             rounded(satellite.azimuth));
    if (satellite.carrierToNoise > 0) line.put("%02d", rounded(satellite.carrierToNoise));
}

void gsv(std::span<const GnssSv> satellites, const System& system, std::uint32_t kind,
         NmeaSentences& out) {
    const auto [first_kind, second_kind] = system.signal_kinds;
    const int signal = signal_id(kind);
    int count = 0;
    for (const GnssSv& one : satellites) {
        count += one.constellation == system.constellation &&
                 (one.signalKind == second_kind) == (kind == second_kind);
    }
    if (count == 0) {
        Writer line;
        line.put("$%sGSV,1,1,0,%d", system.talker, signal);
        line.finish(out);
        return;
    }
    const int sentences = (count + kPerSentence - 1) / kPerSentence;
    auto next = satellites.begin();
    for (int number = 1; number <= sentences; ++number) {
        Writer line;
        line.put("$%sGSV,%d,%d,%02d", system.talker, sentences, number, count);
        for (int listed = 0; listed < kPerSentence && next != satellites.end(); ++next) {
            if (next->constellation != system.constellation ||
                signal_id(next->signalKind != 0 ? next->signalKind : first_kind) != signal) {
                continue;
            }
            put_satellite(line, system, *next);
            ++listed;
        }
        line.put(",%d", signal);
        if (!line.finish(out)) return;
    }
}

}  // namespace
}  // namespace nmea

void loc_nmea_generate_sv(std::span<const GnssSv> satellites, NmeaSentences& out) {
    for (const GnssSv& one : satellites) {
        if (std::ranges::count(nmea::kSystems, one.constellation, &nmea::System::constellation) ==
            0) {
            LOC_LOG(ERROR, "NMEA Error unknow constellation type: %d", int(one.constellation));
        }
    }
    for (const nmea::System& system : nmea::kSystems) {
        for (const std::uint32_t kind : system.signal_kinds)
            nmea::gsv(satellites, system, kind, out);
    }
}

#include <bit>
#include <cmath>

#include "dataservices/location/nmea/sentence.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("loc_nmea");

namespace nmea {
namespace {

constexpr int kMostListed = 12;                                // satellites
constexpr double kKnots = 1.9438444, kKilometresAnHour = 3.6;  // of a metre a second

constexpr const char* kEmptySet[] = {
    "$GPGSA,A,1,,,,,,,,,,,,,,,", "$GNGSA,A,1,,,,,,,,,,,,,,,", "$PKGSA,A,1,,,,,,,,,,,,,,,",
    "$GPVTG,,T,,M,,N,,K,N",      "$GPRMC,,V,,,,,,,,,,N,V",    "$GPGGA,,,,,,0,,,,,,,,",
};

// A fix tells the time itself. The clock may be unset, or show whatever a host has set.
bool has_time(const Location& position) { return position.timestamp / 1000 >= kTimeEpochFrom1970; }

time_julian_type time_of(const Location& position) {
    if (!has_time(position)) return LocOSIface::julianTime();
    time_julian_type time;
    time_jul_from_unix_secs(static_cast<std::uint32_t>(position.timestamp / 1000), &time);
    return time;
}

// The sentences of one position.
class Report {
  public:
    Report(const Location& position, const LocationExtended& extended, NmeaSentences& out)
        : position_(position), extended_(extended), out_(out) {}

    bool write() {
        for (const System& system : kSystems) {
            if (!gsa(system)) return false;
        }
        return vtg() && rmc() && gga();
    }

  private:
    struct Quality {
        char mode;   // in VTG and RMC
        char digit;  // in GGA
    };

    bool has(dxi_loc_fix_flag flag) const { return (position_.flags & flag) != 0; }
    bool has(LocationExtended::Flag flag) const { return (extended_.flags & flag) != 0; }

    std::uint32_t used_of(const System& system) const {
        return has(LocationExtended::kUsedSatellites) ? extended_.used.of(system.constellation) : 0;
    }

    Quality quality() const {
        if (!has(DXI_LOCATION_HAS_LAT_LONG_BIT)) return {'N', '0'};
        if ((extended_.solutionMask & LocationExtended::kDifferential) != 0) return {'D', '2'};
        if (extended_.technologyMask == LocationExtended::kEstimated) return {'E', '6'};
        return {'A', '1'};
    }

    void put_time(Writer& line) const {
        line.put("%02d%02d%02d.%02d,", time_.hour, time_.minute, time_.second,
                 int(position_.timestamp % 1000 / 10));
    }

    // Rounded as a whole, so that 60 minutes carry into the degrees.
    static void put_angle(Writer& line, double degrees, int digits, char side) {
        constexpr int kPerMinute = 10'000, kPerDegree = 60 * kPerMinute;
        const int units = whole(std::abs(degrees) * kPerDegree + 0.5);
        line.put("%0*d%02d.%04d,%c,", digits, units / kPerDegree, units % kPerDegree / kPerMinute,
                 units % kPerMinute, side);
    }

    void put_place(Writer& line) const {
        if (!has(DXI_LOCATION_HAS_LAT_LONG_BIT)) return line.put(",,,,");
        put_angle(line, position_.latitude, 2, position_.latitude > 0 ? 'N' : 'S');
        put_angle(line, position_.longitude, 3, position_.longitude < 0 ? 'W' : 'E');
    }

    static void put_number(Writer& line, bool is_there, double value) {
        is_there ? line.put("%d,", whole(value)) : line.put(",");
    }

    bool gsa(const System& system) {
        std::uint32_t used = used_of(system);
        const int count = std::popcount(used);
        if (count == 0 && system.constellation != Constellation::kGps) return true;
        const char* talker = system.talker;
        if (system.constellation != Constellation::kQzss &&
            system.constellation != Constellation::kBeidou) {
            const auto is_used = [this](const System& one) { return used_of(one) != 0; };
            if (std::ranges::count_if(kSystems, is_used) > 1) talker = "GN";
            if (count != 0) talker_ = talker;
        }
        used_ += count;

        Writer line;
        line.put("$%sGSA,A,%c,", talker, count == 0 ? '1' : count <= 3 ? '2' : '3');
        for (int field = 0; field < kMostListed; ++field, used &= used - 1) {
            used != 0 ? line.put("%02d,", std::countr_zero(used) + 1 + system.offset)
                      : line.put(",");
        }
        for (const float dilution : {extended_.pdop, extended_.hdop, extended_.vdop}) {
            put_number(line, has(LocationExtended::kDilution), dilution);
        }
        line.put("%d", system.id);
        return line.finish(out_);
    }

    double magnetic_course() const {
        if (!has(LocationExtended::kMagneticDeviation)) return position_.bearing;
        const double course = std::fmod(position_.bearing - extended_.magneticDeviation, 360);
        return course < 0 ? course + 360 : course;
    }

    bool vtg() {
        Writer line;
        if (has(DXI_LOCATION_HAS_BEARING_BIT)) {
            line.put("$%sVTG,%d,T,%d,M,", talker_, whole(position_.bearing),
                     whole(magnetic_course()));
        } else {
            line.put("$%sVTG,,T,,M,", talker_);
        }
        if (has(DXI_LOCATION_HAS_SPEED_BIT)) {
            line.put("%d,N,%d,K,", whole(position_.speed * kKnots),
                     whole(position_.speed * kKilometresAnHour));
        } else {
            line.put(",N,,K,");
        }
        line.put("%c", quality().mode);
        return line.finish(out_);
    }

    bool rmc() {
        Writer line;
        line.put("$%sRMC,", talker_);
        put_time(line);
        line.put("A,");
        put_place(line);
        put_number(line, has(DXI_LOCATION_HAS_SPEED_BIT), position_.speed * kKnots);
        put_number(line, has(DXI_LOCATION_HAS_BEARING_BIT), position_.bearing);
        line.put("%2.2d%2.2d%2.2d,", time_.day, time_.month, time_.year % 100);
        if (has(LocationExtended::kMagneticDeviation)) {
            const float deviation = extended_.magneticDeviation;
            line.put("%d,%c,", whole(std::abs(deviation)), deviation < 0 ? 'W' : 'E');
        } else {
            line.put(",,");
        }
        line.put("%c,V", quality().mode);
        return line.finish(out_);
    }

    bool gga() {
        Writer line;
        line.put("$%sGGA,", talker_);
        put_time(line);
        put_place(line);
        line.put("%c,%02d,", quality().digit, std::min(used_, kMostListed));
        put_number(line, has(LocationExtended::kDilution), extended_.hdop);
        const bool has_sea_level = has(LocationExtended::kAltitudeMsl);
        has_sea_level ? line.put("%d,M,", whole(extended_.altitudeMsl)) : line.put(",,");
        if (has_sea_level && has(DXI_LOCATION_HAS_ALTITUDE_BIT)) {
            line.put("%d,M,,", whole(position_.altitude - extended_.altitudeMsl));
        } else {
            line.put(",,,");
        }
        return line.finish(out_);
    }

    const Location& position_;
    const LocationExtended& extended_;
    NmeaSentences& out_;
    const time_julian_type time_ = time_of(position_);
    const char* talker_ = "GP";  // of the last three sentences
    int used_ = 0;
};

}  // namespace
}  // namespace nmea

void loc_nmea_generate_pos(const Location& position, const LocationExtended& extended,
                           bool is_valid, NmeaSentences& out, bool skip_time_check) {
    const bool tells_time = is_valid && nmea::has_time(position);
    if (!tells_time && !skip_time_check && !LocOSIface::isTimeValid()) {
        return LOC_LOG(ERROR, "Valid time unavailable for NMEA generation.");
    }
    if (is_valid) {
        nmea::Report(position, extended, out).write();
        return;
    }
    for (const char* text : nmea::kEmptySet) {
        nmea::Writer line;
        line.put("%s", text);
        if (!line.finish(out)) return;
    }
}

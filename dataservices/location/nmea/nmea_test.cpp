/*
 * Compares generated NMEA sentences with expected text, under a clock that each test sets. Most
 * expectations leave out the checksums, and the test of the empty set checks two sentences whole.
 * The cases cover full and empty reports, the source of the time, rounding of coordinates and the
 * grouping of satellites.
 */
#include "dataservices/location/nmea/nmea.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "dataservices/location/task/testing.h"

namespace {

using Lines = std::vector<std::string>;

// The default clock explains the 123519 and 090324 in expected sentences whose report brings no
// full time of its own.
void run(const std::function<void()>& body,
         const time_julian_type& now = {2024, 3, 9, 12, 35, 19, 0}) {
    testing_location::run_with_clocks([&] {
        ASSERT_TRUE(time_set_julian(&now));
        body();
    });
}

Lines without_checksums(const NmeaSentences& sentences) {
    Lines lines;
    // The five characters cut off are the asterisk, two checksum digits, CR and LF.
    for (const NmeaSentence& one : sentences) lines.emplace_back(one.text, one.length - 5);
    return lines;
}

Lines lines_of(const Location& position, const LocationExtended& extended = {}) {
    NmeaSentences out;
    loc_nmea_generate_pos(position, extended, true, out, false);
    return without_checksums(out);
}

TEST(Nmea, WritesEveryFieldOfAFullReport) {
    run([] {
        // Latitude 48.1173 is 48 degrees and 0.1173 * 60 = 7.038 minutes, hence 4807.0380. A speed
        // of 10 m/s is 19.4 knots and 36 km/h. The timestamp gives just the hundredths, .45 from
        // 457 ms, while the seconds and above are the clock's.
        const Location position{.flags = 0xF,
                                .timestamp = 1'000'457,
                                .latitude = 48.1173,
                                .longitude = 11.5167,
                                .altitude = 592.3,
                                .speed = 10,
                                .bearing = 2.5};
        LocationExtended extended{};
        extended.flags = 0x1007;
        // The expected numbers have their fractions cut: 545.4 gives 545, and the height
        // difference 592.3 - 545.4 = 46.9 gives 46.
        extended.altitudeMsl = 545.4F;
        extended.pdop = 2.5F, extended.hdop = 1.3F, extended.vdop = 3.1F;
        // The bearing of 2.5 less 4.5 is -2, which VTG shows as 358.
        extended.magneticDeviation = 4.5F;
        extended.solutionMask = 1;
        // Bit 0 stands for the first satellite. GPS has 14 bits set, but GSA has room for 12.
        // GLONASS numbers begin at 65, so bits 0 and 2 give 65 and 67. GGA shows 12 although 17
        // are in use.
        extended.used = {.gps = 0x3FFF, .glonass = 0x5, .galileo = 0, .beidou = 0x2, .qzss = 0};
        EXPECT_EQ(lines_of(position, extended),
                  (Lines{"$GNGSA,A,3,01,02,03,04,05,06,07,08,09,10,11,12,2,1,3,1",
                         "$GNGSA,A,2,65,67,,,,,,,,,,,2,1,3,2", "$PKGSA,A,2,02,,,,,,,,,,,,2,1,3,4",
                         "$GNVTG,2,T,358,M,19,N,36,K,D",
                         "$GNRMC,123519.45,A,4807.0380,N,01131.0020,E,19,2,090324,4,E,D,V",
                         "$GNGGA,123519.45,4807.0380,N,01131.0020,E,2,12,1,545,M,46,M,,"}));
    });
}

TEST(Nmea, LeavesOutWhatTheReportLacks) {
    run([] {
        EXPECT_EQ(lines_of({}), (Lines{"$GPGSA,A,1,,,,,,,,,,,,,,,,1", "$GPVTG,,T,,M,,N,,K,N",
                                       "$GPRMC,123519.00,A,,,,,,,090324,,,N,V",
                                       "$GPGGA,123519.00,,,,,0,00,,,,,,,"}));
    });
}

// As where there is no network, or a host has set local time.
TEST(Nmea, TellsTheTimeOfTheFixWhateverTheClockShows) {
    run([] {
        for (const std::uint16_t year : {1980, 2031}) {
            const time_julian_type now{year, 1, 9, 10, 0, 0, 0};
            ASSERT_TRUE(time_set_julian(&now));
            // These milliseconds since 1970 are 14 November 2023, 22:13:20.99. Both clock years
            // must give the same sentences.
            const Lines lines = lines_of({.timestamp = 1'700'000'000'990});
            ASSERT_EQ(lines.size(), 4u);
            EXPECT_EQ(lines[2], "$GPRMC,221320.99,A,,,,,,,141123,,,N,V");
            EXPECT_EQ(lines[3], "$GPGGA,221320.99,,,,,0,00,,,,,,,");
        }
    });
}

TEST(Nmea, WritesMinutesWithFourDecimals) {
    // Rounding must carry into the degrees: 0.9999999 * 60 rounds to 60.0000 minutes, so the text
    // is 4600.0000 and not 4560.0000. Zero counts as south and east. NaN is written as 0, and a
    // huge value stops at 99999.9999 minutes, which is 1666 degrees and 39.9999 minutes.
    const struct {
        double latitude, longitude;
        const char* text;
    } kCases[] = {
        {-33.5, -70.25, "3330.0000,S,07015.0000,W,"},
        {0, 0, "0000.0000,S,00000.0000,E,"},
        {45.9999999, 179.9999995, "4600.0000,N,18000.0000,E,"},
        {NAN, 1e300, "0000.0000,S,166639.9999,E,"},
    };
    run([&] {
        for (const auto& row : kCases) {
            const Lines lines =
                lines_of({.flags = 1, .latitude = row.latitude, .longitude = row.longitude});
            // Sentence 3 is GGA. Its first 17 characters are "$GPGGA," and "123519.00,", and the
            // latitude follows.
            EXPECT_TRUE(lines.at(3).substr(17).starts_with(row.text)) << lines.at(3);
        }
    });
}

TEST(Nmea, WritesTheEmptySetOnlyWithAClockOrWithoutTheCheck) {
    run(
        [] {
            NmeaSentences out;
            loc_nmea_generate_pos({}, {}, false, out, false);
            EXPECT_TRUE(out.empty());
            loc_nmea_generate_pos({}, {}, false, out, true);
            // The first call added nothing, so all six sentences come from the second.
            ASSERT_EQ(out.size(), 6u);
            EXPECT_STREQ(out[0].text, "$GPGSA,A,1,,,,,,,,,,,,,,,*1E\r\n");
            EXPECT_STREQ(out[5].text, "$GPGGA,,,,,,0,,,,,,,,*66\r\n");
        },
        {1980, 1, 9, 0, 0, 0, 0});
}

TEST(Nmea, ListsFourSatellitesASentenceForEachSignal) {
    using enum Constellation;
    // GPS signals 0 and 1 share a group, so satellites 1, 2, 5, 6 and 7 fill one sentence of four
    // and one of one. Satellite 4 has signal 8 and gets its own. GLONASS 3 is written as 67. The
    // satellite of Constellation{2} appears nowhere, and groups without satellites still give a
    // sentence with the count 0.
    const GnssSv satellites[] = {
        {1, kGps, 0, 0, 40.5F, 10.4F, 5.5F}, {2, kGps, 0, 1, 0, 20, 100},
        {3, kGlonass, 0, 32, 9, 1, 2},       {4, kGps, 0, 8, 30, 45, 359},
        {5, kGps, 0, 1, 31, 1, 1},           {9, Constellation{2}, 0, 0, 1, 1, 1},
        {6, kGps, 0, 1, 32, 2, 2},           {7, kGps, 0, 1, 33, 3, 3},
    };
    run([&] {
        NmeaSentences out;
        // Values are rounded here: 40.5 becomes 41 and 5.5 becomes 006. A signal strength of 0
        // leaves its field empty, as for satellite 2.
        loc_nmea_generate_sv(satellites, out);
        EXPECT_EQ(
            without_checksums(out),
            (Lines{"$GPGSV,2,1,05,01,10,006,41,02,20,100,,05,01,001,31,06,02,002,32,1",
                   "$GPGSV,2,2,05,07,03,003,33,1", "$GPGSV,1,1,01,04,45,359,30,8", "$GLGSV,1,1,0,1",
                   "$GLGSV,1,1,01,67,01,002,09,3", "$GAGSV,1,1,0,7", "$GAGSV,1,1,0,1",
                   "$PKGSV,1,1,0,1", "$PKGSV,1,1,0,8", "$PKGSV,1,1,0,1", "$PKGSV,1,1,0,4"}));
    });
}

}  // namespace

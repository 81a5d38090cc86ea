#include "platform/modem/services/nmea.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>

namespace modem {
namespace {

constexpr int kSatelliteCount = std::size(kSatellites);
constexpr unsigned kSignal = 40;  // dB

template <class... Values>
std::string format(const char* text, Values... values) {
    char line[200];
    std::snprintf(line, sizeof line, text, values...);
    return line;
}

std::string sentence(const std::string& content) {
    unsigned sum = 0;
    for (const char character : content) sum ^= static_cast<unsigned char>(character);
    return "$" + content + format("*%02X\r\n", sum);
}

// Degrees and minutes as one number, then the half of the globe.
std::string angle(double degrees, int width, char positive, char negative) {
    constexpr double kTenThousandths = 600'000;
    const auto minutes = std::llround(std::abs(degrees) * kTenThousandths);
    return format("%0*lld%02lld.%04lld,%c", width, minutes / 600'000, minutes / 10'000 % 60,
                  minutes % 10'000, degrees < 0 ? negative : positive);
}

}  // namespace

double distance(const Position& one, const Position& other) {
    constexpr double kEarthRadius = 6'371'000, kRadians = std::numbers::pi / 180;
    const double latitude = std::sin((other.latitude - one.latitude) * kRadians / 2);
    const double longitude = std::sin((other.longitude - one.longitude) * kRadians / 2);
    const double part = latitude * latitude + std::cos(one.latitude * kRadians) *
                                                  std::cos(other.latitude * kRadians) * longitude *
                                                  longitude;
    return 2 * kEarthRadius * std::asin(std::min(1.0, std::sqrt(part)));
}

std::vector<std::string> nmea_sentences(const Position& position,
                                        std::chrono::sys_time<std::chrono::milliseconds> now) {
    using namespace std::chrono;
    const auto today = floor<days>(now);
    const year_month_day date(today);
    const hh_mm_ss time(now - today);
    const std::string clock =
        format("%02d%02d%02d.%02d", static_cast<int>(time.hours().count()),
               static_cast<int>(time.minutes().count()), static_cast<int>(time.seconds().count()),
               static_cast<int>(time.subseconds().count() / 10));
    const std::string place =
        angle(position.latitude, 2, 'N', 'S') + "," + angle(position.longitude, 3, 'E', 'W');

    std::string used, seen;
    for (int i = 0; i < 12; ++i)
        used += i < kSatelliteCount ? format("%02u,", kSatellites[i]) : ",";
    std::vector<std::string> sentences{
        sentence(format("GPGGA,%s,%s,1,%02d,%.1f,%.1f,M,0.0,M,,", clock.c_str(), place.c_str(),
                        kSatelliteCount, double{kHorizontalDilution}, double{position.altitude})),
        sentence(format("GPRMC,%s,A,%s,0.0,,%02u%02u%02d,,,A", clock.c_str(), place.c_str(),
                        unsigned{date.day()}, unsigned{date.month()}, int{date.year()} % 100)),
        sentence(format("GPGSA,A,3,%s%.1f,%.1f,%.1f", used.c_str(), double{kPositionDilution},
                        double{kHorizontalDilution}, double{kVerticalDilution})),
    };
    constexpr int kInOne = 4, kSentences = (kSatelliteCount + kInOne - 1) / kInOne;
    for (int i = 0; i < kSatelliteCount; ++i) {
        seen += format(",%02u,%02d,%03d,%02u", kSatellites[i], 15 + 10 * i, 50 * i, kSignal);
        if (i % kInOne != kInOne - 1 && i != kSatelliteCount - 1) continue;
        sentences.push_back(sentence(
            format("GPGSV,%d,%d,%02d", kSentences, i / kInOne + 1, kSatelliteCount) + seen));
        seen.clear();
    }
    return sentences;
}

}  // namespace modem

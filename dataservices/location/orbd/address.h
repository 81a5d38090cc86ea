// From a server's URL to what is really asked, and how.
#pragma once

#include "dataservices/location/orbd/config.h"
#include "dataservices/location/orbd/status.h"
#include "dataservices/location/orbd/text.h"

namespace geon_orbd {

// What a file's name says about its region. One with "b" or "c" behind "orbd3" comes only by TLS;
// no name takes TLS away.
enum class Region { kUnknown = 0, kPlain = 1, kSecure = 2 };
Region regionOf(std::string_view path, const OrbdConfig& config);

struct Address {
    // `region` is that of the assistance file, when the integrity file is asked for.
    Status read(std::string_view url, DownloadType type, Region region, const OrbdConfig& config);

    bool isSecure = false;
    Text host, path;
    std::uint16_t port = 0;
};

inline constexpr std::string_view kHttp = "http://", kHttps = "https://";

}  // namespace geon_orbd

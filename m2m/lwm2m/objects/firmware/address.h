// A package's address, and the request that downloads it.
#pragma once

#include <cstdint>
#include <string_view>

#include "m2m/fota/api/fota.h"

namespace lwm2m::firmware {

// As the resource "Firmware Update Protocol Support" counts them.
enum Protocol : std::int32_t {
    kCoap = 0,
    kCoaps = 1,
    kHttp = 2,
    kHttps = 3,
    kFtp = 99,
    kNoProtocol = 100,
};

struct Scheme {
    Protocol protocol;
    const char* prefix;  // "http://"
};
Scheme scheme_of(std::string_view uri);  // `kNoProtocol` when no prefix is known

// These two fill in where the package is, and leave the rest of the request. After a failure it
// leads nowhere.
[[nodiscard]] bool parse_http(std::string_view uri, M2MB_FOTA_HTTP_T* request);
[[nodiscard]] bool parse_ftp(std::string_view uri, M2MB_FOTA_FTP_T* request);

}  // namespace lwm2m::firmware

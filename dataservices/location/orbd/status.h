#pragma once

#include <cstdint>

namespace geon_orbd {

enum class DownloadType : std::uint8_t { kAssistance = 0, kIntegrity = 1 };

enum class ORBD_DOWNLOAD_STATUS : std::uint8_t {
    kSuccess = 0,
    kBadUrl = 1,
    kNoAddress = 2,
    kNoSocket = 3,
    kNoConnection = 4,  // or no data call
    kSendFailed = 5,
    kFailed = 6,
    kOverLimits = 7,  // every server has had its attempts for today
    kNoMemory = 8,
    kTlsFailed = 9,
    kCrossRedirect = 10,  // between HTTP and HTTPS
    kRedirect = 11,       // never reported
    kClientError = 12,
    kServerError = 13,
    kTooManyBroken = 14,  // files that power cuts have broken off
};
using Status = ORBD_DOWNLOAD_STATUS;

}  // namespace geon_orbd

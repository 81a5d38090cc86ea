// The settings in /location/location.conf, and what the engine's reports change. Times are seconds.
#pragma once

#include <cstdint>

#include "dataservices/location/engine/listener.h"

namespace geon_orbd {

using geon_core::ServerNames;

struct OrbdConfig {
    static constexpr std::uint32_t kNtpDelay = 2;
    static constexpr std::uint32_t kRequestMask = 1;

    OrbdConfig();  // reads the file

    std::uint32_t fileDurationHours() const;
    bool asksForTimeItself() const;

    // Both leave out empty entries, and without any name change nothing.
    void setAssistanceServers(const ServerNames& servers);
    void setTimeServers(const ServerNames& servers);  // without repetitions

    std::uint32_t capabilities = 0;
    std::uint32_t versionCheck = 0;
    std::uint32_t interval = 604'800;
    char caPath[80] = "/location/security/cacerts/ca_list.bin";
    std::uint32_t engineOnly = 1, ntpEngineOnly = 1;
    std::uint32_t integrityEnabled = 0;
    std::uint32_t profileType = 0, durationHours = 0;
    std::uint32_t urlDurationUpdate = 1, urlRegionUpdate = 1;
    std::uint32_t testEnabled = 0;
    std::uint32_t systemTimeInject = 0;

    // Only test mode changes these.
    std::uint32_t ntpInterval = 86'400;
    std::uint32_t retryBase = 240, retryLong = 86'400;
    std::uint32_t retryCap = 12, ntpRetryCap = 3;
    char manufacturer[1024] = "-", model[1024] = "-", carrier[1024] = "-", brand[1024] = "-";
    std::uint32_t throttle = 1;
    std::uint32_t forceHttp = 0, forceHttps = 0;
    std::uint32_t minutesPerDay = 1440;  // of the integrity schedule
    std::uint32_t backoffRetryInterval = 3600;

    std::uint32_t ageThresholdHours = 120;
    std::uint64_t bootMarker = 0;  // an uptime
    ServerNames assistanceServers{}, timeServers{};
};

inline bool isEmpty(const ServerNames& servers) { return servers.names[0][0] == '\0'; }

}  // namespace geon_orbd

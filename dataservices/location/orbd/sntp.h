// Asks a time server. It waits up to 30 seconds, so it runs in the download task.
#pragma once

#include <optional>

#include "dataservices/location/net/net.h"

namespace geon_orbd {

struct KnownTime {
    std::uint64_t utcMs = 0;        // since 1970 ...
    std::uint64_t referenceMs = 0;  // ... at this uptime; 0: no time is known
    std::uint32_t uncertaintyMs = 0;
};

struct OrbdTimeRequest {
    static std::optional<KnownTime> query(const char* server, LocNetIface& net);
};

}  // namespace geon_orbd

// The mitigation devices of the other two processors. A processor that is not there, or restarts,
// gets the levels when it comes.
#pragma once

#include <cstdint>

namespace thermal {

enum RemoteDevice {
    kRemoteAmplifier,
    kRemoteRail,
    kRemoteProcessor,
    kRemoteCurrent,
    kRemoteCold,  // of both processors; the others are the modem's
};

void start_remotes();
void set_remote_level(RemoteDevice device, std::int32_t level);  // returns at once

}  // namespace thermal

// What the samples share that keep a data call.
#pragma once

#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/socket/dxi_socket.h"

namespace sample {

// Before each use: a call that the network has ended does not come back by itself. It waits for
// half a minute at most. A start fails as long as the modem has no network. One that the network
// refuses is a load for it, so they come five seconds apart.
[[nodiscard]] inline bool bring_up(dss_handle call) {
    constexpr int kPauseMs = 500, kLooksPerStart = 10, kMostLooks = 60;
    std::uint32_t mtu;
    for (int looks = 0; dxi_DSS_Get_Link_Mtu(call, &mtu) != 0; ++looks) {
        if (looks == kMostLooks) return false;
        if (looks % kLooksPerStart == 0) dxi_DSS_Start_Data_Call(call);
        dxi_select(nullptr, nullptr, nullptr, kPauseMs);
    }
    return true;
}

}  // namespace sample

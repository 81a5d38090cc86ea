#include "m2m/at/ntp/network.h"

#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("ntp_at", TC_M2M_USER);

namespace at_ntp {
namespace {

constexpr std::uint32_t kRegistrationWaitMs = 30'000;
constexpr std::uint32_t kAskAgainMs = 500;
constexpr std::uint32_t kTickMs = 10;

void on_registration(M2MB_NET_T*, std::uint32_t event, std::uint32_t, const void* record,
                     void* registered) {
    if (event != M2MB_NET_REGISTRATION) return;
    const auto& now = *static_cast<const M2MB_NET_REGISTRATION_T*>(record);
    if (now.error == 0 && (now.state == M2MB_NET_HOME || now.state == M2MB_NET_ROAMING)) {
        m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(registered));
    }
}

bool becomes_registered(M2MB_NET_T* net, M2MB_OS_SEM_T* registered) {
    for (std::uint32_t waited = 0; waited < kRegistrationWaitMs; waited += kAskAgainMs) {
        if (m2mb_net_get_reg_status_info(net) != m2mb::kDone) return true;  // nobody to ask
        if (m2mb_os_sem_get(registered, kAskAgainMs / kTickMs) == M2MB_OS_SUCCESS) return true;
    }
    return false;
}

Network state_of(M2MB_PDP_T* pdp, std::uint8_t cid) {
    std::uint8_t is_active = 0, type = 0;
    if (m2mb_pdp_get_status(pdp, cid, &is_active) != m2mb::kDone) return Network::kNoStatus;
    if (is_active != 1) return Network::kNotActive;
    if (m2mb_pdp_type_get(pdp, cid, &type) == m2mb::kDone) TRACE(DEBUG, "PDP type %d", type);
    return Network::kUsable;
}

Network check_context(std::uint8_t cid) {
    M2MB_PDP_T* pdp = nullptr;
    if (m2mb_pdp_init(&pdp, nullptr, nullptr) != m2mb::kDone) return Network::kNoHandle;
    const Network state = state_of(pdp, cid);
    if (m2mb_pdp_deinit(pdp) != m2mb::kDone) TRACE(ERROR, "disable network failed.");
    return state;
}

}  // namespace

Network check_network(std::uint8_t cid) {
    if (cid < kFirstCid || cid > kLastCid) return Network::kBadCid;
    M2MB_OS_SEM_T* registered = m2mb::make_semaphore("NetSem");
    if (registered == nullptr) return Network::kNoHandle;
    M2MB_NET_T* net = nullptr;
    Network state = Network::kUsable;  // when the modem cannot be asked, the query will show it
    if (m2mb_net_init(&net, on_registration, registered) == m2mb::kDone) {
        const bool is_registered = becomes_registered(net, registered);
        m2mb_net_release(net);
        state = is_registered ? check_context(cid) : Network::kNotRegistered;
    }
    m2mb_os_sem_deinit(registered);
    return state;
}

}  // namespace at_ntp

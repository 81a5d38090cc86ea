/*
 * Blocks the client's thread for a time or until signal bits arrive, and serves attach requests
 * that come in during a wait for bits. has_service belongs before await_service, because it clears
 * a leftover bit that would end the wait at once.
 */
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/pcx/clients.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

namespace lwm2m_client {

void pause_ms(std::uint64_t ms) {
    const EngineUnlock unlocked;
    kron_thread_sleep_ticks(ms * kKronCountsPerMs);
}

std::uint32_t await_bits(std::uint32_t bits) {
    const EngineUnlock unlocked;
    for (;;) {
        const std::uint32_t got =
            kron_signal_wait(lwm2m_client_sig(), bits | LWM2M_ATTACH_IND, kSignalClear);
        // An attach request alone does not end the wait. attach() makes a second EngineUnlock
        // inside this one, so that type must bear nesting.
        if ((got & LWM2M_ATTACH_IND) != 0) attach();
        if ((got & bits) != 0) return got & bits;
    }
}

bool has_service() {
    // The bit may be left from a service that has gone since.
    kron_signal_clear(lwm2m_client_sig(), LWM2M_SERVICE_UP_IND);
    return iotapp_pcx_get_service_status() != 0;
}

std::uint32_t await_service() {
    LWM2M_LOG(HIGH, "Network service is not available, wait for service up signal\n");
    const WithoutNetwork waiting;
    // Returns 0 when service came up and no new cycle was asked for.
    return await_bits(LWM2M_SERVICE_UP_IND | kNewCycleBits) & kNewCycleBits;
}

bool attach() {
    const EngineUnlock unlocked;
    return cell_nw_attach();
}

}  // namespace lwm2m_client

/*
 * Registers the client with the service for power saving, takes it off again, and spends a pause
 * voting for sleep. The id in the client's data is the state that they share: below zero means not
 * registered. A pause joins first if it must, votes at each turn, and withdraws the vote when it
 * is over.
 */
#include "dataservices/iot_app/lwm2m/client/power.h"

#include <utility>

#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

namespace lwm2m_client {
namespace {

psm_daemon_status last_status;  // the service writes each one here

}  // namespace

void join_power_saving() {
    std::int32_t& id = lwm2m_client_data.power_saving_id;
    if (!cfg_info.enable_psm) return leave_power_saving();
    if (id >= 0) return;
    lwm2m_client_data.has_power_saving = true;
    // A failure puts the id back to -1, so that the next call tries again.
    if (dxi_PSM_Client_Register(&id, lwm2m_psm_client_cb, &last_status) != 0) return void(id = -1);
    LWM2M_LOG(HIGH, "LWM2M registered with PSM client id is %d\n", id);
    if (lwm2m_client_data.next_turn != 0) psm_client_announce(nullptr);
}

void leave_power_saving() {
    // The id is given up whatever the service answers, so a second call does nothing.
    const std::int32_t id = std::exchange(lwm2m_client_data.power_saving_id, -1);
    if (id >= 0 && dxi_PSM_Client_Unregister(id) == 0)
        LWM2M_LOG(HIGH, "LWM2M client de-registered.\n");
}

void rest(std::uint32_t seconds, std::uint32_t asleep_s) {
    constexpr std::uint32_t kTurnSeconds = 900;
    join_power_saving();
    const std::int32_t id = lwm2m_client_data.power_saving_id;
    for (std::uint32_t turn_s; seconds != 0; seconds -= turn_s, asleep_s -= turn_s) {
        // Again and again: the service may have dropped the last one. The others choose the moment.
        psm_vote_window window{0, psm_in(asleep_s), psm_in(later(asleep_s, kTurnSeconds)), 1};
        if (id >= 0) dxi_PSM_Client_Enter_Psm_With_Range(id, &window);
        // 2000 seconds become turns of 900, 900 and 200.
        turn_s = std::min(seconds, kTurnSeconds);
        pause_ms(turn_s * 1000ull);
    }
    if (id >= 0) dxi_PSM_Client_Cancel_Power_Save(id);
}

}  // namespace lwm2m_client

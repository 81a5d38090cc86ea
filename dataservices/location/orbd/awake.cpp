#include "dataservices/location/orbd/awake.h"

#include "dataservices/iot_app/psm/client/dxi_psm.h"

namespace geon_orbd {
namespace {

constexpr int kMostChecks = 60;  // one comes every five seconds
int g_checks_left;

// Whoever keeps silent holds nobody up.
void answer(psm_daemon_status* message) {
    if (message->status == kPsmHealthCheck && g_checks_left-- > 0)
        dxi_PSM_Client_Hc_Ack(message->client_id);
}

}  // namespace

std::int32_t stay_awake() {
    g_checks_left = kMostChecks;
    std::int32_t client = kNotAwake;
    return dxi_PSM_Client_Register(&client, answer, nullptr) == 0 ? client : kNotAwake;
}

void let_sleep(std::int32_t client) {
    if (client != kNotAwake) dxi_PSM_Client_Unregister(client);
}

}  // namespace geon_orbd

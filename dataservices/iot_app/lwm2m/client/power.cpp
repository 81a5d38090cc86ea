#include "dataservices/iot_app/lwm2m/client/power.h"

#include <utility>

#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

namespace lwm2m_client {
namespace {

psm_daemon_status last_status;  // the service writes each one here

}  // namespace

void join_power_saving() {
    std::int32_t& id = lwm2m_client_data.power_saving_id;
    if (!cfg_info.enable_psm || id >= 0) return;
    if (dxi_PSM_Client_Register(&id, lwm2m_psm_client_cb, &last_status) != 0) return void(id = -1);
    LWM2M_LOG(HIGH, "LWM2M registered with PSM client id is %d\n", id);
}

void end_power_saving(lwm2m_context* context) {
    const std::int32_t id = std::exchange(lwm2m_client_data.power_saving_id, -1);
    if (id >= 0 && dxi_PSM_Client_Unregister(id) == 0)
        LWM2M_LOG(HIGH, "LWM2M client de-registered.\n");
    lwm2m_psm_deinit(context);
}

}  // namespace lwm2m_client

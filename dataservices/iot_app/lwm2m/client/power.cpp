#include "dataservices/iot_app/lwm2m/client/power.h"

#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

namespace lwm2m_client {
namespace {

psm_daemon_status last_status;  // the service writes each one here

}  // namespace

void join_power_saving(lwm2m_context* context) {
    lwm2m_psm_context* const psm = context->psm;
    if (psm == nullptr || psm->is_registered) return;
    if (dxi_PSM_Client_Register(&psm->client_id, lwm2m_psm_client_cb, &last_status) != 0) return;
    LWM2M_LOG(HIGH, "LWM2M registered with PSM client id is %d\n", psm->client_id);
    psm->is_registered = true;
}

void end_power_saving(lwm2m_context* context) {
    const lwm2m_psm_context* const psm = context->psm;
    if (psm != nullptr && psm->is_registered && dxi_PSM_Client_Unregister(psm->client_id) == 0)
        LWM2M_LOG(HIGH, "LWM2M client de-registered.\n");
    lwm2m_psm_deinit(context);
}

}  // namespace lwm2m_client

#include "m2m/fota/api/awake.h"

#include <algorithm>
#include <utility>

#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "m2m/fota/api/context.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace {

constexpr int kSecondsBetweenChecks = 5;

struct {
    bool is_client = false;
    std::int32_t id = -1;  // not on the stack, which may be a customer module's
    int checks_left = 0;
} g;

// A client that answers without ever voting keeps the module on.
void on_status(psm_daemon_status* message) {
    if (message->status != kPsmHealthCheck) return;
    if (fota::context.busy) fota::stay_awake();
    if (g.checks_left-- > 0) {
        dxi_PSM_Client_Hc_Ack(message->client_id);
        return;
    }
    g.is_client = false;
    dxi_PSM_Client_Unregister(message->client_id);
}

}  // namespace

bool fota::is_busy() { return context.busy; }

void fota::stay_awake(int seconds) {
    g.checks_left = std::max(g.checks_left, seconds / kSecondsBetweenChecks);
    if (std::exchange(g.is_client, true)) return;
    g.is_client = dxi_PSM_Client_Register(&g.id, on_status, nullptr) == 0;
    if (!g.is_client) TRACE(ERROR, "Power saving is not held off");
}

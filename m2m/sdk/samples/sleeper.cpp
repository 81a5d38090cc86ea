// An application that lets the module sleep: it needs ten seconds, and wants to run again a minute
// after its start. It votes again and again: nobody tells it that a vote has run out, and while the
// last one holds, the next is refused and changes nothing.
#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "m2m/sdk/library/module.h"

namespace {

std::int32_t client;
psm_daemon_status message;

void on_status(psm_daemon_status* status) {
    static constexpr psm_vote_times kVote{
        .active_time = 10, .needs_modem = 1, .wake_up = psm_in(60)};
    switch (status->status) {
        case kPsmHealthCheck:
            dxi_PSM_Client_Hc_Ack(client);
            [[fallthrough]];
        case kPsmModemLoaded:
        case kPsmEnabled:
            dxi_PSM_Client_Enter_Power_Save(client, &kVote);
            break;
        default:
            break;
    }
}

}  // namespace

void module_main() { dxi_PSM_Client_Register(&client, on_status, &message); }

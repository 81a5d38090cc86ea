// Power saving.
#include "dataservices/iot_app/psm/client/dxi_psm.h"

#include "m2m/sdk/library/module.h"

using module::request;

int dxi_PSM_Client_Register(std::int32_t* id, psm_client_callback callback,
                            psm_daemon_status* message) {
    return request(kDxiPsmRegister, id, callback, message, module::dispatch);
}
int dxi_PSM_Client_Unregister(std::int32_t id) { return request(kDxiPsmUnregister, id); }

int dxi_PSM_Client_Enter_Power_Save(std::int32_t id, const psm_vote_times* times) {
    return request(kDxiPsmVote, id, times);
}
int dxi_PSM_Client_Enter_Psm_With_Range(std::int32_t id, psm_vote_window* window) {
    return request(kDxiPsmVoteWindow, id, window);
}
int dxi_PSM_Client_Enter_Backoff(std::int32_t id) { return request(kDxiPsmBackOff, id); }
int dxi_PSM_Client_Cancel_Power_Save(std::int32_t id) { return request(kDxiPsmCancel, id); }

int dxi_PSM_Client_Load_Modem(std::int32_t id) { return request(kDxiPsmLoadModem, id); }
int dxi_PSM_Client_Hc_Ack(std::int32_t id) { return request(kDxiPsmAcknowledge, id); }
int dxi_PSM_Client_Get_Optimal_Interval(std::int32_t id, psm_wake_interval_set* set,
                                        psm_wake_interval* result) {
    return request(kDxiPsmOptimalInterval, id, set, result);
}

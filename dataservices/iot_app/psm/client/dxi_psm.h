// Power saving for customer modules, and the same calls for the firmware. They answer 0, or
// `psm_err_to_dxi` of a `psm_result`. What the daemon makes of a request comes as a status.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/psm/psm.h"

enum dxi_psm_request : std::uint32_t {
    kDxiPsmRegister = 66587,  // its fourth word is the module's dispatcher
    kDxiPsmUnregister = 66588,
    kDxiPsmVote = 66589,
    kDxiPsmBackOff = 66590,
    kDxiPsmCancel = 66591,
    kDxiPsmLoadModem = 66592,
    kDxiPsmAcknowledge = 66593,
    kDxiPsmOptimalInterval = 66594,
    kDxiPsmVoteWindow = 66595,
};

constexpr int psm_err_to_dxi(int result) {
    return result >= kPsmForeignMemory && result <= kPsmBadInterval ? -180'000 - result : 0;
}

using psm_client_callback = void (*)(psm_daemon_status* status);

// Each status is put into `message` just before the callback. There are twenty clients at most, and
// one whose module ends stays: the daemon then votes for it.
int dxi_PSM_Client_Register(std::int32_t* id, psm_client_callback callback,
                            psm_daemon_status* message);
int dxi_PSM_Client_Unregister(std::int32_t id);

// A vote holds until its start has passed, or until it is cancelled.
int dxi_PSM_Client_Enter_Power_Save(std::int32_t id, const psm_vote_times* times);
// Calendar moments get their seconds filled in.
int dxi_PSM_Client_Enter_Psm_With_Range(std::int32_t id, psm_vote_window* window);
int dxi_PSM_Client_Enter_Backoff(std::int32_t id);  // votes for the out-of-service time
int dxi_PSM_Client_Cancel_Power_Save(std::int32_t id);

// For the firmware's client that may join late: the window of its vote before the sleep. The others
// sleep no longer than that, but it neither keeps the module awake nor lets it sleep alone. Null
// when the client has joined.
void psm_client_announce(const psm_vote_window* window);

int dxi_PSM_Client_Load_Modem(std::int32_t id);
int dxi_PSM_Client_Hc_Ack(std::int32_t id);  // the answer to `kPsmHealthCheck`
int dxi_PSM_Client_Get_Optimal_Interval(std::int32_t id, psm_wake_interval_set* set,
                                        psm_wake_interval* result);

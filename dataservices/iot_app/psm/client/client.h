// The clients of power saving: their table, their requests to the daemon, and the task that brings
// them its statuses. dxi_psm.h tells what the calls do, and has them in the form that modules use.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/psm/client/dxi_psm.h"

void psm_client_callback_entry();  // start-up row, after `psmd`

// The callbacks of the firmware run in that task. Without a buffer the status is good during the
// call.
psm_result psm_client_register(std::int32_t* id, psm_client_callback callback);
psm_result psm_client_register_with_msg(std::int32_t* id, psm_client_callback callback,
                                        psm_daemon_status* message);
psm_result psm_client_unregister(std::int32_t id);

psm_result psm_client_enter_power_save(std::int32_t id, const psm_vote_times* times);
psm_result psm_client_enter_psm_with_range(std::int32_t id, psm_vote_window* window);
psm_result psm_client_enter_backoff(std::int32_t id);  // an unknown id is `kPsmWrongValues`
psm_result psm_cancel_power_save(std::int32_t id);
psm_result psm_client_load_modem(std::int32_t id);
psm_result psm_client_health_check_ack(std::int32_t id);

int psm_client_is_active_time_compliant(std::int32_t seconds);  // 0 or -1

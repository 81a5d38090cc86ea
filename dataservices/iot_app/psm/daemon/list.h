// The votes: one entry for each client, one for `kPsmAbsentVoter`, and two of the daemon's own.
// Calls answer 0 or -1. Only the event task calls them.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/psm/psm.h"

namespace psm {

inline constexpr std::int32_t kModemVoter = -1, kOutOfServiceVoter = -2;

}  // namespace psm

// One that is there stays as it is; one of the same place goes, with its vote.
int psm_list_add_newclient(std::int32_t id);
int psm_list_remove_client(std::int32_t id);
int psm_list_get_number_of_clients(bool counts_all = false);
int psm_list_send_psmstatus_to_allclients(psm_status status, psm_reason reason = kPsmNoReason);

// ---- Voting. A window and an active time count from now; the vote expires when its start has
// passed.

int psm_list_update_info(std::int32_t id, std::uint32_t active_s, std::uint32_t start_s,
                         std::uint32_t end_s, bool needs_modem);
void psm_list_reset_timeinfo(std::int32_t id);
void psm_list_reset_all_clients_timeinfo();
void psm_list_add_auto_ready_info(std::uint32_t seconds);  // 0 removes the modem's entry
void psm_list_add_oos_info(std::uint32_t seconds, bool needs_modem);

// ---- Counting

int psm_list_check_all_clients_ready();  // not without any entry but that of the absent client
std::uint32_t psm_list_count_joined();   // the absent client counts
bool psm_list_check_client_voted(std::int32_t id);
int psm_list_get_max_active_time(std::uint32_t* seconds);  // as it was voted
// How long somebody still needs; 0 once the times of all votes are over, also by the second call.
std::uint32_t psm_list_get_active_time_left();
void psm_list_end_active_times();
int psm_list_get_psm_time(std::uint32_t* seconds, bool* needs_modem);  // both may be null

// ---- The health check

void psm_list_reset_healthcheck_flag();  // who has no vote owes an acknowledgement
void psm_list_client_healthcheck(std::int32_t id);
int psm_list_handle_healthcheck();                  // -1: somebody still owes it, and was voted for
int psm_list_healthcheck_failure(std::int32_t id);  // votes for the out-of-service time

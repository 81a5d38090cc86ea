// The daemon's side of the modem, and of the boot loader. Unless a line says otherwise calls answer
// 0 or -1. Each request waits up to a second.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/iot_app/psm/daemon/core.h"

namespace psm {

// What the modem has said, in this life or in one before; and how many had joined by the last
// sleep.
struct ModemSettings {
    using Value = std::optional<std::uint32_t>;
    Value enabled, threshold_s, out_of_service_s, window_s;
    Value periodic_s, periodic_received;
    Value active_s;  // as it was last sent
    Value boot_s, version;
    Value joined;
};
inline ModemSettings modem_settings;

bool modem_controls();  // it decides, and sets the alarm

enum class BootType { kAfterPowerSaving = 0, kAfterHibernation = 1, kForUpdate = 2 };

}  // namespace psm

// ---- modem.cpp

int psm_pcx_init();  // -1: the modem is not there yet; it is looked for on

// What it says of itself, after each of its starts.
void psm_pcx_handle_modem_up(const psm_core_event& event);
void psm_pcx_handle_settings(const psm_core_event& event);
void psm_pcx_handle_version(const psm_core_event& event);

// The second fails for a version that is not 1 or 2.
bool psm_pcx_is_psm_supported();
int psm_pcx_is_modem_controlled_psm(bool* controls);

int psm_pcx_set_psm_active_time(std::uint32_t seconds);  // only when it is news
// A modem that is offline and not in control is not asked: the module is switched off at once.
int psm_pcx_set_psm_ready(std::uint32_t seconds, bool is_ready);
void psm_pcx_update_periodic_timer_info(std::uint32_t seconds);

std::int32_t psm_pcx_get_randomization_time();  // less sleep; more when it is negative
std::uint32_t psm_pcx_get_oos_duration();
std::int32_t psm_pcx_get_nv_bootup_delay();  // negative: the modem has none
psm_status psm_pcx_get_last_network_status();

void psm_pcx_handle_indication(const psm_core_event& event);

// ---- backup.cpp

void psm_pcx_fetch_backup_psm_configuration();
void psm_pcx_backup_configuration_info();

// ---- boot.cpp

namespace psm {

void map_boot_words();  // before any module is loaded: one of them lies in their range

}  // namespace psm

int psm_pcx_get_boot_type(psm::BootType* type);  // 0, or the error of the look-up

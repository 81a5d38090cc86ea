#include <cstdio>

#include "core/kernel/results.h"
#include "core/kernel/time_counts.h"
#include "core/services/timetick/units.h"
#include "core/systemdrivers/pm/battery/battery.h"
#include "dataservices/iot_app/lwm2m/client/positions.h"
#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/iot_app/lwm2m/client/sms.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

// All but those that only other waits take.
constexpr std::uint32_t kMainBits = ~(LWM2M_DATACALL_MAX_RETRY_IND | NAS_OUT_OF_ROAMING_IND |
                                      LWM2M_SERVICE_UP_IND | LWM2M_START_IND);
// What is left undone in a pass that hears of roaming, and is not lost by that.
constexpr std::uint32_t kHomeBits =
    kMainBits & ~(NAS_IN_ROAMING_IND | LWM2M_DISABLE_IND | LWM2M_SMS_IND);
constexpr std::uint32_t kDisablePauseMs = 1000;
constexpr std::uint32_t kDetachPauseMs = 100;  // for the answer to get out

std::uint32_t wait(std::uint32_t timeout_s) {
    const EngineUnlock unlocked;
    std::uint32_t bits = 0;
    timer_try_set_64(&run.step_timer, timeout_s, 0, units::kSeconds);
    const int result = kron_signal_wait_timed(lwm2m_client_sig(), kMainBits, kSignalClear, &bits,
                                              timeout_s * 1000ull * kKronCountsPerMs);
    timer_clr_64(&run.step_timer, units::kSeconds);
    if (result != 0 && result != kKronTimeout)
        LWM2M_LOG(ERROR, "Signal wait timeout out failed...\n");
    return result == 0 ? bits & kMainBits : 0;
}

// Only the first of the three counts.
bool takes_the_end(std::uint32_t bits) {
    if ((bits & LWM2M_REBOOT_IND) != 0) {
        LWM2M_LOG(HIGH, "lwm2m processing Reboot signal\n");
        run.reboots = true;
    } else if ((bits & LWM2M_RESTART_IND) != 0) {
        LWM2M_LOG(HIGH, "lwm2m processing Restart signal\n");
        run.restarts = true;
    } else if ((bits & LWM2M_FACTORY_RESET_IND) != 0) {
        LWM2M_LOG(HIGH, "lwm2m processing factory reset signal\n");
        begin_factory_reset();
    }
    return (bits & kEndingBits) != 0;
}

void report_battery() {
    std::uint8_t percent = 0;
    if (dxi_pm_battery_level(&percent) != 0) LWM2M_LOG(ERROR, "battery_level fetch failed\n");
    LWM2M_LOG(HIGH, "battery_level: %d\n", percent);
    char text[4];
    std::snprintf(text, sizeof text, "%d", percent);
    lwm2m_set_resource_text("/3/0/9", text);
}

void detach() {
    pause_ms(kDetachPauseMs);
    cell_nw_detach(find_object(kCellularObject));
}

void at_home(lwm2m_context* context, std::uint32_t bits) {
    const auto has = [=](std::uint32_t bit) { return (bits & bit) != 0; };
    if (is_carrier_mode()) lwm2m_conn_moni_apn_change(context, bits);
    if (has(LWM2M_BATTERY_LEVEL_IND)) report_battery();
    if (has(LWM2M_LOCATION_READ_IND)) {
        LWM2M_LOG(HIGH, "process pending location read\n");
        lwm2m_location_pending_read();
    }
    if (has(LOCATION_FETCH)) {
        LWM2M_LOG(HIGH, "LOCATION_FETCH\n");
        lwm2m_location_fetch();
    }
    if (has(LOCATION_PMIN_UPDATED)) {
        LWM2M_LOG(HIGH, "LOCATION PMIN UPDATED\n");
        lwm2m_location_interval();
    }
    if (has(LWM2M_DETACH_IND)) detach();
    if (has(LWM2M_ATTACH_IND)) attach();
    if (!lwm2m_datacall_event(context, bits)) run.exits = run.has_given_up = true;
}

}  // namespace

void lwm2m_main_loop(lwm2m_context* context, std::uint32_t timeout_s) {
    const std::uint32_t bits = wait(timeout_s);
    if (takes_the_end(bits)) return;
    take_device_news(context);
    take_position_news(context);
    take_window_end();
    if ((bits & LWM2M_DISABLE_IND) != 0) {
        pause_ms(kDisablePauseMs);
        LWM2M_LOG(HIGH, "disable signal processing done , cleared the signal\n");
    }
    if ((bits & LWM2M_SMS_IND) != 0 && !handle_sms(context)) {
        // Anybody can send one: it must not cost what came with it.
        return raise(bits & (kHomeBits | NAS_IN_ROAMING_IND));
    }
    if ((bits & NAS_IN_ROAMING_IND) == 0) return at_home(context, bits);
    raise(bits & kHomeBits);
    if (cfg_info.roaming_feat) sit_out_roaming();
}

void lwm2m_client::begin_factory_reset() {
    run.resets_to_factory = true;
    forget_names();
}

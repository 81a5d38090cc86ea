// The daemon's state and decisions, for the sources of this component. Unless a line says otherwise
// calls answer 0 or -1.
#pragma once

#include <cstdint>

#include "core/debugtools/ulog/ulog.h"
#include "core/systemdrivers/dal/driver.h"
#include "dataservices/iot_app/psm/psm.h"
#include "dataservices/iot_app/psm/support/log.h"
#include "dataservices/iot_app/psm/support/os.h"

// A line of the ULog "PSM". Its text begins with "CORE %s: " or "PCX %s: ", for the function's
// name.
#define PSM_WRITE(format, ...) \
    ulog_print(psm_core.ulog, format, __func__ __VA_OPT__(, ) __VA_ARGS__)
// The same text there, behind "CORE" or "PCX", and as a debug message.
#define PSM_TELL(source, format, ...)            \
    (PSM_LOG(format __VA_OPT__(, ) __VA_ARGS__), \
     PSM_WRITE(source " %s: " format __VA_OPT__(, ) __VA_ARGS__))

namespace psm {

// From "/ril/psm/server_config".
struct Config {
    bool drives_pin = false;
    std::int32_t pin = 10;
    std::int32_t boot_delay_s = 13;
    std::int32_t inactivity_s = 0;
    std::int32_t hibernation_threshold_s = 0;
    std::int32_t pull_s = 1800;
    bool suppresses_usb = true;
};

inline constexpr std::uint32_t kHealthCheckMs = 10'000;

enum class State : std::uint8_t { kIdle = 0, kModemReady = 1, kRejected = 2, kEntered = 4 };

enum Event : std::uint32_t {
    kRegisterEvent = 1,
    kVoteEvent = 2,
    kCancelEvent = 3,
    kUnregisterEvent = 4,
    kLoadModemEvent = 5,
    kAcknowledgeEvent = 6,
    kHealthCheckEvent = 7,
    kIndicationEvent = 8,
    kModemReadyEvent = 9,  // ModemReady
    kActiveTimeEvent = 10,
    kBackOffEvent = 11,
    kInactivityEvent = 12,
    kFarewellEvent = 13,
    kModemUpEvent = 14,
    kSettingsEvent = 15,  // dms_get_psm_config_resp
    kVersionEvent = 16,
};

struct ModemReady {
    bool has_timer;
    std::uint32_t timer_s;  // until its next periodic update
    bool is_automatic;
};

}  // namespace psm

struct psm_core_state {
    bool is_modem_loaded = false;
    psm::State state = psm::State::kIdle;
    psm::Config config;
    std::int32_t randomisation_s = 0;
    std::uint32_t start = 0;       // on the real-time clock
    bool awaits_somebody = false;  // so the last decision was to stay on
    DalDeviceHandle* pins = nullptr;
    ULogHandle ulog = nullptr;
    // The first runs until the modem is to be asked, the last until the power goes.
    timer_type active_timer{}, inactivity_timer{}, health_timer{}, farewell_timer{};
    std::uint32_t modem_time_s = 0;  // of the last check
};
inline psm_core_state psm_core;

struct psm_core_event {
    std::uint32_t id;
    std::int32_t value;  // of a request: the client
    void* payload;       // from the heap; it goes with the event
    std::uint32_t length;
};

// ---- tasks.cpp

// From any thread. The payload is copied. False: the event is dropped, for want of memory or of
// room in the pipe.
bool psm_queue_event(psm::Event id, std::int32_t value, const void* payload = nullptr,
                     std::uint32_t length = 0);
// Waits a moment when the clients' pipe is full.
int psm_core_send_psm_status(std::int32_t client, psm_status status,
                             psm_reason reason = kPsmNoReason);
void psm_core_gpio_set(bool is_high);

// ---- handlers.cpp

void psm_core_process_event(const psm_core_event& event);
void psm_core_start_health_check();  // the next one is a whole period from now

// ---- decision.cpp

void psm_core_follow_settings();  // the modem's; at the start, and when they are news
int psm_core_start_inactivity_timer();
int psm_core_stop_inactivity_timer();  // in any case the out-of-service vote goes
int psm_core_set_no_client_oos(bool needs_modem = true);

int psm_core_check_if_enter_psm_ready();
int psm_core_set_psm_ready();
void psm_core_ask_again_later();  // after a refusal, when all are still ready
void psm_core_set_psm_state(psm::State state);
// Tells the clients that the module goes off, and looks once more when they have had time to act on
// it. When somebody is not ready, or no time is left, it stays on and they hear that. The modem's
// time counts when it is not 0, and shorter.
int psm_core_check_if_ready_for_shutdown(std::uint32_t modem_time_s = 0);
void psm_core_end_farewell();

namespace psm {

void let_usb_wake(bool wakes);  // unless the settings leave that trigger alone

}  // namespace psm

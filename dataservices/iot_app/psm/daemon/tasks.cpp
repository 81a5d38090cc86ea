// The two tasks, their pipes, and the start.
#include <algorithm>
#include <cstring>

#include "core/kernel/rcinit/rcinit.h"
#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "dataservices/iot_app/psm/daemon/core.h"
#include "dataservices/iot_app/psm/daemon/daemon.h"
#include "dataservices/iot_app/psm/daemon/modem.h"
#include "dataservices/iot_app/psm/rtc.h"
#include "dataservices/iot_app/psm/support/support.h"

namespace {

// `psm_queue_event` and `psm_core_send_psm_status` do not wait for room: once a pipe holds this
// many, their sends fail.
constexpr std::uint32_t kPipeElements = 24;
constexpr std::uint32_t kLogBytes = 16384;
// Bits of `g.signal`. The wait for `kStarted` leaves its bit set, while the wait for `kHandled`
// clears it, as that one stands for a single request.
constexpr std::uint32_t kStarted = 1, kHandled = 2;
constexpr std::uint32_t kPauseMs = 10;  // before a second try to send

// Static storage, so `events` is null until its pipe is made. The event task takes null as the
// sign that there is nothing to serve.
struct {
    kron_pipe_t events;
    kron_signal_t signal;
} g;

bool make_pipe(kron_pipe_t* pipe, std::uint32_t element_size) {
    kron_pipe_attr_t attr;
    psm_os_pipe_attr_init(&attr);
    psm_os_pipe_attr_set_elements(&attr, kPipeElements);
    psm_os_pipe_attr_set_element_size(&attr, element_size);
    return psm_os_pipe_create(pipe, &attr) == 0;
}

// The first failure ends the chain. The events' pipe comes last, so when either of the other two
// cannot be made, `g.events` stays null and the event task ends as well. Answers 0 or -1.
int psm_core_server_init() {
    psm::Call call;
    ULogFront_CreateLog(&psm_core.ulog, "PSM", kLogBytes, 0, 0);
    kron_signal_init(&g.signal);
    if (!make_pipe(&psm::status_pipe, sizeof(psm_daemon_status))) {
        PSM_LOG("Error creating server pipe");
    } else if (!make_pipe(&psm::request_pipe, sizeof(psm_daemon_request))) {
        PSM_LOG("Error creating client pipe");
    } else if (!make_pipe(&g.events, sizeof(psm_core_event))) {
        PSM_LOG("Error creating pipe");
    } else {
        PSM_WRITE("CORE %s: Core server init completed");
        return call.ends(0);
    }
    return call.ends(-1);
}

void psm_core_read_config_file() {
    const psm::Settings file("/ril/psm/server_config");
    const psm::Config usual;
    // A negative number is replaced by the default: a `BOOTUP_DELAY` of -5 counts as not given.
    // The times read without this helper keep their sign.
    const auto natural = [&](const char* key, std::int32_t otherwise) {
        const std::int32_t value = file.number(key, otherwise);
        return value >= 0 ? value : otherwise;
    };
    psm::Config& config = psm_core.config;
    // Only 1 turns the pin on, so 2 leaves it alone. `PON_SUPPRESS` below differs: there any
    // number but 0 means yes.
    config.drives_pin = file.number("GPIO_ENABLED", usual.drives_pin) == 1;
    config.pin = natural("GPIO_PIN_NUMBER", usual.pin);
    config.boot_delay_s = natural("BOOTUP_DELAY", usual.boot_delay_s);
    config.inactivity_s = file.number("INACTIVITY_TIMER", usual.inactivity_s);
    config.hibernation_threshold_s =
        file.number("HIBERNATION_THRESHOLD", usual.hibernation_threshold_s);
    config.pull_s = file.number("PSM_PULL_DEFAULT_DURATION", usual.pull_s);
    config.suppresses_usb = file.number("PON_SUPPRESS", usual.suppresses_usb) != 0;
    PSM_WRITE("CORE %s: Inactivity timer: %d", config.inactivity_s);
    PSM_WRITE("CORE %s: Hibernation threshold: %d", config.hibernation_threshold_s);
}

// Configuring and driving both take their word from here, so they speak of the same pin with the
// same settings.
std::uint32_t pin_word() {
    constexpr std::uint32_t kOutput = 1;
    return tlmm_word({std::uint32_t(psm_core.config.pin), 0, kOutput, 0, 0});
}

// `pins` stays null when the pin is not wanted or its driver cannot be attached, and
// `psm_core_gpio_set` then does nothing. It needs the configuration, so that must be read first.
void psm_core_gpio_init() {
    if (!psm_core.config.drives_pin || DalSys_DeviceAttach(kTlmmId, &psm_core.pins) != kDalOk) {
        psm_core.pins = nullptr;
        return;
    }
    const int result = dal_call(psm_core.pins, &TlmmInterface::configure, pin_word(), 1);
    PSM_LOG("Configuring PSM GPIO result: %d", result);
}

// The order matters: the pin depends on the configuration, and the alarm's file lies in the
// directories made here. Without the alarm the rest is skipped, the inactivity timer, the pcx
// clients and the settings, yet `psmd_task_entry` goes on to serve requests. A failure of the pcx
// clients is only logged.
void psm_core_init() {
    const psm::Call call;
    psm_core.start = psm::now();
    psm_core_read_config_file();
    psm_core_gpio_init();
    efs_mkdir("/ril", 0777);
    efs_mkdir("/ril/psm", 0777);
    if (psm_rtc_enable_rtc() != 0) {
        PSM_LOG("Failed to enable RTC alarm functionality");
        return void(PSM_WRITE("CORE %s: RTC Enable Failed"));
    }
    psm_core_stop_inactivity_timer();
    if (psm_pcx_init() != 0) PSM_LOG("Failed to initialize pcx clients");

    psm_core_follow_settings();
    PSM_WRITE("CORE %s: Core Init completed");
}

// Read in both directions: from a request to its event, and by `is_request` to tell whether
// somebody waits for an event to be handled. A request without an entry is logged and dropped.
constexpr struct Translation {
    psm_request request;
    psm::Event event;
} kTranslations[] = {
    {kPsmRegister, psm::kRegisterEvent},   {kPsmVote, psm::kVoteEvent},
    {kPsmCancel, psm::kCancelEvent},       {kPsmUnregister, psm::kUnregisterEvent},
    {kPsmLoadModem, psm::kLoadModemEvent}, {kPsmAcknowledge, psm::kAcknowledgeEvent},
    {kPsmBackOff, psm::kBackOffEvent},
};

bool is_request(std::uint32_t event) {
    return std::ranges::find(kTranslations, event, &Translation::event) != std::end(kTranslations);
}

// Requests enter the events' pipe one at a time: a client that sends many must not shut out the
// timers and the modem. Its others wait in their own pipe, and when that is full it is told.
void psm_core_process_request_from_client(const psm_daemon_request& message) {
    const auto* known = std::ranges::find(kTranslations, message.request, &Translation::request);
    if (known == std::end(kTranslations)) return PSM_LOG("unhandled request - %d", message.request);
    // Fails while the heap or the events' pipe is full. Trying again without limit keeps the
    // request, and meanwhile the later ones stay in their own pipe.
    while (!psm_queue_event(known->event, message.client_id, &message, sizeof message)) {
        psm_os_sleep_ms(kPauseMs);
    }
    // Clearing the bit makes the next request wait for its own handling and not pass on this
    // one's.
    kron_signal_wait(&g.signal, kHandled, kSignalClear);
}

}  // namespace

void psmd_task_entry() {
    const bool has_pipes = psm_core_server_init() == 0;
    // Reported before the result is looked at, so that pipes that failed do not hold the report
    // back.
    rcinit_task_ready();
    if (!has_pipes) return PSM_LOG("Failed to create socket");
    psm_core_init();
    // Not before `psm_core_init` has returned: this lets the event task loose on the state that it
    // fills.
    kron_signal_set(&g.signal, kStarted);
    for (psm_daemon_request message{}; psm_os_pipe_receive(psm::request_pipe, &message) == 0;) {
        psm_core_process_request_from_client(message);
    }
}

void psm_event_task_entry() {
    rcinit_task_ready();
    if (g.events == nullptr) return;
    kron_signal_wait(&g.signal, kStarted, 0);  // the handlers presume all of `psm_core_init`
    for (psm_core_event event{}; psm_os_pipe_receive(g.events, &event) == 0;) {
        psm_core_process_event(event);
        // The payload belongs to this task once received. Handlers must copy what they want to
        // keep. An event without a payload has null here.
        heap::free(event.payload);
        // Set for requests alone. If a timer's event set it too, the daemon's task would send its
        // next request before the last was handled.
        if (is_request(event.id)) kron_signal_set(&g.signal, kHandled);
    }
}

// Copies the payload, so the caller's may go as soon as this returns. The copy passes to the event
// task when the send succeeds and is freed here when it does not. False means that the heap or the
// pipe had no room, and nothing was queued.
bool psm_queue_event(psm::Event id, std::int32_t value, const void* payload, std::uint32_t length) {
    psm_core_event event{id, value, nullptr, 0};
    if (payload != nullptr && length != 0) {
        event.payload = heap::malloc(length);
        if (event.payload == nullptr) return false;
        std::memcpy(event.payload, payload, event.length = length);
    }
    if (psm_os_pipe_try_send(g.events, &event) == 0) return true;
    heap::free(event.payload);
    return false;
}

int psm_core_send_psm_status(std::int32_t client, psm_status status, psm_reason reason) {
    const psm_daemon_status message{client, status, reason};
    if (psm_os_pipe_try_send(psm::status_pipe, &message) == 0) return 0;
    // Two statuses for twenty clients are more than the pipe holds, and the task that empties it is
    // no more urgent than ours.
    psm_os_sleep_ms(kPauseMs);
    // The second try decides: an answer other than 0 means that this status is dropped, as nothing
    // keeps it for later.
    return psm_os_pipe_try_send(psm::status_pipe, &message);
}

void psm_core_gpio_set(bool is_high) {
    if (psm_core.pins == nullptr) return;
    const int result = dal_call(psm_core.pins, &TlmmInterface::drive, pin_word(), is_high);
    PSM_LOG("Setting PSM GPIO value: %d, result: %d", is_high, result);
}

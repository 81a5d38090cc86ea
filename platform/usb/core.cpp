/*
 * Runs the device side of the bus: it keeps the device's state and turns what the PC does into
 * notifications, calls to the clients and answers. Work starts in the interrupt, where check()
 * collects VBUS events and news; deferred() then sets a timer without delay, whose callback work()
 * runs in the core's task. Each turn takes VBUS events first, then all queued requests, then the
 * transfers of each function. Everything shares the state in g, which jstart_stack() must fill
 * before the rest can run.
 */
#include <memory>
#include <utility>

#include "platform/usb/cdc.h"

namespace usb {

usb_transfer_counters counters;

namespace {

using bus::Request;

constexpr std::uint32_t kCore = 0;
constexpr std::size_t kMostFunctions = 32;

void work(void*);

// The state of the one core. os is null until jstart_stack() has accepted its arguments, and
// notify() and wake_task() use it unchecked; a set info also marks the stack as started.
struct {
    const usb_os_ops* os = nullptr;
    const usb_core_info* info = nullptr;
    std::span<cdc_function> functions;  // in the stack's memory
    usb_core_timer turn = {.callback = work};
    std::uint32_t vbus_events = 0;
    bool has_power_event = false;

    bool runs = false;
    bool is_attached = false;
    bool is_suspended = false;
    bool is_waking = false;
    std::uint32_t configuration = 0;
} g;

int notify(usb_notification what) { return g.os->notify(what, kCore); }

// ---- The device's state

void unconfigure() {
    for (cdc_function& function : g.functions) disable(function);
    g.configuration = 0;
}

int configure(std::uint32_t configuration) {
    // Refused before anything is touched, so the present configuration goes on. A valid value
    // takes all functions down first, even if it is the current one.
    if (configuration > 1) return kUsbInvalid;
    unconfigure();
    g.configuration = configuration;
    for (cdc_function& function : g.functions) {
        if (configuration != 0 && function.client != nullptr && !function.is_network) {
            enable(function);
        }
    }
    notify(configuration != 0 ? kUsbConfigured : kUsbUnconfigured);
    return kUsbOk;
}

// The network function works only in the second setting of its interface.
int set_interface(cdc_function& function, std::uint16_t setting) {
    if (g.configuration == 0 || !function.is_network) return kUsbInvalid;
    setting != 0 ? enable(function) : disable(function);
    return kUsbOk;
}

void suspend() {
    g.is_suspended = true;
    // Functions stay enabled and their other transfers stay pending, but an endless pipe ends here
    // and has to be started again by a new call.
    for (cdc_function& function : g.functions) function.endless_pipe = {};
    notify(kUsbSuspend);
}

void resume() {
    // Cleared before the clients hear of it, since admit() refuses transfers while the device is
    // suspended.
    g.is_suspended = g.is_waking = false;
    notify(kUsbResume);
    notify(kUsbResumeComplete);
    for (cdc_function& function : g.functions) {
        if (function.is_enabled) function.client->resumed();
    }
}

void detach() {
    unconfigure();
    g.is_attached = g.is_suspended = g.is_waking = false;
}

pc::Answer control(const Request& request) {
    // A suspended device refuses configurations too; pc::configure() counts on that.
    if (g.is_suspended) return {kUsbSuspended};
    if (request.kind == Request::kConfigure) return {configure(request.value)};
    if (request.kind == Request::kForbidWakeup) {
        g.os->remote_wakeup_cleared();
        return {kUsbOk};
    }
    // The two kinds above concern the whole device and use no place. A name the PC could not find
    // arrives as a place past the end and is refused here.
    if (request.place >= g.functions.size()) return {kUsbInvalid};
    cdc_function& function = g.functions[request.place];
    if (request.kind == Request::kSetInterface) return {set_interface(function, request.value)};
    return function.is_enabled ? answer(function, request) : pc::Answer{kUsbInvalid};
}

void serve(const Request& request) {
    ++counters.requests;
    ++counters.by_request[request.kind];
    switch (request.kind) {
        case Request::kAttach:
            g.is_attached = true;
            notify(kUsbConnect);
            return;
        case Request::kDetach:
            return detach();
        case Request::kReset:
            unconfigure();
            notify(kUsbReset);
            return;
        case Request::kSuspend:
            return suspend();
        case Request::kResume:
            return resume();
        default:
            // The bus events above get no answer; everything else does, even when refused.
            return bus::answer(control(request));
    }
}

// When both events wait, their order does not matter: enumeration is allowed only with VBUS.
void follow_vbus(std::uint32_t events) {
    if ((events & kUsbVbusGone) != 0) {
        // The functions are disabled, and their transfers cancelled, before the system hears of
        // the disconnect.
        detach();
        notify(kUsbDisconnect);
        g.os->vote_low_power(kCore, kUsbVoteBySoftware);
    }
    if ((events & kUsbVbusPresent) != 0) g.os->allow_enumeration(kCore);
}

void work(void*) {
    follow_vbus(std::exchange(g.vbus_events, 0));
    while (const auto request = bus::next_request()) serve(*request);
    // Comes after the requests, so a function that was just enabled is served in the same turn.
    for (cdc_function& function : g.functions) usb::serve(function);
}

// ---- The interrupt

int check(void*, std::uint32_t vbus_events) {
    // Events add up until work() takes them, as several interrupts may come before the task runs.
    g.vbus_events |= vbus_events;
    g.has_power_event |= bus::take_power_event();
    // Taking the news clears it, so the result has to ask for the routine; otherwise the requests
    // would wait for the next interrupt.
    const bool has_news = bus::take_news();
    return has_news || vbus_events != 0 || g.has_power_event;
}

void deferred(void*) {
    wake_task();
    if (std::exchange(g.has_power_event, false)) g.os->vote_low_power(kCore, kUsbVoteByPowerEvent);
}

// ---- The controller

void initialise_functions() {
    const usb_configuration& configuration = g.info->configuration;
    for (const usb_function_class& kind : configuration.classes) {
        std::uint32_t index = 0;
        for (cdc_function& function : g.functions) {
            if (configuration.interfaces[function.place].type != kind.type) continue;
            // Interfaces are handed to a class in their order until its count is reached. With a
            // count of 2 and three interfaces of that type, the third keeps a null client and is
            // only listed.
            if (index == kind.count || kind.initialise == nullptr) break;
            function.client = kind.initialise(index++, &function, &function.attributes);
            function.is_network = kind.type == usb_function_type::kEcm && function.client;
            // One network function is enough; later interfaces of this type get no client.
            if (function.is_network) break;
        }
    }
    std::size_t endpoint = 0;
    for (cdc_function& function : g.functions) {
        // Functions with a client take endpoints in pairs, 0, 2, 4 and so on, whatever lies
        // between them in the interface list.
        if (function.client != nullptr) function.endpoint = std::exchange(endpoint, endpoint + 2);
    }
}

void connect() {
    std::uint32_t served = 0;
    const cdc_attributes* network = nullptr;
    for (const cdc_function& function : g.functions) {
        // One bit for each place, which fits because jstart_stack() admits at most kMostFunctions,
        // 32.
        if (function.client != nullptr) served |= 1u << function.place;
        if (function.is_network) network = &function.attributes;
    }
    if (g.runs) bus::connect(*g.info, served, network);
}

int start() { return std::exchange(g.runs, true) ? kUsbInvalid : kUsbOk; }

int stop() {
    bus::disconnect();
    return std::exchange(g.runs, false) ? kUsbOk : kUsbInvalid;
}

constexpr usb_controller_ops kController = {
    .start = start,
    .stop = stop,
    .connect = connect,
    .disconnect = bus::disconnect,
    .free_requests = bus::forget_control_requests,
    .dbm_init = nullptr,
    .dbm_ep_init = nullptr,
    .dbm_ep_reset = nullptr,
    .set_bam_pipe_params = nullptr,
};

}  // namespace

void wake_task() { g.os->timer_set(&g.turn, 0); }

bool is_suspended() { return g.is_suspended; }

}  // namespace usb

using usb::g;

int jstart_stack(const usb_stack_memory& memory, std::span<const usb_core_info> cores,
                 const usb_os_ops& os) {
    if (g.info != nullptr || cores.size() != 1) return kUsbInvalid;
    const std::size_t count = cores[0].configuration.interfaces.size();
    if (count > usb::kMostFunctions) return kUsbInvalid;
    // The caller's memory holds the functions themselves, so it must outlive the stack's use.
    if (memory.address == nullptr || memory.size < count * sizeof(cdc_function)) {
        return kUsbStackTooSmall;
    }
    g.os = &os;
    g.info = &cores[0];
    g.functions = {static_cast<cdc_function*>(memory.address), count};
    for (std::size_t place = 0; place < count; ++place) {
        std::construct_at(&g.functions[place])->place = place;
    }
    // The clients are in place before the task and the interrupt that may call them exist.
    usb::initialise_functions();
    if (const int result = os.start_timer_thread(); result != kUsbOk) return result;
    const int result = os.register_isr(usb::kCore, usb::check, nullptr, usb::deferred);
    return result != kUsbOk ? result : usb::start();
}

usb_device_state core_get_device_state(std::uint32_t core) {
    if (core != usb::kCore || !g.is_attached) return usb_device_state::kDetached;
    // Asked before is_suspended, because both are set from core_signal_resume() until the resume
    // request has been served.
    if (g.is_waking) return usb_device_state::kWaking;
    if (g.is_suspended) return usb_device_state::kSuspended;
    return g.configuration != 0 ? usb_device_state::kConfigured : usb_device_state::kAttached;
}

std::uint32_t core_get_curr_configuration(std::uint32_t core) {
    return core == usb::kCore ? g.configuration : 0;
}

int jslave_wakeup_host(std::uint32_t core) {
    if (core != usb::kCore || !g.is_suspended) return kUsbInvalid;
    const int result = usb::notify(kUsbRemoteWakeup);
    // Any other answer is a refusal; it goes back to the caller and the link stays asleep.
    if (result == kUsbOk) core_signal_resume(core);
    return result;
}

void core_signal_resume(std::uint32_t core) {
    if (core != usb::kCore || !g.is_suspended) return;
    g.is_waking = true;
    usb::bus::wake_up();
}

const usb_transfer_counters& core_get_counters(std::uint32_t) { return usb::counters; }

const usb_controller_ops* core_get_controller(std::uint32_t core) {
    return core == usb::kCore && g.info != nullptr ? &usb::kController : nullptr;
}

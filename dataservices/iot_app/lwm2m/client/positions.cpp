#include "dataservices/iot_app/lwm2m/client/positions.h"

#include <atomic>
#include <cstring>
#include <utility>

#include "core/kernel/start_thread.h"
#include "core/kernel/time_counts.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/management.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/location/lwm2m/lwm2m.h"

IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

constexpr std::uint16_t kPriority = 180;
constexpr std::uint32_t kStackSize = 4096;
constexpr std::uint32_t kWakeUp = 0x1, kEnd = 0x2;  // bits of the thread's signal
constexpr std::uint32_t kUnobserved = 0x7FFFFFFF;
constexpr std::uint32_t kFetchPauseMs = 200, kLookPeriodMs = 1000;
// A fix is asked for so long before it is needed; a cold receiver gets one a minute earlier too.
constexpr std::uint32_t kLeadSeconds = 5, kWarmUpSeconds = 60;
constexpr std::uint16_t kResources = 7;

struct {
    bool is_open = false;
    std::uint32_t min_interval_s = kUnobserved;
    bool is_in_progress = false;  // a single shot; the location service clears it
    kron_thread_t thread = nullptr;
    kron_signal_t signal;
    std::atomic<std::uint32_t> changed;  // a bit for each resource
} g;

// False when none will come. It waits for the service, so the caller has not the engine's lock.
bool request_single_shot(const char* caller) {
    if (std::exchange(g.is_in_progress, true)) {
        LWM2M_LOG(HIGH, "%s: There is already a location single shot session going on\n", caller);
        return true;
    }
    LWM2M_LOG(HIGH, "%s: Calling location single shot\n", caller);
    return m2m_location_get_single_shot() != 0;
}

// ---- Observations

// `visit(watcher, name, seconds)` for each active one that has a period. A resource goes by its
// minimum period, unless that is too short for a fix; all else by the maximum period.
template <class Visit>
void for_each_period(Visit visit) {
    if (context() == nullptr) return;
    for (const lwm2m_observed& observed : each(context()->observed)) {
        if (observed.path.object_id != kLocationObject) continue;
        const bool is_resource = observed.path.has(LWM2M_URI_RESOURCE);
        for (const lwm2m_watcher& watcher : each(observed.watchers)) {
            if (!watcher.is_served()) continue;
            const Periods periods = periods_of(observed, watcher);
            const bool by_pmin = is_resource && periods.pmin >= kLeadSeconds;
            const std::uint32_t period_s = by_pmin ? periods.pmin : periods.pmax;
            if (period_s != 0) visit(watcher, by_pmin ? "Pmin" : "Pmax", period_s);
        }
    }
}

bool is_fix_due(const char* caller) {
    const EngineLock lock;
    const std::uint32_t now = lwm2m_gettime();
    bool is_due = false;
    for_each_period([&](const lwm2m_watcher& watcher, const char* name, std::uint32_t period_s) {
        const std::uint32_t left_s = period_s - (now - watcher.last_time) % period_s;
        const bool is_near = g.min_interval_s >= kLeadSeconds && left_s <= kLeadSeconds;
        const bool warms_up = left_s > kWarmUpSeconds && left_s <= kWarmUpSeconds + kLeadSeconds &&
                              m2m_location_tracking_session() == 0;
        if (!is_near && !warms_up) return;
        LWM2M_LOG(HIGH, "%s: %s for watcher %p going to expire in next ~%u sec\n", caller, name,
                  &watcher, kLeadSeconds + (is_near ? 0 : kWarmUpSeconds));
        is_due = true;
    });
    return is_due;
}

// False when the thread is to end.
bool rest() {
    std::uint32_t bits = 0;
    return kron_signal_wait_timed(&g.signal, kEnd, 0, &bits, kLookPeriodMs * kKronCountsPerMs) != 0;
}

void lwm2m_location_thread(void*) {
    for (;;) {
        LWM2M_LOG(HIGH, "%s: lwm2m_location_thread Blocked because no observations on location",
                  __func__);
        if ((kron_signal_wait(&g.signal, kWakeUp | kEnd, kSignalClear) & kEnd) != 0) return;
        LWM2M_LOG(HIGH, "%s: lwm2m_location_thread Unblocked\n", __func__);
        while (g.min_interval_s != kUnobserved) {
            if (is_fix_due(__func__)) request_single_shot(__func__);
            if (!rest()) return;
        }
    }
}

// ---- Reads

heap::Ptr<LocationRead> next_read() {
    return heap::Ptr<LocationRead>(static_cast<LocationRead*>(q_get(&location_reads)));
}

// False when the observation has been cancelled meanwhile.
bool fill(coap_message& message, lwm2m_context* context, lwm2m_server* server,
          const LocationRead& read) {
    const Serving serving(context, server);
    Reading reading(read.path);
    message.code = reading.read(context, server, read.format);
    if (message.code == coap::kContent && !reading.suits(read.accepted))
        message.code = coap::kNotAcceptable;
    if (message.code != coap::kContent) {
        LWM2M_LOG(ERROR, "Object read failed for uri %s", PathText(&read.path).text);
        return true;
    }
    if (read.is_observation) {
        lwm2m_watcher* const watcher = prv_getWatcher(context, &read.path, server);
        if (watcher == nullptr) return message.code = coap::kInternalError, true;
        if (!watcher->is_active) return false;
        note_notification(*watcher, reading, message);
        vote_for_watcher(context, read.path, *watcher);
        persist_observations(context);
    }
    reading.put_into(message);
    return true;
}

void answer(lwm2m_context* context, const LocationRead& read) {
    lwm2m_server* const server = lwm2m_idlist_find(context->servers, read.short_id);
    if (server == nullptr || !is_registered(*server)) {
        return LWM2M_LOG(
            ERROR,
            "Server[0x%x] invalid/Not Registered - Failed to send LWM2M Location Pending "
            "read for %s\n",
            read.short_id, PathText(&read.path).text);
    }
    Message message = new_response(*server, coap::kContent, read.token);
    if (!message) {
        return LWM2M_LOG(ERROR, "Creating LWM2M message/status[0x%x/0x%x] to server[0x%x] failed",
                         0, coap::kFailed, server->id);
    }
    if (!fill(*message, context, server, read)) return;
    note_silence(*server);  // before the answer: that leaves from the new address
    if (!send_response(context, server->session, std::move(message)))
        return LWM2M_LOG(ERROR, "Failed to send the LWM2M location read pending message \n");
    note_message();
}

}  // namespace

void lwm2m_location_interval() {
    std::uint32_t least_s = kUnobserved;
    for_each_period([&](auto&, auto, std::uint32_t period_s) { lower(&least_s, period_s); });
    LWM2M_LOG(HIGH, "location_min_interval %d sec\n", least_s);
    const bool was_unobserved = std::exchange(g.min_interval_s, least_s) == kUnobserved;
    if (was_unobserved && least_s != kUnobserved && g.thread != nullptr)
        kron_signal_set(&g.signal, kWakeUp);
}

void lwm2m_location_fetch() {
    const EngineUnlock unlocked;
    const bool takes_any = m2m_location_is_best_available_mode();
    if (!takes_any) pause_ms(kFetchPauseMs);
    // When no fix will come, the reads are answered with the last one.
    if (!(takes_any ? m2m_location_get_best_available() != 0 : request_single_shot(__func__)))
        raise(LWM2M_LOCATION_READ_IND);
}

void lwm2m_location_pending_read() {
    take_position_news(context());  // first: the answers leave nothing of it to notify
    // A read that is queued while an answer is sent waits for a fix of its own.
    for (int count = q_cnt(&location_reads); count > 0; --count) answer(context(), *next_read());
}

void lwm2m_location_thread_start() {
    if (g.thread != nullptr) return;
    kron_signal_init(&g.signal);
    if (start_thread(&g.thread, "LWM2M_LOCATION", kPriority, kStackSize, lwm2m_location_thread) ==
        0)
        return;
    LWM2M_LOG(ERROR, "lwm2m_location_thread_start: Thread  creation failed\n");
    g.thread = nullptr;
    kron_signal_destroy(&g.signal);
}

void lwm2m_location_thread_stop() {
    g.min_interval_s = kUnobserved;
    if (g.thread == nullptr) return;
    const EngineUnlock unlocked;
    kron_signal_set(&g.signal, kEnd);
    kron_thread_join(std::exchange(g.thread, nullptr), nullptr);
    kron_signal_destroy(&g.signal);
}

void lwm2m_location_cb(const char* path) {
    lwm2m_uri parsed;
    if (uri_from_text(path, std::strlen(path), &parsed) == 0 || parsed.resource_id >= kResources)
        return;
    g.changed |= 1 << parsed.resource_id;
    raise(LWM2M_STEP_IND);
}

namespace lwm2m_client {

void open_positions() {
    q_init(&location_reads);
    g.is_open = true;
    g.is_in_progress = false;
    m2m_location_register({.signal = lwm2m_client_sig(),
                           .state = []() -> std::uint32_t { return lwm2m_client_data.state; },
                           .lwm2m_location_cb = lwm2m_location_cb,
                           .single_shot_in_progress = &g.is_in_progress});
}

void close_positions() {
    if (!std::exchange(g.is_open, false)) return;
    const EngineUnlock unlocked;
    m2m_location_deinit();
    m2m_location_register({});
    while (next_read() != nullptr) continue;
    q_destroy(&location_reads);
}

void start_location_service() {
    const EngineUnlock unlocked;
    if (!m2m_location_is_initialised()) m2m_location_init();
}

void take_position_news(lwm2m_context* context) {
    const std::uint32_t changed = g.changed.exchange(0);
    for (std::uint16_t resource = 0; resource < kResources; ++resource) {
        const lwm2m_uri path = path_of(kLocationObject, 0, resource);
        if ((changed >> resource & 1) != 0) lwm2m_resource_value_changed(context, &path);
    }
}

}  // namespace lwm2m_client

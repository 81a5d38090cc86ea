#include "m2m/lwm2m/objects/statistics/collector.h"

#include <algorithm>
#include <utility>

#include "m2m/lwm2m/objects/framework/framework.h"
#include "m2m/lwm2m/services/services.h"
#include "m2m/m2mb/os/making.h"

TRACE_SOURCE("brant_conn_stats_object", TC_LWM2M);

namespace lwm2m::statistics {
namespace {

constexpr std::uint32_t kStepMs = 180'000;
constexpr std::uint32_t kSampleWaitMs = 50, kLastSampleWaitMs = 100;
constexpr std::uint32_t kTakeSample = 1 << 1;
constexpr std::uint32_t kPriority = 231, kStackBytes = 32768;

struct Volume {
    std::uint64_t sent = 0, received = 0;
};

template <typename Sample, typename Sum>
struct Counter {
    std::optional<Sample> previous;  // none before the first that could be had
    Sum sum{};
    bool has_failed = false;
};

struct Collection {
    Task task = nullptr;  // lends its handles
    bool is_running = false;
    std::uint64_t period_ms = 0, remaining_ms = 0;
    Counter<std::uint8_t, std::uint32_t> messages;
    Counter<Volume, Volume> bytes;
};

// Under `brant_lwm2m_conn_stat_mutex`, which a sample holds too.
struct {
    Collection collection;
    Timer* step = nullptr;
    M2MB_OS_EV_T* events = nullptr;
    Task collector = nullptr;
} g;

void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

// ---- Samples

void sample_messages(Collection& collection) {
    auto& [previous, sum, has_failed] = collection.messages;
    std::uint8_t now = 0;
    has_failed = brant_lwm2m_utils_get_sms_tx_counter(collection.task, &now) != 0;
    if (has_failed) return;
    sum += static_cast<std::uint8_t>(now - previous.value_or(now));  // it wraps at 256
    previous = now;
}

void sample_bytes(Collection& collection, const char* failure) {
    auto& [previous, sum, has_failed] = collection.bytes;
    Volume now;
    has_failed = brant_lwm2m_utils_pdp_datavol_all_cids(collection.task, kLastCid, &now.sent,
                                                        &now.received) != 0;
    if (has_failed) {
        AGENT_TRACE(ERROR, "%s", failure);
        return;
    }
    const Volume before = previous.value_or(now);
    if (now.sent < before.sent || now.received < before.received) {
        AGENT_TRACE(WARNING, "TX/RX Data Counters are resetted because max value reached");
        previous = sum = Volume{};
        return;
    }
    sum.sent += now.sent - before.sent;
    sum.received += now.received - before.received;
    previous = now;
}

void collect(void*) {
    for (;;) {
        std::uint32_t bits = 0;
        brant_lwm2m_ev_wait(g.events, kTakeSample, &bits);
        const Guard guard(brant_lwm2m_conn_stat_mutex());
        if (g.collection.task == nullptr) continue;
        sample_messages(g.collection);
        sample_bytes(g.collection, "pdp_datavol_all_cids Failed");
    }
}

void ask_for_sample() { brant_lwm2m_ev_set(g.events, kTakeSample); }

bool provide_collector() {
    if (g.events == nullptr && brant_lwm2m_utils_os_ev_init(&g.events) != 0) {
        AGENT_TRACE(ERROR, "OS ev init failed");
        return false;
    }
    if (g.collector == nullptr) {
        g.collector = m2mb::make_task("TaskUtility", kPriority, kStackBytes, collect, nullptr);
    }
    if (g.collector == nullptr) AGENT_TRACE(ERROR, "Thread creation failed; error %d", kFailed);
    return g.collector != nullptr;
}

// ---- Steps

void stop_step() {
    if (g.step != nullptr) brant_lwm2m_utils_tmr_stop(std::exchange(g.step, nullptr));
}

void finish() {
    stop_step();
    lwm2m_sms_set_rx_count_stopped(true);
    g.collection.is_running = false;
}

void on_step_over(Timer* timer, void*);

bool start_step() {
    Collection& collection = g.collection;
    const std::uint32_t step_ms = std::min<std::uint64_t>(collection.remaining_ms, kStepMs);
    if (collection.period_ms != 0) collection.remaining_ms -= step_ms;
    return brant_lwm2m_utils_tmr_start(&g.step, step_ms, on_step_over, nullptr) == 0;
}

void on_step_over(Timer* timer, void*) {
    const Guard guard(brant_lwm2m_conn_stat_mutex());
    if (timer != g.step) return;  // stopped while this has waited
    ask_for_sample();
    stop_step();
    if (g.collection.remaining_ms == 0) return finish();
    if (!start_step()) AGENT_TRACE(ERROR, "Internal Timer error");
}

int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return 1;
}

}  // namespace

int StartTimerCollector(TarnStaticClient* client, std::uint64_t period_ms) {
    if (client == nullptr) return fail("StartTimerCollector: client NULL");
    if (!objects::only_instance(client, kObject)) return fail("clientConnStatsObj Error");
    const Guard guard(brant_lwm2m_conn_stat_mutex());
    finish();
    lwm2m_sms_reset_rx_count();
    Collection& collection = g.collection = {};
    collection.period_ms = period_ms;
    collection.remaining_ms = period_ms != 0 ? period_ms : kStepMs;
    if (!provide_collector()) return 1;
    if (!start_step()) return fail("StartTimerCollector: tmr_start Error");

    lwm2m_sms_set_rx_count_stopped(false);
    collection.task = brant_lwm2m_task_self();
    sample_messages(collection);
    sample_bytes(collection, "brant_lwm2m_utils_pdp_datavol_all_cids Reset Failed");
    collection.is_running = true;
    return 0;
}

void stop_collecting() {
    Guard guard(brant_lwm2m_conn_stat_mutex());
    if (g.collection.period_ms != 0 || !g.collection.is_running) return;
    ask_for_sample();
    finish();
    guard.release();
    sleep_ms(kLastSampleWaitMs);
}

void abandon_collecting() {
    const Guard guard(brant_lwm2m_conn_stat_mutex());
    if (g.collection.task != brant_lwm2m_task_self()) return;
    finish();
    g.collection.task = nullptr;
}

Totals sample_totals() {
    {
        const Guard guard(brant_lwm2m_conn_stat_mutex());
        if (g.collection.is_running) ask_for_sample();
    }
    sleep_ms(kSampleWaitMs);
    const Guard guard(brant_lwm2m_conn_stat_mutex());
    const Collection& collection = g.collection;
    Totals totals;
    if (!collection.is_running || !collection.messages.has_failed) {
        totals.messages_sent = collection.messages.sum;
    }
    if (!collection.is_running || !collection.bytes.has_failed) {
        totals.bytes_sent = collection.bytes.sum.sent;
        totals.bytes_received = collection.bytes.sum.received;
    }
    return totals;
}

}  // namespace lwm2m::statistics

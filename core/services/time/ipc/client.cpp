#include "core/services/time/ipc/client.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "core/debugtools/err.h"
#include "core/mproc/pcx/lasting.h"
#include "core/services/msg/msg.h"
#include "core/services/time/ipc/ipc.h"
#include "core/services/time/time.h"
#include "platform/modem/idl/time.h"

namespace time_client {
namespace {

constexpr std::int64_t kLargestOffsetMs = std::int64_t{1} << 56;  // sums of these cannot overflow

struct {
    kron_signal_t signal;
    pcx::LastingClient& modem = *new pcx::LastingClient;
    std::optional<std::int64_t> unsent[kTimeBases];  // until the modem has taken it
    std::optional<std::int64_t> sent[kTimeBases];    // as it was last sent
    // The client starts before the bases, whose item files would overwrite what the modem told.
    std::optional<std::int64_t> early[kTimeBases];
    bool has_ignored = false;  // what the modem told
    std::optional<std::uint8_t> leap_seconds;
} g;

void note_set(std::uint32_t base, std::int64_t offset) {
    if (base >= kTimeBases) return;
    g.unsent[base] = offset;
    kron_signal_set(&g.signal, kBaseWasSet);
}

// The modem answers a registration with its offsets, which are older than what it has not taken
// yet.
void apply(std::uint32_t id, std::int64_t offset) {
    if (g.unsent[id]) {
        g.has_ignored = true;
        return;
    }
    time_genoff* base = time_genoff_get_base(id);
    if (base->initialised == 0) {
        g.early[id] = offset;
        return;
    }
    g.early[id].reset();
    // The small corrections here are newer than what the modem tells after a restart.
    if (std::llabs(offset - base->offset) > kTimeLeastChangeMs) {
        time_genoff_apply_offset(base, offset);
    }
    if (id == kTimeBaseTod) kron_signal_set(&g.signal, kTimeOfDayChanged);
}

void apply_early() {
    for (std::uint32_t id = 0; id < kTimeBases; ++id) {
        if (g.early[id]) apply(id, *g.early[id]);
    }
}

void indicated(pcx_client_handle client, std::uint32_t message, void* buffer, std::uint32_t length,
               void*) {
    time_base_ind change;
    if (pcx::decode(client, message, buffer, length, &change) != kPcxOk) {
        return MSG(kMsgHigh, "indication %u is unknown or malformed", message);
    }
    if (change.base >= kTimeBases || change.offset > kLargestOffsetMs ||
        change.offset < -kLargestOffsetMs) {
        return MSG(kMsgError, "the modem's offset for base %u is refused", change.base);
    }
    apply(change.base, change.offset);
}

void register_for_changes() {
    g.modem.insist<time_register_resp>(kTimeRegisterIndications, time_register_req{1});
}

using Taken = bool (*)(void*, const pcx_result_resp&);

template <std::size_t Id>
bool note_taken(void*, const pcx_result_resp&) {
    if (g.unsent[Id] == g.sent[Id]) g.unsent[Id].reset();
    g.sent[Id].reset();
    // What the modem told meanwhile was ignored. As this answer was late, that may have been newer:
    // the modem is asked to tell it again.
    if (!g.unsent[Id] && std::exchange(g.has_ignored, false)) register_for_changes();
    return true;
}

template <std::size_t... Ids>
Taken taken_of(std::uint32_t id, std::index_sequence<Ids...>) {
    static constexpr Taken kAll[] = {note_taken<Ids>...};
    return kAll[id];
}

void send_sets() {
    for (std::uint32_t id = 0; id < kTimeBases; ++id) {
        if (!g.unsent[id] || g.unsent[id] == g.sent[id]) continue;
        g.sent[id] = g.unsent[id];
        g.modem.insist(kTimeSetBase, time_set_base_req{{id, *g.sent[id]}},
                       taken_of(id, std::make_index_sequence<kTimeBases>()), id);
    }
}

void ask_leap_seconds() {
    g.modem.insist<time_leap_seconds_resp>(kTimeGetLeapSeconds, [](void*, const auto& answer) {
        if (answer.result == 0) g.leap_seconds = answer.leap_seconds;
        return true;
    });
}

}  // namespace

kron_signal_t& start() {
    if (kron_signal_init(&g.signal) != 0) ERR_FATAL("time_ipc.c", __LINE__, 0, 0, 0);
    time_outlet.items_wait = [] { kron_signal_set(&g.signal, kItemsWait); };
    time_outlet.base_set = note_set;
    time_outlet.bases_ready = apply_early;
    return g.signal;
}

void serve(std::uint32_t bits) {
    if ((bits & kItemsWait) != 0) time_write_items();
    if ((bits & kUnserved) != 0) MSG(kMsgHigh, "nothing to do for signals 0x%x", bits & kUnserved);
    // What was set before there was a client is not on its way yet.
    if ((bits & kServiceIsUp) != 0) std::ranges::fill(g.sent, std::nullopt);
    if ((bits & (kServiceIsUp | kBaseWasSet)) != 0) send_sets();
    if ((bits & kServiceIsUp) != 0) register_for_changes();
    if ((bits & kTimeOfDayChanged) != 0) ask_leap_seconds();
}

std::optional<std::uint8_t> leap_seconds() { return g.leap_seconds; }

}  // namespace time_client

int pcx_time_client_init() {
    using namespace time_client;
    const auto tell_task = [](void*) { kron_signal_set(&g.signal, kServiceIsUp); };
    const std::int32_t result =
        g.modem.open(kTimeService, {.opened = tell_task, .indication = indicated});
    if (result != kPcxOk) MSG(kMsgError, "no client for the time service: %d", result);
    return result == kPcxOk ? 0 : -1;
}

#include "core/services/time/ipc/client.h"

#include <optional>
#include <utility>

#include "core/debugtools/err.h"
#include "core/kernel/mutexes.h"
#include "core/mproc/pcx/client.h"
#include "core/services/msg/msg.h"
#include "core/services/time/ipc/ipc.h"
#include "core/services/time/time.h"
#include "platform/modem/idl/time.h"

namespace time_client {
namespace {

constexpr std::uint32_t kTimeoutMs = 1000;
constexpr std::uint32_t kLeapSecondsTimeoutMs = 5000;
constexpr std::int64_t kLargestOffsetMs = std::int64_t{1} << 56;  // sums of these cannot overflow

enum Connect { kConnected = 0, kNoInstance = -1, kNoClient = -2, kNotRegistered = -3 };

struct {
    kron_signal_t signal;
    kron_mutex_t connecting;
    pcx_os_params params;
    pcx_client_handle notifier;
    pcx::Client* modem;
    std::optional<std::int64_t> unsent[kTimeBases];
    // The client starts before the bases, whose item files would overwrite what the modem told.
    std::optional<std::int64_t> early[kTimeBases];
    std::optional<std::uint8_t> leap_seconds;
} g;

void note_set(std::uint32_t base, std::int64_t offset) {
    if (base >= kTimeBases) return;
    g.unsent[base] = offset;
    kron_signal_set(&g.signal, kBaseWasSet);
}

void apply(std::uint32_t id, std::int64_t offset) {
    time_genoff* base = time_genoff_get_base(id);
    if (base->initialised == 0) {
        g.early[id] = offset;
        return;
    }
    g.early[id].reset();
    g.unsent[id].reset();
    time_genoff_apply_offset(base, offset);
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

template <typename Response>
bool succeeded(std::uint32_t message, std::int32_t result, const Response& response) {
    if (result == kPcxOk && response.result == 0) return true;
    MSG(kMsgError, "message %u to the time service failed: %d", message, result);
    return false;
}

void send_sets() {
    for (std::uint32_t id = 0; id < kTimeBases; ++id) {
        const auto offset = std::exchange(g.unsent[id], {});
        if (!offset) continue;
        time_set_base_req request{};
        request.base.base = id;
        request.base.offset = *offset;
        pcx_result_resp done;
        succeeded(kTimeSetBase, g.modem->ask(kTimeSetBase, request, &done, kTimeoutMs), done);
    }
}

void ask_leap_seconds() {
    time_leap_seconds_resp answer;
    const std::int32_t result = g.modem->ask(kTimeGetLeapSeconds, &answer, kLeapSecondsTimeoutMs);
    if (succeeded(kTimeGetLeapSeconds, result, answer)) g.leap_seconds = answer.leap_seconds;
}

Connect connect() {
    const Lock lock(g.connecting);
    if (g.modem != nullptr) return kConnected;
    pcx_service_info info;
    if (pcx_client_get_any_service(kTimeService, kPcxAnyInstance, &info) != kPcxOk) {
        return kNoInstance;
    }
    pcx_client_handle handle;
    if (pcx_client_init(&info, kTimeService, indicated, nullptr, nullptr, &handle) != kPcxOk) {
        return kNoClient;
    }
    g.modem = new pcx::Client(handle);
    send_sets();  // first, or the modem would answer the registration with its older offset
    time_register_resp answer;
    const std::int32_t result =
        g.modem->ask(kTimeRegisterIndications, time_register_req{1}, &answer, kTimeoutMs);
    return succeeded(kTimeRegisterIndications, result, answer) ? kConnected : kNotRegistered;
}

}  // namespace

kron_signal_t& start() {
    if (kron_signal_init(&g.signal) != 0) ERR_FATAL("time_ipc.c", __LINE__, 0, 0, 0);
    kron_pimutex_init(&g.connecting);
    time_outlet.items_wait = [] { kron_signal_set(&g.signal, kItemsWait); };
    time_outlet.base_set = note_set;
    time_outlet.bases_ready = apply_early;
    return g.signal;
}

void serve(std::uint32_t bits) {
    if ((bits & kItemsWait) != 0) time_write_items();
    if ((bits & kUnserved) != 0) MSG(kMsgHigh, "nothing to do for signals 0x%x", bits & kUnserved);
    if ((bits & kServiceIsUp) != 0) {
        if (const int failure = connect()) MSG(kMsgError, "no time service: %d", failure);
    }
    if (g.modem == nullptr) return;
    if ((bits & kBaseWasSet) != 0) send_sets();
    if ((bits & kTimeOfDayChanged) != 0) ask_leap_seconds();
}

std::optional<std::uint8_t> leap_seconds() { return g.leap_seconds; }

}  // namespace time_client

int pcx_time_client_init() {
    using namespace time_client;
    g.params.signal = &g.signal;
    g.params.event_bits = kServiceIsUp;
    if (pcx_client_notifier_init(kTimeService, &g.params, &g.notifier) != kPcxOk) {
        MSG(kMsgError, "no notifier for the time service");
    }
    const bool is_up =
        pcx_client_get_service_list(kTimeService, nullptr, nullptr, nullptr) == kPcxOk;
    return is_up ? connect() : 0;
}

#include "m2m/m2mb/sim/sim.h"

#include <algorithm>
#include <span>
#include <utility>

#include "core/services/timer/timer.h"
#include "core/services/timetick/units.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/sim/context.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/uim_remote.h"

TRACE_SOURCE("m2mb_sim", TC_SIM);

namespace {

constexpr std::uint32_t kSlot = 1;
constexpr std::uint32_t kConnectDelayMs = 500;
constexpr std::uint32_t kUsualWatchdog = 130;

struct {
    m2mb::ModemHandles<M2MB_SIM_T> contexts;
    M2MB_SIM_T* current = nullptr;
    M2MB_SIM_T* card = nullptr;      // the context whose card the modem may use
    std::uint32_t last_command = 0;  // the id of its APDU
    timer_type connect_timer{};
    bool is_connecting = false;    // the timer runs
    m2mb::StaticMutex connecting;  // held while the timer's callback uses the current context
} g;

// ---- Requests

void m2mb_sim_async_resp(M2MB_SIM_T& context, std::uint32_t message, const void* response) {
    TRACE(DEBUG, "m2mb_sim_async_resp: msg_id %#06x, error %d, handle %lX.", unsigned(message),
          response == nullptr, reinterpret_cast<unsigned long>(&context));
    if (response == nullptr) {
        return void(TRACE(ERROR, "%s:%d: received resp pointer is NULL!", __func__, __LINE__));
    }
    const auto& in = *static_cast<const pcx_result_resp*>(response);
    TRACE(DEBUG, "%s@%d: rc %d, (no error %d), result %d, error %#06x.", __func__, __LINE__, kPcxOk,
          kPcxOk, int(in.result), unsigned(in.error));
    TRACE(
        DEBUG, "%s@%d: %s get %s", __func__, __LINE__,
        message == kUimRemoteEvent ? "PCX_UIM_REMOTE_EVENT_REQ_V01" : "PCX_UIM_REMOTE_APDU_REQ_V01",
        in.result == 0 ? "OK" : "FAILED");
}

template <typename Request>
int send(M2MB_SIM_T* context, std::uint32_t message, const Request& request) {
    const bool is_sent =
        g.contexts.send<pcx_result_resp>(context, m2mb_sim_async_resp, message, request);
    TRACE(DEBUG, "%s@%d: rc %d, (no error %d), result %d, error %#06x.", __func__, __LINE__,
          is_sent ? kPcxOk : -1, kPcxOk, 0, 0);
    return m2mb::done_if(is_sent);
}

// The events that the modem must agree to; each replaces the last one of its kind.
enum Event : std::uint32_t { kWatchdog, kAvailability, kReset };

int _m2mb_sim_reset_sim(M2MB_SIM_T* context) {
    uim_remote_event_req request{};
    request.happened = {kUimRemoteCardReset, kSlot};
    request.atr_present = 1;
    TRACE(DEBUG, "Sending UIM_REMOTE_CARD_RESET_V01 event async request...");
    return m2mb::done_if(g.contexts.use(context, [&](const M2MB_SIM_T& open) {
        open.client.insist(kUimRemoteEvent, request, nullptr, kReset);
        return true;
    }));
}

// The modem knows it by slot 0, and by what stands in place of the card's answer to a reset.
uim_remote_event_req watchdog_request(std::uint32_t value) {
    const std::uint8_t mark[] = {'W', 'D', 'O', 'G',
                                 std::uint8_t(std::clamp<std::uint32_t>(value, 1, UINT8_MAX))};
    uim_remote_event_req request{};
    request.atr_present = 1;
    request.atr_count = sizeof mark;
    std::ranges::copy(mark, request.atr);
    return request;
}

void _m2mb_sim_select_sim(const M2MB_SIM_T& context) {
    context.client.forget(kUimRemoteEvent, kReset);  // it was for the connection before
    uim_remote_event_req request{};
    const bool is_offered = &context == g.card;
    request.happened = {is_offered ? kUimRemoteAvailable : kUimRemoteUnavailable, kSlot};
    TRACE(DEBUG, "%s",
          is_offered ? "Sending UIM_REMOTE_CONNECTION_AVAILABLE_V01 event async request..."
                     : "Sending UIM_REMOTE_CONNECTION_UNAVAILABLE_V01 event async request...");
    context.client.insist(kUimRemoteEvent, watchdog_request(context.watchdog), nullptr, kWatchdog);
    context.client.insist(kUimRemoteEvent, request, nullptr, kAvailability);
}

void offer_again(void* data) {
    g.contexts.use(static_cast<M2MB_SIM_T*>(data), [](const M2MB_SIM_T& context) {
        if (&context == g.card) _m2mb_sim_select_sim(context);
        return true;
    });
}

int _m2mb_sim_send_apdu(M2MB_SIM_T* context, std::span<const std::uint8_t> response) {
    uim_remote_apdu_req request{};
    request.answer = {0, kSlot, g.last_command};
    request.part_present = 1;
    request.part = {response.size(), 0};
    request.segment_present = 1;
    request.segment_count = response.size();
    std::ranges::copy(response, request.segment);
    TRACE(DEBUG, "Sending PCX_UIM_REMOTE_APDU_REQ_V01 async request...");
    return send(context, kUimRemoteApdu, request);
}

std::uint32_t stored_watchdog() {
    constexpr int kMostDigits = 3;
    M2MB_FS_FILE_T* file = m2mb_fs_fopen("wd_sim", "r");
    if (file == nullptr) return kUsualWatchdog;
    std::uint32_t value = 0;
    for (int i = 0; i < kMostDigits; ++i) {
        const int digit = m2mb_fs_fgetc(file) - '0';
        if (digit < 0 || digit > 9) break;
        value = value * 10 + digit;
    }
    m2mb_fs_fclose(file);
    return value;
}

// ---- Indications

// Only the head: the data may be a PIN, or the challenge of an authentication.
void trace_command(const uim_remote_apdu_ind& in) {
    constexpr std::uint32_t kHead = 5;
    TRACE(DEBUG, "APDU %ld %d", long(in.command.apdu_id), int(in.apdu_count));
    for (std::uint32_t i = 0; i < std::min<std::uint32_t>(in.apdu_count, kHead); ++i) {
        TRACE(DEBUG, "APDU[%d] = %02X", int(i), in.apdu[i]);
    }
}

void on_command(M2MB_SIM_T& context, const uim_remote_apdu_ind& in) {
    trace_command(in);
    if (in.apdu_count > M2MB_SIM_LONGEST_COMMAND) return;
    g.last_command = in.command.apdu_id;
    context.command = {in.apdu_count, {}};
    std::copy_n(in.apdu, in.apdu_count, context.command.bytes);
    sim::tell(&context, M2MB_SIM_APDU_IND, sizeof context.command, &context.command);
}

void connect(std::uint32_t) {
    const ::Lock lock(g.connecting);
    g.is_connecting = false;
    sim::tell(g.current, M2MB_SIM_CONNECT_IND);
    _m2mb_sim_reset_sim(g.current);
}

// One delay for all connections that come meanwhile.
void on_connect() {
    static timer_group_type group;
    if (std::exchange(g.is_connecting, true)) return;
    if (g.connect_timer.state == 0) {
        timer_def_osal(&g.connect_timer, &group, kTimerNotifyFunc1, connect, 0);
    }
    timer_set(&g.connect_timer, kConnectDelayMs, 0, units::kMilliseconds);
}

constexpr struct SlotIndication {
    std::uint32_t message;
    const char* name;
    void (*then)();
} kSlotIndications[] = {
    {kUimRemoteConnect, "PCX_UIM_REMOTE_CONNECT_IND_V01", on_connect},
    {kUimRemoteDisconnect, "PCX_UIM_REMOTE_DISCONNECT_IND_V01", nullptr},
    {kUimRemotePowerUp, "PCX_UIM_REMOTE_CARD_POWER_UP_IND_V01",
     [] { _m2mb_sim_reset_sim(g.current); }},
    {kUimRemotePowerDown, "PCX_UIM_REMOTE_CARD_POWER_DOWN_IND_V01", nullptr},
    {kUimRemoteReset, "PCX_UIM_REMOTE_CARD_RESET_IND_V01", nullptr},
};

void m2mb_sim_callback(pcx_client_handle client, std::uint32_t message, void* buffer,
                       std::uint32_t length, void* data) {
    TRACE(DEBUG, "Entering m2mb_sim_callback: msg ID = %#06x", unsigned(message));
    auto* context = static_cast<M2MB_SIM_T*>(data);
    if (!g.contexts.has(context)) return void(TRACE(ERROR, "ind_cb_data is NULL, returning."));
    const auto decodes = [&](auto& indication) {
        const std::int32_t error = pcx::decode(client, message, buffer, length, &indication);
        if (error != kPcxOk) TRACE(ERROR, "Decoding of %#06x failed: %d", unsigned(message), error);
        return error == kPcxOk;
    };
    if (message == kUimRemoteApdu) {
        if (uim_remote_apdu_ind in{}; decodes(in)) on_command(*context, in);
        return;
    }
    const auto* known = std::ranges::find(kSlotIndications, message, &SlotIndication::message);
    if (known == std::end(kSlotIndications)) {
        TRACE(DEBUG, "%s@%d: switch default case, msg_id = %d.", __func__, __LINE__, int(message));
    } else if (uim_remote_slot_ind in{}; decodes(in)) {
        TRACE(DEBUG, "Indication %#06x (%s) has been decoded", unsigned(message), known->name);
        if (known->then != nullptr) known->then();
    }
}

}  // namespace

M2MB_SIM_T* sim::current() { return g.current; }

bool sim::tell(M2MB_SIM_T* context, M2MB_SIM_EVENT event, std::uint16_t size, const void* record) {
    M2MB_SIM_CALLBACK callback = nullptr;
    void* user_data = nullptr;
    const bool is_open = g.contexts.use(context, [&](const M2MB_SIM_T& open) {
        callback = open.callback;
        user_data = open.user_data;
        return true;
    });
    if (is_open) callback(context, event, size, record, user_data);
    return is_open;
}

M2MB_SIM_T* m2mb_sim_init_internal(M2MB_SIM_CALLBACK callback, void* user_data) {
    M2MB_SIM_T* context =
        g.contexts.open(M2MB_PCX_UIM_REMOTE, m2mb_sim_callback, callback, user_data, offer_again);
    if (context == nullptr) TRACE(ERROR, "Error: SIM not initialized.");
    return context;
}

void m2mb_sim_make_current(M2MB_SIM_T* handle) { g.current = handle; }

int m2mb_sim_init(M2MB_SIM_T** out, M2MB_SIM_CALLBACK callback, void* user_data) {
    if (out == nullptr || callback == nullptr) return m2mb::kFailed;
    *out = m2mb_sim_init_internal(callback, user_data);
    if (*out == nullptr) return m2mb::kFailed;
    m2mb_sim_make_current(*out);
    return m2mb::kDone;
}

int m2mb_sim_send_apdu(M2MB_SIM_T*, const std::uint8_t*, std::uint16_t) {
    TRACE(DEBUG, "Private m2mb_sim_send_apdu");
    return m2mb::kDone;
}

int m2mb_sim_send_remote_apdu_resp(M2MB_SIM_T* handle, const std::uint8_t* data,
                                   std::uint16_t length) {
    if (data == nullptr || length > M2MB_SIM_LONGEST_RESPONSE) return m2mb::kFailed;
    return _m2mb_sim_send_apdu(handle, {data, length});
}

int m2mb_sim_select_sim(M2MB_SIM_T* handle, std::uint8_t available) {
    const std::uint32_t watchdog = stored_watchdog();
    return m2mb::done_if(g.contexts.use(handle, [=](M2MB_SIM_T& context) {
        const bool is_replaced = g.card != nullptr && g.card != handle;
        if (available != 1 && is_replaced) return true;  // the modem uses the other one
        g.card = available == 1 ? handle : nullptr;
        context.watchdog = watchdog;
        _m2mb_sim_select_sim(context);
        return true;
    }));
}

int m2mb_sim_send_remote_reset_req(M2MB_SIM_T* handle) { return _m2mb_sim_reset_sim(handle); }

int m2mb_sim_send_watchdog_req(M2MB_SIM_T* handle, std::uint32_t value) {
    g.contexts.use(handle, [=](M2MB_SIM_T& context) { return (context.watchdog = value) != 0; });
    return send(handle, kUimRemoteEvent, watchdog_request(value));
}

void m2mb_sim_release(M2MB_SIM_T* handle) {
    const ::Lock lock(g.connecting);
    sim::abandon_crypto(handle);
    // Else the modem would go on asking this card, and use no other one.
    g.contexts.use(handle, [=](const M2MB_SIM_T&) {
        if (g.card != handle) return false;
        g.card = nullptr;
        uim_remote_event_req request{};
        request.happened = {kUimRemoteUnavailable, kSlot};
        return send(handle, kUimRemoteEvent, request) == m2mb::kDone;
    });
    g.contexts.close(handle);
    if (g.current == handle) g.current = g.contexts.newest();
}

int m2mb_sim_send_state_ind(std::uint32_t argument) {
    return m2mb::done_if(
        sim::tell(g.current, argument == 1 ? M2MB_SIM_STATE_ON_IND : M2MB_SIM_STATE_OFF_IND));
}

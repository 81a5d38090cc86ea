#include "m2m/lwm2m/objects/at_command/exchange.h"

#include <optional>
#include <tuple>

#include "m2m/lwm2m/objects/at_command/at_command.h"
#include "m2m/lwm2m/services/device.h"

TRACE_SOURCE("brant_at_command_object", TC_LWM2M);

namespace lwm2m::at_command {
namespace {

constexpr std::uint64_t kPatienceMs = 600'000;  // a search for networks is silent for minutes

int brant_atcommand_flush_ati(M2MB_ATI_T* handle) {
    if (handle == nullptr) return kBadArgument;
    char piece[kSlotBytes];
    while (m2mb_ati_rcv_resp(handle, piece, sizeof piece) == sizeof piece) continue;
    return 0;
}

int fail(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kFailed;
}

// ---- Collecting

// The echo may come in pieces, or in one with the answer.
void skip_echo(Exchange& exchange, std::string_view& bytes) {
    const char* line_end = exchange.line + exchange.command_length + 1;
    for (; exchange.echo_left != 0 && !bytes.empty(); --exchange.echo_left) {
        if (bytes.front() != *(line_end - exchange.echo_left)) {
            exchange.echo_left = 0;
            return;
        }
        bytes.remove_prefix(1);
    }
}

// What has no room is read all the same, or the parser would wait.
void collect(Exchange& exchange, M2MB_ATI_T* handle) {
    AGENT_TRACE(DEBUG, "Brant_ATCommand_Callback RX data Event...");
    char piece[kSlotBytes];
    exchange.heard_ms = Lwm2mCore_GetTickCountMs();
    while (const std::uint32_t count = m2mb_ati_rcv_resp(handle, piece, sizeof piece)) {
        if (!exchange.is_wanted) continue;
        std::string_view bytes(piece, count);
        skip_echo(exchange, bytes);
        exchange.response_length += bytes.copy(exchange.response + exchange.response_length,
                                               sizeof exchange.response - exchange.response_length);
    }
}

void end_command(const objects::Instance& at, bool has_timed_out) {
    auto& exchange = at.data<Exchange>();
    exchange.is_running = exchange.is_online = false;
    exchange.has_timed_out = has_timed_out;
    TarnStaticClient_MarkChangedIfListed(at.client, kObject, at.instance, kResponse);
    TarnStaticClient_MarkChangedIfListed(at.client, kObject, at.instance, kStatus);
}

// The argument of a job is the slot's word, which leads to the handle and the client as they are
// when the job runs: either may have gone since the event.
template <std::uint32_t kEvent>
void take_event(void* user_data) {
    const Guard guard(brant_lwm2m_common_mutex());
    const Task task = brant_lwm2m_task_of_handle_data(user_data);
    auto* client = task != nullptr ? *static_cast<TarnStaticClient**>(user_data) : nullptr;
    if (client == nullptr) {
        AGENT_TRACE(ERROR, "Brant_ATCommand_Callback ERROR NULL ptr...");
        return;
    }
    const auto instance = objects::only_instance(client, kObject);
    if (!instance) {
        AGENT_TRACE(ERROR, "Brant_ATCommand_Callback ERROR unknown client...");
    } else if (kEvent == M2MB_ATI_RECEIVED) {
        collect(instance->data<Exchange>(), static_cast<M2MB_ATI_T*>(peek_handle(task, kAtiSlot)));
    } else if (kEvent == M2MB_ATI_ONLINE) {
        instance->data<Exchange>().is_online = true;
    } else {
        AGENT_TRACE(DEBUG, "Brant_ATCommand_Callback State change Event (%d).", int{kEvent});
        end_command(*instance, false);
    }
}

std::optional<objects::Instance> own_instance() {
    return objects::only_instance(brant_lwm2m_appconfig_get_client_info(), kObject);
}

// The parser forgets what the command waits for, so the next one finds it idle.
int close_interface(bool has_timed_out) {
    if (brant_lwm2m_utils_ati_deinit() != 0) return kFailed;
    const Guard guard(brant_lwm2m_common_mutex());
    const auto instance = own_instance();
    if (instance && instance->data<Exchange>().is_running) end_command(*instance, has_timed_out);
    return 0;
}

void trace_undefined(void* event) {
    AGENT_TRACE(WARNING, "Brant_ATCommand_Callback Undefined Event %d", word(event));
}

}  // namespace

void Exchange::reset_responses() {
    AGENT_TRACE(DEBUG, "Resetting Responses");
    response_length = echo_left = 0;
}

bool begins_with_at(std::string_view text) {
    return text.size() >= 2 && brant_lwm2m_utils_strncasecmp(text.data(), "AT", 2) == 0;
}

// The mutex is held to the end, so the first event finds the exchange as this leaves it.
int brant_atcommand_send_cmd(TarnStaticClient* client, int instance) {
    auto* handle = static_cast<M2MB_ATI_T*>(getTaskLwm2mHandle(nullptr, kAtiSlot));
    const Guard guard(brant_lwm2m_common_mutex());
    const auto found = objects::only_instance(client, kObject);
    Exchange* exchange = found && found->instance == instance ? &found->data<Exchange>() : nullptr;
    if (exchange == nullptr || handle == nullptr || !begins_with_at(exchange->command()) ||
        exchange->is_running) {
        AGENT_TRACE(
            ERROR,
            "brant_atcommand_send_cmd Skipping CMD ATIdata %x, AT command size %d, ATISTATUS "
            "%d, ATIHandle %x",
            word(exchange), exchange ? static_cast<int>(exchange->command_length) : 0,
            exchange && exchange->is_running, word(handle));
        return kFailed;
    }
    if (setTaskLwm2mHandleData(nullptr, kAtiSlot, client) != 0) {
        return fail("brant_atcommand_send_cmd Error Setting callback data.");
    }
    exchange->line[exchange->command_length] = '\r';
    const std::size_t length = exchange->command_length + 1;
    if (brant_atcommand_flush_ati(handle) != 0) {
        return fail("brant_atcommand_send_cmd Error flushing ati");
    }
    exchange->reset_responses();
    if (const int result = m2mb_ati_send_cmd(handle, exchange->line, length);
        result != m2mb::kDone) {
        AGENT_TRACE(ERROR, "brant_atcommand_send_cmd Error Sending Command %d", result);
        return kFailed;
    }
    exchange->echo_left = exchange->skips_echo ? length : 0;
    exchange->is_running = exchange->is_wanted = true;
    exchange->is_online = exchange->has_timed_out = false;
    exchange->heard_ms = Lwm2mCore_GetTickCountMs();
    TarnStaticClient_MarkChangedIfListed(client, kObject, instance, kStatus);
    return 0;
}

}  // namespace lwm2m::at_command

using namespace lwm2m::at_command;

// Without memory for its job an event is lost; bytes then wait for the next one.
void Brant_ATCommand_Callback(M2MB_ATI_T*, std::uint32_t event, std::uint16_t, void*,
                              void* user_data) {
    if (event == M2MB_ATI_RUNNING) return;  // since it was sent
    void (*const job)(void*) = (event & M2MB_ATI_RECEIVED) != 0 ? take_event<M2MB_ATI_RECEIVED>
                               : (event & M2MB_ATI_ONLINE) != 0 ? take_event<M2MB_ATI_ONLINE>
                               : (event & M2MB_ATI_IDLE) != 0   ? take_event<M2MB_ATI_IDLE>
                                                                : nullptr;
    std::ignore = job != nullptr ? lwm2m::defer(job, user_data)
                                 : lwm2m::defer(trace_undefined, reinterpret_cast<void*>(event));
}

int Brant_ATCommand_Open() { return brant_lwm2m_utils_ati_init(Brant_ATCommand_Callback); }

int Brant_ATCommand_Close() { return close_interface(false); }

int Brant_ATCommand_Supervise() {
    lwm2m::Guard guard(brant_lwm2m_common_mutex());
    const auto instance = own_instance();
    if (!instance) return 0;
    const auto& exchange = instance->data<Exchange>();
    if (!exchange.is_running) return 0;
    const bool is_silent = Lwm2mCore_GetTickCountMs() >= exchange.heard_ms + kPatienceMs;
    if (!exchange.is_online && !is_silent) return 0;
    guard.release();
    return close_interface(is_silent) == 0 ? Brant_ATCommand_Open() : lwm2m::kFailed;
}

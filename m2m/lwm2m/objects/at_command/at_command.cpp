// What a server reads, writes and executes. The way to the parser and back is in `exchange.cpp`.
#include "m2m/lwm2m/objects/at_command/at_command.h"

#include <algorithm>

#include "m2m/lwm2m/objects/at_command/exchange.h"

using namespace lwm2m::objects;
using namespace std::string_view_literals;

namespace lwm2m::at_command {
namespace {

constexpr std::string_view kSeparators = ";\r\n\0"sv;  // each would begin a second command

constexpr Resource kResources[] = {
    {kCommand, "Command", kString, 1, 1, kReadWrite},
    {kResponse, "Response", kString, 1, kResponseSlots, kRead},
    {kStatus, "Status", kString, 1, 1, kRead},
    {kRun, "Run", kNone, 1, 1, kExecute},
};

void set_up(const Instance& instance, Origin) {
    instance.data<Exchange>().skips_echo = brant_lwm2m_appconfig_get_atcmd_skip_echo() != 0;
}

std::string_view slot_of(const Exchange& exchange, int slot) {
    if (slot < 0 || slot >= kResponseSlots) return {};
    const std::string_view all(exchange.response, exchange.response_length);
    return all.substr(std::min(slot * kSlotBytes, all.size()), kSlotBytes);
}

int read(Call& call) {
    const Guard guard(brant_lwm2m_common_mutex());
    const auto& exchange = call.data<Exchange>();
    const auto serve = [&](std::string_view text) {
        return call.serve_bytes(text.data(), text.size());
    };
    switch (call.resource) {
        case kCommand:
            return serve(exchange.command());
        case kResponse:
            return serve(slot_of(exchange, call.resource_instance));
        case kStatus:
            return call.serve(exchange.is_running      ? "RUNNING"
                              : exchange.has_timed_out ? "TIMEOUT"
                                                       : "IDLE");
    }
    return kInternalError;
}

int write(Call& call) {
    const Guard guard(brant_lwm2m_common_mutex());
    auto& exchange = call.data<Exchange>();
    if (call.resource != kCommand || exchange.is_running) return kInternalError;
    const std::string_view command = call.value;
    if (command.find_first_of(kSeparators) != command.npos) return kBadRequest;
    if (!command.empty() && !begins_with_at(command)) return kBadRequest;
    exchange.command_length = command.copy(exchange.line, kWriteLimit);
    exchange.reset_responses();
    if (command.empty()) exchange.is_wanted = false;
    return kChanged;
}

int execute(Call& call) {
    if (call.resource != kRun) return kNotAllowed;
    return brant_atcommand_send_cmd(call.client, call.instance) == 0 ? kOk : kInternalError;
}

constexpr Object kAtCommand{
    .id = kObject,
    .name = "Brant AT Command",
    .minimum = 1,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_ATCommandObject_Handler,
    .trace_source = "brant_at_command_object",
    .delete_trace = "BrnATCommand Delete Instance %d Required.",
    .is_permanent = true,
    .new_data = make_data<Exchange>,
    .set_up = set_up,
    .read = read,
    .write = write,
    .execute = execute,
    .without_instance = kNotFound,
};

}  // namespace
}  // namespace lwm2m::at_command

using lwm2m::at_command::kAtCommand;

void Brant_ATCommandObject_Define(TarnStaticClient* client) { define<kAtCommand>(client); }
void Brant_ATCommandObject_Start(TarnStaticClient* client) { make_instance(client, kAtCommand, 0); }
LWM2M_OBJECT_HANDLER(Brant_ATCommandObject_Handler, kAtCommand)

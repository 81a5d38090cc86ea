#include "dataservices/netmgr/calls/exec.h"

#include <algorithm>

#include "core/services/timer/timer.h"
#include "dataservices/netmgr/util/stm2.h"

using namespace netmgr;

namespace {

constexpr int kMostCommands = 100;
constexpr std::uint16_t kPriority = 49;

// Two for the IP families of each link, then one for each link's non-IP call.
constexpr unsigned kInstances = 3 * kLinks;
constexpr std::uint8_t instance_of(int link, Family family) {
    return family == kNonIp ? 2 * kLinks + link : 2 * link + family;
}

constexpr const char* kEventNames[] = {"NETMGR_PCX_MSG_CMD", "NETMGR_CALL_CONNECT_CMD",
                                       "NETMGR_CALL_DISCONNECT_CMD", "NETMGR_WDS_CONNECTED_EV",
                                       "NETMGR_WDS_DISCONNECTED_EV"};

// ---- Transitions

netmgr_cmd& command_of(stm2_instance* sm, void* payload) {
    STM2_REQUIRE(sm);
    STM2_REQUIRE(payload);
    return *static_cast<netmgr_cmd*>(payload);
}

template <netmgr_state State>
int go_to(stm2_instance* sm, void* payload) {
    command_of(sm, payload);
    return State;
}

int configure(stm2_instance* sm, void* payload) {
    const netmgr_cmd& command = command_of(sm, payload);
    if (command.status.connection.reconfigured) {
        const int state = netmgr_iface_reconfig_bringup(command.client, command.link);
        MSG(kMsgHigh, "Interface bring-up re-configuration transitioned the link[%d] to state[%d]",
            command.link_id, state);
        return state;
    }
    const int state = netmgr_iface_config_bringup(command.client, command.link);
    MSG(kMsgHigh, "Interface bring-up configuration transitioned the link[%d] to state[%d]",
        command.link_id, state);
    return state;
}

int bring_down(stm2_instance* sm, void* payload) {
    const netmgr_cmd& command = command_of(sm, payload);
    const int state = netmgr_iface_config_bringdown(command.client, command.link, true);
    MSG(kMsgHigh, "Interface bring-down configuration transitioned the link[%d] to state[%d]",
        command.link_id, state);
    return state;
}

int dispatch(netmgr_cmd& command) {
    switch (command.type) {
        case netmgr_cmd::kWdsIndication:
            return netmgr_pcx_wds_ind(command);
        case netmgr_cmd::kResponse:
            return netmgr_pcx_async_ind(command);
        case netmgr_cmd::kNipdIndication:
            return netmgr_pcx_nipd_ind(command);
        case netmgr_cmd::kLeave:
            return netmgr_iface_config_bringdown(command.client, command.link, false);
        case netmgr_cmd::kServiceGone: {
            const auto family = family_of(*command.link, command.client);
            if (!family) return 0;
            save_told_statistics(*command.link, *family);
            return end_call(*command.link, *family) ? 0 : -1;
        }
    }
    MSG(kMsgError, "Received unknown command type[%d]", command.type);
    return 0;
}

int message(stm2_instance* sm, void* payload) {
    netmgr_cmd& command = command_of(sm, payload);
    if (dispatch(command) != 0) {
        MSG(kMsgError, "PCX message[%d] processing failed for link[%d]", command.message,
            command.link_id);
    }
    return kStmSameState;
}

// ---- The machine

constexpr stm2_state kStates[] = {{"NETMGR_STATE_INITED"},
                                  {"NETMGR_STATE_COMING_UP"},
                                  {"NETMGR_STATE_UP"},
                                  {"NETMGR_STATE_GOING_DOWN"}};

constexpr stm2_input input(netmgr_event event) { return {kEventNames[event], event}; }
constexpr stm2_input kInputs[] = {input(NETMGR_CALL_CONNECT_CMD), input(NETMGR_PCX_MSG_CMD),
                                  input(NETMGR_WDS_CONNECTED_EV), input(NETMGR_WDS_DISCONNECTED_EV),
                                  input(NETMGR_CALL_DISCONNECT_CMD)};

constexpr stm2_transition come_up = go_to<NETMGR_STATE_COMING_UP>;
constexpr stm2_transition go_down = go_to<NETMGR_STATE_GOING_DOWN>;
constexpr stm2_transition kTransitions[] = {
    come_up, message, nullptr,   nullptr,    nullptr,  // inited
    nullptr, message, configure, bring_down, go_down,  // coming up
    nullptr, message, configure, bring_down, go_down,  // up
    nullptr, message, nullptr,   bring_down, nullptr,  // going down
};

constexpr stm2_machine kMachine{
    .instance_count = kInstances,
    .state_count = std::size(kStates),
    .states = kStates,
    .input_count = std::size(kInputs),
    .inputs = kInputs,
    .transitions = kTransitions,
    .error = [](stm2_result, const char*, unsigned, stm2_instance*) {},  // `execute` logs them
};

constexpr const char* kInstanceNames[kInstances] = {
    "NETMGR_SM[0]", "NETMGR_SM[1]", "NETMGR_SM[2]",  "NETMGR_SM[3]",
    "NETMGR_SM[4]", "NETMGR_SM[5]", "NETMGR_SM[6]",  "NETMGR_SM[7]",
    "NETMGR_SM[8]", "NETMGR_SM[9]", "NETMGR_SM[10]", "NETMGR_SM[11]"};

constexpr auto kInstanceData = [] {
    std::array<stm2_instance_const, kInstances> all{};
    for (unsigned i = 0; i < kInstances; ++i) all[i] = {&kMachine, kInstanceNames[i], i + 1, i};
    return all;
}();

constinit auto NETMGR_SM = [] {
    std::array<stm2_instance, kInstances> all{};
    for (unsigned i = 0; i < kInstances; ++i) all[i].pi_const_data = &kInstanceData[i];
    return all;
}();

ds_cmdq queue;
std::uint32_t waiting_downlink_bytes;

int state_of(int link, Family family) {
    return stm2_get_state(&NETMGR_SM[instance_of(link, family)]);
}

// ---- Commands

netmgr_cmd* checked(ds_cmd* header, void* data) {
    auto* command = static_cast<netmgr_cmd*>(data);
    if (header == nullptr || command == nullptr) {
        MSG(kMsgError, "Invalid params, cmd[%p] cmd_ctrl[%p]", header, data);
        return nullptr;
    }
    if (command->self != command || header != &command->header) {
        MSG(kMsgError, "Invalid command self reference[%p/%p]", command->self, command);
        return nullptr;
    }
    return command;
}

void feed(netmgr_cmd& command) {
    Locked locked;
    if (!is_alive(command.link, command.link_serial))
        return MSG(kMsgHigh, "Dropping command for released link info[%p]", command.link);

    const char* name = kEventNames[command.event];
    MSG_TEXT(kMsgMedium,
             "Process command with event name[%s] for link_id[%d] in v4state[%d]/v6state[%d]", name,
             command.link_id, state_of(command.link_id, kIpv4), state_of(command.link_id, kIpv6));
    const int result =
        stm2_process_input(0, NETMGR_SM.data(), command.instance, command.event, &command);
    if (result != kStmOk) {
        MSG_TEXT(kMsgError, "Process command with event name[%s] for link[%d] failed[%d]!", name,
                 command.link_id, result);
    }
}

void execute(ds_cmd* header, void* data) {
    netmgr_cmd* command = checked(header, data);
    if (command == nullptr) return;
    feed(*command);
    deliver_events();
}

void free_command(ds_cmd* header, void* data) {
    netmgr_cmd* command = checked(header, data);
    if (command == nullptr) return;
    waiting_downlink_bytes -= command->charged_bytes;
    if (command->downlink.data != nullptr) release(command->downlink.data);
    release(command);
}

Command new_command(netmgr_link_info& link, pcx_client_handle client) {
    Command command(netmgr_exec_get_cmd());
    if (command == nullptr) {
        MSG(kMsgError, "Command object allocation failed[%p]", command.get());
        return nullptr;
    }
    command->link = &link;
    command->link_serial = link.serial;
    command->client = client;
    return command;
}

// ---- Starts and ends of which the modem does not tell, and families that are asked for again

constexpr kernel::Ticks kTicksPerSecond = 100;

timer_type limit_timer;

bool is_limited(const netmgr_link_info& link, Family family) {
    return link.calls[family].due != 0 && !link.calls[family].is_settled();
}

void meet_limits(ds_cmd*, void*) {
    Locked locked;
    const kernel::Ticks now = kernel::tick_get();
    for (netmgr_link_info* link : links()) {
        for (const Family family : kFamilies) {
            if (!is_limited(*link, family)) continue;
            if (static_cast<std::int32_t>(link->calls[family].due - now) > 0) continue;
            if (!link->is_called(family)) {
                call_again(*link, family);
                continue;
            }
            MSG_TEXT(kMsgError, "No word of the modem about the %s call of link[%d], ending it",
                     kFamilyNames[family], link->id);
            // Without memory for the command it is tried again.
            link->calls[family].due = end_call(*link, family) ? 0 : now + kTicksPerSecond;
        }
    }
    watch_limits();
}

void on_limit(std::uint32_t) {
    static ds_cmd command{meet_limits, nullptr, nullptr};
    // Without memory it tries again.
    if (ds_cmdq_enq(&queue, &command) != 0) timer_try_set_64(&limit_timer, 1, 0, units::kSeconds);
}

}  // namespace

int netmgr_exec_init() {
    for (unsigned i = 0; i < kInstances; ++i) {
        if (stm2_instance_init(NETMGR_SM.data(), i, nullptr) == kStmOk) continue;
        MSG(kMsgError, "Failed to initialize state machine instance[%d]", i);
        return -1;
    }
    if (ds_cmdq_init(&queue, kMostCommands, kPriority, "netmgr_cmdq") != 0) {
        MSG(kMsgError,
            "Failed to initialize the net manager command queue for async command processing");
        return -1;
    }
    timer_def_osal(&limit_timer, nullptr, kTimerNotifyFunc1, on_limit, 0);
    MSG(kMsgHigh, "Net manager executive control module successfully initialized!");
    return 0;
}

netmgr_cmd* netmgr_exec_get_cmd() {
    auto* command = make<netmgr_cmd>();
    if (command == nullptr) {
        MSG(kMsgError, "Net manager executive module command allocation failed");
        return nullptr;
    }
    command->header = {execute, free_command, command};
    command->self = command;
    return command;
}

int netmgr_exec_put_cmd(netmgr_cmd* command) {
    if (command == nullptr || command->event >= std::size(kEventNames) ||
        command->link_id >= kLinks) {
        MSG(kMsgError, "Invalid params, cmd[%p]", command);
        return -1;
    }
    const char* name = kEventNames[command->event];
    const int link = command->link_id;
    MSG_TEXT(kMsgMedium,
             "Enqueuing command with event name[%s] for link_id[%d] in v4state[%d]/v6state[%d]",
             name, link, state_of(link, kIpv4), state_of(link, kIpv6));
    if (ds_cmdq_enq(&queue, &command->header) == 0) return 0;
    MSG_TEXT(kMsgError, "Enqueuing command with event name[%s] for link_id[%d] failed!", name,
             link);
    return -1;
}

void netmgr_exec_release_cmd(netmgr_cmd* command) {
    if (command == nullptr) return MSG(kMsgError, "Invalid params, cmd[%p]", command);
    command->header.free_f(&command->header, command);
}

int netmgr_exec_deinit() {
    timer_undef(&limit_timer);
    if (ds_cmdq_flush(&queue) != 0) {
        MSG(kMsgError, "Failed to flush the net manager command queue");
        return -1;
    }
    if (ds_cmdq_deinit(&queue) == 0) return 0;
    MSG(kMsgError, "Failed to de-initialize the net manager command queue");
    return -1;
}

int netmgr_exec_wait() {
    if (ds_cmdq_join_thread(&queue) == 0) return 0;
    MSG(kMsgError, "Failed to wait on exit of the command queue thread");
    return -1;
}

namespace netmgr {

// Every state takes messages alike, so they all go to the first machine.
Command new_message(netmgr_cmd::Type type, netmgr_link_info& link, pcx_client_handle client,
                    std::uint32_t message) {
    Command command = new_command(link, client);
    if (command == nullptr) return nullptr;
    command->event = NETMGR_PCX_MSG_CMD;
    command->type = type;
    command->message = message;
    return command;
}

Command new_input(netmgr_event event, netmgr_link_info& link, Family family) {
    Command command = new_command(link, link.calls[family].wds.handle());
    if (command == nullptr) return nullptr;
    command->event = event;
    command->link_id = link.id;
    command->instance = instance_of(link.id, family);
    return command;
}

bool make_room_for_downlink(netmgr_cmd& command, std::uint32_t length) {
    constexpr std::uint32_t kMostBytes = 64 * 1024;
    const std::uint32_t bytes = sizeof command + length;
    if (waiting_downlink_bytes + bytes > kMostBytes) return false;
    waiting_downlink_bytes += bytes;
    command.charged_bytes = bytes;
    return true;
}

bool post(Command command) {
    if (command == nullptr || netmgr_exec_put_cmd(command.get()) != 0) return false;
    static_cast<void>(command.release());
    return true;
}

// The timer may come a little early or late: what counts is `due`.
void watch_limits() {
    const kernel::Ticks now = kernel::tick_get();
    std::int32_t first = INT32_MAX;
    for (const netmgr_link_info* link : links()) {
        for (const Family family : kFamilies) {
            if (!is_limited(*link, family)) continue;
            first = std::min(first, static_cast<std::int32_t>(link->calls[family].due - now));
        }
    }
    if (first == INT32_MAX) {
        timer_clr_64(&limit_timer, units::kSeconds);
        return;
    }
    // To the millisecond: each start sets it anew, and some clients start again and again.
    constexpr std::int32_t kMsPerTick = 1000 / kTicksPerSecond;
    timer_try_set_64(&limit_timer, std::max(first, 0) * kMsPerTick + 1, 0, units::kMilliseconds);
}

void limit(Call& call, std::uint32_t seconds) {
    call.due = std::max<kernel::Ticks>(kernel::tick_get() + seconds * kTicksPerSecond, 1);
    watch_limits();
}

std::optional<Family> family_of(const netmgr_link_info& link, pcx_client_handle client) {
    for (const Family family : kFamilies) {
        if (link.is_called(family) && link.calls[family].wds.handle() == client) return family;
    }
    if (link.is_called(kNonIp) && link.nipd.handle() == client) return kNonIp;
    return std::nullopt;
}

}  // namespace netmgr

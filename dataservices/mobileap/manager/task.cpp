/*
 * Serves the commands of one task: others queue them with mobap_send_cmd, and mobap_process_cmd
 * passes each to the code for the network, the calls, the clients' requests or the cable. The
 * cable part follows the DTR line of a USB port, whose notices come back through the same queue. A
 * raised line enables tethering for the cable's own client and opens the bridge, a dropped one
 * undoes both. mobap_task_init has to set up the queue before anybody posts and before the task
 * serves it.
 */
#include <algorithm>
#include <utility>

#include "core/buses/sio/sio.h"
#include "core/kernel/rcinit/rcinit.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/mobileap/dhcp/dhcp.h"
#include "dataservices/mobileap/manager/inner.h"
#include "dataservices/netmgr/rmnet/rmnet.h"
#include "dataservices/netservice/dnsproxy/dnsproxy.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/nat/nat.h"
#include "dataservices/tethering/commands/commands.h"

namespace mobap {
namespace {

struct Command {
    mobap_command_id id;
    mobap_request request;
    std::uint32_t client;
};
tethering::CommandQueue<Command> commands;

// The client is registered once and kept when the cable goes down. The handle comes from the last
// enable that succeeded, and bring_down passes it back.
struct {
    std::int16_t stream = SIO_NO_STREAM_ID;
    bool is_up = false;
    std::optional<std::uint32_t> client;
    std::uint32_t handle = 0;
    bool was_refused = false;  // its last enable request
} cable;

// ---- The cable

void on_own_message(mobap_message_id id, const mobap_message& message, std::uint32_t) {
    // A refusal leaves the old handle as it is and is remembered for on_disabled.
    if (id != kMobapEnableResponse) return;
    cable.was_refused = message.result != 0;
    if (!cable.was_refused) cable.handle = message.value;
}

// The port gives twelve hex digits and a closing zero. Each pair makes one byte: "56" becomes 5 <<
// 4 | 6 = 0x56.
void take_host_mac() {
    char digits[13] = {};
    sio_control_ioctl(cable.stream, kSioHostMacGet, digits);
    net::MacAddress mac;
    for (std::size_t i = 0; i < mac.size(); ++i) {
        mac[i] = net_hex_value(digits[2 * i]) << 4 | net_hex_value(digits[2 * i + 1]);
    }
    rmnet_ecm_set_mac(mac);
}

// Without a client nothing is requested, and the next raised line tries to register again.
void enable_for_cable() {
    if (std::uint32_t client; cable.client) {
        MSG(kMsgHigh, "CLient already registered ");
    } else if (mobap_client_reg_cb(on_own_message, &client)) {
        cable.client = client;
    }
    if (cable.client) serve_request(MOBAP_MOBILEAP_ENABLE_REQ_EVT, {}, *cable.client);
}

void close_bridge() {
    const net::Locked lock;
    ip6_ecm_bridge_enable(false);
    ip6_ecm_bridge_forget();
}

void bring_up() {
    take_host_mac();
    enable_for_cable();
    const net::Locked lock;
    ip6_ecm_bridge_enable(true);
}

void bring_down() {
    if (cable.client) serve_request(MOBAP_MOBILEAP_DISABLE_REQ_EVT, {cable.handle}, *cable.client);
    close_bridge();
}

// A notice carries no level, so the line is read here. Raised and dropped again before the task
// runs, it gives two commands that both read 0 and do nothing. A line that is still up runs
// bring_up again, which on_disabled relies on.
void follow_dtr() {
    std::uint8_t dtr = 0;
    sio_control_ioctl(cable.stream, kSioDtrGet, &dtr);
    const bool was_up = std::exchange(cable.is_up, dtr != 0);
    if (cable.is_up) return bring_up();
    if (was_up) bring_down();
}

void mobap_ph_dtr_changed_cb(void*) { mobap_send_cmd(MOBAP_DTR_CHANGE_EVT, {}, 0); }

void watch_cable(std::int16_t stream) {
    cable.stream = stream;
    sio_line_callback notice = {mobap_ph_dtr_changed_cb, nullptr};
    sio_control_ioctl(stream, kSioDtrNotify, &notice);
}

// ---- The commands

#define NAMED(id) std::pair(id, #id)
// For the log only: an id without a name here, such as kMobapRetryIpv4, is still carried out.
constexpr std::pair<mobap_command_id, const char*> kNames[] = {
    NAMED(MOBAP_MOBILEAP_ENABLE_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_DISABLE_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_TEAR_DOWN_WWAN_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_SET_AUTOCONNECT_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_GET_AUTOCONNECT_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_SET_ROAMING_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_GET_ROAMING_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_SET_DMZIP_REQ_EVT),
    NAMED(MOBAP_MOBILEAP_DELETE_DMZIP_REQ_EVT),
    NAMED(MOBAP_PCX_NAS_IN_SERVICE_EVT),
    NAMED(MOBAP_HBX_EVT),
    NAMED(MOBAP_DTR_CHANGE_EVT),
    NAMED(MOBAP_PCX_NAS_IND_EVT),
    NAMED(MOBAP_DSS_IND_EVT),
};
#undef NAMED

void mobap_process_cmd(const Command& command) {
    const auto& [id, request, client] = command;
    MSG(kMsgMedium, "Command ptr: 0x%x, cmd_id: %d", err_word(&command), id);
    for (const auto& [named, name] : kNames) {
        if (named == id) MSG_TEXT(kMsgMedium, "%s", name);
    }
    // kMobapRetryIpv6 has to stay the highest id, since a command above it would be dropped here.
    if (id == 0 || id > kMobapRetryIpv6) return MSG_ERROR("Command ID Range check failed");
    switch (id) {
        case MOBAP_PCX_NAS_IN_SERVICE_EVT:
            return on_network_service();
        case MOBAP_HBX_EVT:
            // The stream travels as an unsigned word: -1 is posted as 0xFFFFFFFF and is -1 again
            // after the cast.
            return watch_cable(static_cast<std::int16_t>(request.value));
        case MOBAP_DTR_CHANGE_EVT:
            return follow_dtr();
        case MOBAP_PCX_NAS_IND_EVT:
            return on_serving_system(request.value != 0);
        case MOBAP_DSS_IND_EVT:
            return on_call_event(request.handle, request.value);
        case kMobapRetryIpv4:
            return on_retry_timer(kMobapIpv4);
        case kMobapRetryIpv6:
            return on_retry_timer(kMobapIpv6);
        default:
            return serve_request(id, request, client);
    }
}

}  // namespace

// A host that came back while the calls were still ending was refused.
void on_disabled() {
    nat_db_clear();
    dhcps_host_has_left();
    // The line has not changed, but the extra notice makes follow_dtr find it up and repeat the
    // enable request. An enable that was not refused is not repeated.
    if (cable.is_up && cable.was_refused) mobap_ph_dtr_changed_cb(nullptr);
}

}  // namespace mobap

void mobap_enter_hooks() {
    nat_enter_hooks();
    dhcps_enter_hooks();
    dns_proxy_enter_hooks();
}

void mobap_task_init() {
    mobap::commands.init();
    dxi_DSS_Init(0);
}

void mobap_task_entry() {
    rcinit_task_ready();
    // Most products never have a host here. The cable's subnet would hide servers of the network.
    mobap::close_bridge();
    mobap::init_calls();
    mobap::commands.serve(mobap::mobap_process_cmd);
}

// The answer starts as 0, so a port that leaves it untouched counts as one without ECM, and
// nothing is posted.
bool mobap_register_ecm_port(std::int16_t stream) {
    std::uint8_t is_ecm = 0;
    sio_control_ioctl(stream, kSioIsEcmGet, &is_ecm);
    if (is_ecm != 0)
        mobap_send_cmd(MOBAP_HBX_EVT, {.value = static_cast<std::uint32_t>(stream)}, 0);
    return is_ecm != 0;
}

void mobap_send_cmd(mobap_command_id id, const mobap_request& request, std::uint32_t client) {
    mobap::commands.post({id, request, client});
}

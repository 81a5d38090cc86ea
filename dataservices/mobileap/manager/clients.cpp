#include <algorithm>
#include <array>
#include <utility>

#include "dataservices/mobileap/config/config.h"
#include "dataservices/mobileap/dhcp/dhcp.h"
#include "dataservices/mobileap/manager/inner.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/nat/nat.h"

namespace mobap {
namespace {

enum : std::uint32_t { kStatusEnabled = 1, kStatusDisabled = 2 };

struct Client {
    mobap_client_callback callback = nullptr;
    bool has_enabled = false;
    std::array<bool, 2> awaits_tear_down{};  // IPv4 first
};

struct {
    bool has_settings = false;
    std::array<Client, 5> clients;
    ip_addr dmz_host = 0;
} g;

std::size_t enabled_clients() { return std::ranges::count(g.clients, true, &Client::has_enabled); }

// ---- The settings

bool mobap_set_dhcp_address_range() {
    const mobap_settings& all = mobap_config;
    for (const mobap_address* one : {&all.gateway, &all.subnet, &all.dhcp_start, &all.dhcp_end}) {
        if (one->family != net::kIpv4 || !net_ipaddr_is_valid(net::kIpv4, &one->address))
            return false;
    }
    return dhcps_set_range(all.gateway.address, all.subnet.address, all.dhcp_start.address,
                           all.dhcp_end.address, all.lease_s) == 0;
}

bool load_settings() {
    if (mobap_read_config_file() != 0 && mobap_write_default_config() != 0) {
        MSG_ERROR("Unable to update default config file ");
        return false;
    }
    if (mobap_set_dhcp_address_range()) return true;
    MSG_ERROR("MOBAP_DHCP_ASSIGN_FAIL ");
    return false;
}

// ---- The requests. Each gives its response.

mobap_message answer(mobap_error error, std::uint32_t value = 0) {
    return {.result = error != kMobapNoError, .error = error, .value = value};
}

mobap_message enable(Client& client, std::uint32_t) {
    if (client.has_enabled) {
        MSG(kMsgHigh, "The client has already enabled MobileAP");
        return answer(kMobapNotNow);
    }
    if (enabled_clients() == 0 || is_disabling()) {
        if (const mobap_error error = mobap_enable()) return answer(error);
        MSG(kMsgHigh, "Enabled MobileAP inst %d", static_cast<int>(kHandle));
    }
    client.has_enabled = true;
    return answer(kMobapNoError, kHandle);
}

// The last client counts until the calls have ended.
mobap_message disable(Client& client, std::uint32_t) {
    if (!client.has_enabled) {
        MSG(kMsgHigh, "MobileAP inst %d already disabled", static_cast<int>(kHandle));
        return answer(kMobapNotNow);
    }
    if (enabled_clients() == 1) return answer(mobap_disable());
    client.has_enabled = false;
    return {.error = kMobapNotNow};
}

mobap_message bring_up(Client&, std::uint32_t family) {
    const auto [error, status] = mobap_connect_backhaul(family != 0 ? family : kMobapIpv4);
    return answer(error, status);
}

mobap_message tear_down(Client& client, std::uint32_t family) {
    const auto [error, status] = mobap_disconnect_backhaul(family != 0 ? family : kMobapIpv4);
    if (error == kMobapNoError) client.awaits_tear_down[family == kMobapIpv6] = true;
    return answer(error, status);
}

void connect_automatically() {
    if (!policy.autoconnect) return;
    report_serving_system(true);
    connect_idle_families();
}

mobap_message change(bool& rule, std::int32_t& setting, std::uint32_t value) {
    if (!is_enabled()) return answer(kMobapNotNow);
    setting = rule = value != 0;
    return answer(mobap_write_config_file() == 0 ? kMobapNoError : kMobapInternal, setting);
}

mobap_message set_autoconnect(Client&, std::uint32_t value) {
    const mobap_message response = change(policy.autoconnect, mobap_config.autoconnect, value);
    if (is_enabled()) connect_automatically();
    return response;
}

mobap_message set_roaming(Client&, std::uint32_t value) {
    const mobap_message response = change(policy.may_roam, mobap_config.roaming, value);
    if (is_enabled()) connect_automatically();
    return response;
}

mobap_message get_autoconnect(Client&, std::uint32_t) {
    return answer(kMobapNoError, mobap_config.autoconnect != 0);
}

mobap_message get_roaming(Client&, std::uint32_t) {
    return answer(kMobapNoError, mobap_config.roaming != 0);
}

mobap_message set_dmz(Client&, ip_addr host) {
    const auto number = [](ip_addr address) { return __builtin_bswap32(address); };
    if (number(host) < number(mobap_config.dhcp_start.address) ||
        number(host) > number(mobap_config.dhcp_end.address)) {
        return answer(kMobapInternal);
    }
    nat_set_config(g.dmz_host = host, true);
    return answer(kMobapNoError);
}

mobap_message delete_dmz(Client&, ip_addr host) {
    if (host != g.dmz_host) return answer(kMobapInternal);
    nat_set_config(g.dmz_host = 0, false);
    return answer(kMobapNoError);
}

struct Row {
    mobap_command_id id;
    mobap_message (*serve)(Client& client, std::uint32_t value);
    mobap_message_id response;
};
constexpr Row kRequests[] = {
    {MOBAP_MOBILEAP_ENABLE_REQ_EVT, enable, kMobapEnableResponse},
    {MOBAP_MOBILEAP_DISABLE_REQ_EVT, disable, kMobapDisableResponse},
    {MOBAP_MOBILEAP_BRING_UP_WWAN_REQ_EVT, bring_up, kMobapBringUpResponse},
    {MOBAP_MOBILEAP_TEAR_DOWN_WWAN_REQ_EVT, tear_down, kMobapTearDownResponse},
    {MOBAP_MOBILEAP_SET_AUTOCONNECT_REQ_EVT, set_autoconnect, kMobapSetAutoconnectResponse},
    {MOBAP_MOBILEAP_GET_AUTOCONNECT_REQ_EVT, get_autoconnect, kMobapGetAutoconnectResponse},
    {MOBAP_MOBILEAP_SET_ROAMING_REQ_EVT, set_roaming, kMobapSetRoamingResponse},
    {MOBAP_MOBILEAP_GET_ROAMING_REQ_EVT, get_roaming, kMobapGetRoamingResponse},
    {MOBAP_MOBILEAP_SET_DMZIP_REQ_EVT, set_dmz, kMobapSetDmzResponse},
    {MOBAP_MOBILEAP_DELETE_DMZIP_REQ_EVT, delete_dmz, kMobapDeleteDmzResponse},
};

// ---- What all clients are told

void tell_status(std::uint32_t status) {
    for (std::uint32_t index = 0; index < g.clients.size(); ++index) {
        if (const auto tell = g.clients[index].callback)
            tell(kMobapStatus, {.value = status}, index);
    }
}

void tell_wwan(mobap_family family, mobap_wwan_status status,
               std::optional<dss_end_reason> reason) {
    const mobap_message message = {.value = status_of(family, status),
                                   .has_reason = reason.has_value(),
                                   .reason = reason.value_or(dss_end_reason{})};
    for (std::uint32_t index = 0; index < g.clients.size(); ++index) {
        Client& client = g.clients[index];
        if (client.callback == nullptr) continue;
        const bool has_asked = std::exchange(client.awaits_tear_down[family == kMobapIpv6], false);
        client.callback(has_asked ? kMobapTornDown : kMobapWwanStatus, message, index);
    }
}

void log_event(unsigned number) {
    constexpr const char* kNames[] = {
        "MOBAP_EVENT_ENABLED\n",
        "MOBAP_EVENT_WAN_CONNECTING\n",
        "MOBAP_EVENT_WAN_CONNECTING_FAIL\n",
        "MOBAP_EVENT_WAN_IPv6_CONNECTING_FAIL\n",
        "MOBAP_EVENT_WAN_CONNECTED\n",
        "MOBAP_EVENT_WAN_IPv6_CONNECTED\n",
        "MOBAP_EVENT_WAN_DISCONNECTED\n",
        "MOBAP_EVENT_WAN_IPv6_DISCONNECTED\n",
        "MOBAP_EVENT_WAN_ADDR_RECONF\n",
        "MOBAP_EVENT_WAN_ADDR_RECONF\n",
        "MOBAP_EVENT_DISABLED\n",
    };
    MSG(kMsgHigh, "MOBAP AP Handle %04X Event %04X\n", kHandle, number);
    MSG_TEXT(kMsgHigh, "%s", kNames[number]);
}

}  // namespace

void serve_request(mobap_command_id id, const mobap_request& request, std::uint32_t index) {
    const Row* row = std::ranges::find(kRequests, id, &Row::id);
    if (row == std::end(kRequests) || index >= g.clients.size()) return;
    Client& client = g.clients[index];
    if (client.callback == nullptr) return;
    const bool is_known = id == MOBAP_MOBILEAP_ENABLE_REQ_EVT || request.handle == kHandle;
    client.callback(row->response,
                    is_known ? row->serve(client, request.value) : answer(kMobapWrongHandle),
                    index);
}

void on_event(Event event, mobap_family family, std::optional<dss_end_reason> reason) {
    log_event(event + (family == kMobapIpv6 && event != kConnecting));
    switch (event) {
        case kEnabled:
            return tell_status(kStatusEnabled);
        case kConnecting:
            return;
        case kConnectingFailed:
            return tell_wwan(family, kMobapConnectingFailed, reason);
        case kConnected:
            share(family);
            return tell_wwan(family, kMobapConnected, reason);
        case kDisconnected:
            stop_sharing(family);
            return tell_wwan(family, kMobapDisconnected, reason);
        case kReconfigured:
            return share(family);
        case kDisabled:
            for (Client& client : g.clients) client = {client.callback};
            tell_status(kStatusDisabled);
            MSG(kMsgHigh, "Teardown flag=false\n");
            return on_disabled();
    }
}

}  // namespace mobap

bool mobap_client_reg_cb(mobap_client_callback callback, std::uint32_t* client) {
    using namespace mobap;
    if (!g.has_settings && !load_settings()) return false;
    g.has_settings = true;
    policy = {mobap_config.autoconnect != 0, mobap_config.roaming != 0};
    if (callback == nullptr) {
        MSG_ERROR("Invalid callback function from client. Please check");
        return false;
    }
    Client* place = std::ranges::find(g.clients, nullptr, &Client::callback);
    if (place == g.clients.end()) {
        MSG_ERROR("MAX MOBAP CLIENTS REACHED ");
        return false;
    }
    place->callback = callback;
    *client = place - g.clients.begin();
    return true;
}

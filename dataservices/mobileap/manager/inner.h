// Between the sources of this folder.
#pragma once

#include <optional>

#include "core/services/msg/msg.h"
#include "dataservices/mobileap/manager/manager.h"

namespace mobap {

// ---- clients.cpp

inline constexpr std::uint32_t kHandle = 0x1000;  // what the clients get

enum Event : std::uint8_t {
    kEnabled,
    kConnecting,
    kConnectingFailed,  // this and the next three are of IPv4; those of IPv6 are 1 more
    kConnected = 4,
    kDisconnected = 6,
    kReconfigured = 8,
    kDisabled = 10,
};

void serve_request(mobap_command_id id, const mobap_request& request, std::uint32_t client);
void on_event(Event event, mobap_family family = kMobapIpv4,
              std::optional<dss_end_reason> reason = {});

// ---- calls.cpp

struct Outcome {
    mobap_error error = kMobapNoError;
    std::uint32_t status = 0;  // for the client
};

struct Policy {
    bool autoconnect = false;
    bool may_roam = false;
};
extern Policy policy;

constexpr std::uint32_t status_of(mobap_family family, mobap_wwan_status status) {
    return status + (family == kMobapIpv6 ? kMobapDisconnected : 0u);
}

void init_calls();
bool is_enabled();
bool is_disabling();
dss_handle call_of(mobap_family family);

mobap_error mobap_enable();
mobap_error mobap_disable();  // `kDisabled` follows when both calls have ended, perhaps at once
Outcome mobap_connect_backhaul(std::uint32_t family);
Outcome mobap_disconnect_backhaul(std::uint32_t family);
// At once, and their retries begin anew. `only_who_waits`: leaves those whose retry is to come.
void connect_idle_families(bool only_who_waits = false);
void on_call_event(dss_handle handle, std::uint32_t event);
void on_retry_timer(mobap_family family);

// ---- network.cpp

bool watch_network();
void unwatch_network();
void report_serving_system(bool on);
mobap_error check_serving_system();
void on_network_service();  // it has come, and knows nothing
void on_serving_system(bool only_who_waits);

// ---- sharing.cpp

void share(mobap_family family);  // also when its addresses have changed
void stop_sharing(mobap_family family);

// ---- task.cpp

void on_disabled();

}  // namespace mobap

// The records of the data-call manager. The service lock guards all of them; every function here
// and in the other private headers is called with it held, unless it says otherwise.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <new>
#include <optional>
#include <ranges>
#include <utility>

#include "core/kernel/mutexes.h"
#include "core/services/msg/msg.h"
#include "dataservices/netmgr/calls/modem.h"
#include "dataservices/netmgr/calls/netmgr.h"
#include "platform/kernel/kernel.h"
#include "platform/modem/idl/wds.h"

struct netmgr_link_info;

namespace netmgr {

inline constexpr int kLinks = 4;
inline constexpr int kNoLink = -1;
inline constexpr const char* kDeviceNames[kLinks] = {"rmnet_data0", "rmnet_data1", "rmnet_data2",
                                                     "rmnet_data3"};

enum Family : std::uint8_t {
    kIpv4 = kDssIpv4Index,
    kIpv6 = kDssIpv6Index,
    kNonIp = kDssNonIpIndex
};
inline constexpr Family kFamilies[] = {kIpv4, kIpv6, kNonIp};
inline constexpr Family kIpFamilies[] = {kIpv4, kIpv6};
inline constexpr const char* kFamilyNames[] = {"IPv4", "IPv6", "Non IP"};
inline constexpr std::uint8_t kVersions[] = {kDssIpv4, kDssIpv6, kDssNonIp};  // the modem's too

// The second family of a dual-stack call. A non-IP call has none, and that of IPv4 is idle there.
constexpr Family other(Family family) { return family == kIpv4 ? kIpv6 : kIpv4; }

inline constexpr std::uint32_t kUnknownTechnology = 0x7FFFFFFF;
inline constexpr dss_end_reason kNoReason{-2, -1};

// One family of a link object.
struct Call {
    // From `kComingUp` on it is one of the `users` of the link's call.
    enum State : std::uint8_t { kIdle, kStarting, kComingUp, kUp, kGoingDown };

    pcx::Client wds;
    pcx::Client dfs;  // of the IP families
    State state = kIdle;
    bool ending = false;  // the command that takes it down is on its way
    // By then a started call is up and a stopped one is down, or it is ended. A family that a
    // dual-stack call lacks is asked for again then. 0: no limit.
    kernel::Ticks due = 0;
    std::uint32_t pause_s = 0;                 // before it was asked for the last time
    bool stopped = false;                      // as its client wished
    std::optional<std::uint32_t> start, stop;  // the transactions that are not answered
    // Where the framework puts the answers; their commands get copies.
    wds_start_resp start_response{};
    pcx_result_resp stop_response{};
    std::uint32_t modem_handle = 0;
    int result = 0;  // of the last start or stop: 0 or `kModemError`
    std::uint32_t mtu = 0;
    netmgr_addr_info addresses{};

    bool is_user() const { return state > kStarting && !ending; }
    bool was_up() const { return state == kUp || state == kGoingDown; }
    bool is_going_down() const { return ending || stop || state == kGoingDown; }
    bool is_settled() const { return state == kUp && !is_going_down(); }
};
inline constexpr int kModemError = -2;

}  // namespace netmgr

struct netmgr_hndl {
    dss_handle value = 0;
    dss_client_rec* client = nullptr;
    netmgr_link_info* link = nullptr;  // from the start until the last family is down
    netmgr_link_info* next = nullptr;  // of a start that waits for that
    std::uint32_t module = 0;          // whose it is; 0: the firmware's
    std::uint8_t preference = 0;       // a `dss_ip_version`, from the first start on
    std::uint8_t exception = kDssNoException;
    bool release_pending = false;  // its client has let go; it ends with its link object
    wds_start_req start{};
    char profile_apn[sizeof wds_start_req::apn]{};  // when the start names only a profile
    dss_statistics at_reset{};                      // what its APN had counted then
    std::array<dss_end_reason, 3> reasons{netmgr::kNoReason, netmgr::kNoReason, netmgr::kNoReason};

    // Under which its calls are counted; empty when the network chooses.
    const char* apn() const { return start.apn[0] != '\0' ? start.apn : profile_apn; }
    bool covers(netmgr::Family family) const {
        return preference == netmgr::kVersions[family] ||
               (preference == kDssDualStack && family != netmgr::kNonIp);
    }
    bool is_non_ip() const {
        return (start.extended_technology_present &&
                start.extended_technology == kWdsNonIpTechnology) ||
               (start.family_present && start.family == kWdsNonIp);
    }
};

// A handle's share in a link. Handles that use the same call have an object each.
struct netmgr_link_info {
    netmgr_hndl* owner = nullptr;
    std::uint32_t serial = 0;  // tells it from an earlier one at the same address
    int id = netmgr::kNoLink;  // until the modem has named it
    bool non_ip = false;
    std::uint32_t technology = netmgr::kUnknownTechnology;
    bool was_cut = false;  // the network has ended a family that was up, which is not back yet
    std::array<netmgr::Call, 3> calls;
    pcx::Client nipd;

    const char* device_name() const { return netmgr::kDeviceNames[std::max(id, 0)]; }
    bool is_called(netmgr::Family family) const {
        return calls[family].state != netmgr::Call::kIdle;
    }
    // A bit for each family.
    int call_mode() const {
        return is_called(netmgr::kIpv4) | is_called(netmgr::kIpv6) << 1 |
               is_called(netmgr::kNonIp) << 2;
    }
    bool is_up(netmgr::Family family) const { return calls[family].state == netmgr::Call::kUp; }
};

// Null where a slot is free.
extern std::array<netmgr_hndl*, kNetmgrHandles> netmgr_store_table;

unsigned netmgr_link_refs(int link, netmgr::Family family);  // how many handles use that call
// 1 when another handle has a non-IP call to the same APN up.
int netmgr_nipd_is_match_link_up(const netmgr_hndl* handle);

namespace netmgr {

// ---- The service lock and memory; these need no lock

void lock();
void unlock();
struct Locked {
    Locked() { lock(); }
    ~Locked() { unlock(); }
    Locked(const Locked&) = delete;
};
struct Unlocked {
    Unlocked() { unlock(); }
    ~Unlocked() { lock(); }
    Unlocked(const Unlocked&) = delete;
};

void* allocate(std::size_t size);  // null without memory
void release(void* block);

template <class T>
T* make() {
    void* block = allocate(sizeof(T));
    return block == nullptr ? nullptr : new (block) T{};
}
struct Release {
    void operator()(void* block) const { release(block); }
};
template <class T>
using Owner = std::unique_ptr<T, Release>;

// ---- Handles and link objects

extern bool initialised;

netmgr_hndl* find_handle(dss_handle value);  // null when there is none, or it was released
void free_handle(netmgr_hndl* handle);

inline auto links() {
    return netmgr_store_table |
           std::views::filter([](netmgr_hndl* handle) { return handle && handle->link; }) |
           std::views::transform([](netmgr_hndl* handle) { return handle->link; });
}

// Who uses that call. A loop over them may free the object that it is at.
inline auto users(int link, Family family) {
    return links() | std::views::filter([=](const netmgr_link_info* one) {
               return one->id == link && one->calls[family].is_user();
           });
}

inline bool has_users(int link) {
    return std::ranges::any_of(kFamilies,
                               [=](Family family) { return !users(link, family).empty(); });
}

// After the lock was given up: whether it is still the one with that serial.
inline bool is_alive(const netmgr_link_info* link, std::uint32_t serial) {
    return std::ranges::any_of(
        links(), [=](const netmgr_link_info* one) { return one == link && one->serial == serial; });
}

// The frame of every client operation: takes the lock and gives `work` the handle.
template <class Work>
int with_handle(dss_handle value, Work work) {
    if (!initialised) {
        MSG(kMsgError, "Net manager module is not initialized yet");
        return -1;
    }
    Locked locked;
    if (netmgr_hndl* handle = find_handle(value)) return work(*handle);
    MSG(kMsgError, "Invalid params, netmgr_hndl[%p]", reinterpret_cast<void*>(value));
    return -1;
}

// Both log why not.
bool is_attached(const netmgr_hndl& handle);
bool is_connected(const netmgr_hndl& handle);

// Closes its modem clients, which ends at the modem what they still hold.
void free_link(netmgr_link_info* link);
struct FreeLink {
    void operator()(netmgr_link_info* link) const { free_link(link); }
};
using LinkOwner = std::unique_ptr<netmgr_link_info, FreeLink>;

// A client of a link that is up, to ask the modem without the lock: others go on while its answer
// is late. The request fails when the call ends meanwhile, and the link may then be gone, except in
// the command thread, which frees it.
class Asking {
  public:
    Asking(const netmgr_link_info& of, const pcx::Client& borrowed)
        : link(of.id), client(borrowed.handle()) {}
    ~Asking() { client.give_up(); }
    Asking(const Asking&) = delete;

    const int link;
    pcx::Client client;

  private:
    Unlocked unlocked_;
};

// A link object with its modem clients, or null. It may wait for the modem: without the lock.
LinkOwner open_link(bool non_ip);
// Gives the handle its link object and sends the start requests. While an earlier call of the
// handle goes down, that waits for its end.
bool start_calls(netmgr_hndl& handle, LinkOwner link);
bool stop_call(netmgr_link_info& link, Family family);

// Gives the family's reference back and posts the command that takes it down.
bool end_call(netmgr_link_info& link, Family family);
// Asks for a family that the call lacks, unless that is ending, too.
void call_again(netmgr_link_info& link, Family family);
// Some user has the family on that link: whoever lacks it there asks for it now.
void join_family(int link, Family family);
// The family is idle again, as its client hears, and its modem clients are closed. While the other
// one of a dual-stack call lasts, it is asked for again later. When it was the last, the link
// object is freed, and a released handle with it; or the start that has waited for this is sent.
void forget_call(netmgr_link_info& link, Family family);

// ---- What is kept by APN: packet counts, and whose call comes first (statistics.cpp)

// The modem may give a call to users who name different APNs, or none. All of them count it.
void note_link_of_apn(const char* apn, int link);
void note_link_gone(int link);
void save_statistics(const netmgr_link_info& link, Family family, const dss_statistics& counts);
// For a call that the modem has forgotten without its totals: no count falls below what was told.
void save_told_statistics(const netmgr_link_info& link, Family family);

// The first call is that for traffic that names no interface: the one with the lowest link. But an
// APN that was behind another stays there when the network has ended calls and they come back on
// other links. The first link, and notes who is behind it; `link` counts as up.
int order_calls(int link);
void give_up_first_place(int link);  // its users have ended the call

// ---- Events (events.cpp)

// In the command thread. Takes `data` over.
void queue_event(const netmgr_hndl& handle, dss_event event, dss_payload data = {});
// These must not hold the lock.
void deliver_events();
void wait_for_callback(dss_handle handle);

}  // namespace netmgr

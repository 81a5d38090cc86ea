// This board's mitigation devices.
#include "core/kernel/mutexes.h"
#include "core/power/npa/npa.h"
#include "core/power/thermal/common.h"
#include "core/power/thermal/devices.h"
#include "core/power/thermal/remote.h"

namespace thermal {
namespace {

constexpr std::uint32_t kColdFloor = 256;
constexpr std::uint32_t kColdProcessorCorner = 7;
constexpr std::uint32_t kLeastCorner = 2;

// `available` calls `set` while holding it, and `set` locks it again, so its owner must be able to
// take it twice.
kron_mutex_t mutex;  // of the votes

// On a power resource that may not exist yet.
struct Vote {
    const char* resource;
    const char* name;
    std::uint32_t type;
    // Kept even while there is no client; `available` issues it later.
    std::uint32_t value = 0;  // 0: none
    npa_client* client = nullptr;

    // Hands out `this` as the callback's context, so a vote must stay at its address; those below
    // are globals.
    void open() { npa_resource_available_cb(resource, available, this); }

    void set(std::uint32_t wanted) {
        const Lock lock(mutex);
        value = wanted;
        // Nothing is lost: the value is stored and waits for the resource.
        if (client == nullptr) return;
        // Zero withdraws the request instead of asking for 0: a maximum is completed, the other
        // types are cancelled.
        if (type == NPA_CLIENT_LIMIT_MAX) {
            value != 0 ? npa_issue_limit_max_request(client, value) : npa_complete_request(client);
        } else {
            value != 0 ? npa_issue_scalar_request(client, value) : npa_cancel_request(client);
        }
    }

    // Static, because the callback is a plain function; the vote comes back through `context`.
    static void available(void* context, std::uint32_t, void*, std::uint32_t) {
        Vote& vote = *static_cast<Vote*>(context);
        const Lock lock(mutex);
        vote.client = npa_create_sync_client(vote.resource, vote.name, vote.type, 0, nullptr);
        if (vote.client == nullptr) {
            log(kError, "%s: NPA client create error for %s", __func__, vote.resource);
        }
        // With no value wanted there is nothing to issue or withdraw. If the client could not be
        // created, `set` just keeps the value.
        if (vote.value != 0) vote.set(vote.value);
    }
};

Vote cx_floor = {"/vdd/cx/active_floor", "THERMAL_DEV_CX_MGR", NPA_CLIENT_REQUIRED};
Vote mx_floor = {"/vdd/mx/active_floor", "THERMAL_DEV_MX_MGR", NPA_CLIENT_REQUIRED};
Vote processor_rail = {"/vdd/apcs", "THERMAL_DEV_APPS_MGR", NPA_CLIENT_SUPPRESSIBLE};
Vote mx_least = {"/vdd/mx", "THERM_MX_MIN_DEV_MGR", NPA_CLIENT_REQUIRED};
Vote cx_least = {"/vdd/cx", "THERM_CX_MIN_DEV_MGR", NPA_CLIENT_REQUIRED};
Vote clock_limit = {"/clk/cpu", "THERM_CPU_FREQ_DEV_MGR", NPA_CLIENT_LIMIT_MAX};

// Any level above 0 raises the three rails to their floors and 0 lifts them; the remote side gets
// the level itself.
void restrict_rails(std::int32_t level) {
    log(kInfo, "ACTION: VDD_RESTRICTION - Setting to %d", level);
    cx_floor.set(level > 0 ? kColdFloor : 0);
    mx_floor.set(level > 0 ? kColdFloor : 0);
    processor_rail.set(level > 0 ? kColdProcessorCorner : 0);
    set_remote_level(kRemoteCold, level);
}

void hold_mx(std::int32_t level) {
    log(kInfo, "ACTION: MX_MIN_REQUEST - Setting to %d", level);
    mx_least.set(level > 0 ? kLeastCorner : 0);
}

void hold_cx(std::int32_t level) {
    log(kInfo, "ACTION: CX_MIN_REQUEST - Setting to %d", level);
    cx_least.set(level > 0 ? kLeastCorner : 0);
}

// INT32_MAX is the device's value for no limit and becomes 0, the vote's value for none. A limit
// of 800,000 is passed on unchanged.
void limit_clock(std::int32_t khz) { clock_limit.set(khz != INT32_MAX ? khz : 0); }

// An action receives only a level, so the remote device is fixed at compile time, giving one
// function for each.
template <RemoteDevice Device>
void remote(std::int32_t level) {
    set_remote_level(Device, level);
}

void report(const Report& what) {
    const char* is_trigger = what.is_trigger ? "true" : "false";
    log(kInfo, "ACTION: REPORT - Sensor '%s' - temperature %d, threshold level %d, is_trigger %s",
        what.sensor, what.temperature, what.level, is_trigger);
    log(kStats, "%s\n%d\n%d\n%s", what.sensor, what.temperature, what.level, is_trigger);
}

using enum DeviceType;

struct Row {
    device_info device;
    // Both ends are inclusive: 4 to 4 means target 4 alone. Rows that name no range apply to
    // targets 0 to 6.
    std::uint32_t first_target = 0, last_target = 6;
    // The votes that the action sets. One missing here is never opened, and its requests would
    // stay stored without effect.
    Vote* votes[3] = {};
};
constexpr Row kDevices[] = {
    {{"none", kNone}},
    {{"modem", kLevel, 3, remote<kRemoteAmplifier>}},
    {{"modem_cx", kLevel, 3, remote<kRemoteRail>}},
    {{"vdd_restriction", kLevel, 1, restrict_rails}, 0, 6, {&cx_floor, &mx_floor, &processor_rail}},
    {{"mx_min_request", kLevel, 1, hold_mx}, 2, 6, {&mx_least}},
    {{"cx_min_request", kLevel, 1, hold_cx}, 4, 4, {&cx_least}},
    {{"modem_proc", kLevel, 3, remote<kRemoteProcessor>}},
    {{"modem_proc_current", kLevel, 3, remote<kRemoteCurrent>}},
    {{"cpu", kOperatingValue, INT32_MAX, limit_clock}, 0, 6, {&clock_limit}},
    {{"report", kDirect, 0, nullptr, report}},
};

}  // namespace

void add_board_devices() {
    // Must precede the first `open`, because `available` locks the mutex.
    kron_pimutex_init(&mutex);
    start_remotes();
    const std::uint32_t target = target_id();
    for (const Row& row : kDevices) {
        if (target < row.first_target || target > row.last_target) continue;
        for (Vote* vote : row.votes) {
            // Opened before the device is added, and only for devices that this target has.
            if (vote != nullptr) vote->open();
        }
        devices_manager_add_dev(row.device);
    }
}

}  // namespace thermal

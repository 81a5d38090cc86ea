/*
 * Keeps a mitigation level per device for each of two processors and passes it to their thermal
 * services through a PCX client. A new level is clamped and stored first, then sent at once if the
 * service's device list is known. Otherwise it waits until opened() has asked for the list and
 * take_devices() sends what is stored. gone() puts a remote back into that waiting state. Each
 * remote's mutex guards its flags and levels, and start_remotes() must run before a level is set,
 * since it prepares the mutex.
 */
#include "core/power/thermal/remote.h"

#include <algorithm>
#include <array>
#include <utility>

#include "core/kernel/mutexes.h"
#include "core/mproc/pcx/lasting.h"
#include "core/power/thermal/common.h"
#include "platform/modem/idl/tmd.h"

namespace thermal {
namespace {

struct Kind {
    std::string_view name;
    std::int32_t highest;
    // The first takes the level; the second takes the error and then the level.
    const char *succeeded, *failed;
};
// Indexed by RemoteDevice, so the rows must stay in the order of that enum.
constexpr Kind kKinds[] = {
    {"pa", 3, "ACTION: MODEM - Modem mitigation succeeded for level %d.",
     "Modem mitigation failed with %d for level %d"},
    {"cx_vdd_limit", 3, "ACTION: MODEM_CX - Modem cx succeeded for level %d.",
     "Modem cx failed with %d for level %d"},
    {"modem", 3, "ACTION: MODEM_PROC - Modem proc succeeded for level %d.",
     "Modem proc failed with %d for level %d"},
    {"modem_current", 3, "ACTION: MODEM_PROC_CURRENT - Modem proc current succeeded for level %d.",
     "Modem proc current failed with %d for level %d"},
    {"cpuv_restriction_cold", 1, "ACTION: VDD_RESTRICTION - Remote succeeded for level %d.",
     "Remote vdd restriction failed with %d for level %d"},
};
constexpr int kKindCount = std::size(kKinds);

struct Remote {
    const char* name;
    std::uint32_t instance;
    RemoteDevice first;  // it drives the devices from this one on

    kron_mutex_t mutex = {};
    pcx::LastingClient* client = nullptr;
    bool is_known = false;  // the service's list of devices
    bool supported[kKindCount] = {};
    bool recorded[kKindCount] = {};  // before the list was known, and not taken yet
    // Not cleared when the service goes, so that its next start gets the last levels.
    std::uint8_t levels[kKindCount] = {};
};
// MODEM starts at index 0 and has all five devices; ADSP starts at index 4 and has only the last.
Remote remotes[] = {{"MODEM", 0, kRemoteAmplifier}, {"ADSP", 1, kRemoteCold}};

// ---- Levels, with the mutex held. The service is asked until it has taken the latest one.

template <int kDevice>
bool level_answered(void* data, const pcx_result_resp& response) {
    Remote& remote = *static_cast<Remote*>(data);
    const Kind& kind = kKinds[kDevice];
    const Lock lock(remote.mutex);
    // Read from the store and not from the request, so the log shows the level held when the
    // answer arrives.
    const int level = remote.levels[kDevice];
    if (response.result != 0) {
        log(kError, kind.failed, response.error, level);
        return false;
    }
    // The exchange clears the flag, so only the first success after a new list is logged as
    // pending.
    if (std::exchange(remote.recorded[kDevice], false)) {
        log(kInfo, "ACTION: %s - Pending request: %s mitigation succeeded for level %d.",
            remote.name, kind.name.data(), level);
    } else {
        log(kInfo, kind.succeeded, level);
    }
    return true;
}

// The callback receives no device index, so each device has its own instantiation, and this table
// picks it by index.
constexpr auto kAnswered = []<int... kDevice>(std::integer_sequence<int, kDevice...>) {
    return std::array{level_answered<kDevice>...};
}
(std::make_integer_sequence<int, kKindCount>());

void send_level(const Remote& remote, int device) {
    if (!remote.supported[device]) {
        return log(kDebug, "%s: %s not supported for clnt %s", __func__, kKinds[device].name.data(),
                   remote.name);
    }
    tmd_set_level_req request{};
    // copy() adds no terminator; the zeroed request pads a shorter name.
    kKinds[device].name.copy(request.device.name, sizeof request.device.name);
    request.device.level = remote.levels[device];
    // The device index is also the key by which gone() withdraws the request.
    remote.client->insist(kTmdSetLevel, request, kAnswered[device], device);
}

// ---- The service

bool lists(const tmd_devices_resp& list, std::string_view name) {
    return std::any_of(list.devices, list.devices + list.devices_count,
                       [&](const tmd_device& each) {
                           // A name may fill its array without a terminator. The view bounds the
                           // search, and when no zero is found substr() keeps the whole array.
                           const std::string_view padded(each.name, sizeof each.name);
                           return padded.substr(0, padded.find('\0')) == name;
                       });
}

bool take_devices(void* data, const tmd_devices_resp& list) {
    Remote& remote = *static_cast<Remote*>(data);
    if (list.result != 0) return false;
    const Lock lock(remote.mutex);
    // Devices before `first` stay unsupported even if the service lists them.
    for (int device = remote.first; device < kKindCount; ++device) {
        remote.supported[device] = lists(list, kKinds[device].name);
    }
    // With no device in common the remote stays unknown, and set_level() goes on recording only.
    remote.is_known = std::ranges::count(remote.supported, true) != 0;
    if (!remote.is_known) {
        log(kError, "%s thermal mitigation not available.", remote.name);
        return true;
    }
    log(kInfo, "%s thermal mitigation available.", remote.name);
    // Level 0 is sent too, so that the service matches the store whatever it held before.
    for (int device = remote.first; device < kKindCount; ++device) {
        remote.recorded[device] = true;
        send_level(remote, device);
    }
    return true;
}

void opened(void* data) {
    static_cast<Remote*>(data)->client->insist<tmd_devices_resp>(kTmdGetDevices, take_devices);
}

void gone(void* data) {
    Remote& remote = *static_cast<Remote*>(data);
    log(kError, "%s: called for clnt %s", __func__, remote.name);
    // Held throughout, so no new level can be sent between the withdrawal and the clearing of
    // is_known.
    const Lock lock(remote.mutex);
    for (int device = 0; device < kKindCount; ++device) {
        remote.client->forget(kTmdSetLevel, device);
    }
    remote.is_known = false;
    std::ranges::fill(remote.supported, false);
}

void set_level(Remote& remote, RemoteDevice device, int level) {
    const Lock lock(remote.mutex);
    remote.levels[device] = level;
    if (remote.is_known) return send_level(remote, device);
    log(kInfo, "%s: Requested level(%d) is recorded and waiting for completing PCX registration",
        remote.name, level);
}

}  // namespace

void start_remotes() {
    for (Remote& remote : remotes) {
        // Mutex and client must be in place before open(), because the callbacks use both.
        kron_pimutex_init(&remote.mutex);
        remote.client = new pcx::LastingClient;
        const pcx::LastingOwner owner = {
            .opened = opened, .gone = gone, .data = &remote, .instance = remote.instance};
        if (remote.client->open(kTmdService, owner) != kPcxOk) {
            log(kError, "%s thermal mitigation not available.", remote.name);
        }
    }
}

void set_remote_level(RemoteDevice device, std::int32_t level) {
    for (Remote& remote : remotes) {
        // kRemoteCold (4) reaches both remotes, a lower device only MODEM. A level of 5 becomes 3
        // for "pa" and 1 for "cpuv_restriction_cold".
        if (device >= remote.first)
            set_level(remote, device, std::clamp(level, 0, kKinds[device].highest));
    }
}

}  // namespace thermal

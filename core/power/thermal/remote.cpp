#include "core/power/thermal/remote.h"

#include <algorithm>

#include "core/kernel/mutexes.h"
#include "core/kernel/start_thread.h"
#include "core/mproc/pcx/client.h"
#include "core/power/thermal/common.h"
#include "platform/modem/idl/tmd.h"

namespace thermal {
namespace {

constexpr std::uint32_t kTimeoutMs = 1000;
constexpr std::uint32_t kForever = 0xFFFFFFFF;
constexpr std::uint32_t kServiceLost = 1;

struct Kind {
    std::string_view name;
    std::int32_t highest;
    const char *succeeded, *failed;
};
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
    const char* thread_name;
    std::uint32_t instance;
    RemoteDevice first;  // it drives the devices from this one on

    kron_mutex_t mutex = {};
    kron_signal_t signal = {};
    kron_thread_t thread = nullptr;
    const pcx::Client* client = nullptr;  // while it is registered
    bool supported[kKindCount] = {};
    std::uint8_t levels[kKindCount] = {};
};
Remote remotes[] = {{"MODEM", "mdmTMDPcx", 0, kRemoteAmplifier},
                    {"ADSP", "adspTMDPcx", 1, kRemoteCold}};

bool supports(const Remote& remote, int device) {
    if (remote.supported[device]) return true;
    log(kDebug, "%s: %s not supported for clnt %s", __func__, kKinds[device].name.data(),
        remote.name);
    return false;
}

// 0, the framework's result, or the service's error.
int send_level(const Remote& remote, int device) {
    tmd_set_level_req request{};
    kKinds[device].name.copy(request.device.name, sizeof request.device.name);
    request.device.level = remote.levels[device];
    pcx_result_resp done;
    if (const int failure = remote.client->ask(kTmdSetLevel, request, &done, kTimeoutMs)) {
        return failure;
    }
    return done.result != 0 ? done.error : 0;
}

void send_recorded_levels(const Remote& remote) {
    for (int device = remote.first; device < kKindCount; ++device) {
        if (!supports(remote, device)) continue;
        const char* name = kKinds[device].name.data();
        const int level = remote.levels[device];
        if (const int failure = send_level(remote, device)) {
            log(kError, "(%s) %s mitigation failed with %d for level %d", remote.name, name,
                failure, level);
        } else {
            log(kInfo, "ACTION: %s - Pending request: %s mitigation succeeded for level %d.",
                remote.name, name, level);
        }
    }
}

bool lists(const tmd_devices_resp& list, std::string_view name) {
    return std::any_of(list.devices, list.devices + list.devices_count,
                       [&](const tmd_device& each) {
                           const std::string_view padded(each.name, sizeof each.name);
                           return padded.substr(0, padded.find('\0')) == name;
                       });
}

void lost(pcx_client_handle, std::int32_t error, void* data) {
    Remote& remote = *static_cast<Remote*>(data);
    log(kError, "%s: with error %d called for clnt %s", __func__, error, remote.name);
    kron_signal_set(&remote.signal, kServiceLost);
}

// False when the service has nothing that is driven here.
bool take_devices(Remote& remote, const pcx::Client& client) {
    tmd_devices_resp list;
    const int result = client.ask(kTmdGetDevices, &list, kTimeoutMs);
    if (result != kPcxOk || list.result != 0) {
        log(kError, "%s: PCX send_msg_sync to %s failed with error %d", __func__, remote.name,
            result);
        return false;
    }
    const Lock lock(remote.mutex);
    for (int device = remote.first; device < kKindCount; ++device) {
        remote.supported[device] = lists(list, kKinds[device].name);
    }
    if (std::ranges::count(remote.supported, true) == 0) return false;
    remote.client = &client;
    log(kInfo, "%s thermal mitigation available.", remote.name);
    send_recorded_levels(remote);
    return true;
}

void keep_registered(void* argument) {
    Remote& remote = *static_cast<Remote*>(argument);
    for (;;) {
        pcx::Client client;
        if (const int failure =
                client.open(kTmdService, kForever, nullptr, nullptr, remote.instance)) {
            if (failure == kPcxNoMemory) log(kError, "pcx: pcx_client_notifier_init failed.");
            return log(kError, "%s thermal mitigation not available.", remote.name);
        }
        // A service that is of no use is asked again after its next start.
        if (!take_devices(remote, client)) {
            log(kError, "%s thermal mitigation not available.", remote.name);
        }
        pcx_client_register_error_cb(client.handle(), lost, &remote);
        kron_signal_wait(&remote.signal, kServiceLost, kSignalClear);

        const Lock lock(remote.mutex);
        remote.client = nullptr;
        std::ranges::fill(remote.supported, false);
    }
}

void set_level(Remote& remote, RemoteDevice device, int level) {
    const Lock lock(remote.mutex);
    remote.levels[device] = level;
    if (remote.client == nullptr) {
        return log(
            kInfo,
            "%s: Requested level(%d) is recorded and waiting for completing PCX registration",
            remote.name, level);
    }
    if (!supports(remote, device)) return;
    if (const int failure = send_level(remote, device)) {
        return log(kError, kKinds[device].failed, failure, level);
    }
    log(kInfo, kKinds[device].succeeded, level);
}

}  // namespace

void start_remotes() {
    for (Remote& remote : remotes) {
        kron_pimutex_init(&remote.mutex);
        kron_signal_init(&remote.signal);
        start_thread(&remote.thread, remote.thread_name, kPriority, kStackBytes, keep_registered,
                     &remote);
    }
}

void set_remote_level(RemoteDevice device, std::int32_t level) {
    for (Remote& remote : remotes) {
        if (device >= remote.first)
            set_level(remote, device, std::clamp(level, 0, kKinds[device].highest));
    }
}

}  // namespace thermal

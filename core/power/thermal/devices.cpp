/*
 * Keeps the devices and their clients in two lists under one mutex, and merges the clients'
 * requests into one value for each device. The setters check the type and bring the value into
 * range; `request` then stores it, works out the aggregate anew and runs the device's action if
 * that changed. Direct devices have no aggregate, so their reports go straight through. A client's
 * handle is the address of its list node, which stays put while others come and go.
 * `devices_manager_dereg_clnt` calls `request` with the mutex held, so its owner must be able to
 * take it again.
 */
#include "core/power/thermal/devices.h"

#include <algorithm>
#include <list>
#include <optional>

#include "core/kernel/mutexes.h"
#include "core/memory/heap.h"
#include "core/power/thermal/common.h"

namespace thermal {

struct Device {
    const device_info* info;
    // The aggregate last acted on. It starts as the value at rest, without a call of the action.
    std::int32_t value;
};

struct DeviceClient {
    Device* device;
    // Empty: this client has no say in the aggregate.
    std::optional<std::int32_t> request = {};
    DeviceNotice notice = nullptr;
    void* data = nullptr;
};

namespace {

template <typename T>
using List = std::list<T, heap::Allocator<T>>;

kron_mutex_t mutex;
// Never deleted, so no destructor runs at exit.
List<Device>& devices = *new List<Device>;
List<DeviceClient>& clients = *new List<DeviceClient>;

Device* find(const char* name) {
    for (Device& device : devices) {
        if (name != nullptr && std::string_view(name) == device.info->name) return &device;
    }
    return nullptr;
}

// What a device has without requests: the full operating value, or level 0.
std::int32_t at_rest(const device_info& info) {
    return info.type == DeviceType::kOperatingValue ? info.most : 0;
}

int request(DeviceClient& client, std::optional<std::int32_t> wanted) {
    const Lock lock(mutex);
    client.request = wanted;
    Device& device = *client.device;
    const bool is_level = device.info->type == DeviceType::kLevel;
    // Starting from rest, a withdrawn request needs no case of its own: levels 1 and 3 give 3, and
    // once the 3 is withdrawn, 1. Of operating values 1500 and 1200, 1200 wins.
    std::int32_t value = at_rest(*device.info);
    for (const DeviceClient& each : clients) {
        if (each.device != &device || !each.request) continue;
        value = is_level ? std::max(value, *each.request) : std::min(value, *each.request);
    }
    if (value == device.value) return 0;

    device.value = value;
    device.info->action(value);
    log(kStats, "Device ( %s:%d )", device.info->name, value);
    // The client that asked is told too. A notice must not deregister its own client, as the loop
    // still stands on that node.
    for (DeviceClient& each : clients) {
        if (each.device == &device && each.notice != nullptr) each.notice(&each, value, each.data);
    }
    return 0;
}

int check(const char* function, const DeviceClient* client, DeviceType type) {
    if (client == nullptr) return bad_arguments(function);
    if (client->device->info->type == type) return 0;
    log(kError, "%s: Unsupported for %s.", function, client->device->info->name);
    return kInvalid;
}

}  // namespace

void devices_manager_init() { kron_pimutex_init(&mutex); }

void devices_manager_release() {
    const Lock lock(mutex);
    // No request is cancelled here, so the devices keep their last value, while the clients'
    // handles end.
    clients.clear();
    devices.clear();
}

int devices_manager_add_dev(const device_info& device) {
    const Lock lock(mutex);
    if (find(device.name) != nullptr) return bad_arguments(__func__);
    devices.push_back({&device, at_rest(device)});
    return 0;
}

int devices_manager_rm_dev(const char* name) {
    const Lock lock(mutex);
    const Device* device = find(name);
    if (device == nullptr) {
        log(kError, "%s: Invalid dev.", __func__);
        return kInvalid;
    }
    // The clients go first, since they are found by the device's address. Their handles end here,
    // and no action is run.
    clients.remove_if([=](const DeviceClient& client) { return client.device == device; });
    devices.remove_if([=](const Device& each) { return &each == device; });
    return 0;
}

std::size_t devices_manager_get_list(std::span<const device_info*> list) {
    const Lock lock(mutex);
    auto to = list.begin();
    for (const Device& device : devices) {
        // Entries past the last device are left as they were, so a caller that looks at its whole
        // array must fill it with nulls first.
        if (to != list.end()) *to++ = device.info;
    }
    return devices.size();
}

const device_info* devices_manager_get_info(const char* name) {
    const Lock lock(mutex);
    const Device* device = find(name);
    return device != nullptr ? device->info : nullptr;
}

std::span<const std::int32_t> devices_manager_get_lvl_list(const char* name) {
    const device_info* info = devices_manager_get_info(name);
    return info != nullptr ? info->values : std::span<const std::int32_t>();
}

DeviceClient* devices_manager_reg_clnt(const char* name) {
    const Lock lock(mutex);
    if (Device* device = find(name)) return &clients.emplace_back(DeviceClient{device});
    log(kError, "%s: Invalid dev %s.", __func__, name != nullptr ? kept(name) : "");
    return nullptr;
}

void devices_manager_dereg_clnt(DeviceClient* client) {
    const Lock lock(mutex);
    if (client == nullptr) return log(kError, "%s: Invalid clnt.", __func__);
    // Comes before the removal, so that the device falls back to what the other clients ask;
    // removal alone would leave the old value in force.
    request(*client, {});
    clients.remove_if([=](const DeviceClient& each) { return &each == client; });
}

int devices_manager_reg_notify(DeviceClient* client, DeviceNotice notice, void* data) {
    if (client == nullptr) return bad_arguments(__func__);
    const Lock lock(mutex);
    client->notice = notice;
    client->data = data;
    return 0;
}

int devices_manager_set_lvl(DeviceClient* client, std::int32_t level) {
    if (const int failure = check(__func__, client, DeviceType::kLevel)) return failure;
    if (level < 0) return kBadValue;
    // Too high a level is cut, not refused: 5 becomes 3 where 3 is the most.
    return request(*client, std::min(level, client->device->info->most));
}

int devices_manager_set_op_value(DeviceClient* client, std::int32_t value) {
    if (const int failure = check(__func__, client, DeviceType::kOperatingValue)) return failure;
    if (value < 0) {
        log(kError, "%s: dev_op invalid.", __func__);
        return kInvalid;
    }
    if (value == 0) return request(*client, {});  // no limit, and it lifts that of no other client
    const device_info& info = *client->device->info;
    value = std::min(value, info.most);
    if (info.values.empty()) return request(*client, value);
    // The list descends, so the first match is the largest value not above the wish: of 1500, 1200
    // and 800, a wish of 1300 gives 1200. A wish of 500 is below them all and gives the last, 800.
    const auto listed = std::ranges::find_if(info.values, [=](auto each) { return each <= value; });
    return request(*client, listed != info.values.end() ? *listed : info.values.back());
}

int devices_manager_set_direct_action(DeviceClient* client, const Report& report) {
    if (const int failure = check(__func__, client, DeviceType::kDirect)) return failure;
    const Lock lock(mutex);
    client->device->info->direct_action(report);
    return 0;
}

int device_clnt_request(DeviceClient* client, std::int32_t value) {
    if (client == nullptr) return bad_arguments(__func__);
    const DeviceType type = client->device->info->type;
    if (type == DeviceType::kLevel) return devices_manager_set_lvl(client, value);
    if (type == DeviceType::kOperatingValue) return devices_manager_set_op_value(client, value);
    // Types `kDirect` and `kNone` end here, as they take no number.
    log(kError, "%s: Unhandled dev_type %d", __func__, int(type));
    return kInvalid;
}

int device_clnt_cancel_request(DeviceClient* client) {
    return client != nullptr ? request(*client, {}) : bad_arguments(__func__);
}

}  // namespace thermal

// What can be done against heat or cold. A device acts on the aggregate of its clients' requests:
// the highest level, or the lowest operating value. Results are 0 or those of common.h. Actions and
// notices run with the manager's mutex held.
#pragma once

#include <cstdint>
#include <span>

namespace thermal {

enum class DeviceType { kLevel = 0, kOperatingValue = 1, kDirect = 2, kNone = 3 };

struct Report {
    const char* sensor;
    std::int32_t temperature;
    std::int32_t level;
    bool is_trigger;
};

struct device_info {
    const char* name;
    DeviceType type;
    std::int32_t most = 0;  // the highest level, or the largest operating value
    void (*action)(std::int32_t value) = nullptr;
    void (*direct_action)(const Report& report) = nullptr;
    std::span<const std::int32_t> values = {};  // descending; empty: any
};

struct DeviceClient;
using DeviceNotice = void (*)(DeviceClient* client, std::int32_t value, void* data);

void devices_manager_init();
void devices_manager_release();
void add_board_devices();

int devices_manager_add_dev(const device_info& device);  // which must live on
int devices_manager_rm_dev(const char* name);            // its clients go with it

// As many as fit; the result is how many there are.
std::size_t devices_manager_get_list(std::span<const device_info*> list);
const device_info* devices_manager_get_info(const char* name);  // null when there is none
std::span<const std::int32_t> devices_manager_get_lvl_list(const char* name);

DeviceClient* devices_manager_reg_clnt(const char* name);  // null when there is no such device
void devices_manager_dereg_clnt(DeviceClient* client);     // cancels its request
int devices_manager_reg_notify(DeviceClient* client, DeviceNotice notice, void* data);

int devices_manager_set_lvl(DeviceClient* client, std::int32_t level);
int devices_manager_set_op_value(DeviceClient* client, std::int32_t value);
int devices_manager_set_direct_action(DeviceClient* client, const Report& report);
int device_clnt_request(DeviceClient* client, std::int32_t value);  // a level or an operating value
int device_clnt_cancel_request(DeviceClient* client);

}  // namespace thermal

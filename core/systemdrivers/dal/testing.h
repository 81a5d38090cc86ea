// For tests of drivers and their clients: starts the device access layer with the drivers given.
//
//     testing_dal::start({{"SystemTimer", &system_timer_driver}, {nullptr, &flash_driver}});
#pragma once

#include <vector>

#include "core/systemdrivers/dal/dal.h"

namespace testing_dal {

struct Device {
    const char* name;  // null: attached by id only
    const DalDriverInfo* driver;
};

// Inside `testing_kernel::run`, once.
inline int start(const std::vector<Device>& devices) {
    static std::vector<const DalDriverInfo*> drivers;
    static std::vector<DalStringDevice> names;
    for (const Device& device : devices) {
        drivers.push_back(device.driver);
        if (device.name != nullptr) names.push_back(dal_named_device(device.name, device.driver));
    }
    static DalDriverList list;
    list = {static_cast<std::uint32_t>(drivers.size()), drivers.data()};
    dal_image_devices(list, {{}, static_cast<std::uint32_t>(names.size()), names.data()});
    return dalsys();
}

}  // namespace testing_dal

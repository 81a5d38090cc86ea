/*
 * Keeps the registered driver lists in a fixed table and looks up drivers by id in it; devices by
 * name come from the image's own table. `dal_image_devices` must fill the image's tables before
 * `dalsys` registers them. Both lookups read without locking, so the caller holds the mutex.
 */
#include "core/systemdrivers/dal/registry.h"

#include <algorithm>
#include <array>

#include "core/kernel/static_mutex.h"

namespace {

StaticMutex mutex;

std::array<const DalDriverList*, 32> lists;
DalDriverList image_drivers;
DalStringDeviceTable image_names;

bool serves(const DalDriverInfo& driver, std::uint32_t id) {
    return std::find(driver.ids, driver.ids + driver.id_count, id) != driver.ids + driver.id_count;
}

// Null marks a free place: registering swaps the first null for the list, deregistering swaps the
// list for null. A full table or an unknown list leaves `find` at the end and fails.
int replace(const DalDriverList* from, const DalDriverList* to) {
    Lock lock(mutex);
    const auto place = std::find(lists.begin(), lists.end(), from);
    if (place == lists.end()) return kDalFailure;
    *place = to;
    return kDalOk;
}

}  // namespace

void dal_image_devices(const DalDriverList& drivers, const DalStringDeviceTable& names) {
    image_drivers = drivers;
    image_names = names;
}

int dalsys() { return DalSys_RegisterDriverList(&image_drivers); }

int DalSys_Deinit() { return DalSys_DeregisterDriverList(&image_drivers); }

int DalSys_RegisterDriverList(const DalDriverList* list) {
    return list == nullptr ? kDalFailure : replace(nullptr, list);
}

int DalSys_DeregisterDriverList(const DalDriverList* list) {
    return list == nullptr ? kDalFailure : replace(list, nullptr);
}

kron_mutex_t& dal_mutex() { return mutex; }

// The first match wins; a list put into a freed place can come ahead of an older one.
const DalDriverInfo* dal_driver_of(std::uint32_t id) {
    for (const DalDriverList* list : lists) {
        if (list == nullptr) continue;
        for (std::uint32_t i = 0; i < list->count; ++i) {
            const DalDriverInfo* driver = list->drivers[i];
            if (driver != nullptr && serves(*driver, id)) return driver;
        }
    }
    return nullptr;
}

const DalStringDevice* dal_device_named(const char* name) {
    return dal_find_name(image_names.devices, image_names.count, name);
}

// Attaching and detaching.
#include "core/systemdrivers/dal/driver.h"
#include "core/systemdrivers/dal/registry.h"

namespace {

std::uint32_t references(const DalDeviceHandle& device) {
    return device.client->device->references;
}

void detach(DalDeviceHandle* handle) {
    DalDeviceHandle* device = dal_untagged(handle);
    if (references(*device) == 1) device->interface->deinit(device);
    device->interface->detach(device);
}

int attach(const DalDriverInfo* driver, const char* name, std::uint32_t id,
           DalDeviceHandle** handle) {
    if (driver == nullptr || driver->attach == nullptr) return kDalNoDevice;

    DalDeviceHandle* attached = nullptr;
    if (const int result = driver->attach(name, id, &attached); result != kDalOk) return result;

    DalDeviceHandle* device = dal_untagged(attached);
    if (references(*device) == 1) {
        if (const int result = device->interface->init(device); result != kDalOk) {
            detach(attached);
            return result;
        }
    }
    *handle = attached;
    return kDalOk;
}

int check_version(std::uint32_t wanted, DalDeviceHandle** handle) {
    DalDeviceHandle* device = dal_untagged(*handle);
    DalDeviceInfo info{};
    int result = kDalOk;
    if (device->interface->info(device, &info, sizeof info) != kDalOk) {
        result = kDalFailure;
    } else if (info.version >> 16 != wanted >> 16 || info.version < wanted) {
        result = kDalBadVersion;
    }
    if (result != kDalOk) {
        DalSys_DeviceDetach(*handle);
        *handle = nullptr;
    }
    return result;
}

}  // namespace

int DalSys_DeviceAttach(std::uint32_t id, DalDeviceHandle** handle) {
    *handle = nullptr;
    Lock lock(dal_mutex());
    return attach(dal_driver_of(id), nullptr, id, handle);
}

int DalSys_DeviceAttachByName(const char* name, DalDeviceHandle** handle) {
    *handle = nullptr;
    Lock lock(dal_mutex());
    // The driver keeps the name, so it gets the table's, not the caller's.
    const DalStringDevice* device = dal_device_named(name);
    if (device == nullptr) return kDalNoDevice;
    return attach(device->driver, device->name, 0, handle);
}

int DalSys_DeviceAttachEx(const char*, std::uint32_t id, std::uint32_t version,
                          DalDeviceHandle** handle) {
    const int result = DalSys_DeviceAttach(id, handle);
    return result == kDalOk ? check_version(version, handle) : result;
}

int DalSys_DeviceAttachByNameEx(std::uint32_t, const char* name, std::uint32_t version,
                                DalDeviceHandle** handle) {
    const int result = DalSys_DeviceAttachByName(name, handle);
    return result == kDalOk ? check_version(version, handle) : result;
}

int DalSys_DeviceDetach(DalDeviceHandle* handle) {
    if (handle == nullptr) return kDalFailure;
    Lock lock(dal_mutex());
    detach(handle);
    return kDalOk;
}

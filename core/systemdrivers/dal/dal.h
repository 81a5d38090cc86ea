// The device access layer: how every hardware driver is reached.
//
// A client attaches to a device by id or name and calls it through its driver's operation table:
//
//     DalDeviceHandle* timer;
//     if (DalSys_DeviceAttachByName("SystemTimer", &timer) != 0) ...
//     dal_call(timer, &SystemTimerInterface::get_count, &count);
//
// How a driver is written: see driver.h. `image/device_table.cpp` lists the drivers of the image.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

inline constexpr int kDalOk = 0;
inline constexpr int kDalFailure = -1;
inline constexpr int kDalNotSupported = -42;
inline constexpr int kDalNoMemory = -60;
inline constexpr int kDalNoDevice = -82;  // no driver serves the id or the name
inline constexpr int kDalBadVersion = -83;
inline constexpr int kDalBusy = -120;

struct DalClientCtx;
struct DalDeviceInterface;

struct DalDeviceHandle {
    std::uint32_t tag;  // `kDalHandleTag`
    const DalDeviceInterface* interface;
    DalClientCtx* client;
};
inline constexpr std::uint32_t kDalHandleTag = 0xDA1FDA1F;

struct DalDeviceInfo {
    std::uint32_t unused;
    std::uint32_t version;  // major in the high half, minor in the low half
    std::uint32_t rest[8];
};
static_assert(sizeof(DalDeviceInfo) == 40);

// What a driver offers. `ids` lists the devices that are attached by id.
struct DalDriverInfo {
    int (*attach)(const char* name, std::uint32_t id, DalDeviceHandle** handle);
    std::uint32_t id_count;
    const std::uint32_t* ids;
};

struct DalDriverList {
    std::uint32_t count;
    const DalDriverInfo* const* drivers;  // null entries are skipped
};

// A device with a name, here and in the property directory.
struct DalStringDevice {
    const char* name;
    std::uint32_t hash;        // `dal_name_hash`
    std::uint32_t properties;  // offset of its block in the property blob
    const DalDriverInfo* driver;
    std::uint32_t same_hash_count;   // other entries with this hash, given in all of them
    const std::uint32_t* same_hash;  // indexes of all entries with this hash
};
static_assert(sizeof(DalStringDevice) == 24);

struct DalStringDeviceTable {
    std::uint32_t unused[2];
    std::uint32_t count;
    const DalStringDevice* devices;
};

// ---- Start

// The drivers of the image and the devices attached by name. Handed in by `image/`, or by a test
// (testing.h), before `dalsys` runs; both must live on.
void dal_image_devices(const DalDriverList& drivers, const DalStringDeviceTable& names);

int dalsys();  // start-up row: registers the image's drivers
int DalSys_Deinit();
int DalSys_RegisterDriverList(const DalDriverList* list);    // -1 when all 32 places are taken
int DalSys_DeregisterDriverList(const DalDriverList* list);  // -1 when it is not registered

// ---- Clients. The first attach initialises the device, the last detach de-initialises it. An
// attach that fails leaves a null handle.

int DalSys_DeviceAttach(std::uint32_t id, DalDeviceHandle** handle);
int DalSys_DeviceAttachByName(const char* name, DalDeviceHandle** handle);
// Accept a device of the same major version whose version is not lower.
int DalSys_DeviceAttachEx(const char* ignored, std::uint32_t id, std::uint32_t version,
                          DalDeviceHandle** handle);
int DalSys_DeviceAttachByNameEx(std::uint32_t ignored, const char* name, std::uint32_t version,
                                DalDeviceHandle** handle);
int DalSys_DeviceDetach(DalDeviceHandle* handle);

// A handle whose bit 0 is set belongs to a driver on another processor.
inline DalDeviceHandle* dal_untagged(DalDeviceHandle* handle) {
    return reinterpret_cast<DalDeviceHandle*>(reinterpret_cast<std::uintptr_t>(handle) &
                                              ~std::uintptr_t{1});
}

// Calls an operation of a driver's own table, an `Interface` that starts with a
// `DalDeviceInterface`. Remote handles take it through slot 11, which gets the slot's number first.
template <typename Interface, typename... Parameters>
int dal_call(DalDeviceHandle* handle, int (*Interface::*operation)(DalDeviceHandle*, Parameters...),
             std::type_identity_t<Parameters>... arguments) {
    DalDeviceHandle* device = dal_untagged(handle);
    const auto* table = reinterpret_cast<const Interface*>(device->interface);
    if (device == handle) return (table->*operation)(device, arguments...);

    using Remote = int (*)(std::uint32_t slot, DalDeviceHandle*, Parameters...);
    const auto* slots = reinterpret_cast<const Remote*>(table);
    const auto* wanted = reinterpret_cast<const Remote*>(&(table->*operation));
    return slots[11](static_cast<std::uint32_t>(wanted - slots), device, arguments...);
}

// ---- Names

constexpr std::uint32_t dal_name_hash(const char* name) {
    std::uint32_t hash = 5381;
    for (; *name != '\0'; ++name) hash = hash * 33 + static_cast<unsigned char>(*name);
    return hash;
}

constexpr DalStringDevice dal_named_device(const char* name, const DalDriverInfo* driver) {
    return {name, dal_name_hash(name), 0, driver, 0, nullptr};
}

// For tables written by hand, which have no lists of equal hashes.
template <std::size_t Count>
constexpr bool dal_hashes_differ(const DalStringDevice (&devices)[Count]) {
    for (std::size_t i = 0; i < Count; ++i) {
        for (std::size_t j = 0; j < i; ++j) {
            if (devices[i].hash == devices[j].hash) return false;
        }
    }
    return true;
}

// The entry with that name, or null.
const DalStringDevice* dal_find_name(const DalStringDevice* devices, std::uint32_t count,
                                     const char* name);

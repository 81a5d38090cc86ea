// For drivers: the operation table and the contexts behind a handle.
//
// A driver with one operation of its own, in whole:
//
//     // lamp.h
//     struct LampInterface {
//         DalDeviceInterface common;
//         int (*light)(DalDeviceHandle* lamp, std::uint32_t level);
//     };
//     extern const DalDriverInfo lamp_driver;
//
//     // lamp.cpp
//     DalDriverContext<1> driver;
//     extern const LampInterface kInterface;
//     int init(DalDeviceHandle*) { ... }
//     int light(DalDeviceHandle*, std::uint32_t level) { ... }
//     constexpr LampInterface kInterface = {
//         .common = {.attach = dal_attach<driver, kInterface>, .init = init},
//         .light = light};
//     constexpr std::uint32_t kIds[] = {0x2000001};
//     const DalDriverInfo lamp_driver = {kInterface.common.attach, 1, kIds};
//
// A driver that is attached by name only has no ids: {attach, 0, nullptr}.
// The table `image/device_table.cpp` gets `&lamp_driver`. Attach, init, deinit and detach run with
// the framework's mutex held; the driver locks its own state in all other operations.
#pragma once

#include "core/systemdrivers/dal/dal.h"

struct DalDrvCtx;

// One device. A driver that keeps data for each derives from it.
struct DalDevCtx {
    std::uint32_t references;
    std::uint32_t id;     // 0: free
    std::uint32_t index;  // in the driver's array
    DalDrvCtx* driver;
    std::uint32_t words[7];  // the driver's
    const char* name;        // null: free, or attached by id
};

static_assert(offsetof(DalDevCtx, name) == 11 * sizeof(void*));

// One driver; its device contexts follow, each `device_size` bytes long.
struct DalDrvCtx {
    int (*init)(DalDrvCtx* driver);  // at the first binding of a device; may be null
    int (*deinit)(DalDrvCtx* driver);
    std::uint32_t device_count;
    std::uint32_t device_size;
    std::uint32_t initialised;
    std::uint32_t references;
};

template <std::uint32_t Count, typename Device = DalDevCtx>
struct DalDriverContext : DalDrvCtx {
    explicit constexpr DalDriverContext(int (*first)(DalDrvCtx*) = nullptr,
                                        int (*last)(DalDrvCtx*) = nullptr)
        : DalDrvCtx{first, last, Count, sizeof(Device), 0, 0} {}
    Device devices[Count] = {};
};

// One client. A driver that keeps data for each derives from it and gives its size at the attach.
struct DalClientCtx {
    std::uint32_t references;
    std::uint32_t unused;
    void* unused_pointer;
    DalDevCtx* device;
    DalDeviceHandle handle;
};

// ---- Reference counting, for a driver's attach and detach

int DalFramework_AttachToDevice(std::uint32_t id, DalDrvCtx* driver, DalClientCtx* client);
int DalFramework_AttachToNamedDevice(const char* name, DalDrvCtx* driver, DalClientCtx* client);
std::uint32_t DalFramework_AddRef(DalClientCtx* client);   // the new client count
std::uint32_t DalFramework_Release(DalClientCtx* client);  // likewise
std::uint32_t DalFramework_AddDevRef(DalDevCtx* device);   // the new device count

// The usual attach: a zeroed client context from the heap, bound to the device with that name, or
// with that id when there is no name. The usual detach gives it back.
int dal_client_attach(const char* name, std::uint32_t id, DalDrvCtx& driver,
                      const DalDeviceInterface& interface, DalDeviceHandle** handle,
                      std::size_t client_size = sizeof(DalClientCtx));
int dal_client_detach(DalDeviceHandle* handle);

// The attach entry of a driver whose clients have no data of their own.
template <auto& driver, const auto& interface>
int dal_attach(const char* name, std::uint32_t id, DalDeviceHandle** handle) {
    return dal_client_attach(name, id, driver, interface.common, handle);
}

// ---- The operations that all drivers have. What a driver leaves out answers 0.

template <typename... Arguments>
int dal_nothing(DalDeviceHandle*, Arguments...) {
    return kDalOk;
}

template <std::uint32_t Version>
int dal_info(DalDeviceHandle*, DalDeviceInfo* info, std::uint32_t size) {
    if (info == nullptr || size < sizeof *info) return kDalFailure;
    *info = {0, Version, {}};
    return kDalOk;
}

struct DalDeviceInterface {
    int (*attach)(const char* name, std::uint32_t id, DalDeviceHandle** handle) = nullptr;
    int (*detach)(DalDeviceHandle*) = dal_client_detach;
    int (*init)(DalDeviceHandle*) = dal_nothing<>;
    int (*deinit)(DalDeviceHandle*) = dal_nothing<>;
    int (*open)(DalDeviceHandle*, std::uint32_t access) = dal_nothing<std::uint32_t>;
    int (*close)(DalDeviceHandle*) = dal_nothing<>;
    int (*info)(DalDeviceHandle*, DalDeviceInfo* info, std::uint32_t size) = dal_info<0x10000>;
    int (*power_event)(DalDeviceHandle*, std::uint32_t command,
                       std::uint32_t domain) = dal_nothing<std::uint32_t, std::uint32_t>;
    int (*sys_request)(DalDeviceHandle*, std::uint32_t request, const void* in,
                       std::uint32_t in_size, void* out, std::uint32_t out_size,
                       std::uint32_t* out_used) =
        dal_nothing<std::uint32_t, const void*, std::uint32_t, void*, std::uint32_t,
                    std::uint32_t*>;
};
static_assert(sizeof(DalDeviceInterface) == 9 * sizeof(void*));

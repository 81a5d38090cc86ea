// What drivers share: binding clients to devices and counting them.
#include <cstring>

#include "core/memory/heap.h"
#include "core/systemdrivers/dal/driver.h"

namespace {

DalDevCtx& device_at(DalDrvCtx& driver, std::uint32_t index) {
    auto* devices = reinterpret_cast<std::uint8_t*>(&driver + 1);
    return *reinterpret_cast<DalDevCtx*>(devices + index * driver.device_size);
}

void initialise(DalDrvCtx& driver) {
    if (driver.initialised != 0) return;
    driver.references = 0;
    driver.initialised = 1;
    for (std::uint32_t i = 0; i < driver.device_count; ++i) device_at(driver, i).id = 0;
    if (driver.init != nullptr) driver.init(&driver);
}

// A driver may serve devices by id and by name from the same array.
bool is_free(const DalDevCtx& device) { return device.id == 0 && device.name == nullptr; }

void occupy(DalDrvCtx& driver, std::uint32_t index, std::uint32_t id, const char* name) {
    DalDevCtx& device = device_at(driver, index);
    device.references = 0;
    device.id = id;
    device.index = index;
    device.driver = &driver;
    device.name = name;
}

void bind(DalClientCtx& client, DalDevCtx& device) {
    if (client.device != nullptr) return;
    client.references = 0;
    client.unused = 0;
    client.unused_pointer = nullptr;
    client.device = &device;
}

}  // namespace

int DalFramework_AttachToDevice(std::uint32_t id, DalDrvCtx* driver, DalClientCtx* client) {
    initialise(*driver);
    std::uint32_t free = driver->device_count;
    for (std::uint32_t i = driver->device_count; i-- > 0;) {
        DalDevCtx& device = device_at(*driver, i);
        if (device.id == id) {
            bind(*client, device);
            return kDalOk;
        }
        if (is_free(device)) free = i;
    }
    if (free == driver->device_count) return kDalFailure;
    occupy(*driver, free, id, nullptr);
    bind(*client, device_at(*driver, free));
    return kDalOk;
}

int DalFramework_AttachToNamedDevice(const char* name, DalDrvCtx* driver, DalClientCtx* client) {
    initialise(*driver);
    std::uint32_t free = driver->device_count;
    for (std::uint32_t i = 0; i < driver->device_count; ++i) {
        DalDevCtx& device = device_at(*driver, i);
        if (is_free(device)) {
            free = i;
        } else if (device.name != nullptr && std::strcmp(device.name, name) == 0) {
            bind(*client, device);
            return kDalOk;
        }
    }
    if (free == driver->device_count) return kDalFailure;
    occupy(*driver, free, 0, name);
    bind(*client, device_at(*driver, free));
    return kDalOk;
}

std::uint32_t DalFramework_AddRef(DalClientCtx* client) {
    DalFramework_AddDevRef(client->device);
    ++client->device->driver->references;
    return ++client->references;
}

std::uint32_t DalFramework_AddDevRef(DalDevCtx* device) { return ++device->references; }

std::uint32_t DalFramework_Release(DalClientCtx* client) {
    if (client->references == 0) return 0;

    DalDevCtx& device = *client->device;
    DalDrvCtx& driver = *device.driver;
    if (--driver.references == 0) {
        driver.initialised = 0;
        if (driver.deinit != nullptr) driver.deinit(&driver);
    }
    if (--device.references == 0) {
        device.id = 0;
        device.index = 0;
        device.driver = nullptr;
        device.name = nullptr;
    }
    if (--client->references == 0) client->device = nullptr;
    return client->references;
}

int dal_client_attach(const char* name, std::uint32_t id, DalDrvCtx& driver,
                      const DalDeviceInterface& interface, DalDeviceHandle** handle,
                      std::size_t client_size) {
    auto* client = static_cast<DalClientCtx*>(heap::calloc(1, client_size));
    if (client == nullptr) return kDalFailure;

    const int result = name != nullptr ? DalFramework_AttachToNamedDevice(name, &driver, client)
                                       : DalFramework_AttachToDevice(id, &driver, client);
    if (result != kDalOk) {
        heap::free(client);
        return result;
    }
    DalFramework_AddRef(client);
    client->handle = {kDalHandleTag, &interface, client};
    *handle = &client->handle;
    return kDalOk;
}

int dal_client_detach(DalDeviceHandle* handle) {
    DalClientCtx* client = handle->client;
    if (DalFramework_Release(client) == 0) heap::free(client);
    return kDalOk;
}

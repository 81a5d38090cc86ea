// What the pins and the two buses share. A handle is the address of a block of the module's heap.
#pragma once

#include "m2m/m2mb/device/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/result/result.h"
#include "m2m/sdk/library/client.h"

namespace module {

template <M2MB_FAMILY kFamily>
struct Device {
    // `fields` are those behind the handle.
    template <typename Request, typename... Fields>
    static int ask(M2MB_DEVICE_SUBFUNCTION subfunction, int handle, Fields... fields) {
        const Request request{0, 0, static_cast<std::uint32_t>(handle), fields...};
        return module::ask(kFamily, subfunction, request, ~0u).result;
    }

    static int open(const char* name, std::uint32_t block_size = 4) {
        void* block = m2mb_os_calloc(block_size);
        if (block == nullptr) return m2mb::kDeviceError;
        const M2MB_DEVICE_OPEN_T request{0, 0, about(block).handle, 0, name, {}};
        if (module::ask(kFamily, M2MB_DEVICE_OPEN, request, ~0u).result != m2mb::kDeviceError) {
            return reinterpret_cast<int>(block);
        }
        m2mb_os_free(block);
        return m2mb::kDeviceError;
    }

    static int close(int handle, void (*before_free)(int handle) = nullptr) {
        if (ask<M2MB_REQUEST_T>(M2MB_DEVICE_CLOSE, handle) != 0) return m2mb::kDeviceError;
        if (before_free != nullptr) before_free(handle);
        m2mb_os_free(reinterpret_cast<void*>(handle));
        return m2mb::kDeviceOk;
    }

    static int control(int handle, std::uint32_t command, void* argument) {
        return ask<M2MB_DEVICE_IOCTL_T>(M2MB_DEVICE_IOCTL, handle, command, 0u, argument);
    }

    static int read(int handle, void* buffer, std::uint32_t length) {
        return ask<M2MB_DEVICE_TRANSFER_T>(M2MB_DEVICE_READ, handle, length, buffer);
    }
    static int write(int handle, const void* data, std::uint32_t length) {
        return ask<M2MB_DEVICE_TRANSFER_T>(M2MB_DEVICE_WRITE, handle, length,
                                           const_cast<void*>(data));
    }
};

}  // namespace module

#include <cstdio>
#include <cstring>

#include "core/memory/owned.h"
#include "core/securemsm/vaultcom/ioctl.h"
#include "core/securemsm/vaultcom/vaultcom.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"

namespace {

constexpr std::uint32_t kPageSize = 4096;
constexpr std::uint32_t kPathSize = 256;

// Up to this version the listener for whole files needs a buffer of one size.
constexpr std::uint32_t kLastWithLargeBuffer = 0x1400FFF;
constexpr std::uint32_t kLargeBufferSize = 0x80000;

struct Close {
    void operator()(VaultCom_handle* handle) const {
        if (handle->memory > 0) vaultcom_ioctl(kVaultcomFree, handle->memory, nullptr);
        if (handle->client > 0) vaultcom_ioctl(kVaultcomClose, handle->client, nullptr);
        heap::Destroy()(handle);
    }
};
using Handle = std::unique_ptr<VaultCom_handle, Close>;

Handle open_handle(std::uint32_t buffer_size) {
    Handle handle(heap::make<VaultCom_handle>().release());
    if (handle == nullptr) return nullptr;
    handle->buffer_size = buffer_size;
    handle->client = vaultcom_ioctl(kVaultcomOpen, 0, nullptr);
    if (handle->client < 0 ||
        vaultcom_ioctl(kVaultcomGetVersion, handle->client, &handle->version) != 0) {
        return nullptr;
    }
    return handle;
}

bool allocate(VaultCom_handle& handle, std::uint32_t size) {
    const std::uint32_t pages = (size + kPageSize - 1) / kPageSize;
    vaultcom_allocate_req request{pages * kPageSize, kPageSize, kVaultcomDefaultPool};
    handle.memory = vaultcom_ioctl(kVaultcomAllocate, 0, &request);
    return handle.memory > 0;
}

// Into a memory object of the handle's; the length, or 0.
std::uint32_t read_image(VaultCom_handle& handle, const char* path, const char* name) {
    char file_name[kPathSize];
    if (std::snprintf(file_name, sizeof file_name, "%s/%s.mbn", path, name) >= int{kPathSize})
        return 0;
    const int file = efs_open(file_name, kEfsRead);
    if (file < 0) return 0;
    efs_stat_buf status{};
    efs_fstat(file, &status);
    vaultcom_read_file_req request{0, file, 0, status.size, 0};
    const bool whole = allocate(handle, status.size) &&
                       vaultcom_ioctl(kVaultcomReadFile, handle.memory, &request) == 0 &&
                       request.count == status.size;
    efs_close(file);
    return whole ? status.size : 0;
}

bool load(VaultCom_handle& handle, const char* path, const char* name) {
    vaultcom_load_app_req request{};
    request.image_length = read_image(handle, path, name);
    if (request.image_length == 0) return false;
    request.memory = handle.memory;
    std::strcpy(request.name, name);
    const int result = vaultcom_ioctl(kVaultcomLoadApp, handle.client, &request);
    vaultcom_ioctl(kVaultcomFree, std::exchange(handle.memory, 0), nullptr);
    return result == 0;
}

}  // namespace

int VaultCom_register_listener(VaultCom_handle** slot, std::uint32_t listener,
                               std::uint32_t buffer_size, std::uint32_t) {
    if (slot == nullptr || *slot != nullptr) {
        MSG_ERROR("Error::Listener Handle is not null!!!\n");
        return kVaultComFailed;
    }
    Handle handle = open_handle(buffer_size);
    if (handle == nullptr) return kVaultComFailed;
    handle->listener = listener;
    if (listener == kGpFileListener && buffer_size != kLargeBufferSize &&
        handle->version <= kLastWithLargeBuffer) {
        MSG_ERROR("Error: Invalid SFS listener size");
        return kVaultComFailed;
    }
    if (!allocate(*handle, buffer_size)) return kVaultComFailed;

    vaultcom_register_listener_req request{listener, buffer_size, handle->memory};
    const int result = vaultcom_ioctl(kVaultcomRegisterListener, handle->client, &request);
    if (result == kVaultcomListenerExists) {
        MSG(kMsgHigh, "Warning::lstnr ID %d already registered", listener);
        return kVaultComRegisteredAlready;
    }
    if (result != 0) return kVaultComFailed;
    *slot = handle.release();
    return 0;
}

int VaultCom_unregister_listener(VaultCom_handle* handle) {
    if (handle == nullptr) return kVaultComFailed;
    const Handle closing(handle);
    return vaultcom_ioctl(kVaultcomUnregisterListener, handle->client, nullptr);
}

int VaultCom_rcv_req(VaultCom_handle* handle, void* buffer, std::uint32_t length) {
    if (handle == nullptr || buffer == nullptr || length == 0) return kVaultComFailed;
    vaultcom_buffer_req request{buffer, handle->memory, length};
    return vaultcom_ioctl(kVaultcomReceive, handle->client, &request);
}

int VaultCom_send_resp(VaultCom_handle* handle, const void* buffer, std::uint32_t length) {
    if (handle == nullptr || buffer == nullptr || length == 0 || length > handle->buffer_size) {
        return kVaultComFailed;
    }
    vaultcom_buffer_req request{const_cast<void*>(buffer), handle->memory, length};
    return vaultcom_ioctl(kVaultcomSendResponse, handle->client, &request);
}

int dxi_VaultCom_start_app(VaultCom_handle** out, const char* path, const char* name,
                           std::uint32_t buffer_size) {
    if (out == nullptr || path == nullptr || name == nullptr ||
        std::strlen(name) >= kVaultcomNameSize) {
        return kVaultComNotStarted;
    }
    Handle handle = open_handle(buffer_size);
    if (handle == nullptr) return kVaultComNotStarted;
    vaultcom_query_app_req query{};
    std::strcpy(query.name, name);
    const int found = vaultcom_ioctl(kVaultcomQueryApp, handle->client, &query);
    if (found != kVaultcomAppLoaded && (found != 0 || !load(*handle, path, name))) {
        return kVaultComNotStarted;
    }
    *out = handle.release();
    return 0;
}

void dxi_VaultCom_shutdown_app(VaultCom_handle* handle) { const Handle closing(handle); }

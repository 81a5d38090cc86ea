// The requests of the Vault driver. Customer modules have no way to them.
#pragma once

#include <cstdint>

// With the record that each takes. Unless it says otherwise, the id is that of a client.
enum VaultcomRequest : std::uint32_t {
    kVaultcomLoadApp = 0x1046F,  // vaultcom_load_app_req
    kVaultcomRegisterListener,   // vaultcom_register_listener_req
    kVaultcomUnregisterListener,
    kVaultcomReceive,       // vaultcom_buffer_req; waits
    kVaultcomSendResponse,  // vaultcom_buffer_req
    kVaultcomGetVersion,    // a word
    kVaultcomOpen,          // no id; the result is a client's
    kVaultcomClose,
    kVaultcomQueryApp,  // vaultcom_query_app_req; -806 when it is loaded
    kVaultcomUnloadApp,
    kVaultcomAllocate,  // no id; vaultcom_allocate_req; the result is a memory object's
    kVaultcomFree,      // id of a memory object
    kVaultcomReadFile,  // id of a memory object; vaultcom_read_file_req
};

inline constexpr int kVaultcomBadRange = -2;
inline constexpr int kVaultcomBadRequest = -4;
inline constexpr int kVaultcomForeignRange = -9;
inline constexpr int kVaultcomLoadFailed = -101;
inline constexpr int kVaultcomFailure = -124;
inline constexpr int kVaultcomNoMemory = -128;  // also: longer than the shared buffer
inline constexpr int kVaultcomAppLoaded = -806;
inline constexpr int kVaultcomPathTooLong = -808;
inline constexpr int kVaultcomAborted = -812;
inline constexpr int kVaultcomNoListener = -817;
inline constexpr int kVaultcomListenerExists = -831;
inline constexpr int kVaultcomListenerRefused = -837;
inline constexpr int kVaultcomImageFailed = -838;

inline constexpr std::uint32_t kVaultcomNameSize = 64;

struct vaultcom_load_app_req {
    std::uint32_t metadata_length;
    std::uint32_t image_length;
    std::int32_t memory;
    char name[kVaultcomNameSize];
    std::uint32_t architecture;
    std::uint32_t app_id;  // out
};
static_assert(sizeof(vaultcom_load_app_req) == 84);

struct vaultcom_query_app_req {
    char name[kVaultcomNameSize];
    std::uint32_t app_id, architecture;  // out
};
static_assert(sizeof(vaultcom_query_app_req) == 72);

struct vaultcom_register_listener_req {
    std::uint32_t listener;
    std::uint32_t buffer_size;
    std::int32_t memory;
};

struct vaultcom_buffer_req {
    void* buffer;
    std::int32_t memory;
    std::uint32_t length;
};

enum VaultcomPool : std::uint32_t { kVaultcomDefaultPool = 0, kVaultcomDriverPool = 1 };

struct vaultcom_allocate_req {
    std::uint32_t size;
    std::uint32_t alignment;  // always to a page
    std::uint32_t pool;
};

struct vaultcom_read_file_req {
    std::uint32_t reserved;
    std::int32_t file;
    std::uint32_t offset;  // in the memory object
    std::uint32_t length;
    std::uint32_t count;  // out
};
static_assert(sizeof(vaultcom_read_file_req) == 20);

int vaultcom_ioctl(std::uint32_t request, std::int32_t id, void* record);

// The Vault communication driver speaks with the secure world's operating system: it registers the
// listeners through which that world calls back, and loads applications by name.
//
//   library.cpp       the calls of this header, made of requests
//   ioctl.cpp         the requests (ioctl.h), client handles and memory objects
//   applications.cpp  loading and unloading
//   listeners.cpp     both ends of a listener: who serves it, and whose call waits for it
//   commands.cpp      each command as a monitor call
//   start.cpp         start-up, and the verification of bare modules
#pragma once

#include <cstdint>

int vaultcom_driver_init();  // 0 when the driver can be used

struct VaultCom_handle {
    std::uint32_t buffer_size;
    std::uint32_t listener;
    std::int32_t client;
    std::uint32_t version;
    std::int32_t memory;
    std::uint32_t reserved;
};
static_assert(sizeof(VaultCom_handle) == 24);

inline constexpr int kVaultComFailed = -1;
inline constexpr int kVaultComRegisteredAlready = -2;
inline constexpr int kVaultComNotStarted = -14;
inline constexpr int kVaultComInterrupted = -512;  // receive again

inline constexpr std::uint32_t kGpFileListener = 0x7000;

// `*slot` must be null. 0, -1 or -2.
[[nodiscard]] int VaultCom_register_listener(VaultCom_handle** slot, std::uint32_t listener,
                                             std::uint32_t buffer_size, std::uint32_t flags);
// Frees the handle in any case. Who waits for a request gets -812.
int VaultCom_unregister_listener(VaultCom_handle* handle);

// 0, -1 for a wrong argument, or the driver's error (ioctl.h).
[[nodiscard]] int VaultCom_rcv_req(VaultCom_handle* handle, void* buffer, std::uint32_t length);
int VaultCom_send_resp(VaultCom_handle* handle, const void* buffer, std::uint32_t length);

// Loads "PATH/NAME.mbn" unless an application of that name runs; it stays while the handle's client
// is open. Its services are reached through an opener. 0, or -14 with nothing left behind. For
// threads of the firmware.
[[nodiscard]] int dxi_VaultCom_start_app(VaultCom_handle** out, const char* path, const char* name,
                                         std::uint32_t buffer_size);
// Frees the handle. The application ends with the last of its handles and objects.
void dxi_VaultCom_shutdown_app(VaultCom_handle* handle);

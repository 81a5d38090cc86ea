// What the library knows of the device: properties, bus bandwidth, and storage by sectors. Results
// are those of tabase.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/secure/tabase/tabase.h"

struct vault_property {
    std::uint32_t type;
    std::uint32_t length;
    std::uint32_t value;
};
static_assert(sizeof(vault_property) == 12);

inline constexpr std::uint32_t kVaultSectorBytes = 512;
inline constexpr std::uint32_t kVaultSectors = 40;

extern "C" {

// `name_length` counts the terminating zero.
int vault_cfg_getpropval(const char* name, std::uint32_t name_length, std::uint32_t id,
                         vault_property* property, std::uint32_t room, std::uint32_t* length);

int vault_set_bandwidth(const char* client, std::uint32_t client_length, std::uint32_t resource,
                        std::uint32_t level, std::uint32_t flags);

// The sectors are kept in the host's store; one that was never written reads as zeros.
int vault_stor_read_sectors(std::uint32_t first, std::uint32_t count, void* buffer);
int vault_stor_write_sectors(std::uint32_t first, std::uint32_t count, const void* buffer);

// Applications only ever see copies of the firmware's memory, so both have nothing to do.
int vault_prepare_shared_buf_for_nosecure_read(void* buffer, std::size_t length);
int vault_deregister_shared_buffer(void* buffer);

}  // extern "C"

// Where requests of customer modules go, and the modules that are started with the system.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

// The module manager's request hook, in the calling module's thread: index 0x40000 (request id
// 0x50000) is the module API, every other index a request of the registry (core/kernel/dxi/dxi.h).
std::int32_t dxi_module_request_hook(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                                     std::uint32_t p2);

// The module API lies in the layer above, which connects it. Until then it answers -1.
using module_api_entry = std::int32_t (*)(std::uint32_t kind, std::uint32_t receiver,
                                          std::uint32_t record);
void dxi_set_module_api(module_api_entry entry);

struct [[gnu::packed]] dxi_version_entry {
    std::uint16_t major;
    std::uint16_t minor;
    std::uint8_t patch;
    char text[21];
};
static_assert(sizeof(dxi_version_entry) == 26);

int version_entry_get(std::uint32_t index, dxi_version_entry* out);  // 0 or -1

inline constexpr std::uint32_t kDxiVersionGet = dxi::kVersionIds.first;  // (index, entry)
extern const kron_dxi_handler dxi_Version_Handler;

// ---- Init functions

int register_dxi_version_handler_txm();
int boot_module_load();  // "/core/boot.bin", where there is one
int oem_app_load();      // the modules that "/datatx/oem_app_path.ini" names

// Where requests go, and the version service.
#include <iterator>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/module/module.h"
#include "dataservices/iot_app/iot_app.h"

namespace {

constexpr std::uint32_t kModuleApi = 0x40000;

constexpr std::uint32_t kVersionRequest = 66383;
constexpr std::uint32_t kVersionRequests = 5;
constexpr std::int32_t kRefused = -1;

constexpr dxi_version_entry kVersions[] = {
    {1, 3, 0, "1.3.0"}, {1, 2, 0, "1.2.0"}, {1, 2, 0, "1.2.0"},
    {1, 2, 0, "1.2.0"}, {1, 2, 0, "1.2.0"},
};

module_api_entry g_module_api = [](std::uint32_t, std::uint32_t, std::uint32_t) {
    return kRefused;
};

}  // namespace

void dxi_set_module_api(module_api_entry entry) { g_module_api = entry; }

std::int32_t dxi_module_request_hook(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                                     std::uint32_t p2) {
    if (index == kModuleApi) return g_module_api(p0, p1, p2);
    return kron_dxi_dispatch(index, p0, p1, p2);
}

int version_entry_get(std::uint32_t index, dxi_version_entry* out) {
    if (index >= std::size(kVersions) || out == nullptr) return -1;
    *out = kVersions[index];
    return 0;
}

std::int32_t dxi_Version_Handler(std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                                 std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                                 std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                                 std::uint32_t, std::uint32_t) {
    dxi_version_entry entry;
    if (id != kVersionRequest || version_entry_get(p0 & 0xFF, &entry) != 0) return kRefused;
    const int copied =
        kron_copy_to_user(reinterpret_cast<void*>(p1), sizeof entry, &entry, sizeof entry);
    return copied == 0 ? 0 : kRefused;
}

int register_dxi_version_handler_txm() {
    return kron_dxi_register(kVersionRequest, kVersionRequests, dxi_Version_Handler);
}

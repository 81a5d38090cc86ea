// Where requests go, and the version service.
#include <iterator>

#include "core/kernel/dxi/block.h"
#include "dataservices/iot_app/iot_app.h"

namespace {

constexpr std::uint32_t kModuleApi = 0x40000;

constexpr dxi_version_entry kVersions[] = {
    {1, 3, 0, "1.3.0"}, {1, 2, 0, "1.2.0"}, {1, 2, 0, "1.2.0"},
    {1, 2, 0, "1.2.0"}, {1, 2, 0, "1.2.0"},
};

module_api_entry g_module_api = [](std::uint32_t, std::uint32_t, std::uint32_t) {
    return dxi::kFailed;
};

int get_version(std::uint8_t index, dxi_version_entry* entry) {
    return version_entry_get(index, entry);
}

constexpr dxi::Row kRows[] = {
    dxi::row<get_version>(kDxiVersionGet, dxi::arguments::value, dxi::arguments::out),
};
constexpr dxi::Block kBlock{.rows = kRows};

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

const kron_dxi_handler dxi_Version_Handler = dxi::handler<kBlock>;

int register_dxi_version_handler_txm() {
    return kron_dxi_register(dxi::kVersionIds, dxi_Version_Handler);
}

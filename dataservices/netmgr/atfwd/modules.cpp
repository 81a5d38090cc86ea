// Customer modules as handlers.
#include <algorithm>
#include <cstring>

#include "core/kernel/dxi/block.h"
#include "dataservices/netmgr/atfwd/internal.h"
#include "dataservices/netservice/regions/regions.h"

namespace atfwd {
namespace {

constexpr std::uint8_t kCallbackId = 81;
constexpr std::uint32_t kLongestList = 1024, kLongestText = 4096;

using namespace dxi::arguments;
constexpr dxi::Row kRows[] = {
    dxi::row<atfwd_reg_cmd>(kDxiAtfwdRegister, text(kLongestList), callback_as(kCallbackId)),
    dxi::row<atfwd_dereg_cmd>(kDxiAtfwdDeregister, text(kLongestList).or_null()),
    dxi::row<atfwd_send_resp>(kDxiAtfwdSendResponse, text(kLongestList),
                              text(kLongestText).or_null(), value),
    dxi::row<atfwd_send_urc>(kDxiAtfwdSendUrc, text(kLongestList), text(kLongestText)),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = dxi::fails_on_foreign_memory};

std::optional<net_shm_region> region_of(std::uint32_t module) {
    return net_utils_find_shm_region(kAtfwdRegionHandle, net::kRegionAtForwarding, module);
}

bool is_large(const net_shm_region& region) {
    return region.size >= kLongestName + 1 + kLongParameters;
}

// One block of the region, which the module releases: the name, then so many bytes of the
// parameters' buffer. Null when there is no room.
char* copy_to(const net_shm_region& region, const char* name, const char* parameters,
              std::size_t size) {
    const std::size_t name_size = std::strlen(name) + 1;
    void* block;
    if (net::region_allocate(region, name_size + size, &block) != net::kRegionOk) return nullptr;
    char* copy = static_cast<char*>(block);
    std::copy_n(parameters, size, std::copy_n(name, name_size, copy));
    return copy;
}

char* copy_command(const net_shm_region& region, const char* name,
                   std::span<const char> parameters) {
    if (is_large(region)) {
        if (char* copy = copy_to(region, name, parameters.data(), kLongParameters)) return copy;
    }
    return copy_to(region, name, parameters.data(),
                   std::max(parameters.size() + 1, kShortParameters));
}

}  // namespace

const kron_dxi_handler dxi_handler = dxi::handler<kBlock>;

bool takes_extended(std::uint32_t module) {
    if (module == 0) return true;
    const auto region = region_of(module);
    return region && is_large(*region);
}

bool call(const Handler& handler, atfwd_kind kind, const char* name,
          std::span<const char> parameters, std::uint32_t operation, std::uint32_t last) {
    if (handler.module == 0) {
        handler.function(kind, name, parameters.data(), operation, last);
        return true;
    }
    const auto region = region_of(handler.module);
    if (parameters.data() == nullptr) {
        const char* copy = region ? copy_to(*region, name, nullptr, 0) : nullptr;
        handler.function(kind, copy, nullptr, operation, last);
        return true;
    }
    const char* copy = region ? copy_command(*region, name, parameters) : nullptr;
    if (copy != nullptr)
        handler.function(kind, copy, copy + std::strlen(name) + 1, operation, last);
    return copy != nullptr;
}

}  // namespace atfwd

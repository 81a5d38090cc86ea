// The SPI requests of customer modules.
#include <algorithm>
#include <vector>

#include "core/buses/spi/dxi_spi.h"
#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"

namespace {

enum : std::uint32_t { kOpen = 66466, kPowerOn, kPowerOff, kFullDuplex };

constexpr std::uint32_t kMostDescriptors = 64;

bool may_use(const dxi_spim_descriptor& descriptor) {
    const auto send = reinterpret_cast<std::uint32_t>(descriptor.send);
    const auto receive = reinterpret_cast<std::uint32_t>(descriptor.receive);
    return (send == 0 || dxi_module_may_use(send, descriptor.length, false)) &&
           (receive == 0 || dxi_module_may_use(receive, descriptor.length, true));
}

// What keeps a bus on for a module: taken back by it alone, or at its end.
struct Vote {
    std::uint32_t module;
    dxi_spim_handle handle;
    bool operator==(const Vote&) const = default;
};
std::vector<Vote, heap::Allocator<Vote>>& votes() {
    static auto& all = *new std::vector<Vote, heap::Allocator<Vote>>;
    return all;
}

void withdraw_all_of(std::uint32_t module) {
    std::erase_if(votes(), [=](const Vote& vote) {
        return vote.module == module && dxi_SPIM_Power_Off(vote.handle) == 0;
    });
}

std::int32_t power_on(dxi_spim_handle handle) {
    [[maybe_unused]] static const bool told = (dxi_on_module_end(withdraw_all_of), true);
    const int result = dxi_SPIM_Power_On(handle);
    if (result == 0) votes().push_back({dxi_calling_module(), handle});
    return result;
}

std::int32_t power_off(dxi_spim_handle handle) {
    const auto own = std::ranges::find(votes(), Vote{dxi_calling_module(), handle});
    if (own == votes().end()) return -1;
    votes().erase(own);
    return dxi_SPIM_Power_Off(handle);
}

std::int32_t full_duplex(dxi_spim_handle handle, std::uint32_t config, std::uint32_t descriptors,
                         std::uint32_t count, std::uint32_t done, std::uint32_t context) {
    if (count > kMostDescriptors || !dxi_module_callable(&done) ||
        !dxi_module_may_use(config, sizeof(dxi_spim_config), false) ||
        !dxi_module_may_use(descriptors, count * sizeof(dxi_spim_descriptor), false)) {
        return -1;
    }
    // Copies: the module's other threads could change what was checked.
    const dxi_spim_config own_config = *reinterpret_cast<const dxi_spim_config*>(config);
    dxi_spim_descriptor own[kMostDescriptors];
    for (std::uint32_t i = 0; i < count; ++i) {
        own[i] = reinterpret_cast<const dxi_spim_descriptor*>(descriptors)[i];
        if (!may_use(own[i])) return -1;
    }
    return dxi_SPIM_Full_Duplex(handle, &own_config, own, count,
                                reinterpret_cast<dxi_spim_callback>(done),
                                reinterpret_cast<void*>(context));
}

}  // namespace

std::int32_t dxi_spi_request(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t w0,
                             std::uint32_t w1, std::uint32_t w2, std::uint32_t w3, std::uint32_t,
                             std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                             std::uint32_t) {
    switch (id) {
        case kOpen:
            if (!dxi_module_may_use(p1, sizeof(dxi_spim_handle), true)) return -1;
            return dxi_SPIM_Open(p0, reinterpret_cast<dxi_spim_handle*>(p1));
        case kPowerOn:
            return power_on(p0);
        case kPowerOff:
            return power_off(p0);
        case kFullDuplex:
            return full_duplex(p0, p1, w0, w1, w2, w3);
        default:
            return -1;
    }
}

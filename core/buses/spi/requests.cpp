// The SPI requests of customer modules.
#include "core/buses/spi/dxi_spi.h"
#include "core/kernel/dxi/module_access.h"

namespace {

enum : std::uint32_t { kOpen = 66466, kPowerOn, kPowerOff, kFullDuplex };

constexpr std::uint32_t kMostDescriptors = 64;

bool may_use(const dxi_spim_descriptor& descriptor) {
    const auto send = reinterpret_cast<std::uint32_t>(descriptor.send);
    const auto receive = reinterpret_cast<std::uint32_t>(descriptor.receive);
    return (send == 0 || dxi_module_may_use(send, descriptor.length, false)) &&
           (receive == 0 || dxi_module_may_use(receive, descriptor.length, true));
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
            return dxi_SPIM_Power_On(p0);
        case kPowerOff:
            return dxi_SPIM_Power_Off(p0);
        case kFullDuplex:
            return full_duplex(p0, p1, w0, w1, w2, w3);
        default:
            return -1;
    }
}

/*
 * Passes each transfer to the device attached under its bus and chip select, or copies the output
 * back to the input when there is none.
 */
#include "platform/hw/spi/spi.h"

#include <cstring>
#include <map>
#include <utility>
#include <vector>

namespace hw {
namespace {

std::map<std::pair<std::uint32_t, std::uint32_t>, SpiDevice*> devices;  // by bus and chip select

}  // namespace

void spi_attach(std::uint32_t bus, std::uint32_t chip_select, SpiDevice& device) {
    // Replaces a device already attached there. Only the pointer is kept, so the device must stay
    // alive until it is detached.
    devices[{bus, chip_select}] = &device;
}
void spi_detach(std::uint32_t bus, std::uint32_t chip_select) { devices.erase({bus, chip_select}); }

void spi_transfer(std::uint32_t bus, std::uint32_t chip_select, const std::uint8_t* out,
                  std::uint8_t* in, std::size_t size) {
    // Each substitute buffer takes up memory only when the caller left out that direction.
    std::vector<std::uint8_t> zeros(out == nullptr ? size : 0);
    std::vector<std::uint8_t> dropped(in == nullptr ? size : 0);
    const std::span sent(out == nullptr ? zeros.data() : out, size);
    const std::span received(in == nullptr ? dropped.data() : in, size);
    const auto found = devices.find({bus, chip_select});
    if (found != devices.end()) return found->second->transfer(sent, received);
    // Both sides may be the same memory, which memcpy doesn't allow.
    std::memmove(received.data(), sent.data(), size);
}

}  // namespace hw

// The SPI requests of customer modules.
#include <algorithm>

#include "core/buses/spi/dxi_spi.h"
#include "core/kernel/dxi/block.h"

namespace {

using namespace dxi::arguments;

constexpr std::uint32_t kMostDescriptors = 64;

// What keeps a bus on for a module: taken back by it alone, or at its end.
constexpr dxi::Owned kVotes{[](std::uint32_t bus) { dxi_SPIM_Power_Off(bus); }};

// The power goes on first and the vote is recorded after it. When the vote cannot be adopted, the
// power just taken is given back, so the driver's count matches the votes that are held.
int power_on(dxi_spim_handle bus) {
    const int result = dxi_SPIM_Power_On(bus);
    if (result != 0 || kVotes.adopt(bus)) return result;
    dxi_SPIM_Power_Off(bus);
    return dxi::kFailed;
}

// A null side passes, as it names no memory of the module's. Two null sides pass here too and are
// left to the driver.
bool may_use(const dxi_spim_descriptor& one) {
    return (one.send == nullptr || dxi_module_may_read(one.send, one.length)) &&
           (one.receive == nullptr || dxi_module_may_write(one.receive, one.length));
}

int full_duplex(dxi_spim_handle bus, const dxi_spim_config* config,
                const dxi_spim_descriptor* descriptors, std::uint32_t count, dxi_spim_callback done,
                void* context) {
    // The count is checked before the walk, so no more than 64 descriptors are looked at. A count
    // of 0 passes, since all_of holds for an empty range.
    if (count > kMostDescriptors || !std::all_of(descriptors, descriptors + count, may_use)) {
        return dxi::kFailed;
    }
    return dxi_SPIM_Full_Duplex(bus, config, descriptors, count, done, context);
}

constexpr dxi::Row kRows[] = {
    dxi::row<dxi_SPIM_Open>(kDxiSpiOpen, value, out),
    dxi::row<power_on>(kDxiSpiPowerOn, value),
    dxi::row<dxi_SPIM_Power_Off>(kDxiSpiPowerOff, closes(kVotes)),
    dxi::row<full_duplex>(kDxiSpiFullDuplex, value, in,
                          reads(3).each(sizeof(dxi_spim_descriptor)).copied(), value,
                          callback.or_null(), opaque),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace

const kron_dxi_handler dxi_spi_request = dxi::handler<kBlock>;

/*
 * Offers the chip's power switch as a framework device: any option but 0 is refused with
 * kDalFailure, and option 0 ends in hw::power_off, which does not return.
 */
#include "core/systemdrivers/chip/chip_power.h"

#include "platform/hw/reset.h"

namespace {

DalDriverContext<1> driver;
extern const ChipPowerInterface kInterface;

int power_off(DalDeviceHandle*, std::uint32_t option) {
    if (option != 0) return kDalFailure;
    hw::power_off();
}

constexpr ChipPowerInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>},
    .power_off = power_off,
};
constexpr std::uint32_t kIds[] = {kChipPowerId};

}  // namespace

const DalDriverInfo chip_power_driver = {kInterface.common.attach, 1, kIds};

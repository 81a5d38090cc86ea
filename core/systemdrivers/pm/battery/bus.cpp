#include "core/systemdrivers/pm/battery/bus.h"

#include <utility>

#include "core/buses/i2c/i2c.h"
#include "core/systemdrivers/pm/battery/battery.h"

namespace {

constexpr std::uint32_t kBusId = 0x2000022;
constexpr std::uint32_t kBusVersion = 0x10000;
constexpr std::uint32_t kAddress = 18;
constexpr I2cConfig kConfig = {.frequency = 100, .timeout = 2500};

DalDeviceHandle* bus;

struct {
    std::uint32_t opens, closes, reads, writes;
} failed;  // for a debugger

int fail(std::uint32_t& count, int result) {
    ++count;
    return result;
}

}  // namespace

int pm_utils_i2c_open() {
    if (DalSys_DeviceAttachEx(nullptr, kBusId, kBusVersion, &bus) == kDalOk) {
        if (dal_call(bus, &I2cInterface::configure, &kConfig) == kDalOk) return kPmUtilsOk;
        pm_utils_i2c_close();
    }
    return fail(failed.opens, kPmUtilsUnreachable);
}

int pm_utils_i2c_close() {
    if (DalSys_DeviceDetach(std::exchange(bus, nullptr)) == kDalOk) return kPmUtilsOk;
    return fail(failed.closes, kPmUtilsBusFailed);
}

int pm_utils_i2c_read_reg(std::uint8_t number, std::uint8_t* value) {
    const bool done = dal_call(bus, &I2cInterface::write, kAddress, &number, 1) == kDalOk &&
                      dal_call(bus, &I2cInterface::read, kAddress, value, 1) == kDalOk;
    return done ? kPmUtilsOk : fail(failed.reads, kPmUtilsUnreachable);
}

int pm_utils_i2c_write_reg(std::uint8_t number, std::uint8_t value) {
    const std::uint8_t bytes[] = {number, value};
    const bool done = dal_call(bus, &I2cInterface::write, kAddress, bytes, sizeof bytes) == kDalOk;
    return done ? kPmUtilsOk : fail(failed.writes, kPmUtilsBusFailed);
}

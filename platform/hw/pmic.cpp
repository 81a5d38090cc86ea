#include "platform/hw/pmic.h"

#include <array>
#include <unordered_map>

#include "platform/hw/reset.h"
#include "platform/hw/rtc.h"
#include "platform/hw/usb.h"
#include "platform/log/log.h"

namespace hw {
namespace {

class PlainPeripheral : public PmicPeripheral {
  public:
    std::uint8_t read(std::uint8_t offset) override { return bytes_[offset]; }
    void write(std::uint8_t offset, std::uint8_t value) override { bytes_[offset] = value; }

  private:
    std::array<std::uint8_t, 256> bytes_{};
};

class PowerOn : public PmicPeripheral {
  public:
    PowerOn() { triggers_.write(kPowerOnTriggers, kAllTriggers); }

    std::uint8_t read(std::uint8_t offset) override {
        if (offset != kPowerOnReason) return triggers_.read(offset);
        switch (reset_reason()) {
            case ResetReason::kPowerOn:
                return kPonSupply;
            case ResetReason::kAlarm:
                return kPonAlarm;
            case ResetReason::kPowerKey:
                return kPonKey;
            case ResetReason::kCable:
                return kPonCable;
            default:
                return kPonReset;
        }
    }
    void write(std::uint8_t offset, std::uint8_t value) override { triggers_.write(offset, value); }

  private:
    PlainPeripheral triggers_;
};

PowerOn power_on;
PlainPeripheral revision;

using Peripherals = std::unordered_map<std::uint32_t, PmicPeripheral*>;

std::uint32_t key(std::uint32_t slave, std::uint16_t address) { return slave << 8 | address >> 8; }

Peripherals& peripherals() {
    static auto& all = *new Peripherals{{key(kPmicSlave, kPmicModel), &revision},
                                        {key(kPmicSlave, kPmicPowerOn), &power_on},
                                        {key(kPmicSlave, kPmicRtc), &rtc_peripheral()},
                                        {key(kPmicSlave, kPmicVbus), &vbus_peripheral()}};
    return all;
}

PmicPeripheral& at(std::uint32_t slave, std::uint16_t address) {
    PmicPeripheral*& peripheral = peripherals()[key(slave, address)];
    if (peripheral == nullptr) {
        log_line("pmic: slave %u has no peripheral at 0x%04X, plain memory", slave,
                 address & 0xFF00);
        peripheral = new PlainPeripheral;
    }
    return *peripheral;
}

}  // namespace

void pmic_attach(std::uint32_t slave, std::uint16_t base, PmicPeripheral& peripheral) {
    peripherals()[key(slave, base)] = &peripheral;
}

}  // namespace hw

int pm_comm_read_byte(std::uint32_t slave, std::uint16_t address, std::uint8_t* value) {
    *value = hw::at(slave, address).read(address & 0xFF);
    return 0;
}

int pm_comm_read_byte_array(std::uint32_t slave, std::uint16_t address, std::uint32_t count,
                            std::uint8_t* values) {
    for (std::uint32_t i = 0; i < count; ++i) pm_comm_read_byte(slave, address + i, &values[i]);
    return 0;
}

int pm_comm_write_byte(std::uint32_t slave, std::uint16_t address, std::uint8_t value) {
    hw::at(slave, address).write(address & 0xFF, value);
    return 0;
}

int pm_comm_write_byte_mask(std::uint32_t slave, std::uint16_t address, std::uint8_t mask,
                            std::uint8_t value) {
    std::uint8_t now;
    pm_comm_read_byte(slave, address, &now);
    return pm_comm_write_byte(slave, address, (now & ~mask) | (value & mask));
}

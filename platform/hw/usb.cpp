/*
 * Answers software that sets up USB without moving any data: what is written is kept, and commands
 * that real hardware needs time for are finished within the write. Two flags, set through
 * `usb_suspend_link` and `usb_supply`, hold the state of link and cable, which the status register
 * and the VBUS byte then report. `claim_usb` puts the registers at their addresses.
 */
#include "platform/hw/usb.h"

#include <array>

#include "platform/hw/board.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/pmic.h"
#include "platform/hw/reset.h"
#include "platform/hw/words.h"

namespace hw {
namespace {

constexpr std::uint32_t kSerialNumber = 0x1A2B3C4D;
constexpr std::uint32_t kUtmiKhz = 60'000;

HW_KEPT UsbHandOver hand_over;
bool link_is_suspended = false;
bool has_vbus = false;

class Controller : public Words {
  public:
    std::uint32_t read(std::uint32_t offset) override {
        if (offset != kUsbStatus) return Words::read(offset);
        return link_is_suspended ? kUsbLinkSuspended << kUsbLinkShift : 0;
    }
    void write(std::uint32_t offset, std::uint32_t value) override {
        // The bit is dropped before the value is stored, so a caller that waits for it to clear is
        // done at the first read.
        if (offset == kUsbSoftReset) value &= ~kUsbRuns;
        if (offset == kUsbUlpiViewport && (value & kUsbRuns) != 0) value = reach_phy(value);
        Words::write(offset, value);
    }

  private:
    std::uint32_t reach_phy(std::uint32_t request) {
        // Bits 23 to 16 choose the PHY register, 7 to 0 carry the byte to write, and 15 to 8
        // return its content. Writing 0x60310055 stores 0x55 in register 0x31 and leaves
        // 0x20315555 to be read.
        std::uint8_t& byte = ulpi_[request >> 16 & 0xFF];
        if ((request & kUlpiWrites) != 0) byte = static_cast<std::uint8_t>(request);
        return (request & ~kUsbRuns & ~0xFF00u) | byte << 8;
    }

    std::array<std::uint8_t, 256> ulpi_{};
};

class Vbus : public PmicPeripheral {
  public:
    std::uint8_t read(std::uint8_t offset) override { return offset == 0 && has_vbus; }
    void write(std::uint8_t, std::uint8_t) override {}
};

}  // namespace

void claim_usb() {
    constexpr std::uint32_t kCoreSize = 0xD000;
    constexpr std::uint32_t kWrapper = 0xF8800;
    auto& wrapper = *new Words;
    // Devices are given offsets from the start of their own claim, here 0xF8820 - 0xF8800 = 0x20.
    wrapper.write(kUsbUtmiKhz - kWrapper, kUtmiKhz);
    claim(kUsbWindow + kWrapper, 0x100, wrapper);
    claim(kUsbWindow, kCoreSize, *new Controller);
    claim_words(kUsbPhyFirst, kUsbPhyWakeUp + 4 - kUsbPhyFirst);
    claim_words(kBootConfiguration, 4);
    claim_words(kChipSerial, 4, kSerialNumber);
}

void usb_suspend_link(bool suspended) { link_is_suspended = suspended; }

void usb_supply(bool present) {
    if (present == has_vbus) return;
    // Set before the interrupt is raised, so that a handler reading the byte finds the new state.
    has_vbus = present;
    interrupt_raise(kVbusLine);
}

PmicPeripheral& vbus_peripheral() {
    static Vbus vbus;
    return vbus;
}

UsbHandOver& usb_hand_over() { return hand_over; }

}  // namespace hw

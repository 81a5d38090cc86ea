// The USB controller's registers, its PHY, and the cable's supply. What travels on the bus is in
// platform/usb.
#pragma once

#include <cstdint>

namespace hw {

// ---- Fuses

inline constexpr std::uint32_t kBootConfiguration = 0x000A6070;  // 0; tests may write it
inline constexpr std::uint32_t kChipSerial = 0x000A6134;

// ---- The controller: offsets in its window

inline constexpr std::uint32_t kUsbWindow = 0x01A00000;
inline constexpr std::uint32_t kUsbWindowSize = 0x100000;

enum UsbRegister : std::uint32_t {
    kUsbPortControl = 0x140,
    kUsbUlpiViewport = 0x170,
    kUsbGeneralConfig = 0xC110,
    kUsbLinkDebug = 0xC164,
    kUsbPhyConfig = 0xC200,
    kUsbSoftReset = 0xC704,
    kUsbStatus = 0xC70C,  // bits 2 to 0 the speed, 21 to 18 the link's state
    kUsbUtmiClock = 0xF8808,
    kUsbPhyControl = 0xF8810,
    kUsbUtmiKhz = 0xF8820,  // measured at the pad
    kUsbPhyStatus = 0xF88F8,
};
inline constexpr std::uint32_t kUsbRuns = 1 << 30;  // viewport and soft reset: clears itself
inline constexpr std::uint32_t kUlpiWrites = 1 << 29;
inline constexpr unsigned kUsbLinkShift = 18;
inline constexpr std::uint32_t kUsbLinkSuspended = 3;

// The PHY's own bytes, one in each word.
inline constexpr std::uint32_t kUsbPhyFirst = 0x6C060;
inline constexpr std::uint32_t kUsbPhyPowerDown = 0x6C0B4;
inline constexpr std::uint32_t kUsbPhyWakeUp = 0x6C0EC;

// Edges.
inline constexpr unsigned kUsbLine = 75;
inline constexpr unsigned kUsbPowerEventLine = 74;
inline constexpr unsigned kUsbPhyLine = 166;  // activity on a suspended bus

void usb_suspend_link(bool suspended);

// ---- VBUS, which the power-management chip senses

inline constexpr std::uint16_t kPmicVbus = 0x1300;  // one byte, 1 while it is there
inline constexpr unsigned kVbusLine = 222;          // an edge at every change

void usb_supply(bool present);
class PmicPeripheral& vbus_peripheral();

// ---- What the boot loader reads after a reset, to appear as the same device

struct UsbHandOver {
    std::uint16_t product;
    std::uint32_t product_is_valid;
    char serial[128];
    std::uint32_t serial_is_valid;
};
static_assert(sizeof(UsbHandOver) == 140);
UsbHandOver& usb_hand_over();

}  // namespace hw

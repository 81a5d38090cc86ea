// The I2C buses, as devices of the device access layer. Reading register 7 of the chip at 0x12:
//
//     DalDeviceHandle* bus;
//     if (DalSys_DeviceAttachEx(nullptr, 0x2000022, 0x10000, &bus) != 0) ...
//     const std::uint8_t number = 7;
//     std::uint8_t value;
//     if (dal_call(bus, &I2cInterface::write, 0x12, &number, 1) == 0 &&
//         dal_call(bus, &I2cInterface::read, 0x12, &value, 1) == 0) ...
#pragma once

#include "core/systemdrivers/dal/driver.h"

inline constexpr int kI2cNoAnswer = -2;  // no chip at that address, or it refused a byte
inline constexpr int kI2cTimeout = -3;   // the transfer takes longer than the client allows

struct I2cConfig {
    std::uint32_t frequency = 100;  // kHz, up to 1000
    std::uint32_t timeout = 2500;   // of a transfer, microseconds
};

struct I2cInterface {
    DalDeviceInterface common;
    // For the transfers of this client.
    int (*configure)(DalDeviceHandle*, const I2cConfig* config);
    // 0 when all bytes were transferred. Addresses have 7 bits.
    int (*write)(DalDeviceHandle*, std::uint32_t address, const void* data, std::uint32_t length);
    int (*read)(DalDeviceHandle*, std::uint32_t address, void* buffer, std::uint32_t length);
};

extern const DalDriverInfo i2c_driver;

// Registers of I2C devices. The bus is the modem's: each transfer is a command to it, and waits for
// its answer. Calls answer -1 for a failure.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_I2C_CFG_T {
    std::uint8_t sda_pin, scl_pin;
    std::uint8_t register_id;  // where reads and writes begin
};
static_assert(sizeof(M2MB_I2C_CFG_T) == 3);

enum M2MB_I2C_COMMAND : std::uint32_t {
    M2MB_I2C_SET_CFG = 0,
    M2MB_I2C_GET_CFG = 1,
};

// "/dev/I2C-ADDRESS" or "/dev/i2c-...", with a decimal address of 1 to 65535; each once at a time,
// and 128 in all. Whether there is such a device shows at the first transfer.
int m2mb_i2c_open(const char* name);
int m2mb_i2c_close(int handle);
int m2mb_i2c_ioctl(int handle, std::uint32_t command, M2MB_I2C_CFG_T* configuration);

int m2mb_i2c_read(int handle, void* buffer, std::uint32_t length);  // how many; at most 16
// The length. What does not fit into one command, some 110 bytes, is not sent.
int m2mb_i2c_write(int handle, const void* data, std::uint32_t length);

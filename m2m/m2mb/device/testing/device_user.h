// What the module of the tests and benchmarks hands over.
#pragma once

#include <cstdint>

#include "m2m/m2mb/gpio/gpio.h"
#include "m2m/m2mb/i2c/i2c.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/spi/spi.h"

namespace device_user {

inline constexpr std::uint32_t kHandOver = 0x1FFFF;  // request, with the address of `Memory`

enum class Loop : std::uint32_t { kBareRequest, kPinWrite, kSpiTransfer };

// Its own copies of the library's calls, for the test to run in the module.
struct Memory {
    decltype(&m2mb_gpio_open) gpio_open;
    decltype(&m2mb_gpio_close) gpio_close;
    decltype(&m2mb_gpio_ioctl) gpio_ioctl;
    decltype(&m2mb_gpio_multi_ioctl) gpio_multi_ioctl;
    decltype(&m2mb_gpio_read) gpio_read;
    decltype(&m2mb_gpio_write) gpio_write;
    decltype(&m2mb_spi_open) spi_open;
    decltype(&m2mb_spi_close) spi_close;
    decltype(&m2mb_spi_ioctl) spi_ioctl;
    decltype(&m2mb_spi_read) spi_read;
    decltype(&m2mb_spi_write_read) spi_write_read;
    decltype(&m2mb_i2c_open) i2c_open;
    decltype(&m2mb_i2c_close) i2c_close;
    decltype(&m2mb_i2c_ioctl) i2c_ioctl;
    decltype(&m2mb_i2c_read) i2c_read;
    decltype(&m2mb_i2c_write) i2c_write;
    decltype(&m2mb_info_init) info_init;
    decltype(&m2mb_info_deinit) info_deinit;
    decltype(&m2mb_info_get) info_get;

    int (*repeat)(Loop what, int handle, std::uint32_t times);  // the last result
    M2MB_GPIO_CALLBACK on_pin, close_pin;
    M2MB_SPI_CALLBACK on_transfer;

    // Of the callbacks: how many, and what the last was given
    std::uint32_t calls;
    int handle;
    void* argument;

    char name[64];
    std::uint32_t words[9];
    std::uint8_t out[4096], in[4096];
};

}  // namespace device_user

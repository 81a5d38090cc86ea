/*
 * Gives a module its SPI devices by passing each call, with its handle, to the device template
 * made for the SPI family; no state is kept here.
 */
#include "m2m/m2mb/spi/spi.h"

#include "m2m/sdk/library/device.h"

using Spi = module::Device<M2MB_FAMILY_SPI>;

int m2mb_spi_open(const char* name) { return Spi::open(name); }

int m2mb_spi_close(int handle) { return Spi::close(handle); }

int m2mb_spi_ioctl(int handle, std::uint32_t command, void* argument) {
    return Spi::control(handle, command, argument);
}

int m2mb_spi_read(int handle, void* buffer, std::uint32_t length) {
    return Spi::read(handle, buffer, length);
}

int m2mb_spi_write(int handle, const void* data, std::uint32_t length) {
    return Spi::write(handle, data, length);
}

// One length serves both directions, so data and buffer must each span length bytes.
int m2mb_spi_write_read(int handle, const void* data, void* buffer, std::uint32_t length) {
    return Spi::ask<M2MB_DEVICE_EXCHANGE_T>(M2MB_DEVICE_WRITE_READ, handle, length, data, buffer);
}

// SPI buses 1 to 6, as their master. Calls answer -1 for a failure.
//
//     const int spi = m2mb_spi_open("/dev/spidev1.0");
//     std::uint32_t hz = 960'000;
//     m2mb_spi_ioctl(spi, M2MB_SPI_SET_FREQUENCY, &hz);
//     m2mb_spi_write_read(spi, question, answer, sizeof answer);
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

inline constexpr std::uint32_t M2MB_SPI_LEAST_FREQUENCY = 960'000;

// Follows each transfer, with event 0 and size 4: in a task of the driver's, or in a customer
// module's callback thread. There none begins after the close, but one may still be running.
using M2MB_SPI_CALLBACK = void (*)(int handle, std::uint32_t event, std::uint32_t size,
                                   void* user_data);

// The numbered settings go to the driver as they are. All are 0 in a new handle.
struct M2MB_SPI_CFG_T {
    std::uint32_t setting_1, setting_2, setting_3;
    std::uint8_t setting_4;
    M2MB_SPI_CALLBACK callback;
    void* user_data;
    std::uint32_t frequency;  // Hz; nothing is transferred until it is set
    std::uint8_t setting_5, setting_6, setting_7, setting_8;
};
static_assert(sizeof(M2MB_SPI_CFG_T) == 32);

// The argument points to the record, or to a value of the field's type.
enum M2MB_SPI_COMMAND : std::uint32_t {
    M2MB_SPI_SET_CFG = 0,
    M2MB_SPI_GET_CFG = 1,
    M2MB_SPI_SET_SETTING_1 = 2,
    M2MB_SPI_GET_SETTING_1 = 3,
    M2MB_SPI_SET_SETTING_2 = 4,
    M2MB_SPI_GET_SETTING_2 = 5,
    M2MB_SPI_SET_SETTING_3 = 6,
    M2MB_SPI_GET_SETTING_3 = 7,
    M2MB_SPI_SET_SETTING_4 = 8,
    M2MB_SPI_GET_SETTING_4 = 9,
    M2MB_SPI_SET_CALLBACK = 10,
    M2MB_SPI_GET_CALLBACK = 11,
    M2MB_SPI_SET_USER_DATA = 12,
    M2MB_SPI_GET_USER_DATA = 13,
    M2MB_SPI_SET_FREQUENCY = 14,
    M2MB_SPI_GET_FREQUENCY = 15,
    M2MB_SPI_SET_SETTING_5 = 16,
    M2MB_SPI_GET_SETTING_5 = 17,
    M2MB_SPI_SET_SETTING_6 = 18,
    M2MB_SPI_GET_SETTING_6 = 19,
    M2MB_SPI_SET_SETTING_7 = 20,
    M2MB_SPI_GET_SETTING_7 = 21,
    M2MB_SPI_SET_SETTING_8 = 22,
    M2MB_SPI_GET_SETTING_8 = 23,
};

// "/dev/spidevBUS.CHIP" or "/dev/SPIDEV...", each once at a time. Chip selects are 0 to 6; without
// numbers it is bus 5 and chip select 0.
int m2mb_spi_open(const char* name);
int m2mb_spi_close(int handle);
int m2mb_spi_ioctl(int handle, std::uint32_t command, void* argument);

// The length, once all is transferred.
int m2mb_spi_read(int handle, void* buffer, std::uint32_t length);
int m2mb_spi_write(int handle, const void* data, std::uint32_t length);
int m2mb_spi_write_read(int handle, const void* data, void* buffer, std::uint32_t length);

// For the family: the handle that the callback is given.
void m2mb_spi_set_user_handle(int handle, int user_handle);

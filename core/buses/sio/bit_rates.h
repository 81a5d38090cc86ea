// The codes by which serial ports name their bit rates.
#pragma once

#include <cstdint>

inline constexpr std::uint16_t kSioBitRateBest = 0x7FFE;  // whatever the port does by itself

struct sio_bit_rate {
    std::uint16_t code;
    std::uint32_t rate;  // bit/s
};

// Ascending in both columns.
inline constexpr sio_bit_rate kSioBitRates[] = {
    {6, 300},      {7, 600},      {8, 1200},     {9, 2400},     {10, 4800},    {11, 9600},
    {12, 14400},   {13, 19200},   {14, 38400},   {15, 57600},   {16, 76800},   {17, 115200},
    {18, 230400},  {19, 460800},  {20, 921600},  {21, 1000000}, {22, 1200000}, {23, 1209677},
    {24, 1250000}, {25, 1293103}, {26, 1339286}, {27, 1388889}, {28, 1442308}, {29, 1500000},
    {30, 1562500}, {31, 1630435}, {32, 1704545}, {33, 1785714}, {34, 2000000}, {35, 2900000},
    {36, 3000000}, {37, 3200000}, {38, 3686400}, {39, 4000000},
};

constexpr std::uint32_t sio_bit_rate_of(std::uint32_t code) {  // 0 for no code
    for (const auto& row : kSioBitRates) {
        if (row.code == code) return row.rate;
    }
    return 0;
}

constexpr std::uint16_t sio_bit_rate_code(std::uint32_t rate) {  // 0 for no such rate
    for (const auto& row : kSioBitRates) {
        if (row.rate == rate) return row.code;
    }
    return 0;
}

// The variants of the board, and the pins that each sets up at the start. A variant's settings are
// the properties of its own device: idp.device, cdp.device and qrd.device.
#pragma once

#include <iterator>

#include "core/systemdrivers/tlmm/tlmm.h"

struct TlmmPinSetting {
    std::uint32_t word;
    std::uint32_t is_high;  // of an output
};
static_assert(sizeof(TlmmPinSetting) == 8);

struct TlmmPlatformGroup {
    std::uint32_t platform;  // its type, as the platform's information tells it
    const char* device;
    const char* const* pins;  // properties of that device
    std::uint32_t pin_count;
    std::uint32_t reserved[4] = {};
};
static_assert(sizeof(TlmmPlatformGroup) == 32);

inline constexpr std::uint32_t kTlmmUartFunction = 2;
inline constexpr TlmmPinSetting kTlmmUartTx{tlmm_word({20, kTlmmUartFunction, kTlmmOutput}), 1};
inline constexpr TlmmPinSetting kTlmmUartRx{
    tlmm_word({21, kTlmmUartFunction, kTlmmInput, kTlmmPullUp}), 0};

inline constexpr const char* kTlmmBoardPins[] = {"blsp_uart_tx[1]", "blsp_uart_rx[1]"};
inline constexpr TlmmPlatformGroup kTlmmGroups[] = {
    {8, "TLMMPlatformIO_IDP", kTlmmBoardPins, std::size(kTlmmBoardPins)},
    {1, "TLMMPlatformIO_CDP", kTlmmBoardPins, std::size(kTlmmBoardPins)},
    {11, "TLMMPlatformIO_QRD", kTlmmBoardPins, std::size(kTlmmBoardPins)},
};
inline constexpr TlmmPlatformGroup kTlmmDefaultGroup = kTlmmGroups[0];

// The buses of this board: a network between the peripherals, and behind it the memory's bus, on
// which the processor sits too.
#pragma once

#include "core/power/icb/config.h"

enum IcbMaster : std::uint32_t {
    kIcbProcessor = 0,
    kIcbCrypto = 23,
    kIcbPeripherals = 29,  // the network, as the memory's bus sees it
};
enum IcbSlave : std::uint32_t {
    kIcbMemory = 0,
    kIcbToMemory = 45,  // the network's way out
};

inline constexpr std::uint32_t kIcbMemoryKHz[] = {100'000, 200'000, 307'200, 403'200};
inline constexpr std::uint32_t kIcbNetworkKHz[] = {19'200, 50'000, 100'000, 133'330};
enum { kIcbMemoryClock, kIcbNetworkClock };
inline constexpr IcbClock kIcbClocks[] = {{"/clk/bimc", kIcbMemoryKHz},
                                          {"/clk/pcnoc", kIcbNetworkKHz}};

inline constexpr IcbPort kIcbMasters[] = {
    {kIcbProcessor, kIcbMemoryClock, 8},
    {kIcbCrypto, kIcbNetworkClock, 8},
    {kIcbPeripherals, kIcbMemoryClock, 8},
};
inline constexpr IcbPort kIcbSlaves[] = {
    {kIcbMemory, kIcbMemoryClock, 16},
    {kIcbToMemory, kIcbNetworkClock, 8},
};

inline constexpr IcbHop kIcbProcessorHops[] = {{kIcbProcessor, kIcbMemory}};
inline constexpr IcbHop kIcbCryptoHops[] = {{kIcbCrypto, kIcbToMemory},
                                            {kIcbPeripherals, kIcbMemory}};
inline constexpr IcbRoute kIcbRoutes[] = {
    {kIcbProcessor, kIcbMemory, kIcbProcessorHops},
    {kIcbCrypto, kIcbMemory, kIcbCryptoHops},
};

// ---- Settings

inline constexpr IcbControlWord kIcbTcsr = {"CORE_TOP_CSR", 0x40000, 1};  // buses answer errors

enum { kIcbMemoryRegisters, kIcbNetworkRegisters };
inline constexpr IcbBus kIcbBuses[] = {{kIcbMemoryBus, 0x00400000, 1},
                                       {kIcbNetworkBus, 0x00500000, 1}};
inline constexpr IcbPortSettings kIcbMasterSettings[] = {
    {kIcbMemoryRegisters, 0, 0, 2, 0},   // the processor
    {kIcbMemoryRegisters, 1, 0, 1, 0},   // the network
    {kIcbNetworkRegisters, 0, 1, 1, 4},  // crypto, whose long transfers would hold up the others
};
inline constexpr IcbPortSettings kIcbSlaveSettings[] = {{kIcbMemoryRegisters, 0, 0, 0, 0}};
inline constexpr const char* kIcbConfigClocks[] = {"/clk/bimc", "/clk/pcnoc"};

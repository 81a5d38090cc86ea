// What the board tells of its buses, as the lists in icb.device have it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// ---- For the arbiter

struct IcbClock {
    const char* resource;
    std::span<const std::uint32_t> khz;  // what it can run at, ascending
};

// A master or a slave, the two ends of a bus.
struct IcbPort {
    std::uint32_t id;
    std::uint32_t clock;  // index in the list of clocks
    std::uint32_t width;  // bytes moved at each clock
};

// Over one bus. Ids.
struct IcbHop {
    std::uint32_t master;
    std::uint32_t slave;
};

struct IcbRoute {
    std::uint32_t master;
    std::uint32_t slave;
    std::span<const IcbHop> hops;
};

// ---- For the settings of the buses

// The layout of a bus's registers.
enum IcbBusKind : std::uint32_t { kIcbMemoryBus = 0, kIcbNetworkBus = 1, kIcbFixedBus = 2 };

struct IcbBus {
    std::uint32_t kind;
    std::uint32_t address;
    std::uint32_t control;  // its own settings
};

// Who comes first on a bus.
struct IcbPortSettings {
    std::uint32_t bus;   // index in the list of buses
    std::uint32_t port;  // of the bus
    std::uint32_t mode;  // 0: a fixed priority, 1: until its bandwidth is used up
    std::uint32_t priority;
    std::uint32_t bandwidth;  // in the bus's own unit
};

// A word in a block that the register mapping knows by name.
struct IcbControlWord {
    const char* block;
    std::uint32_t offset;
    std::uint32_t value;
};

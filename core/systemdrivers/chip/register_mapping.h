// Device 0x2000070: where register blocks are.
#pragma once

#include "core/systemdrivers/dal/driver.h"

inline constexpr std::uint32_t kRegisterMappingId = 0x2000070;

// Addresses are for the access functions of platform/hw/registers.h, never pointers.
struct RegisterMappingInterface {
    DalDeviceInterface common;
    // A block with its name in register_mapping.device, such as "CORE_TOP_CSR".
    int (*map_block)(DalDeviceHandle*, const char* name, std::uint32_t* address);
    int (*unused)(DalDeviceHandle*);
    int (*map_physical)(DalDeviceHandle*, std::uint32_t physical, std::uint32_t* address);
};
static_assert(offsetof(RegisterMappingInterface, map_physical) == 11 * sizeof(void*));

extern const DalDriverInfo register_mapping_driver;

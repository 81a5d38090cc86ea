// The device mapper: which service gets which serial port. The map is kept over restarts.
//
// Callbacks are called without a lock, from the task whose call made them due.
#pragma once

#include <cstdint>

#include "core/buses/sio/sio.h"

inline constexpr std::uint32_t kRdmServices = 20;

enum rdm_service : std::uint32_t {
    kRdmDiag = 0,
    kRdmCmux = 1,
    kRdmRmnet = 5,
    kRdmBridge = 8,
};

enum rdm_device : std::uint32_t {
    kRdmUart1 = 1,
    kRdmUart2 = 2,
    kRdmUsbDiag = 3,
    kRdmUsbModem1 = 4,
    kRdmUsbModem2 = 5,
    kRdmUsbControl = 11,
    kRdmCmux1 = 21,  // 21 to 23, registered by the multiplexer
};

struct rdm_device_type {
    std::uint32_t id;
    char name[16];
    std::uint32_t attributes;  // the port id
};
// Non-zero when it was taken; 0 for an id that exists or a full table.
int rdm_register_device(const rdm_device_type* device);

// Opens or closes the service's stream on a port, then or later, and reports by `rdm_notify`.
using rdm_port_func = void (*)(sio_port_id port, std::uint32_t data);
int rdm_register_func_ext(std::uint32_t service, rdm_port_func open, rdm_port_func close,
                          std::uint32_t data);
int rdm_register_open_func(std::uint32_t service, rdm_port_func open);
int rdm_register_close_func(std::uint32_t service, rdm_port_func close);
int rdm_set_compatible(std::uint32_t service, std::uint32_t device);

// 0 done, 1 busy: ask again later, else failed.
using rdm_assign_callback = void (*)(int status, std::uint32_t service, std::uint32_t device);

// Takes the device from the service that has it and gives it to this one. Non-zero when accepted:
// `callback` (or null) is called once, perhaps before this returns. 0 when there is no such service
// or device, or the one cannot use the other.
int rdm_assign_port_ext(std::uint32_t service, std::uint32_t device, rdm_assign_callback callback);

// The outcome of the open or close that the mapper has asked the service for: 0 done, -1 failed.
void rdm_notify(std::uint32_t service, int result);

// Asks the service once more to open what is mapped to it and stayed closed.
void rdm_reopen(std::uint32_t service);

std::uint8_t rdm_get_portcfg();  // the stored port configuration, 255 when there is none

void rdm_persistence();  // start-up row: reads the map
// Start-up row: opens what it names, and those virtual ports for which the bridge then has room.
void rdm_opens();

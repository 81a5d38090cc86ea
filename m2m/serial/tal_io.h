// Devices by path: how the module's serial layer reaches UARTs and USB ports.
//
// A device family registers the prefix of its paths, and what its codes are called here, before
// the first port is opened:
//
//     constexpr tal_io_driver kUarts = {.prefix = "/dev/tty", .open = m2mb_uart_open, ...};
//     TalIoRegister(&kUarts);
#pragma once

#include <cstdint>

// Marks a device that a customer application may borrow. While it is lent, every call with its
// handle answers -1.
inline constexpr std::uint32_t kTalIoLendable = 0x80000000;

// As the families call their users: `parameter` points to the number of bytes. Also from within
// `write`.
using tal_io_callback = void (*)(int handle, std::uint32_t event, std::uint16_t size,
                                 void* parameter, void* user_data);

struct tal_io_driver {
    const char* prefix;                                    // "/dev/tty"
    int (*open)(const char* path, std::uint32_t context);  // a handle, or -1
    int (*close)(int handle);
    // Requests of the family. The argument is a value, or the address of a std::uint32_t that gets
    // one. 0 or -1.
    int (*ioctl)(int handle, std::uint32_t request, std::uint32_t argument);
    // What has been received, up to that many bytes; 0 when nothing waits. The host is held back
    // until all of it has been read.
    int (*read)(int handle, void* buffer, std::uint32_t size);
    // Ends with the event `transmitted`; until then the data stays in use and there is no second
    // write. -1: refused.
    int (*write)(int handle, const void* data, std::uint32_t size);

    std::uint32_t set_callback;   // request; takes a tal_io_callback
    std::uint32_t set_user_data;  // request
    std::uint32_t get_device;     // request; stores the handle of the service below
    std::uint32_t set_flow = 0;   // request; takes 1 for RTS and CTS, else 0. 0: there is none
    std::uint32_t received;       // event
    std::uint32_t transmitted;    // event
};

// Keeps the record's address. False when no place is left.
bool TalIoRegister(const tal_io_driver* driver);

// A device that was opened. `driver` is null when no family knows the path or it refused.
struct tal_io_device {
    const tal_io_driver* driver = nullptr;
    int handle = -1;
};
tal_io_device TalIoOpen(const char* path, std::uint32_t context);

// USB serial ports as devices: "/dev/USB0" is MDM, then CSVT, DIAG, NMEA, SER3, SER4 and DBGSS.
//
// The module's serial layer holds the first two, opened with the context 0x80000000. Such a device
// can be borrowed: the next one to open it gets it, and its `m2mb_usb_close` gives it back. Until
// then every call with the lender's handle answers -1.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

// Makes the devices known to the serial layer and to the trace. Before the first port is opened.
void m2mb_usb_init();

// The parameter of both is the number of bytes, 32 bits.
enum M2MB_USB_EVENT : std::uint32_t {
    M2MB_USB_RECEIVED = 0,     // in the USB adaptation task
    M2MB_USB_TRANSMITTED = 1,  // at the end of a write, in its thread
};
using M2MB_USB_CALLBACK = void (*)(int handle, std::uint32_t event, std::uint16_t size,
                                   void* parameter, void* user_data);

struct M2MB_USB_CFG_T {
    M2MB_USB_CALLBACK callback;
    void* user_data;
};

// The argument is an address, but for the two that set one value.
enum M2MB_USB_REQUEST : std::uint32_t {
    M2MB_USB_SET_CFG = 0,
    M2MB_USB_GET_CFG = 1,
    M2MB_USB_SET_CALLBACK = 2,
    M2MB_USB_GET_CALLBACK = 3,
    M2MB_USB_SET_USER_DATA = 4,
    M2MB_USB_GET_USER_DATA = 5,
    M2MB_USB_GET_OPEN_RECORD = 6,  // the address of the port's sio_open_type; not for modules
};

// All answer -1 for a failure.
int m2mb_usb_open(const char* path, std::uint32_t context);  // a handle
int m2mb_usb_close(int handle);
int m2mb_usb_ioctl(int handle, std::uint32_t request, std::uint32_t argument);
int m2mb_usb_read(int handle, void* buffer, std::uint32_t size);  // bytes copied; it never waits
// Bytes taken: all, unless the handle is closed meanwhile. While a program has the port open the
// call waits until it has room. Without one 1024 bytes wait, and the rest is dropped.
int m2mb_usb_write(int handle, const void* data, std::uint32_t size);

// For customer modules: the USB channel, which is the function SER3 of the compositions that have
// it. One module has it at a time, from its open until it stops.
//
// The calls answer 0; -1 for memory or a function that is not the module's, or a composition
// without SER3; or what follows.
#pragma once

#include <cstdint>

enum dxi_usb_request_id : std::uint32_t {
    kDxiUsbOpen = 66561,
    kDxiUsbRead,
    kDxiUsbWrite,
    kDxiUsbIoctl,
};

enum dxi_usb_result : int {
    kDxiUsbBadParameter = -2,
    kDxiUsbNoRoom = -3,
    kDxiUsbNotOpen = -8,
    kDxiUsbAlreadyOpen = -160001,
    kDxiUsbNoData = -160002,
};

inline constexpr std::uint16_t kDxiUsbLongestPacket = 1024;

enum dxi_usb_callback_type : std::uint8_t {
    kDxiUsbReceived = 0,      // once for each packet; without this callback packets are dropped
    kDxiUsbDisconnected = 1,  // the host has gone, and so have the packets that were not read
};

int dxi_USB_Open();

// Copies the oldest packet to `*buffer` and does not tell its length. A buffer that is null or too
// small is a bad parameter, and the packet stays.
int dxi_USB_Read(void** buffer, std::uint16_t size);

// `kDxiUsbNoRoom`: longer than a packet, or 16 packets wait for the host. While there is no host,
// the data is dropped.
int dxi_USB_Write(const void* data, std::uint16_t size);

int dxi_USB_Ioctl(std::uint8_t type, void (*callback)());

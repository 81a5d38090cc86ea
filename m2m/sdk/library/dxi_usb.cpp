// The platform's USB channel.
#include "core/wiredconnectivity/hsusb/dxi/dxi_usb.h"
#include "m2m/sdk/library/module.h"

namespace {

void dispatch(void (*callback)()) { callback(); }

}  // namespace

int dxi_USB_Open() { return module::request(kDxiUsbOpen); }

int dxi_USB_Read(void** buffer, std::uint16_t size) {
    return module::request(kDxiUsbRead, buffer, size);
}

int dxi_USB_Write(const void* data, std::uint16_t size) {
    return module::request(kDxiUsbWrite, data, size);
}

int dxi_USB_Ioctl(std::uint8_t type, void (*callback)()) {
    return module::request(kDxiUsbIoctl, type, callback, dispatch);
}

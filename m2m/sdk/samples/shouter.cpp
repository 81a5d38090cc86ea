// Takes the USB channel, SER3, and sends each packet of text back in capitals.
#include "core/wiredconnectivity/hsusb/dxi/dxi_usb.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("shouter", TC_M2M_USER);

namespace {

// A read does not tell its length, so the text ends at the first zero of a cleared buffer.
void on_received() {
    static char text[kDxiUsbLongestPacket + 1];
    void* buffer = text;
    for (char& letter : text) letter = 0;
    if (dxi_USB_Read(&buffer, kDxiUsbLongestPacket) != 0) return;
    std::uint16_t length = 0;
    for (; text[length] != 0; ++length) {
        if (text[length] >= 'a' && text[length] <= 'z') text[length] -= 'a' - 'A';
    }
    dxi_USB_Write(text, length);
}

}  // namespace

void module_main() {
    if (const int result = dxi_USB_Open(); result != 0) {
        TRACE(ERROR, "no USB channel: %d", result);
        return;
    }
    dxi_USB_Ioctl(kDxiUsbReceived, on_received);
    constexpr char kGreeting[] = "READY\n";
    dxi_USB_Write(kGreeting, sizeof kGreeting - 1);
}

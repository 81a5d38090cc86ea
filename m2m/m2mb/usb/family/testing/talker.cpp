// Takes MDM, says which other devices open, and writes for ever once it hears something.
#include "m2m/m2mb/usb/usb.h"
#include "m2m/sdk/library/module.h"

namespace {

void on_event(int port, std::uint32_t event, std::uint16_t, void*, void* text) {
    // The received text is not read. Writing goes on here, inside the event, until a write takes
    // fewer than 10 bytes or fails.
    if (event != M2MB_USB_RECEIVED) return;
    while (m2mb_usb_write(port, text, 10) == 10) continue;
}

}  // namespace

void module_main() {
    // This context is the serial layer's, so the open should be refused and "-" reported below.
    const bool as_lender = m2mb_usb_open("/dev/USB0", 0x80000000) != -1;
    const int port = m2mb_usb_open("/dev/usb0", 1);
    static char text[] = "0123456789";
    const M2MB_USB_CFG_T config = {on_event, text};
    m2mb_usb_ioctl(port, M2MB_USB_SET_CFG, reinterpret_cast<std::uint32_t>(&config));

    char path[] = "/dev/USB0";
    for (; path[8] <= '8'; ++path[8]) {
        m2mb_usb_write(port, m2mb_usb_open(path, 1) != -1 ? &path[8] : "-", 1);
    }
    m2mb_usb_write(port, as_lender ? "L" : "-", 1);
    // Address 16 is no buffer of the module, so the inner write should give -1.
    m2mb_usb_write(port, m2mb_usb_write(port, reinterpret_cast<void*>(16), 4) != -1 ? "W" : "-", 1);
}

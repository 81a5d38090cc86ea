/*
 * Brings up the serial ports and their UART and USB drivers in a fixed order, then ties the UARTs
 * to the modem's level, with a query for the present value and a callback for changes.
 */
#include "image/serial_drivers.h"

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/buses/uart/uart.h"
#include "core/buses/vsd/vsd.h"
#include "core/wiredconnectivity/hsusb/ecm/ecm.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"
#include "m2m/m2mb/modem_at/modem_at.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/m2mb/usb/usb.h"

namespace {

// The functional level that the UARTs work under is the modem's.
void connect_level() {
    dxi_uart_set_level_query(m2m_pcx_at_get_uart_op_mode);
    m2m_pcx_at_cb_register(M2M_PCX_AT_LEVEL,
                           [](std::uint32_t level, std::uint32_t dtr, std::uint32_t) {
                               // The callback delivers the level unsigned; the cast restores
                               // negative values, so 0xFFFFFFFF arrives as -1.
                               dxi_uart_level_changed(static_cast<std::int32_t>(level), dtr);
                           });
}

}  // namespace

void serial_drivers_init() {
    sio::byte_ports_init();
    uart_init();
    m2m_vsd_init();
    m2mb_uart_init();
    hsu_al_ser_register();
    hsu_al_ecm_register();
    m2mb_usb_init();
    connect_level();
}

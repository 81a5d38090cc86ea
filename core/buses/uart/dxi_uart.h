// The UART service: ports for customer modules and for the module layer.
//
//     dxi_uart_handle port;
//     dxi_UART_Open(&port, 0, &config);
//     dxi_UART_Power_On(port);
//     dxi_UART_Receive(port, buffer, sizeof buffer, argument);  // -> config.received
//
// Every call answers 0, or -1: a bad handle or argument, or a port without power. Callbacks run in
// a task of the driver's, never within a call, and may make any call.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

using dxi_uart_handle = std::uint32_t;  // never 0 or -1; one that was closed is refused

using dxi_uart_callback = void (*)(std::uint32_t count, void* argument);

struct dxi_uart_config {
    std::uint32_t baud_rate = 115200;     // one of core/buses/sio/bit_rates.h
    std::uint32_t format[3] = {0, 1, 3};  // three character-format codes, 0 to 3 each
    std::uint32_t loopback = 0;
    std::uint32_t flow_control = 0;           // 1: RTS and CTS, 0: none
    dxi_uart_callback transmitted = nullptr;  // all bytes have left; null: nobody is told
    dxi_uart_callback received = nullptr;
};
static_assert(sizeof(dxi_uart_config) == 32);

inline constexpr int DXI_UART_ALREADY_OPEN = -12;

// Ports 0 to 23; this board has 0 and 1. The port opens without power.
int dxi_UART_Open(dxi_uart_handle* out, std::uint32_t port, const dxi_uart_config* config);
int dxi_UART_Close(dxi_uart_handle handle);  // buffers are free on return

// One transmit at a time: -1 while one is in progress. The buffer stays the driver's until
// `transmitted` is called.
int dxi_UART_Transmit(dxi_uart_handle handle, const void* buffer, std::uint32_t length,
                      void* argument);
// `received` is called once, as soon as there are any bytes. Without a receive the bytes wait and
// hold back the host. A later call replaces one that still waits.
int dxi_UART_Receive(dxi_uart_handle handle, void* buffer, std::uint32_t size, void* argument);

// Without power nothing moves; what was started goes on with the power.
int dxi_UART_Power_On(dxi_uart_handle handle);
int dxi_UART_Power_Off(dxi_uart_handle handle);
int dxi_UART_Get_Power_State(dxi_uart_handle handle, std::uint32_t* on);

enum dxi_uart_command : std::uint32_t {
    DXI_UART_SET_FLOW_CONTROL = 0,  // 1: hardware, 0: off
    DXI_UART_SET_BAUD_RATE = 1,
    DXI_UART_GET_FLOW_CONTROL = 2,
    DXI_UART_GET_BAUD_RATE = 3,
    DXI_UART_SET_FORMAT_1 = 4,  // 0 to 3, as the next two
    DXI_UART_SET_FORMAT_2 = 5,
    DXI_UART_SET_FORMAT_3 = 6,
    DXI_UART_SET_LOOPBACK = 7,
    DXI_UART_IS_TRANSMITTING = 8,
    DXI_UART_GET_CTS = 9,
    DXI_UART_GET_DEVICE = 10,  // the port's number
};
// `argument` is read by the commands that set and written by the others.
int dxi_UART_Ioctl(dxi_uart_handle handle, std::uint32_t command, std::uint32_t* argument);

// For the firmware: closes the port and opens it again, while nobody else can get it in between.
// When it refuses the configuration, the old handle stays open, without power.
int dxi_uart_take_over(dxi_uart_handle from, dxi_uart_handle* out, const dxi_uart_config* config);

// For the firmware: ends the transmit that is under way, without a callback. How many of its bytes
// have left; 0 when there is none.
std::uint32_t dxi_uart_cancel_transmit(dxi_uart_handle handle);

// The functional level (+CFUN) under which the ports work. -1 while it is unknown.
int dxi_UART_Get_Op_Mode(dxi_uart_handle handle, std::uint32_t* level);

// ---- The functional level is the modem's; its AT-service client, far above, is connected here.

// Called with every change. A negative level tells that only DTR changed and is left out.
void dxi_uart_level_changed(std::int32_t level, std::uint32_t dtr);
// Asked for the level until a change has told it; 0 on success.
using dxi_uart_level_query = int (*)(std::uint32_t* level, std::uint32_t* dtr);
void dxi_uart_set_level_query(dxi_uart_level_query query);

// ---- Requests of customer modules; the arguments are those of the calls.

enum : std::uint32_t {
    kDxiUartOpen = dxi::kUartIds.first,
    kDxiUartClose,
    kDxiUartTransmit,
    kDxiUartReceive,
    kDxiUartPowerOn,
    kDxiUartPowerOff,
    kDxiUartGetPowerState,
    kDxiUartIoctl,
};
extern const kron_dxi_handler dxi_uart_request;

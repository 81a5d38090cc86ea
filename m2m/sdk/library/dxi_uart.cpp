// The platform's UART service.
#include "core/buses/uart/dxi_uart.h"
#include "m2m/sdk/library/module.h"

int dxi_UART_Open(dxi_uart_handle* out, std::uint32_t port, const dxi_uart_config* config) {
    return module::request(kDxiUartOpen, out, port, config);
}

int dxi_UART_Close(dxi_uart_handle handle) { return module::request(kDxiUartClose, handle); }

int dxi_UART_Transmit(dxi_uart_handle handle, const void* buffer, std::uint32_t length,
                      void* argument) {
    return module::request(kDxiUartTransmit, handle, buffer, length, argument);
}

int dxi_UART_Receive(dxi_uart_handle handle, void* buffer, std::uint32_t size, void* argument) {
    return module::request(kDxiUartReceive, handle, buffer, size, argument);
}

int dxi_UART_Power_On(dxi_uart_handle handle) { return module::request(kDxiUartPowerOn, handle); }

int dxi_UART_Power_Off(dxi_uart_handle handle) { return module::request(kDxiUartPowerOff, handle); }

int dxi_UART_Get_Power_State(dxi_uart_handle handle, std::uint32_t* on) {
    return module::request(kDxiUartGetPowerState, handle, on);
}

int dxi_UART_Ioctl(dxi_uart_handle handle, std::uint32_t command, std::uint32_t* argument) {
    return module::request(kDxiUartIoctl, handle, command, argument);
}

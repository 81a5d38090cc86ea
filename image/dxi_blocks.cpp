#include "image/dxi_blocks.h"

#include "core/buses/spi/dxi_spi.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/storage/dxi_fs/requests.h"

// A component puts its handler here when it comes; until then the block answers as unclaimed. Row
// numbers are bits of `kron_dxi_failures`.
const kron_dxi_block kDxiBlocks[] = {
    {65686, 100, nullptr},              // debug messages, events, logs, packet registration
    {65786, 50, nullptr},               // timers, sleep, time of day
    {65836, 100, dxi_fs_request},       // files
    {65936, 50, nullptr},               // pin control
    {65986, 50, nullptr},               // GPIO interrupts
    {66036, 50, nullptr},               // ADC
    {66086, 50, nullptr},               // channel-threshold sensors
    {66436, 8, dxi_uart_request},       // UART
    {66466, 10, dxi_spi_request},       // SPI
    {66496, 5, kron_dxi_unsupported},   // I2C
    {66536, 25, kron_dxi_unsupported},  // reserved
    {66561, 25, nullptr},               // USB
    {66636, 10, nullptr},               // PMIC real-time clock
    {66646, 15, nullptr},               // PMIC utilities
    {66662, 3, nullptr},                // system counter
    {66691, 10, nullptr},               // secure objects
    {66731, 50, nullptr},               // PWM
    {0, 0, nullptr},
};

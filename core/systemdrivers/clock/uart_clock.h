// The clock of a serial port: 16 periods a bit, made from the domain's source with a ratio m / n.
#pragma once

#include <optional>

#include "core/systemdrivers/clock/nodes.h"

struct ClockRatio {
    std::uint16_t m, n;
};
// Nothing when the source is too slow, or so fast that no ratio reaches the bit rate.
std::optional<ClockRatio> clock_uart_ratio(std::uint32_t baud, std::uint32_t source_hz,
                                           std::uint32_t divider);

int clock_set_uart(ClockNode& clock, std::uint32_t baud, std::uint32_t* hz);

/*
 * Sets a serial port's clock by computing a 16-bit ratio for the bit rate and giving the domain a
 * configuration of its own. The domain must already have a configured source: its frequency and
 * the divider found in the hardware go into the ratio, and the frequency reached then decides the
 * corner.
 */
#include "core/systemdrivers/clock/uart_clock.h"

#include <limits>
#include <new>
#include <numeric>

#include "core/memory/heap.h"
#include "core/systemdrivers/properties/properties.h"

namespace {

constexpr std::uint32_t kPeriodsPerBit = 16;
constexpr std::uint32_t kLargest = std::numeric_limits<std::uint16_t>::max();

// The first row at or above the frequency tells.
std::uint8_t corner_for(std::uint32_t hz) {
    DalPropHandle board;
    DalPropVar rows;
    if (DalSys_GetPropertyHandle(kClockDeviceId, &board) == kDalOk &&
        DalSys_GetPropertyValue(board, "UARTClockConfig", 0, &rows) == kDalOk) {
        for (auto* row = static_cast<const ClockMuxConfigType*>(rows.structure); row->hz != 0;
             ++row) {
            if (row->hz >= hz) return row->corner;
        }
    }
    // Reached without the board property or when every row lies below the frequency. Rows must
    // ascend for the first match to be the lowest.
    return kCornerNominal;
}

}  // namespace

std::optional<ClockRatio> clock_uart_ratio(std::uint32_t baud, std::uint32_t source_hz,
                                           std::uint32_t divider) {
    // m / n = 16 * baud * (divider / 2) / source
    const std::uint64_t half_steps = divider > 2 ? divider : 2;
    // For 115200 baud from 19.2 MHz with divider 0, m is 3686400 and n is 38400000; divided by
    // 307200 they become 12 / 125.
    std::uint64_t m = std::uint64_t{baud} * kPeriodsPerBit * half_steps;
    std::uint64_t n = std::uint64_t{source_hz} * 2;
    if (m == 0 || m > n) return std::nullopt;
    const std::uint64_t common = std::gcd(m, n);
    m /= common;
    n /= common;
    if (n > kLargest) {  // the nearest ratio that the registers hold
        // With 7 / 200000, m becomes 2 and n rounds to 57143. Since m is rounded down, n cannot
        // exceed the limit.
        const std::uint64_t fitting = m * kLargest / n;
        if (fitting == 0) return std::nullopt;
        n = (fitting * n + m / 2) / m;
        m = fitting;
    }
    return ClockRatio{static_cast<std::uint16_t>(m), static_cast<std::uint16_t>(n)};
}

int clock_set_uart(ClockNode& clock, std::uint32_t baud, std::uint32_t* hz) {
    ClockDomainNode& domain = *clock.domain;
    const ClockSourceNode* source = domain.source;
    if (source == nullptr || source->config == nullptr) return kClockFailed;
    HalMuxConfig mux = hal(domain.hal->control, &HalDomainControl::configuration, *domain.hal);
    const auto ratio = clock_uart_ratio(baud, source->config->hz, mux.divider);
    if (!ratio) return kClockFailed;

    mux.source = static_cast<std::uint8_t>(source->id);
    mux.m = ratio->m;
    mux.n = mux.twice_d = ratio->n;
    const std::uint32_t result = clock_mux_hz(mux, source->config->hz);
    // On the heap because the domain goes on using the configuration after this call.
    void* block = heap::malloc(sizeof(ClockMuxConfigType));
    if (block == nullptr) return kClockNoMemory;
    auto* config = new (block) ClockMuxConfigType{result, mux, corner_for(result)};
    if (clock_domain_switch_to_own(domain, config) != kClockOk) return kClockFailed;
    if (hz != nullptr) *hz = result;
    return kClockOk;
}

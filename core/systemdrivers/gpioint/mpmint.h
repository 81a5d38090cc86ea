// The wake-up controller: what each pin must do to wake a processor from sleep.
#pragma once

#include <cstdint>
#include <optional>

struct mpmint_wakeup {
    enum Detection : std::uint8_t { kLevel, kEdge };
    enum Polarity : std::uint8_t { kLow, kHigh, kBoth };  // of an edge: falling, rising, either

    Detection detection;
    Polarity polarity;
    std::uint32_t processor;  // the one that is woken

    bool operator==(const mpmint_wakeup&) const = default;
};

void mpmint_init();  // start-up row

// Nothing: the pin wakes nobody. False before the start, and for a pin that does not exist.
bool mpmint_configure(std::uint32_t pin, std::optional<mpmint_wakeup> wakeup);
std::optional<mpmint_wakeup> mpmint_wakeup_of(std::uint32_t pin);

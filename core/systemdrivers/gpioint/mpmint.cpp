/*
 * Keeps the last wake-up condition handed over for each pin. Before `mpmint_init` a handover is
 * refused and the table stays as it is, so the caller has to try again.
 */
#include "core/systemdrivers/gpioint/mpmint.h"

#include "platform/hw/pins.h"

namespace {

bool g_started;
std::optional<mpmint_wakeup> g_wakeups[hw::kPinCount];

}  // namespace

void mpmint_init() { g_started = true; }

bool mpmint_configure(std::uint32_t pin, std::optional<mpmint_wakeup> wakeup) {
    if (!g_started || pin >= hw::kPinCount) return false;
    g_wakeups[pin] = wakeup;
    return true;
}

std::optional<mpmint_wakeup> mpmint_wakeup_of(std::uint32_t pin) {
    return pin < hw::kPinCount ? g_wakeups[pin] : std::nullopt;
}

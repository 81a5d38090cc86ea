/*
 * Holds the one state of the module and derives from it what the module has of the network.
 * `registration` narrows the network's offer by radio, search and card; `has_service`, `domain`
 * and `has_packet_service` build on it in turn, so a change of state shows in all of them at the
 * next call.
 */
#include "platform/modem/services/state.h"

#include "platform/hw/clock.h"

namespace modem {
namespace {

constexpr std::uint8_t kPacket = 2, kBoth = 3;

}  // namespace

State& state() {
    static State module;
    return module;
}

Registration registration() {
    const State& now = state();
    if (!now.radio || !now.searching) return Registration::kNone;
    const bool registered =
        now.offered == Registration::kHome || now.offered == Registration::kRoaming;
    return registered && now.sim != Sim::kReady ? Registration::kLimited : now.offered;
}

bool hears_network() { return state().radio && state().offered != Registration::kNone; }

bool has_service() {
    const Registration now = registration();
    return now == Registration::kHome || now == Registration::kRoaming;
}

std::uint8_t domain() {
    constexpr std::uint8_t kBarred = 4;
    if (!has_service()) return registration() == Registration::kDenied ? kBarred : 0;
    const std::uint8_t offered = state().domain;
    // Detached, an offer of 3 becomes 3 & ~2 = 1; a barred 4 passes unchanged.
    return state().attached || offered == kBarred ? offered : offered & ~kPacket;
}

bool has_packet_service() { return domain() <= kBoth && (domain() & kPacket) != 0; }

// Relies on the order of `Technology`: whatever follows `kLte` counts as LTE.
bool is_lte() { return state().technology >= Technology::kLte; }

std::chrono::sys_time<std::chrono::milliseconds> network_time() {
    using namespace std::chrono;
    if (hw::clock_mode() == hw::ClockMode::kHost) {
        return floor<milliseconds>(system_clock::now());
    }
    constexpr sys_days kStart = 2024y / January / 1;
    return kStart + milliseconds(hw::clock_now() / (hw::kCountsPerSecond / 1000));
}

}  // namespace modem

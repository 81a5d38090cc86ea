/*
 * Shares out a fixed table of places among the timers of customer modules. A start asks for a
 * place, which is refused once the module holds as many as are left free. A place that is in use
 * but not armed may still need an entry again, so such entries count as promised and are not given
 * to others.
 */
#include "core/services/timer/places.h"

#include <algorithm>
#include <iterator>

#include "core/services/timer/entries.h"

namespace {

timer_place places[kTimerModuleShare];

template <typename Condition>
std::uint32_t count(Condition condition) {
    return std::ranges::count_if(
        places, [&](const timer_place& place) { return place.in_use() && condition(place); });
}

// A module gets no more than it leaves to the others.
bool gets_another(std::uint32_t module) {
    // With a share of 32, for instance, a lone module gets 16: holding 15 it sees 17 left, holding
    // 16 it sees 16 and is refused. The next module then gets 8.
    const std::uint32_t held = count([=](const timer_place& one) { return one.module == module; });
    const std::uint32_t left = kTimerModuleShare - count([](const timer_place&) { return true; });
    return held < left && entries_unpromised() != 0;
}

}  // namespace

timer_place* place_of(const timer_type& timer) {
    if (timer.process_id == kTimerImageProcess) return nullptr;
    const auto found = std::ranges::find_if(places, [&](const timer_place& place) {
        // The module must match too, since a record's address may since have gone to a timer of
        // another one.
        return place.in_use() && place.timer == &timer && place.module == timer.process_id;
    });
    return found != std::end(places) ? found : nullptr;
}

timer_place* place_for(const timer_type& timer) {
    if (timer_place* held = place_of(timer)) return held;
    if (!gets_another(timer.process_id)) return nullptr;
    // This finds a place, because gets_another has just made sure that at least one is free.
    timer_place* place = std::ranges::find_if_not(places, &timer_place::in_use);
    *place = {.timer = &timer, .module = timer.process_id};
    return place;
}

std::uint32_t entries_unpromised() {
    const std::uint32_t promised = count([](const timer_place& place) { return !place.armed; });
    // The smaller number is taken off, so 3 free entries and 5 promises give 0 and do not wrap.
    return entries_free() - std::min(entries_free(), promised);
}

bool timer_has_room(const timer_type& timer) {
    return entry_of(timer) != nullptr || place_of(timer) != nullptr || entries_unpromised() != 0;
}

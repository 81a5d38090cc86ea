#include "m2m/m2mb/rm/places.h"

#include <algorithm>
#include <array>

#include "core/kernel/threads.h"
#include "m2m/m2mb/os/owned.h"

namespace rm {
namespace {

constexpr int kKeptForOthers = 3;
constexpr std::uint32_t kFreed = 1;        // event
constexpr std::uint32_t kPatience = 1000;  // ticks

std::array<Place, 8> g_places;
M2MB_OS_EV_T* g_events;

// Ticks. The kernel's count of them is no measure: modules can set it.
std::uint32_t time() {
    return static_cast<std::uint32_t>(kron_sysclock_get_ticks() / kernel::kCountsPerTick);
}

// Ticks in which the owner has taken none of the events that wait for it.
std::uint32_t stuck_for(std::uint32_t owner, std::uint32_t now) {
    std::uint32_t longest = 0;
    for (const Place& place : g_places) {
        if (place.owner != owner || place.lane != Lane::kEvents) continue;
        longest = std::max(longest, now - place.since);
    }
    return longest;
}

}  // namespace

bool start_places() {
    M2MB_OS_EV_ATTR_T* attr = nullptr;
    m2mb_os_ev_setAttrItem(&attr, 2, M2MB_OS_EV_SEL_CMD_CREATE_ATTR, M2MB_OS_EV_SEL_CMD_NAME,
                           nullptr, "rmSuppRoom");
    return m2mb_os_ev_init(&g_events, &attr) == M2MB_OS_SUCCESS;
}

Place* try_place(std::uint32_t owner, Lane lane) {
    const bool has_one = std::ranges::any_of(
        g_places, [=](const Place& place) { return place.owner == owner && place.lane == lane; });
    if (std::ranges::count(g_places, 0u, &Place::owner) <= (has_one ? kKeptForOthers : 0)) {
        return nullptr;
    }
    Place& place = *std::ranges::find(g_places, 0u, &Place::owner);
    place = {owner, lane, nullptr, time()};
    return &place;
}

Place* wait_for_place(M2MB_RM_CLIENT_T* client) {
    constexpr std::uint32_t kLookAgain = 10;  // ticks
    const std::uint32_t start = time();
    while (const std::uint32_t owner = owner_of(client)) {
        m2mb_os_ev_set(g_events, kFreed, M2MB_OS_EV_CLEAR);
        if (Place* place = try_place(owner, Lane::kEvents)) return place;
        const std::uint32_t now = time();
        if (std::max(now - start, stuck_for(owner, now)) >= kPatience) return nullptr;
        std::uint32_t events;
        m2mb_os_ev_get(g_events, kFreed, M2MB_OS_EV_GET_ANY, &events, kLookAgain);
    }
    return nullptr;
}

void give_back(Place& place) {
    for (Place& next : g_places) {
        if (next.owner == place.owner && next.lane == place.lane) next.since = time();
    }
    place = {};
    m2mb_os_ev_set(g_events, kFreed, M2MB_OS_EV_SET);
}

Place* place_of(const M2MB_RM_LATE_T* late) {
    const auto place = std::ranges::find(g_places, late, &Place::late);
    return place != g_places.end() ? &*place : nullptr;
}

std::uint32_t owner_of(M2MB_RM_CLIENT_T* client) {
    const m2mb::Lock lock(clients_mutex);
    if (!is_live(client)) return 0;
    const std::uint32_t module = client->module;
    return module != 0 ? module : reinterpret_cast<std::uint32_t>(client);
}

}  // namespace rm

#include "m2m/m2mb/rm/places.h"

#include <algorithm>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/clients.h"

namespace rm {
namespace {

constexpr int kShared = 4;

std::array<Place, kPlaces> g_places;

Place* find(std::uint32_t owner, Lane lane) {
    const auto place = std::ranges::find_if(
        g_places, [=](const Place& one) { return one.owner == owner && one.lane == lane; });
    return place != g_places.end() ? &*place : nullptr;
}

}  // namespace

Place* try_place(std::uint32_t owner, Lane lane) {
    const bool is_shared = find(owner, lane) != nullptr;
    if (is_shared && std::ranges::count(g_places, true, &Place::is_shared) == kShared) {
        return nullptr;
    }
    const auto place = std::ranges::find(g_places, 0u, &Place::owner);
    if (place == g_places.end()) return nullptr;
    *place = {owner, lane, is_shared, nullptr};
    return &*place;
}

void give_back(Place& place) {
    const Place given = place;
    place = {};
    if (given.is_shared) return;
    if (Place* next = find(given.owner, given.lane)) next->is_shared = false;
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

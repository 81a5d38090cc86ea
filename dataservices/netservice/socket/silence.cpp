/*
 * Remembers for up to eight peers when each was last noted, and answers 0 for a peer it does not
 * hold.
 */
#include <algorithm>

#include "dataservices/netservice/port/port.h"
#include "dataservices/netservice/socket/endpoint.h"

namespace sock {
namespace {

struct Silence {
    Address peer;
    std::uint64_t ticks = 0;
};

std::array<Silence, 8> g_silences;  // under the stack lock; the oldest makes room

}  // namespace

void note_silence(const Address& peer) {
    const net::Locked locked;
    auto place = std::ranges::find(g_silences, peer, &Silence::peer);
    // A known peer keeps its one entry. A new one replaces the smallest tick, so unused entries go
    // first.
    if (place == g_silences.end())
        place = std::ranges::min_element(g_silences, {}, &Silence::ticks);
    *place = {peer, net::long_ticks()};
}

std::uint64_t last_silence(const Address& peer) {
    const net::Locked locked;
    const auto place = std::ranges::find(g_silences, peer, &Silence::peer);
    return place != g_silences.end() ? place->ticks : 0;
}

}  // namespace sock

/*
 * Keeps the list of active calls and opens or closes a link for each one. A start either joins the
 * call that has the same APN and family or adds a new one; a stop takes one handle away and ends
 * the call when no data client is left. Calls dropped from outside are reported to a single
 * listener, while those that end by a stop are returned to the caller.
 */
#include "platform/modem/services/calls.h"

#include <algorithm>
#include <utility>

#include "platform/modem/data/links.h"
#include "platform/modem/services/profiles.h"
#include "platform/modem/services/state.h"

namespace modem {
namespace {

std::vector<Call>& all() {
    static auto& active = *new std::vector<Call>;
    return active;
}

std::function<void(const Call&, std::uint16_t)>& listener() {
    static std::function<void(const Call&, std::uint16_t)> dropped;
    return dropped;
}

std::optional<wds_ip_family> only_family;

// The APN alone is not enough: one enabled profile must have it and allow the family too.
bool is_offered(std::string_view apn, wds_ip_family family) {
    return std::ranges::any_of(profiles(), [&](const auto& entry) {
        const Profile& profile = entry.second;
        return !profile.apn_disabled && profile.allows(family) && same_apn(profile.apn, apn);
    });
}

// The one that carries the APN, else the lowest free one.
std::optional<unsigned> link_for(std::string_view apn) {
    // The IPv4 and the IPv6 call of one APN share a link this way.
    for (const Call& call : all()) {
        if (same_apn(call.apn, apn)) return call.link;
    }
    for (unsigned link = 0; link < kLinks; ++link) {
        if (std::ranges::count(all(), link, &Call::link) == 0) return link;
    }
    return std::nullopt;
}

// Takes those out of the list that `ends`.
std::vector<Call> end_calls(const std::function<bool(const Call&)>& ends) {
    // `ends` is asked twice for each call, first to copy and then to erase, so it must give the
    // same answer both times. The links are closed after the list has lost the calls.
    std::vector<Call> ended;
    std::ranges::copy_if(all(), std::back_inserter(ended), ends);
    std::erase_if(all(), ends);
    for (const Call& call : ended) link_close(call.link, call.family);
    return ended;
}

}  // namespace

// The first handle is 1.
std::uint32_t new_call_handle() {
    static std::uint32_t last;
    return ++last;
}

std::optional<std::uint16_t> start_call(std::uint32_t handle, std::uint32_t client,
                                        std::string_view apn, wds_ip_family family) {
    if (!has_packet_service()) return kOutOfOrder;
    // Calls without IP are not touched by the limit to one IP family.
    if (only_family && family != kWdsNonIp && family != only_family) {
        return only_family == kWdsIpv4 ? kIpv4Only : kIpv6Only;
    }
    for (Call& call : all()) {
        if (call.family != family || !same_apn(call.apn, apn)) continue;
        // Must be found out before the new holder is added, or a data client would count itself.
        // If just the AT parser held the call, the newcomer is told of a normal start.
        const bool shared = std::ranges::any_of(
            call.holders, [](const auto& holder) { return holder.second != kAtParser; });
        call.holders[handle] = client;
        return shared ? std::optional<std::uint16_t>(kAlreadyUp) : std::nullopt;
    }
    const auto link = link_for(apn);
    if (!link || !is_offered(apn, family)) return kNotSubscribed;
    all().push_back({*link, family, std::string(apn), {{handle, client}}});
    link_open(*link, family);
    return std::nullopt;
}

// Calls that are already up stay.
void give_only(std::optional<wds_ip_family> family) { only_family = family; }

std::vector<Call> stop_calls(std::uint32_t handle) {
    // With the holders {1: kAtParser, 2: 7}, stopping handle 2 ends the call, as only the parser
    // is left. Stopping 1 does not, since client 7 still holds it. The test for the handle itself
    // keeps a stop with a foreign handle from ending calls that only the parser holds.
    std::vector<Call> ended = end_calls([=](const Call& call) {
        const bool last = std::ranges::all_of(call.holders, [=](const auto& holder) {
            return holder.first == handle || holder.second == kAtParser;
        });
        return last && call.holders.contains(handle);
    });
    // Calls that go on lose just this holder.
    for (Call& call : all()) call.holders.erase(handle);
    return ended;
}

void drop_calls(const std::function<bool(const Call& call)>& which, std::uint16_t code) {
    // The listener gets copies of calls that are already out of the list, so it may start or stop
    // calls itself.
    for (const Call& call : end_calls(which)) {
        if (listener()) listener()(call, code);
    }
}

void on_call_dropped(std::function<void(const Call& call, std::uint16_t code)> dropped) {
    listener() = std::move(dropped);
}

const std::vector<Call>& calls() { return all(); }

const Call* find_call(const std::function<bool(const Call& call)>& which) {
    // The pointer holds only until the list of calls changes.
    const auto found = std::ranges::find_if(all(), which);
    return found == all().end() ? nullptr : &*found;
}

}  // namespace modem

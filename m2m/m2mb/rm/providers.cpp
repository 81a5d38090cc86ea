// Families that a module provides in the firmware's place. The provider knows each client that asks
// by an id of its own.
#include <optional>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/clients.h"

namespace {

using Client = M2MB_RM_CLIENT_T;
using Pair = M2MB_RM_PAIR_T;

constexpr std::uint32_t kIndication = 3;
constexpr std::uint32_t kCallOfFirmware = 1;
constexpr std::uint32_t kNoId = 1;

std::uint32_t word(const Client* client) { return reinterpret_cast<std::uint32_t>(client); }

// Any number may be an id.
std::optional<std::uint32_t> find_id(const Client& provider, std::uint32_t family,
                                     const Client* asker) {
    const m2mb::Lock lock(rm::clients_mutex);
    const Pair* pair = rm::find_pair(provider.families[family].askers, &Pair::one, word(asker));
    return pair != nullptr ? std::optional(pair->other) : std::nullopt;
}

std::uint32_t find_asker(const Client& provider, std::uint32_t family, std::uint32_t id) {
    const m2mb::Lock lock(rm::clients_mutex);
    const Pair* pair = rm::find_pair(provider.families[family].askers, &Pair::other, id);
    return pair != nullptr ? pair->one : 0;
}

std::uint32_t ask_for_id(const Client& provider) {
    M2MB_RESPONSE_T response{};
    response.size = sizeof response;
    m2mb_data record{};
    record.size = sizeof record;
    record.client = kCallOfFirmware;
    record.target = word(&provider);
    record.response = &response;
    return _m2mb_rm_indSend(record) == M2MB_RESULT_SUCCESS ? response.word : kNoId;
}

std::uint32_t id_of(Client& provider, std::uint32_t family, const Client* asker) {
    if (const auto known = find_id(provider, family, asker)) return *known;
    const std::uint32_t id = ask_for_id(provider);
    const m2mb::Lock lock(rm::clients_mutex);
    rm::add_pair(&provider.families[family].askers, {word(asker), id});
    return id;
}

}  // namespace

namespace rm {

std::int32_t forward(m2mb_data record, Client* caller, Client* provider) {
    if (caller == provider) {
        record.client = kIndication;
        record.target = find_asker(*provider, record.family, record.target);
        return _m2mb_rm_indSend(record);
    }
    // The provider may end while it is asked.
    if (!hold(provider, &Client::events)) return M2MB_REQIND_NO_CLIENT;
    record.client = id_of(*provider, record.family, caller);
    record.target = word(provider);
    const std::int32_t result = _m2mb_rm_indSend(record);
    let_go(provider, &Client::events);
    return result;
}

}  // namespace rm

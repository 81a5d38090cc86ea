/*
 * Lets modules and the firmware start and stop the shared DNS client, choose its servers and
 * time-out, and look names up. Look-ups by address structure meet in `resolve_on`, which checks
 * the arguments and passes them on to `dnsc_reshost`. Changes to the server rows run under
 * `net::kDnsLock`, and `kServers` and `kGuests` note who holds each server by its id. A server
 * leaves its row once neither table has an owner for it, or when a guest has to make room.
 * Look-ups need a started client; `dns_resolve` brings its own start and stop.
 */
#include "dataservices/netservice/dns/dxi_dns.h"

#include <algorithm>

#include "core/kernel/dxi/module_access.h"
#include "core/services/msg/msg.h"
#include "dataservices/netservice/dns/client.h"

using namespace dns;

namespace {

constexpr std::uint32_t kShortestTimeoutMs = 500;

// Under the lock. Null for another interface, and while the client is stopped.
Row* row_named(const char* interface) {
    // The pointer leads into the client's own rows, so it is good only while the lock under which
    // `client` was tested is held.
    const auto row = row_of(interface);
    return row && client != nullptr ? &client->rows[*row] : nullptr;
}

// Declared ahead because both tables below are built with it, while its body asks both tables for
// owners.
void remove_unused(std::uint32_t id);

// A server stays as long as one of those who have added it: each module, and the firmware as one.
constexpr dxi::Owned kServers{remove_unused};

// The same, but until another one wants its place: the firmware's of a call that has ended, and a
// module's that names no interface while the first call has taken another one than the first.
constexpr dxi::Owned kGuests{remove_unused};

// Does nothing while either table knows an owner, so it may follow a give-up without a further
// test. Callers such as `hold` already have the lock, so it must be one that the same task can
// take again.
void remove_unused(std::uint32_t id) {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr || kServers.owner(id) || kGuests.owner(id)) return;
    // The id does not tell the row, so all of them are searched.
    for (Row& row : client->rows) {
        for (auto& slot : row.slots) {
            if (slot && slot->id == id) slot.reset();
        }
    }
}

// Under the lock. False without memory to note it.
bool hold(std::uint32_t id, const dxi::Owned& as) {
    if (as.is_own(id) || as.adopt(id)) return true;
    // A server just added would stay without an owner here, so it goes; one that somebody else
    // holds survives this call.
    remove_unused(id);
    return false;
}

// Under the lock. What the caller has added for an earlier call gives its place to the servers of
// the present one, unless others hold it too.
void replace_own(Row& row, sock::Family family, unsigned wanted) {
    // The row's distance from the start of the table is its interface's index: the third row
    // belongs to `kInterfaces[2]`.
    const net_if* link = net_if_find_by_name(kInterfaces[&row - client->rows.data()]);
    if (link == nullptr) return;
    const std::uint32_t now = net_cticks();
    for (unsigned slot = 0; slot < DNS_SLOTS; ++slot) {
        const auto server = row.slots[slot];
        if (!server) continue;
        // With any slot allowed, fullness is asked again for each slot, so once one old server has
        // gone and the family has room, the others stay. With slot 2 wanted, only the server in
        // slot 2 is in the way.
        const bool is_in_the_way = wanted == kAnySlot
                                       ? server->address.family == family && row.is_full(family)
                                       : slot == wanted;
        // Compares ages instead of times, so a counter that has wrapped does no harm: added at
        // 0xFFFFFFF0 and asked at 5, a server is 21 ticks old; a link that changed at 0 is 5 old,
        // so the server is from before the change.
        const bool is_old = now - server->added > now - link->mib.ifLastChange;
        if (is_in_the_way && is_old && kServers.give_up(server->id)) remove_unused(server->id);
    }
}

// Under the lock. The oldest guest gives its place to another server of its family, but a module's
// not to another module's guest.
void make_room(Row& row, sock::Family family, const dxi::Owned& as) {
    if (!row.is_full(family)) return;
    // An owner in `kServers` protects a server whatever `kGuests` says. If the newcomer is itself
    // a guest, the guest of another module is protected too, but not one of owner 0.
    const auto stays = [&](std::uint32_t id) {
        return kServers.owner(id) ||
               (&as == &kGuests && kGuests.owner(id).value_or(0) != 0 && !kGuests.is_own(id));
    };
    std::optional<Server>* oldest = nullptr;
    for (auto& slot : row.slots) {
        if (!slot || slot->address.family != family || stays(slot->id)) continue;
        // Takes the smallest id for the oldest, which relies on ids being given out in rising
        // order.
        if (oldest == nullptr || slot->id < (*oldest)->id) oldest = &slot;
    }
    if (oldest == nullptr) return;
    // The guest may be somebody else's, hence `forget` and not `give_up`, which ends the caller's
    // own hold.
    kGuests.forget((*oldest)->id);
    oldest->reset();
}

// Returns early for an address already in the row; otherwise it clears old servers away, picks a
// slot, adds, and notes the hold in `as`. The lock covers all steps, so the slot picked is still
// free when `dnsc_add_server` gets it.
int add_server(const char* text, unsigned slot, const char* interface, const dxi::Owned& as) {
    if (text == nullptr || !row_of(interface)) return kFailed;
    const net::Locked locked(net::kDnsLock);
    Row* const row = row_named(interface);
    // Text that is no address pushes nobody out.
    if (const auto address = parse_address(text); row != nullptr && address) {
        // Whoever adds what others have added keeps it when they delete it, also in a full row.
        if (const auto known = row->slot_of(*address)) {
            // The new time makes it a server of the present call, so `replace_own` will not take
            // it for an old one.
            row->slots[*known]->added = net_cticks();
            return hold(row->slots[*known]->id, as) ? kAlreadyThere : kFailed;
        }
        replace_own(*row, address->family, slot);
        make_room(*row, address->family, as);
    }
    if (row == nullptr || row->servers() == DNS_SLOTS) {
        MSG(kMsgHigh,
            "DXI DNSC add server : dnscstatep not initialized or max servers limit on iface "
            "reached");
        return kFailed;
    }
    // The row has an empty slot after the test above, so the search finds one: with 0 and 1 taken,
    // it gives 2.
    if (slot == kAnySlot) {
        slot = std::ranges::find_if(row->slots, [](const auto& one) { return !one; }) -
               row->slots.begin();
    }
    // Still taken means that `replace_own` and `make_room` have let its server stay.
    if (slot < DNS_SLOTS && row->slots[slot]) {
        MSG(kMsgHigh, "DXI DNSC add server : Max server limit reached");
        return kFailed;
    }
    const int result = dnsc_add_server(text, slot, *row_of(interface));
    // The slot has an id to hold only after a success, so `result` is tested first.
    return result == 0 && !hold(row->slots[slot]->id, as) ? kFailed : result;
}

// The calling module's guests on other interfaces than the first.
template <typename Matches>
void remove_guests(Matches matches) {
    const net::Locked locked(net::kDnsLock);
    // A stopped client ends the loop before its first step.
    for (unsigned row = 1; client != nullptr && row < kRows; ++row) {
        for (unsigned slot = 0; slot < DNS_SLOTS; ++slot) {
            const auto server = client->rows[row].slots[slot];
            if (!server || !matches(row, slot)) continue;
            if (kGuests.give_up(server->id)) remove_unused(server->id);
        }
    }
}

// A time-out counts for who has set it: each module, and the firmware as one.
constexpr dxi::Owned kTimeouts{[](std::uint32_t) {}};

// `address->family` is input and must be set before the call, since it chooses between the two
// kinds of record. The structure is overwritten only on success.
int resolve_on(const char* name, dxi_ip_address* address, std::optional<unsigned> row,
               const Servers& servers) {
    if (name == nullptr || *name == '\0' || address == nullptr || !row) return kFailed;
    if (address->family != sock::kInet && address->family != sock::kInet6) return kFailed;
    if (client == nullptr) {
        MSG(kMsgHigh, "DXI DNSC reshost : DNSC not started");
        return kFailed;
    }
    return dnsc_reshost(name, address, address->family == sock::kInet ? kA : kAaaa, nullptr, *row,
                        servers);
}

}  // namespace

// The time-out itself serves as the id in `kTimeouts`, so the newest id is the value in
// milliseconds; 2000 holds for a caller that has set none.
std::uint32_t dns::timeout_of_caller_ms() { return kTimeouts.newest().value_or(2000); }

int dxi_Net_DNSc_Is_Started() { return client != nullptr; }

int dxi_Net_DNSc_Command(int command) {
    if (command == kStart) return dnsc_start();
    if (command == kStop) return dnsc_stop();
    MSG(kMsgHigh, "DXI DNSC command : Bad parameter");
    return kFailed;
}

int dxi_Net_DNSc_Reshost(const char* name, dxi_ip_address* address) {
    return resolve_on(name, address, row_for_any(), {});
}

int dxi_Net_DNSc_Reshost_on_iface(const char* name, dxi_ip_address* address,
                                  const char* interface) {
    return resolve_on(name, address, row_of(interface), {});
}

int dns_resolve(const char* name, dxi_ip_address* address, const char* interface,
                const Servers& servers) {
    if (dnsc_start() != 0) return kFailed;
    const int result = resolve_on(name, address, row_of(interface), servers);
    // Also after a failed look-up, so that each successful start here is matched by one stop.
    dnsc_stop();
    return result;
}

// An entry's place is its slot number, and empty slots become zeroed entries: with only slot 2
// filled, entries 0, 1 and 3 have family 0.
int dxi_Net_DNSc_Get_Server_List_on_iface(dxi_ip_address* list, unsigned row) {
    const net::Locked locked(net::kDnsLock);
    if (list == nullptr || row >= kRows || client == nullptr) return kFailed;
    for (const auto& slot : client->rows[row].slots) {
        *list = {};
        if (slot) {
            list->family = slot->address.family;
            std::ranges::copy(slot->address.bytes, list->address);
        }
        ++list;
    }
    return 0;
}

int dxi_Net_DNSc_Add_Server(const char* address, unsigned slot) {
    // Asked once, so that removing and adding go by the same row.
    const unsigned first = first_row();
    // If the caller's guests sit on row 2 and the first call is now on row 1, those on row 2 go
    // before the new one is added.
    remove_guests([=](unsigned row, unsigned) { return row != first; });
    if (first == 0) return dxi_Net_DNSc_Add_Server_on_iface(address, slot, kInterfaces[0]);
    const int result = add_server(address, slot, kInterfaces[first], kGuests);
    const bool is_there = result == 0 || result == kAlreadyThere;
    // When the first call's row does not take it, row 0 is tried, with the server still only a
    // guest.
    return is_there ? result : add_server(address, slot, kInterfaces[0], kGuests);
}

int dxi_Net_DNSc_Add_Server_on_iface(const char* address, unsigned slot, const char* interface) {
    return add_server(address, slot, interface, kServers);
}

int dxi_Net_DNSc_Del_Server(unsigned slot) {
    remove_guests([=](unsigned, unsigned place) { return place == slot; });
    return dxi_Net_DNSc_Del_Server_on_iface(slot, kInterfaces[0]);
}

// Gives 0 for an empty slot too, and for a server that stays because others hold it.
int dxi_Net_DNSc_Del_Server_on_iface(unsigned slot, const char* interface) {
    const net::Locked locked(net::kDnsLock);
    Row* row = row_named(interface);
    if (row == nullptr || slot >= DNS_SLOTS) return kFailed;
    if (auto& server = row->slots[slot]) {
        const std::uint32_t id = server->id;
        kServers.give_up(id);
        kGuests.give_up(id);
        remove_unused(id);
    }
    return 0;
}

// Turns the caller's hold into a guest's: the server goes on being asked, but `make_room` may now
// take its slot. If the new hold cannot be noted, `hold` removes the server.
void dns_leave_server(const char* address, const char* interface) {
    const net::Locked locked(net::kDnsLock);
    Row* const row = row_named(interface);
    const auto known = parse_address(address);
    if (const auto slot = row != nullptr && known ? row->slot_of(*known) : std::nullopt) {
        const std::uint32_t id = row->slots[*slot]->id;
        if (kServers.give_up(id)) hold(id, kGuests);
    }
}

int dxi_gethostbyname(const char* name, dxi_hostent* entry) {
    return dxi_gethostbyname2(name, sock::kInet, entry);
}

// Every failed look-up becomes `kFailed`, so a time-out and an unknown name look the same to the
// caller.
int dxi_gethostbyname2(const char* name, int family, dxi_hostent* entry) {
    if (name == nullptr || entry == nullptr) return kBadParameter;
    if (family != sock::kInet && family != sock::kInet6) return kBadParameter;
    if (client == nullptr) return kNotStarted;
    return dns_gethostbyname2(name, family, entry) != nullptr ? 0 : kFailed;
}

int dxi_Net_DNSc_Get_Server_Index(const char* address, std::uint32_t* slot, const char* interface) {
    if (address == nullptr || slot == nullptr || !row_of(interface)) return kBadParameter;
    const auto wanted = parse_address(address);
    if (!wanted) return kBadAddress;
    const net::Locked locked(net::kDnsLock);
    const Row* row = row_named(interface);
    if (row == nullptr) return kFailed;
    auto found = row->slot_of(*wanted);
    // Who has added it without an interface asks for the first one's.
    for (unsigned i = 1; !found && row == &client->rows[0] && i < kRows; ++i) {
        const auto guest = client->rows[i].slot_of(*wanted);
        // A guest that the caller added to slot 1 of another row is thus found as 1 under the
        // first interface's name; other modules' guests are passed over.
        if (guest && kGuests.is_own(client->rows[i].slots[*guest]->id)) found = guest;
    }
    if (!found) return kFailed;
    *slot = *found;
    return 0;
}

int dxi_Net_DNSc_Set_Client_Timeout(std::uint32_t ms) {
    if (ms < kShortestTimeoutMs || ms > UINT16_MAX) {
        MSG(kMsgHigh, "DXI DNSC set client timeout failed: Out of Range\n");
        return kFailed;
    }
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr) return kFailed;
    // The earlier value goes first, so that one is left per owner: setting 1000 and then 3000
    // leaves 3000.
    if (const auto last = kTimeouts.newest()) kTimeouts.give_up(*last);
    if (!kTimeouts.adopt(ms)) return kFailed;
    MSG(kMsgHigh, "DXI DNSC set client timeout to %d msec", static_cast<int>(ms));
    return 0;
}

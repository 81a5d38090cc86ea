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
    const auto row = row_of(interface);
    return row && client != nullptr ? &client->rows[*row] : nullptr;
}

void remove_unused(std::uint32_t id);

// A server stays as long as one of those who have added it: each module, and the firmware as one.
constexpr dxi::Owned kServers{remove_unused};

void remove_unused(std::uint32_t id) {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr || kServers.owner(id)) return;
    for (Row& row : client->rows) {
        for (auto& slot : row.slots) {
            if (slot && slot->id == id && !slot->is_left) slot.reset();
        }
    }
}

// Under the lock. False without memory to note it.
bool hold(std::uint32_t id) {
    if (kServers.is_own(id) || kServers.adopt(id)) return true;
    remove_unused(id);
    return false;
}

// Under the lock. A server that nobody holds any more gives its place to another of its family.
void make_room(Row& row, sock::Family family) {
    if (!row.is_full(family)) return;
    for (auto& slot : row.slots) {
        const bool is_of_family = slot && slot->address.family == family;
        if (is_of_family && !kServers.owner(slot->id)) return slot.reset();
    }
}

// A time-out counts for who has set it: each module, and the firmware as one.
constexpr dxi::Owned kTimeouts{[](std::uint32_t) {}};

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

// Who has named a server once does so no more when an outage has moved the first call.
unsigned dns::row_for_any() {
    const unsigned first = first_row();
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr) return kUnnamed;
    const auto& rows = client->rows;
    const auto is_held = [](const auto& slot) { return slot && kServers.owner(slot->id); };
    if (std::ranges::any_of(rows[first].slots, is_held)) return kUnnamed + first;
    const auto other =
        std::ranges::find_if(rows, [](const Row& row) { return row.servers() != 0; });
    return kUnnamed + (other != rows.end() ? other - rows.begin() : 0);
}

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
    dnsc_stop();
    return result;
}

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
    return dxi_Net_DNSc_Add_Server_on_iface(address, slot, kInterfaces[first_row()]);
}

int dxi_Net_DNSc_Add_Server_on_iface(const char* text, unsigned slot, const char* interface) {
    if (text == nullptr || !row_of(interface)) return kFailed;
    const net::Locked locked(net::kDnsLock);
    Row* const row = row_named(interface);
    if (const auto address = parse_address(text); row != nullptr && address) {
        // Whoever adds what others have added keeps it when they delete it, also in a full row.
        if (const auto known = row->slot_of(*address)) {
            return hold(row->slots[*known]->id) ? kAlreadyThere : kFailed;
        }
        make_room(*row, address->family);
    }
    if (row == nullptr || row->servers() == DNS_SLOTS) {
        MSG(kMsgHigh,
            "DXI DNSC add server : dnscstatep not initialized or max servers limit on iface "
            "reached");
        return kFailed;
    }
    if (slot == kAnySlot) {
        slot = std::ranges::find_if(row->slots, [](const auto& one) { return !one; }) -
               row->slots.begin();
    }
    if (slot < DNS_SLOTS && row->slots[slot]) {
        MSG(kMsgHigh, "DXI DNSC add server : Max server limit reached");
        return kFailed;
    }
    const int result = dnsc_add_server(text, slot, *row_of(interface));
    return result == 0 && !hold(row->slots[slot]->id) ? kFailed : result;
}

int dxi_Net_DNSc_Del_Server(unsigned slot) {
    const net::Locked locked(net::kDnsLock);
    const char* interface = kInterfaces[0];
    for (unsigned row = 0; client != nullptr && slot < DNS_SLOTS && row < kRows; ++row) {
        const auto& server = client->rows[row].slots[slot];
        if (server && kServers.is_own(server->id)) interface = kInterfaces[row];
    }
    return dxi_Net_DNSc_Del_Server_on_iface(slot, interface);
}

int dxi_Net_DNSc_Del_Server_on_iface(unsigned slot, const char* interface) {
    const net::Locked locked(net::kDnsLock);
    Row* row = row_named(interface);
    if (row == nullptr || slot >= DNS_SLOTS) return kFailed;
    if (auto& server = row->slots[slot]) {
        const std::uint32_t id = server->id;
        kServers.give_up(id);
        if (dxi_calling_module() == 0) server->is_left = false;
        remove_unused(id);
    }
    return 0;
}

void dns_leave_server(const char* address, const char* interface) {
    const net::Locked locked(net::kDnsLock);
    Row* const row = row_named(interface);
    const auto known = parse_address(address);
    if (const auto slot = row != nullptr && known ? row->slot_of(*known) : std::nullopt) {
        Server& server = *row->slots[*slot];
        server.is_left |= kServers.give_up(server.id);
    }
}

int dxi_gethostbyname(const char* name, dxi_hostent* entry) {
    return dxi_gethostbyname2(name, sock::kInet, entry);
}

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
    const auto found = row != nullptr ? row->slot_of(*wanted) : std::nullopt;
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
    if (const auto last = kTimeouts.newest()) kTimeouts.give_up(*last);
    if (!kTimeouts.adopt(ms)) return kFailed;
    MSG(kMsgHigh, "DXI DNSC set client timeout to %d msec", static_cast<int>(ms));
    return 0;
}

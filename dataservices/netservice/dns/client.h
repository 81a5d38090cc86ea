// The client's state, and what the files of this folder share. Under the DNS lock, which may be
// taken with the stack lock held, but never the other way round.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <utility>

#include "dataservices/netservice/dns/dns.h"

namespace dns {

struct Server {
    sock::Address address;
    std::uint32_t scope;      // of a link-local address: its interface, counted from 1
    std::uint32_t id = 0;     // by which its users hold it
    std::uint32_t added = 0;  // when, the last time
};

struct Row {
    dns_record* records;  // the newest first
    std::array<std::optional<Server>, DNS_SLOTS> slots;

    unsigned servers() const;
    bool is_full(sock::Family family) const;  // no further server of it is taken
    std::optional<unsigned> slot_of(const sock::Address& address) const;
};

struct Client {
    std::array<Row, kRows> rows;
    Texts texts;  // of the last TXT answer
    Server update_server;
};

inline constexpr const char* kInterfaces[kRows] = {"rmnet_data0", "rmnet_data1", "rmnet_data2",
                                                   "rmnet_data3"};

extern Client* client;  // null while it is stopped
extern dns_statistics stats;

// ---- client.cpp

std::optional<unsigned> row_of(const char* interface);
std::uint32_t scope_of(unsigned row);
std::optional<sock::Address> parse_address(const char* text);  // up to a "%"
std::uint32_t timeout_of_caller_ms();
bool is_unicast(const sock::Address& address);

template <typename Matches>
void remove_records(Row& row, Matches matches) {
    for (dns_record** link = &row.records; *link != nullptr;) {
        matches(**link) ? net_free(std::exchange(*link, (*link)->next))
                        : void(link = &(*link)->next);
    }
}

// ---- queries.cpp. These take the lock themselves.

inline constexpr std::uint32_t kUpdateWaitMs = 10'000;

int dns_upcall(net_pkt* packet, const udp_pseudo_header& header);
void wake_waiters();  // under the lock
bool has_servers(unsigned row, const Servers& servers);
unsigned first_row();  // of the interface that a socket without an address takes
// For a look-up that names no interface: that row, or while it has no servers another one that has
// some, with `kUnnamed`.
unsigned row_for_any();
int query(const char* name, Type type, dns_record* out, unsigned row, const Servers& servers);
int query_once(const char* name, Type type, dns_record* out, unsigned row, unsigned attempt,
               const Servers& servers);  // does not wait

// ---- messages.cpp

inline constexpr std::uint32_t kMessageSize = 512;

bool same_name(const char* a, const char* b);
// False when it does not fit. An update's record has the name of the zone.
bool write_query(ByteWriter& out, const dns_record& record, const Update* update);
std::uint16_t id_of(std::span<const std::uint8_t> message);
bool is_response_to(std::span<const std::uint8_t> message, const dns_record& record);
// Fills the record, and the texts if it asks for any, unless there is a fault.
Fault read_response(std::span<const std::uint8_t> message, dns_record& record, Texts& texts);

}  // namespace dns

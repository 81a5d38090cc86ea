// The DNS client. A query is sent from the task that asks and answered in `netmain`; the answer
// stays as a record until its time to live is over. Clients use dxi_dns.h.
//
// The way through this folder: requests.cpp and dxi_dns.cpp check arguments; lookups.cpp has the
// kinds of question; queries.cpp sends, waits and receives, with messages.cpp for the bytes;
// client.cpp keeps servers and records. A row is one of the four data interfaces.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/netservice/dns/servers.h"
#include "dataservices/netservice/udp/udp.h"

namespace dns {

inline constexpr unsigned kRows = 4;
// Added to a row whose servers are to be asked over the interface that a socket without an address
// takes, as their caller names none.
inline constexpr unsigned kUnnamed = kRows;

enum Type : std::uint16_t {
    kA = 1,
    kNs = 2,
    kCname = 5,
    kSoa = 6,
    kPtr = 12,
    kTxt = 16,
    kAaaa = 28,
    kOpt = 41,         // of no name: says how long an answer may be
    kUpdate = 0xFFFF,  // no type of the wire: the record of a dynamic update
};

enum class Fault : std::uint8_t {
    kNone = 0,
    kNotAResponse = 2,
    kWrongOpcode = 3,
    kNoAnswer = 4,
    kServerError = 5,
    kWrongClass = 6,
    kBadAddressSize = 7,
    kMalformed = 8,
    kCut = 9,  // before any address
};

// Of a record: this, or the response code.
inline constexpr std::uint8_t kAnswered = 0;
inline constexpr std::uint8_t kFormatError = 1, kServerFailure = 2, kNameError = 3;
inline constexpr std::uint8_t kNotImplemented = 4, kRefused = 5;
inline constexpr std::uint8_t kNoData = 254;  // the name has no record of that type
inline constexpr std::uint8_t kPending = 255;

// A time to live of 0 deletes the address; an address of zeros all of its family.
struct Update {
    char name[kNameSize];
    sock::Address address;
    std::uint32_t ttl_s;
};

// The strings of a TXT answer, as on the wire: each behind a byte with its length.
struct Texts {
    std::uint32_t count, size;
    std::uint8_t bytes[512];
};

}  // namespace dns

struct dns_record {
    dns_record* next;
    std::uint64_t expiry;         // `net::long_ticks`, as the next
    std::uint64_t awaited_until;  // a task will look at it until then
    bool has_waiter;              // which sleeps until it is answered
    bool wants_more;              // asked for a long answer, as a short one was cut
    bool is_resumed;              // another look-up goes on with it
    std::uint16_t attempt, port, id;
    std::uint8_t servers, refusals;  // how many there are, and a bit for each that has refused
    std::uint32_t count4, count6;
    ip_addr addresses4[dns::kMostAddresses];
    ip6_addr addresses6[dns::kMostAddresses];
    dns::Fault fault;
    std::uint8_t status;
    dns::Type type;
    char name[dns::kNameSize];
    char canonical[dns::kNameSize];  // the owner of the first answer; for PTR its target
    sock::Address authority;         // from the additional section; zeros without one
    // Set while the record is still pending: what came was of no use.
    std::optional<sock::Address> answered_by;
    std::array<sock::Address, DNS_SLOTS> asked;  // each server at its place
};

struct dns_statistics {
    std::uint32_t errors, queries, replies, answers, retries, updates;
};
static_assert(sizeof(dns_statistics) == 24);

// ---- The client's life. Starts are counted; the stack's start-up makes the first.

int dnsc_start();  // 0 or -1
int dnsc_stop();
// 0, -1, `kAlreadyThere`, `kBadAddress`, `kNoScope` or `kFamilyFull`. The server stays until the
// client's end, unless somebody deletes it.
int dnsc_add_server(const char* address, unsigned slot, unsigned row);
// The caller needs its server no longer. It is still asked, until another one wants its place.
void dns_leave_server(const char* address, const char* interface);
void dns_flush();
void dns_stats_get(dns_statistics* out);
void dns_stats_reset();

// ---- Questions. They wait, so they are not for `netmain`, nor for whoever holds the stack lock.

bool dns_validate_hostname(const char* name);

// 0, `kNoSuchName`, `kNoRecord`, `kTimeout` or `kNoServer`. `out`, if given, gets a copy of the
// record when there is one.
int dns_query(const char* name, dns::Type type, const dns::Update* update, unsigned row,
              dns_record* out = nullptr);
// The same for a name that may end with a dot; without client or server it gives `kNoSuchName`.
// Addresses that have not answered lately come last.
int in46_reshost(const char* name, dns::Type type, dns_record* out, unsigned row,
                 const dns::Servers& servers = {});
// Does not wait: unless the answer is at hand it sends one query and gives `kTimeout`. The attempt
// chooses the server, in turn. It takes any name whose labels have 1 to 63 bytes, as a host behind
// the module may ask for what is no host name.
int in46_reshost_nowait(const char* name, dns::Type type, dns_record* out, unsigned row,
                        unsigned attempt = 0, const dns::Servers& servers = {});
// Sends nothing: a copy of the newest record, whatever its status. False when there is none. Once
// it has been seen, the answer to a question that did not wait makes room for others.
bool dns_find(const char* name, dns::Type type, dns_record* out, unsigned row,
              const dns::Servers& servers = {});
std::uint32_t dns_seconds_left(const dns_record& record);  // for which the answer holds

// The first address, for `kA` or `kAaaa`, and for how many seconds it holds (may be null).
int dnsc_reshost(const char* name, dxi_ip_address* address, dns::Type type, std::uint32_t* ttl_s,
                 unsigned row, const dns::Servers& servers = {});

// The entry; null without an address.
dxi_hostent* dns_gethostbyname(const char* name, dxi_hostent* entry);
dxi_hostent* dns_gethostbyname2(const char* name, int family, dxi_hostent* entry);
// These ask on row 0.
int dns_gettxt(const char* name, dns::Texts* out);
int dns_reverse(const char* dotted_address, char (&name)[dns::kNameSize]);
int dns_update(const char* name, const sock::Address& address, std::uint32_t ttl_s);

// ---- For the stack's table of hooks

bool dns_port_in_use(std::uint16_t local_port);
bool dns_cleanup();  // whether records are left
extern const kron_dxi_handler dxi_dns_dispatch;

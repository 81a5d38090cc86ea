// A query's way: a record, a datagram to one server after the other, and the response.
#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include "core/services/msg/msg.h"
#include "dataservices/netservice/dns/client.h"
#include "dataservices/netservice/socket/transport.h"

namespace dns {
namespace {

constexpr std::uint16_t kServerPort = 53;
constexpr std::uint32_t kShortestResponse = 12;  // a header, which refuses
constexpr std::uint8_t kLastCommonCode = 5;
constexpr unsigned kMostRecords = 64;  // in a row; then the oldest answer makes room
constexpr std::uint64_t kTimeToLook = net::kTicksPerSecond;
// For an answer that comes when nobody waits for it any more: the next caller finds it.
constexpr std::uint64_t kTimeForLate = 30 * net::kTicksPerSecond;
constexpr unsigned kRounds = 2;          // a datagram may be lost
constexpr unsigned kFewestAttempts = 4;  // some networks need five seconds for an answer
constexpr unsigned kLastWaits = 3;       // so that there each datagram has that time

constexpr bool is_for_update(Type type) { return type == kUpdate || type == kSoa; }

// None when the last server has been taken away meanwhile, as where the network goes.
constexpr unsigned attempts_with(unsigned servers, Type type) {
    if (servers == 0 || is_for_update(type)) return servers;
    return std::max(kRounds * servers, kFewestAttempts);
}

// The last wait is longer, and for all servers.
bool is_last_wait(const dns_record& asked) {
    return asked.has_waiter && asked.attempt + 1u >= attempts_with(asked.servers, asked.type);
}

sock::Sleepers g_waiters;

template <typename Matches>
dns_record* find_record(unsigned row, Matches matches) {
    dns_record* record = client != nullptr && row < kRows ? client->rows[row].records : nullptr;
    while (record != nullptr && !matches(*record)) record = record->next;
    return record;
}

// Each network may know a name by another address. So an answer counts only as long as who gave it
// is among the servers to ask: the caller's own, or else the row's.
bool is_asked(unsigned row, const Servers& own, const sock::Address& server) {
    if (own.empty()) return client->rows[row].slot_of(server).has_value();
    return std::ranges::count(own.all(), server) != 0;
}

dns_record* find_by_name(unsigned row, const char* name, Type type, const Servers& own) {
    const std::uint64_t now = net::long_ticks();
    return find_record(row, [&](const dns_record& one) {
        return one.type == type && now < one.expiry &&
               (!one.answered_by || is_asked(row, own, *one.answered_by)) &&
               (same_name(one.name, name) || (type != kPtr && same_name(one.canonical, name)));
    });
}

dns_record* find_by_id(unsigned row, std::uint16_t id, std::uint16_t port) {
    return find_record(row,
                       [&](const dns_record& one) { return one.id == id && one.port == port; });
}

bool make_room(Row& row) {
    const std::uint64_t now = net::long_ticks();
    unsigned count = 0;
    const dns_record* oldest = nullptr;
    for (const dns_record* one = row.records; one != nullptr; one = one->next, ++count) {
        const bool is_late = one->status == kPending && !one->has_waiter && now >= one->expiry;
        if (now >= one->awaited_until || is_late) oldest = one;
    }
    if (count < kMostRecords) return true;
    remove_records(row, [&](const dns_record& one) { return &one == oldest; });
    return oldest != nullptr;
}

bool has_call(const net_if* iface, sock::Family family) {
    if (iface->index() >= net::kRmnetInterfaces) return false;
    if (family == sock::kInet) return iface->address != 0;
    const ip6_inaddr* own = iface->ipv6.addresses[net::kGlobalSlot];
    return own != nullptr && !own->address.is_unspecified();
}

std::optional<std::uint16_t> draw_port() {
    const net::Locked locked;
    return sock::draw_port([](std::uint16_t port) { return !udp_port_in_use(port); });
}

// One call's question. It holds the lock but for sending and waiting, and finds its record anew
// after each: a flush or a stop may have freed it.
class Query {
  public:
    Query(const char* name, Type type, const Update* update, unsigned row,
          const Servers& servers = {})
        : name_(name),
          type_(type),
          update_(update),
          row_(row < kUnnamed ? row : row - kUnnamed),
          is_named_(row < kUnnamed),
          own_(servers),
          port_(draw_port()),
          locked_(net::kDnsLock) {}

    int run(bool waits, dns_record* out, unsigned attempt = 0) {
        if (client == nullptr || row_ >= kRows || servers() == 0) return kNoServer;
        if (waits && !dns_validate_hostname(name_)) {
            MSG(kMsgHigh, "Not valid hostname \n");
            return kNoSuchName;
        }
        if (const dns_record* known =
                update_ == nullptr ? find_by_name(row_, name_, type_, own_) : nullptr) {
            if (known->status == kAnswered) return result_of(*known, out);
            const bool was_refused = known->status > kLastCommonCode && known->status != kNoData;
            if (known->status == kPending ? known->answered_by.has_value() : was_refused) {
                return kTimeout;
            }
        }
        const bool is_new = attempt == 0;
        if (!take_up(is_new) && !create()) return kNoRecord;
        record()->has_waiter = waits;
        record()->attempt = attempt;
        if (is_new) {
            record()->refusals = 0;
            record()->wants_more = false;
        }
        if (waits) return ask_servers(out);
        send();
        return kTimeout;
    }

  private:
    dns_record* record() const { return find_by_id(row_, id_, *port_); }
    bool is_pending() const { return record() != nullptr && record()->status == kPending; }
    unsigned servers() const {
        if (update_ != nullptr) return 1;
        return own_.empty() ? client->rows[row_].servers() : own_.all().size();
    }

    unsigned attempts() const { return attempts_with(servers(), type_); }
    std::uint64_t attempt_ticks(const dns_record& asked) const {
        if (is_for_update(type_)) return net::ticks_of_ms(kUpdateWaitMs / std::max(servers(), 1u));
        return net::ticks_of_ms(timeout_of_caller_ms() * (is_last_wait(asked) ? kLastWaits : 1));
    }

    static int result_of(const dns_record& record, dns_record* out) {
        if (out != nullptr) {
            *out = record;
            out->next = nullptr;
        }
        return record.status == kAnswered ? 0 : record.status == kPending ? kTimeout : kNoSuchName;
    }

    // A question that nobody waits for any more is asked again as it was: the answer to the first
    // datagram may still be on its way. But another look-up does so only once, as something on the
    // way may keep sending that port's datagrams to a server that is gone.
    bool take_up(bool is_new) {
        if (update_ != nullptr) return false;
        const std::uint64_t now = net::long_ticks();
        dns_record* const left = find_record(row_, [&](const dns_record& one) {
            return one.status == kPending && !one.has_waiter && !one.answered_by &&
                   now >= one.expiry && one.type == type_ && same_name(one.name, name_) &&
                   !(is_new && one.is_resumed);
        });
        if (left == nullptr) return false;
        left->is_resumed |= is_new;
        id_ = left->id;
        port_ = left->port;
        return true;
    }

    bool create() {
        Row& row = client->rows[row_];
        const auto id = sock::draw_free(1, UINT16_MAX, [&](std::uint16_t drawn) {
            return find_record(row_, [&](const dns_record& one) { return one.id == drawn; }) ==
                   nullptr;
        });
        if (!id || !port_ || std::strlen(name_) >= kNameSize - 1 || !make_room(row)) return false;
        void* memory = net_calloc(sizeof(dns_record));
        if (memory == nullptr) return false;
        auto* made = new (memory) dns_record();
        made->id = id_ = *id;
        made->port = *port_;
        made->type = type_;
        made->status = kPending;
        std::strcpy(made->name, name_);
        made->next = std::exchange(row.records, made);
        ++(update_ != nullptr ? stats.updates : stats.queries);
        return true;
    }

    Server server_of(unsigned attempt) const {
        if (update_ != nullptr) return client->update_server;
        if (!own_.empty()) return {own_.all()[attempt % servers()], scope_of(row_)};
        const auto& slots = client->rows[row_].slots;
        unsigned skipped = attempt % servers();
        return **std::ranges::find_if(slots,
                                      [&](const auto& slot) { return slot && skipped-- == 0; });
    }

    // Who names no interface takes the one that sockets take, and who names the first one does so
    // while that has no call.
    int interface_to(const sock::Address& server) const {
        const auto has_call = [&](const net_if* iface) {
            return dns::has_call(iface, server.family);
        };
        const int index = static_cast<int>(row_);
        const net::Locked locked;
        const bool is_own = is_named_ && (row_ != 0 || has_call(net_if_get_by_index(index)));
        if (is_own || !own_.empty()) return index;
        const net_if* first = net::first_interface(has_call);
        return first != nullptr ? first->index() : index;
    }

    bool send() {
        dns_record& asked = *record();
        asked.servers = servers();
        asked.expiry = net::long_ticks() + attempt_ticks(asked);
        asked.awaited_until = asked.expiry + (asked.has_waiter ? kTimeToLook : kTimeForLate);
        net::wake(net::Signal::kDnsTick);

        std::uint8_t message[kMessageSize];
        ByteWriter out(message);
        if (!write_query(out, asked, update_)) return false;
        const Server server = server_of(asked.attempt);
        asked.asked[asked.attempt % asked.servers] = server.address;
        const bool four = server.address.family == sock::kInet;

        const net::Unlocked unlocked(net::kDnsLock);
        net_pkt* packet = four ? udp_alloc(out.size()) : udp6_alloc(out.size());
        if (packet == nullptr) return true;  // as if it were lost on the way
        net_pkt_copy_in(packet, 0, message, out.size());
        const int interface = interface_to(server.address);
        if (!four) {
            return udp6_send_on_if(server.address.six(), server.scope, kServerPort, *port_, packet,
                                   interface) == 0;
        }
        packet->foreign_host = server.address.four();
        return udp_send_on_if(kServerPort, *port_, packet, interface) == 0;
    }

    // False when the caller is to end.
    bool wait() const {
        net_sig* signal = net::signal_of(net::Signal::kDnsAnswer);
        while (is_pending() && net::long_ticks() < record()->expiry) {
            const sock::Deadline deadline(record()->expiry - net::long_ticks());
            if (!g_waiters.sleep(signal, net::kDnsLock, deadline.left())) return false;
        }
        return true;
    }

    int ask_servers(dns_record* out) {
        for (;;) {
            const bool wanted_more = record()->wants_more;
            const bool goes_on = !send() || wait();
            if (!is_pending()) break;
            const bool was_cut = record()->wants_more != wanted_more;
            if (goes_on && was_cut && servers() != 0) continue;
            if (++record()->attempt >= attempts() || !goes_on) return give_up(out, goes_on);
            ++stats.retries;
        }
        if (record() == nullptr) return kTimeout;
        record()->awaited_until = 0;
        return result_of(*record(), out);
    }

    int give_up(dns_record* out, bool may_ask_again) {
        dns_record* asked = record();
        MSG(kMsgHigh, "####DNS#### retries %d servers %d e %d \n", asked->attempt, int(servers()),
            int{kTimeout});
        asked->has_waiter = false;
        asked->awaited_until = may_ask_again ? net::long_ticks() + kTimeForLate : 0;
        return result_of(*asked, out);
    }

    const char* const name_;
    const Type type_;
    const Update* const update_;
    const unsigned row_;
    const bool is_named_;
    const Servers& own_;                 // of the caller, which waits; empty: the row's are asked
    std::optional<std::uint16_t> port_;  // drawn before the lock is taken
    const net::Locked locked_;
    std::uint16_t id_ = 0;
};

bool was_asked(const dns_record& record, const sock::Address& sender) {
    return !sender.any() && std::ranges::count(record.asked, sender) != 0;
}

// This server does not serve us, but another one may know the name.
bool is_refusal(std::uint8_t code) {
    return code == kFormatError || code == kServerFailure || code == kNotImplemented ||
           code == kRefused;
}

unsigned place_of(const dns_record& record, const sock::Address& sender) {
    return std::ranges::find(record.asked, sender) - record.asked.begin();
}

// A server that refuses again says nothing new: another's answer may be lost, or on its way.
bool have_all_refused(dns_record& record, const sock::Address& sender) {
    record.refusals |= 1u << place_of(record, sender);
    return std::popcount(record.refusals) >= record.servers;
}

// The same server is asked again, at once, for all of it.
void take_cut(dns_record& record, const sock::Address& sender) {
    record.answered_by.reset();
    if (std::exchange(record.wants_more, true)) return;
    record.attempt = place_of(record, sender);
    record.expiry = net::long_ticks();
}

void take_refusal(dns_record& record, const sock::Address& sender) {
    const bool have_all = have_all_refused(record, sender), is_last = is_last_wait(record);
    // Unlike a refusal, a failure may pass: who waits has all asked again, but not at once.
    const bool may_pass = record.status == kServerFailure && record.has_waiter && !is_last;
    if (have_all && !may_pass) return;
    record.status = kPending;
    record.answered_by.reset();
    const bool is_its_turn = record.asked[record.attempt % record.servers] == sender;
    if (is_its_turn && !is_last && !have_all) record.expiry = net::long_ticks();
}

void take_response(dns_record& record, std::span<const std::uint8_t> message,
                   const sock::Address& sender) {
    ++stats.replies;
    if (record.status != kPending) return;
    record.answered_by = sender;
    record.fault = read_response(message, record, client->texts);
    if (record.fault != Fault::kNone) ++stats.errors;
    if (record.fault == Fault::kCut) return take_cut(record, sender);
    if (is_refusal(record.status)) return take_refusal(record, sender);
    if (record.type != kTxt || record.status != kAnswered) return;
    // There is one table of texts, and it no longer holds those of earlier answers.
    for (Row& row : client->rows) {
        for (dns_record* other = row.records; other != nullptr; other = other->next) {
            if (other != &record && other->type == kTxt && other->status == kAnswered)
                other->expiry = 0;
        }
    }
}

}  // namespace

int dns_upcall(net_pkt* packet, const udp_pseudo_header& header) {
    const net::Locked locked(net::kDnsLock);
    if (client == nullptr) return kUdpNotAwaited;
    if (packet->total_length >= kShortestResponse) {
        std::uint8_t bytes[2048];
        const std::span message(bytes, net_pkt_copy_out(packet, 0, bytes, sizeof bytes));
        dns_record* record = nullptr;
        for (unsigned row = 0; record == nullptr && row < kRows; ++row) {
            record = find_by_id(row, id_of(message), header.destination.port);
        }
        if (record == nullptr || !was_asked(*record, header.source.address) ||
            !is_response_to(message, *record)) {
            return kUdpNotAwaited;
        }
        take_response(*record, message, header.source.address);
        wake_waiters();
    }
    pk_free(packet);
    return 0;
}

void wake_waiters() {
    g_waiters.wake(net::signal_of(net::Signal::kDnsAnswer));
    net::wake(net::Signal::kDnsProxy);
}

bool has_servers(unsigned row, const Servers& servers) {
    const net::Locked locked(net::kDnsLock);
    return client != nullptr && row < kUnnamed + kRows &&
           (!servers.empty() || client->rows[row % kRows].servers() != 0);
}

unsigned first_row() {
    const net::Locked locked;
    const net_if* first = net::first_interface([](const net_if* iface) {
        return has_call(iface, sock::kInet) || has_call(iface, sock::kInet6);
    });
    return first != nullptr ? first->index() : 0;
}

unsigned row_for_any() {
    const unsigned first = first_row();
    for (const unsigned row : {first, 0u, 1u, 2u, 3u}) {
        if (has_servers(row, {})) return kUnnamed + row;
    }
    return kUnnamed;
}

int query(const char* name, Type type, dns_record* out, unsigned row, const Servers& servers) {
    return Query(name, type, nullptr, row, servers).run(true, out);
}

int query_once(const char* name, Type type, dns_record* out, unsigned row, unsigned attempt,
               const Servers& servers) {
    return Query(name, type, nullptr, row, servers).run(false, out, attempt);
}

}  // namespace dns

int dns_query(const char* name, dns::Type type, const dns::Update* update, unsigned row,
              dns_record* out) {
    return dns::Query(name, type, update, row).run(true, out);
}

bool dns_find(const char* name, dns::Type type, dns_record* out, unsigned row,
              const dns::Servers& servers) {
    const net::Locked locked(net::kDnsLock);
    dns_record* record = dns::find_by_name(row, name, type, servers);
    if (record == nullptr) return false;
    if (record->status != dns::kPending && !record->has_waiter) record->awaited_until = 0;
    *out = *record;
    out->next = nullptr;
    return true;
}

bool dns_port_in_use(std::uint16_t local_port) {
    const net::Locked locked(net::kDnsLock);
    const auto awaits_answer = [=](const dns_record& one) {
        return one.port == local_port && one.status == dns::kPending;
    };
    for (unsigned row = 0; row < dns::kRows; ++row) {
        if (dns::find_record(row, awaits_answer) != nullptr) return true;
    }
    return false;
}

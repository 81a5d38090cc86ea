// `netmain` notes the questions; all else happens in the proxy's task.
#include <algorithm>
#include <array>
#include <utility>

#include "dataservices/netservice/dns/dns.h"
#include "dataservices/netservice/dnsproxy/names.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ipv6/ipv6.h"

namespace dnsproxy {
namespace {

constexpr std::uint16_t kPort = 53;
constexpr std::uint16_t kInternet = 1;  // the class
constexpr std::uint16_t kResponseAndOpcode = 0xF800;
constexpr std::uint16_t kAnswerFlags = 0x8100;
constexpr std::uint16_t kCanRecurse = 0x0080;
constexpr std::uint16_t kNameOfTheQuestion = 0xC00C;
constexpr std::uint32_t kLongestTtlS = 271;
constexpr std::size_t kLongestLabel = 63;
constexpr std::size_t kMessageSize = 512;
constexpr std::uint32_t kPollTicks = net::ticks_of_ms(200);
constexpr std::uint64_t kPatienceTicks = net::ticks_of_ms(6000);
// For the other servers when one refuses. The second is asked after two seconds, and on a slow
// network it takes more than two for its answer; but many hosts ask again after five.
constexpr std::uint64_t kHopeTicks = net::ticks_of_ms(4600);
constexpr std::uint64_t kStandInTicks = net::ticks_of_ms(600'000);
constexpr unsigned kMostOpen = 64;
constexpr unsigned kMostAsked = 48;  // the DNS client has places for 64 questions on a row
constexpr unsigned kKeptPlaces = 4;  // beyond both limits

struct Question {
    char name[dns::kNameSize];
    std::uint16_t id;
    dns::Type type;
    sock::Endpoint client;
    net_if* iface;

    bool asks_for_address() const { return type == dns::kA || type == dns::kAaaa; }
    sock::Family family() const { return type == dns::kAaaa ? sock::kInet6 : sock::kInet; }
    bool operator==(const Question&) const = default;
};

// `netmain` fills what is not open, the proxy's task has the others.
struct Place {
    bool is_open = false;
    Question question;
    std::uint64_t end, end_of_hope;
    unsigned queries = 0;
    std::size_t first_server = 0;
};

struct Source {
    // The server that has answered last, as others may be silent. But only the network's first may
    // know its own names, and may just have missed a question: after a while it gets the next one.
    std::size_t first_server() const { return net::long_ticks() < end_of_stand_in ? stand_in : 0; }

    unsigned row;
    dns::Servers servers;
    std::size_t stand_in = 0;
    std::uint64_t end_of_stand_in = 0;
};

struct {
    std::array<udp_conn*, 2> connections;

    // Under the proxy's lock.
    std::array<std::optional<Source>, 2> sources;  // IPv4 first; nothing: that family is off
    std::array<Place, kMostOpen + kKeptPlaces> places;
} g;

std::optional<Source>& source_of(sock::Family family) { return g.sources[family == sock::kInet6]; }

bool is_open(const Place& place) { return place.is_open; }
bool is_asked(const Place& place) { return place.is_open && place.queries != 0; }

// Whether one more question may become such. The kept places are for clients with fewer of them:
// all others may wait for names that nobody answers.
bool has_room(const Question& question, bool (*is_such)(const Place&), unsigned most) {
    unsigned all = 0, of_client = 0;
    for (const Place& one : g.places) {
        if (!is_such(one)) continue;
        ++all;
        of_client += one.question.client.address == question.client.address;
    }
    return all < most + (of_client < kKeptPlaces ? kKeptPlaces : 0);
}

bool is_off() { return !g.sources[0] && !g.sources[1]; }

std::optional<Source> copy_of_source(sock::Family family) {
    const net::Locked locked(net::kDnsProxyLock);
    return source_of(family);
}

// ---- The wire

bool read_name(ByteReader& in, char (&name)[dns::kNameSize]) {
    ByteWriter out(name, sizeof name - 1);
    while (const std::size_t length = in.u8()) {
        const auto label = in.bytes(length);
        const auto breaks_text = [](std::uint8_t byte) { return byte < ' ' || byte == '.'; };
        if (length > kLongestLabel || std::ranges::any_of(label, breaks_text)) return false;
        if (out.size() != 0) out.u8('.');
        out.bytes(label);
    }
    name[out.size()] = 0;
    return out.ok() && out.size() != 0;
}

// An additional record, by which a client offers longer answers, is passed over.
bool read_question(ByteReader& in, Question& question) {
    question.id = in.be16();
    const std::uint16_t flags = in.be16(), questions = in.be16();
    const std::uint32_t others = in.be16() + in.be16();
    const std::uint16_t additional = in.be16();
    if ((flags & kResponseAndOpcode) != 0 || questions != 1 || others != 0 || additional > 1 ||
        !read_name(in, question.name)) {
        return false;
    }
    question.type = dns::Type{in.be16()};
    return in.be16() == kInternet;
}

// Without an address, the code says why. A C library would take an empty answer of a server that
// cannot recurse for a hint to ask another one.
void write_answer(ByteWriter& out, const Question& question, const sock::Address* address,
                  std::uint8_t code, std::uint32_t ttl_s) {
    out.be16(question.id);
    out.be16(address != nullptr ? kAnswerFlags : kAnswerFlags | kCanRecurse | code);
    for (const std::uint16_t records : {1, address != nullptr ? 1 : 0, 0, 0}) out.be16(records);
    for (std::string_view rest = question.name; !rest.empty();) {
        const std::string_view label = rest.substr(0, rest.find('.'));
        out.u8(label.size());
        out.text(label);
        rest.remove_prefix(std::min(label.size() + 1, rest.size()));
    }
    out.u8(0);
    out.be16(question.type);
    out.be16(kInternet);
    if (address == nullptr) return;

    out.be16(kNameOfTheQuestion);
    out.be16(question.type);
    out.be16(kInternet);
    out.be32(ttl_s);
    out.be16(address->used().size());
    out.bytes(address->used());
}

void answer(const Question& question, const sock::Address* address, std::uint8_t code = 0,
            std::uint32_t ttl_s = kLongestTtlS) {
    std::uint8_t message[kMessageSize];
    ByteWriter out(message);
    write_answer(out, question, address, code, ttl_s);
    const auto& [client, port] = question.client;
    const bool four = client.family == sock::kInet;
    net_pkt* packet = four ? udp_alloc(out.size()) : udp6_alloc(out.size());
    if (packet == nullptr) return;
    net_pkt_copy_in(packet, 0, message, out.size());
    packet->iface = question.iface;
    packet->foreign_host = client.four();
    four ? udp_send(port, kPort, packet)
         : udp6_send(client.six(), question.iface->mib.ifIndex, port, kPort, packet);
}

// ---- What finds no place is dropped; the client asks again.

int dns_proxy_upcall(net_pkt* packet, void*, const udp_pseudo_header& header) {
    const net::Packet owned(packet);
    Question question{};
    question.client = header.source;
    question.iface = packet->iface;
    if (packet->iface->mib.ifType == net::kRmnet ||
        !read_question(net::Peek<kMessageSize>(packet, 0).reader(), question)) {
        return 0;
    }
    const net::Locked locked(net::kDnsProxyLock);
    if (is_off()) return 0;
    Place* free = nullptr;
    const std::uint64_t now = net::long_ticks(), end = now + kPatienceTicks;
    for (Place& one : g.places) {
        if (one.is_open && one.question == question) return one.end = end, 0;
        if (!one.is_open && free == nullptr) free = &one;
    }
    if (!has_room(question, is_open, kMostOpen)) return 0;
    *free = {true, question, end, now + kHopeTicks};
    net::wake(net::Signal::kDnsProxy);
    return 0;
}

// ---- Finding the address

std::optional<sock::Address> if_usable(const sock::Address& address) {
    if (net_ipaddr_is_valid(address.family, address.bytes.data()) != 1) return {};
    return address;
}

std::optional<sock::Address> own_address(sock::Family family) {
    const net::Locked locked;
    if (family == sock::kInet) return if_usable(sock::Address::v4(net_if_get_by_index(0)->address));
    const net_if* iface = net::interface_for(net::ipv6({0x2000}));
    const ip6_inaddr* record = iface != nullptr ? iface->ipv6.addresses[net::kGlobalSlot] : nullptr;
    return record != nullptr ? if_usable(sock::Address::v6(record->address)) : std::nullopt;
}

// Zeros: the name is known here, but has no address of that family.
std::optional<sock::Address> find_known(const Question& question) {
    if (!is_same(question.name, kDnsProxyOwnName)) {
        return find_local(question.name, question.family());
    }
    return own_address(question.family()).value_or(sock::Address{});
}

dns::Servers in_turn_from(std::size_t first, const dns::Servers& servers) {
    dns::Servers turned;
    const auto all = servers.all();
    for (std::size_t i = 0; i < all.size(); ++i) {
        const sock::Address& one = all[(first + i) % all.size()];
        turned.add(one.family, one.bytes.data());
    }
    return turned;
}

void ask_first_from_now_on(const sock::Address& server, sock::Family family) {
    const net::Locked locked(net::kDnsProxyLock);
    std::optional<Source>& source = source_of(family);
    if (!source) return;
    const auto all = source->servers.all();
    const std::size_t place = std::ranges::find(all, server) - all.begin();
    if (place == all.size()) return;
    source->stand_in = place;
    source->end_of_stand_in = net::long_ticks() + kStandInTicks;
}

void answer_from(const dns_record& record, const Question& question) {
    const auto address =
        if_usable(question.type == dns::kA ? sock::Address::v4(record.addresses4[0])
                                           : sock::Address::v6(record.addresses6[0]));
    if (record.status == dns::kAnswered && address) {
        return answer(question, &*address, 0, std::min(dns_seconds_left(record), kLongestTtlS));
    }
    answer(question, nullptr, record.status == dns::kNoData ? 0 : record.status);
}

// Whether the question is done with.
bool serve(Place& place, bool may_ask) {
    const Question& question = place.question;
    if (!question.asks_for_address()) {
        return answer(question, nullptr, dns::kNotImplemented), true;
    }
    const auto source = copy_of_source(question.family());
    if (!source) return answer(question, nullptr, is_off() ? dns::kServerFailure : 0), true;
    if (place.queries == 0) {
        const auto known = find_known(question);
        if (known) return answer(question, known->any() ? nullptr : &*known), true;
        place.first_server = source->first_server();
    }

    const dns::Servers servers = in_turn_from(place.first_server, source->servers);
    dns_record record;
    if (!dns_find(question.name, question.type, &record, source->row, servers)) {
        if (net::long_ticks() >= place.end) return true;
        if (!may_ask) return false;
        const int result = in46_reshost_nowait(question.name, question.type, &record, source->row,
                                               place.queries++, servers);
        if (result == dns::kNoSuchName) return answer(question, nullptr, dns::kServerFailure), true;
        if (result != 0) return false;
    }
    if (record.status == dns::kPending) {
        if (record.refusals == 0 || net::long_ticks() < place.end_of_hope) return false;
        return answer(question, nullptr, dns::kServerFailure), true;
    }
    // A first server that refuses costs no time, and may know the next name.
    const bool first_refuses = (record.refusals & 1) != 0;
    const bool first_is_silent = !first_refuses && record.answered_by != record.asked[0];
    if (place.queries != 0 && first_is_silent && record.answered_by) {
        ask_first_from_now_on(*record.answered_by, question.family());
    }
    return answer_from(record, question), true;
}

// Whether any question is left.
bool dns_proxy_poll() {
    bool any = false;
    for (Place& one : g.places) {
        if (!one.is_open) continue;
        const bool may_ask = is_asked(one) || has_room(one.question, is_asked, kMostAsked);
        one.is_open = !serve(one, may_ask);
        any |= one.is_open;
    }
    return any;
}

}  // namespace
}  // namespace dnsproxy

using namespace dnsproxy;

void dns_proxy_enable(sock::Family family, unsigned row, const dns::Servers& servers) {
    const net::Locked locked(net::kDnsProxyLock);
    source_of(family) = Source{row, servers};
}

void dns_proxy_disable(sock::Family family) {
    const net::Locked locked(net::kDnsProxyLock);
    source_of(family).reset();
}

int dns_proxy_start() {
    g.connections = {udp_open(0, 0, kPort, dns_proxy_upcall, nullptr),
                     udp6_open(nullptr, 0, kPort, dns_proxy_upcall, nullptr)};
    for (Place& one : g.places) one.is_open = false;
    if (g.connections[0] != nullptr && g.connections[1] != nullptr) return 0;
    dns_proxy_stop();
    return net::kNoEntry;
}

void dns_proxy_stop() {
    for (udp_conn* connection : std::exchange(g.connections, {})) {
        if (connection != nullptr) udp_close(connection);
    }
}

void dns_proxy_task() {
    while (dns_proxy_poll()) net_sig_wait(net::signal_of(net::Signal::kDnsProxy), kPollTicks);
}

void dns_proxy_enter_hooks() {
    net::hooks.dns_proxy_start = dns_proxy_start;
    net::hooks.dns_proxy_task = dns_proxy_task;
}

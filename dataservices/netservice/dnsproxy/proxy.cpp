// `netmain` queues the questions; all else happens in the proxy's task.
#include <algorithm>
#include <array>
#include <functional>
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
constexpr std::uint16_t kNameOfTheQuestion = 0xC00C;
constexpr std::uint32_t kTtlS = 271;
constexpr std::size_t kLongestLabel = 63;
constexpr std::size_t kMessageSize = 512;
constexpr std::uint32_t kPollTicks = net::ticks_of_ms(200);
constexpr unsigned kMostTries = 30;

struct Question {
    char name[dns::kNameSize];
    std::uint16_t id;
    dns::Type type;
    sock::Endpoint client;
    net_if* iface;

    sock::Family family() const { return type == dns::kA ? sock::kInet : sock::kInet6; }
};

struct Pending {
    Question question;
    unsigned row;
    unsigned tries = 0;
    unsigned queries = 0;
    bool is_awaited = false;  // a query is out, and no answer of any kind was seen
};

struct {
    std::array<udp_conn*, 2> connections;
    std::array<std::optional<Pending>, 3> pending;

    // Under the proxy's lock.
    std::array<std::optional<unsigned>, 2> rows;  // IPv4 first; nothing: that family is off
    std::array<Question, 16> queue;
    std::size_t first, count;
} g;

std::optional<unsigned>& row_of(sock::Family family) { return g.rows[family == sock::kInet6]; }

// ---- The wire

bool read_name(ByteReader& in, char (&name)[dns::kNameSize]) {
    ByteWriter out(name, sizeof name - 1);
    while (const std::size_t length = in.u8()) {
        const auto label = in.bytes(length);
        const auto breaks_text = [](std::uint8_t byte) { return byte == 0 || byte == '.'; };
        if (length > kLongestLabel || std::ranges::any_of(label, breaks_text)) return false;
        if (out.size() != 0) out.u8('.');
        out.bytes(label);
    }
    name[out.size()] = 0;
    return out.ok() && out.size() != 0;
}

bool read_question(ByteReader& in, Question& question) {
    question.id = in.be16();
    const std::uint16_t flags = in.be16();
    const std::uint32_t records = in.be16() + in.be16() + in.be16() + in.be16();
    if ((flags & kResponseAndOpcode) != 0 || records > 1 || !read_name(in, question.name)) {
        return false;
    }
    question.type = dns::Type{in.be16()};
    return in.be16() == kInternet && (question.type == dns::kA || question.type == dns::kAaaa);
}

void write_answer(ByteWriter& out, const Question& question, const sock::Address& address) {
    out.be16(question.id);
    out.be16(kAnswerFlags);
    for (const std::uint16_t records : {1, 1, 0, 0}) out.be16(records);
    for (std::string_view rest = question.name; !rest.empty();) {
        const std::string_view label = rest.substr(0, rest.find('.'));
        out.u8(label.size());
        out.text(label);
        rest.remove_prefix(std::min(label.size() + 1, rest.size()));
    }
    out.u8(0);
    out.be16(question.type);
    out.be16(kInternet);

    out.be16(kNameOfTheQuestion);
    out.be16(question.type);
    out.be16(kInternet);
    out.be32(kTtlS);
    out.be16(address.used().size());
    out.bytes(address.used());
}

void answer(const Question& question, const sock::Address& address) {
    std::uint8_t message[kMessageSize];
    ByteWriter out(message);
    write_answer(out, question, address);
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

// ---- The queue. What finds it full is dropped; the client asks again.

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
    if (!row_of(question.family()) || g.count == g.queue.size()) return 0;
    g.queue[(g.first + g.count++) % g.queue.size()] = question;
    net::wake(net::Signal::kDnsProxy);
    return 0;
}

std::optional<Pending> next_question() {
    const net::Locked locked(net::kDnsProxyLock);
    while (g.count != 0) {
        --g.count;
        const Question& question = g.queue[std::exchange(g.first, (g.first + 1) % g.queue.size())];
        if (const auto row = row_of(question.family())) return Pending{question, *row};
    }
    return {};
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

bool answer_from(const dns_record& record, const Question& question) {
    const auto address =
        if_usable(question.type == dns::kA ? sock::Address::v4(record.addresses4[0])
                                           : sock::Address::v6(record.addresses6[0]));
    if (record.status != dns::kAnswered || !address) return false;
    answer(question, *address);
    return true;
}

// True: it is answered, here and in the next.
bool ask(Pending& pending) {
    const Question& question = pending.question;
    dns_record record;
    const int result =
        in46_reshost_nowait(question.name, question.type, &record, pending.row, pending.queries++);
    pending.is_awaited = result == dns::kTimeout;
    return result == 0 && answer_from(record, question);
}

// The record of a query is gone when its time-out has passed.
bool look_again(Pending& pending) {
    const Question& question = pending.question;
    dns_record record;
    if (!dns_find(question.name, question.type, &record, pending.row)) {
        return pending.is_awaited && ask(pending);
    }
    pending.is_awaited = record.status == dns::kPending;
    return answer_from(record, question);
}

void serve(const Pending& fresh) {
    const Question& question = fresh.question;
    const bool is_own = is_same(question.name, kDnsProxyOwnName);
    const auto known =
        is_own ? own_address(question.family()) : find_local(question.name, question.family());
    if (known) return answer(question, *known);
    if (is_own) return;

    auto* place = std::ranges::find_if(g.pending, [&](const auto& one) {
        return one && one->question.type == question.type &&
               is_same(one->question.name, question.name);
    });
    if (place == g.pending.end()) place = std::ranges::find_if(g.pending, std::logical_not());
    if (place == g.pending.end()) return;
    *place = fresh;
    if (ask(**place)) place->reset();
}

void dns_proxy_poll() {
    for (auto& one : g.pending) {
        if (one && (look_again(*one) || ++one->tries == kMostTries)) one.reset();
    }
}

}  // namespace
}  // namespace dnsproxy

using namespace dnsproxy;

void dns_proxy_enable(sock::Family family, unsigned row) {
    const net::Locked locked(net::kDnsProxyLock);
    row_of(family) = row;
}

void dns_proxy_disable(sock::Family family) {
    const net::Locked locked(net::kDnsProxyLock);
    row_of(family).reset();
}

int dns_proxy_start() {
    g.connections = {udp_open(0, 0, kPort, dns_proxy_upcall, nullptr),
                     udp6_open(nullptr, 0, kPort, dns_proxy_upcall, nullptr)};
    g.pending = {};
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
    for (std::uint32_t due = net_cticks() + kPollTicks;;) {
        while (const auto fresh = next_question()) serve(*fresh);
        if (std::ranges::all_of(g.pending, std::logical_not())) return;
        const std::uint32_t now = net_cticks();
        if (net::is_due(due, now)) {
            dns_proxy_poll();
            due = now + kPollTicks;
        } else {
            net_sig_wait(net::signal_of(net::Signal::kDnsProxy), due - now);
        }
    }
}

void dns_proxy_enter_hooks() {
    net::hooks.dns_proxy_start = dns_proxy_start;
    net::hooks.dns_proxy_task = dns_proxy_task;
}

#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "dataservices/netservice/nat/inner.h"

namespace nat {
namespace {

constexpr std::size_t kSequence = 4, kAcknowledgment = 8, kDataOffset = 12, kFlags = 13;
constexpr std::size_t kChecksum = 16;
constexpr std::uint16_t kFtpPort = 21;
constexpr std::size_t kWordSize = 4;  // of a command, or of a reply code with its blank

enum Flag : std::uint8_t { kFin = 0x01, kSyn = 0x02, kRst = 0x04, kAck = 0x10, kAllFlags = 0x3F };

enum State : std::uint8_t {
    kOpenedInside = 2,
    kOpenedOutside = 3,
    kClosedOutside = 5,
    kClosedInside = 6,
    kClosed = 7,
};

std::uint32_t word_at(const Datagram& datagram, std::size_t at) {
    return ByteReader(datagram.transport().subspan(at)).be32();
}

bool is_after(std::uint32_t a, std::uint32_t b) { return static_cast<std::int32_t>(a - b) > 0; }

void note_segment(nat_entry& entry, Direction direction, const Datagram& datagram) {
    const std::uint8_t flags = datagram.transport()[kFlags];
    std::uint8_t& state = entry.tcp_state;
    if ((flags & kSyn) != 0) state = direction == kOut ? kOpenedInside : kOpenedOutside;
    // A host's answer to a SYN opens nothing yet: its sender may be a false one.
    const bool answers_syn = direction == kOut && (flags & kSyn) != 0;
    if ((flags & kAck) != 0 && state < kOpen && !answers_syn) state = kOpen;
    const State half_closed = direction == kIn ? kClosedOutside : kClosedInside;
    if ((flags & kFin) != 0 && state != half_closed) state = state > kOpen ? kClosed : half_closed;
    if ((flags & kRst) != 0 && state == kOpen) state = kOpenedInside;  // unless somebody goes on
    if ((flags & kSyn) != 0) entry.ftp = {};

    const std::uint32_t sequence = word_at(datagram, kSequence);
    const bool repeats =
        std::exchange(entry.traffic[direction].last_sequence, sequence) == sequence;
    if (repeats && datagram.ip().total_length > net::Ip4Header::kSize + kTcpHeaderSize)
        ++stats.retransmissions;
}

// The last change counts only behind the beginning of its segment, which may be sent again.
void shift_numbers(const nat_entry& entry, Direction direction, Datagram datagram) {
    if (entry.ftp.last_port == 0) return;
    const auto& [delta, last_change, last_sequence, last_port] = entry.ftp;
    const std::int32_t earlier = delta - last_change;
    if (direction == kOut) {
        const std::uint32_t number = word_at(datagram, kSequence);
        datagram.replace_in_tcp(kSequence,
                                number + (is_after(number, last_sequence) ? delta : earlier));
    } else {
        const std::uint32_t number = word_at(datagram, kAcknowledgment);
        datagram.replace_in_tcp(
            kAcknowledgment,
            number - (is_after(number, last_sequence + earlier) ? delta : earlier));
    }
}

// ---- FTP

std::string_view payload_of(const Datagram& datagram) {
    const auto bytes = datagram.transport().subspan(tcp_header_size(datagram));
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

bool is_command(std::string_view text, const char* word) {
    return strncasecmp(text.data(), word, kWordSize) == 0;
}

struct Numbers {
    std::string_view text;  // "h1,h2,h3,h4,p1,p2"
    std::uint16_t port;
};

// Something must follow the last number: else the segment's end may have cut it.
std::optional<Numbers> find_numbers(std::string_view text) {
    const std::size_t first = text.find_first_of("0123456789", kWordSize);
    if (first == text.npos) return {};
    const char* next = &text[first];
    std::uint16_t port = 0;
    for (int i = 0; i < 6; ++i) {
        if (i != 0 && *next++ != ',') return {};
        std::uint8_t number = 0;
        const auto [end, error] = std::from_chars(next, text.end(), number);
        if (error != std::errc() || end == text.end()) return {};
        port = port << 8 | number;
        next = end;
    }
    return Numbers{{&text[first], next}, port};
}

// A copy with `text` in the place of `old`, which lies in the packet. Null without a buffer.
net_pkt* with_text(const net_pkt* packet, std::string_view old, std::string_view text) {
    const std::size_t head = old.data() - reinterpret_cast<const char*>(packet->data);
    const auto tail = packet->bytes().subspan(head + old.size());
    const std::size_t size = head + text.size() + tail.size();
    net_pkt* copy = size <= pk_largest_size() ? net::alloc_packet(0, size) : nullptr;
    if (copy == nullptr) return nullptr;
    copy->iface = packet->iface;
    copy->type = packet->type;
    ByteWriter out(copy->bytes());
    out.bytes(packet->bytes().first(head));
    out.text(text);
    out.bytes(tail);

    auto header = net::Ip4Header::of(copy);
    header.total_length = static_cast<std::uint16_t>(size);
    net::store_header(copy, header);
    const std::uint16_t checksum = ip_tcp_cksum(copy);
    ByteWriter(copy->bytes().subspan(header.size() + kChecksum)).be16(checksum);
    return copy;
}

net_pkt* rewrite_address(nat_entry& entry, const net_pkt* packet) {
    const Datagram datagram(packet->bytes());
    const auto numbers = find_numbers(payload_of(datagram));
    if (!numbers) {
        ++stats.bad_ftp;
        return nullptr;
    }
    const std::uint32_t sequence = word_at(datagram, kSequence);
    const bool is_repeated = entry.ftp.last_port != 0 && sequence == entry.ftp.last_sequence;
    const ip_addr address = entry.outside.address;
    std::uint16_t port = entry.ftp.last_port;
    if (!is_repeated) {
        const nat_entry* data = create(net::kTcp, {entry.inside.address, numbers->port}, {address},
                                       {entry.remote.address}, Kind::kFtpData);
        if (data == nullptr) return nullptr;
        port = data->outside.port;
    }
    char text[sizeof "255,255,255,255,255,255"];
    const int length = std::snprintf(text, sizeof text, "%u,%u,%u,%u,%u,%u", net::octet(address, 0),
                                     net::octet(address, 1), net::octet(address, 2),
                                     net::octet(address, 3), port / 256u, port % 256u);
    net_pkt* rewritten = with_text(packet, numbers->text, text);
    if (rewritten == nullptr || is_repeated) return rewritten;
    const std::int32_t change = length - numbers->text.size();
    entry.ftp = {entry.ftp.delta + change, change, sequence, port};
    entry.awaits_passive_reply = false;
    return rewritten;
}

net_pkt* follow_ftp(nat_entry& entry, Direction direction, net_pkt* packet) {
    const Datagram datagram(packet->bytes());
    const std::string_view text = payload_of(datagram);
    if (text.size() <= kWordSize) return packet;
    if (direction == kIn) {
        entry.awaits_passive_reply |= is_command(text, "PASV");
        return packet;
    }
    const bool was_rewritten =
        entry.ftp.last_port != 0 && word_at(datagram, kSequence) == entry.ftp.last_sequence;
    if (!text.starts_with('2')) entry.awaits_passive_reply = false;
    if (!was_rewritten && !entry.awaits_passive_reply && !is_command(text, "PORT")) return packet;
    const net::Packet original(packet);
    return rewrite_address(entry, packet);
}

}  // namespace

std::size_t tcp_header_size(const Datagram& datagram) {
    return datagram.transport()[kDataOffset] / 16 * 4;
}

bool is_bare_syn(const Datagram& datagram) {
    return datagram.ip().protocol == net::kTcp &&
           (datagram.transport()[kFlags] & kAllFlags) == kSyn;
}

bool is_ftp_control(const Datagram& datagram) {
    return datagram.ip().protocol == net::kTcp && !datagram.ip().is_fragment() &&
           (datagram.source().port == kFtpPort || datagram.destination().port == kFtpPort);
}

net_pkt* follow_tcp(nat_entry& entry, Direction direction, net_pkt* packet) {
    const Datagram datagram(packet->bytes());
    note_segment(entry, direction, datagram);
    if (is_ftp_control(datagram)) {
        packet = net::flatten(packet);
        if (packet == nullptr) ++ip_mib.ipInDiscards;
        if (packet != nullptr) packet = follow_ftp(entry, direction, packet);
    }
    if (packet != nullptr) shift_numbers(entry, direction, Datagram(packet->bytes()));
    return packet;
}

}  // namespace nat

#include "platform/mqttpacket/mqttpacket.h"

#include <algorithm>

#include "platform/bytes/bytes.h"

namespace mqttpacket {
namespace {

constexpr std::uint8_t kProtocolLevel = 4;
constexpr std::uint8_t kContinues = 0x80;  // in a byte of the remaining length
constexpr unsigned kDigitBits = 7, kMostDigits = 4;
constexpr std::uint8_t kAcknowledged = 0x02;  // the flags of PUBREL, SUBSCRIBE and UNSUBSCRIBE

// Takes a packet's body in the place of a writer, to learn its length.
struct Counter {
    void u8(std::uint8_t) { size += 1; }
    void be16(std::uint32_t value) { size += 2, fits &= value <= UINT16_MAX; }
    void text(std::string_view text) { size += text.size(); }

    std::uint64_t size = 0;
    bool fits = true;
};

void write_text(auto& out, std::string_view text) {
    out.be16(text.size());
    out.text(text);
}

int frame(Out room, Type type, std::uint8_t flags, const auto& write_body) {
    Counter body;
    write_body(body);
    if (!body.fits || body.size >> kDigitBits * kMostDigits != 0) return 0;
    std::uint8_t bytes[1 + kMostDigits];
    ByteWriter header(bytes);
    header.u8(type << 4 | flags);
    std::uint32_t rest = body.size;
    for (; rest >= kContinues; rest >>= kDigitBits) header.u8(rest | kContinues);
    header.u8(rest);
    if (room.data() == nullptr) return header.size() + body.size;

    ByteWriter out(room);
    out.bytes(header.written());
    write_body(out);
    return out.ok() ? out.size() : 0;
}

std::uint8_t flags_of(Type type) { return type == kPubrel ? kAcknowledged : 0; }

// Gives the first byte, and leaves `in` at the body; 0 when the length is not that of the rest.
std::uint8_t unframe(ByteReader& in) {
    const std::uint8_t first = in.u8();
    Length length;
    Length::Progress progress = Length::kMore;
    while (progress == Length::kMore) progress = length.add(in.u8());
    return in.ok() && progress == Length::kWhole && length.value == in.left() ? first : 0;
}

std::string_view text_of(In bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

int encode(Out room, const Connect& packet) {
    const auto& will = packet.will;
    if ((will && will->qos > kHighestQos) || (packet.password && !packet.user)) return 0;
    const std::uint8_t will_flags = will ? 1 << 2 | will->qos << 3 | will->retain << 5 : 0;
    return frame(room, kConnect, 0, [&](auto& out) {
        write_text(out, "MQTT");
        out.u8(kProtocolLevel);
        out.u8(packet.clean_session << 1 | will_flags | packet.password.has_value() << 6 |
               packet.user.has_value() << 7);
        out.be16(packet.keep_alive_s);
        write_text(out, packet.client_id);
        if (will) write_text(out, will->topic);
        if (will) write_text(out, will->message);
        if (packet.user) write_text(out, *packet.user);
        if (packet.password) write_text(out, *packet.password);
    });
}

int encode(Out room, const Publish& packet) {
    if (packet.qos > kHighestQos) return 0;
    const std::uint8_t flags = (packet.dup ? kDupBit : 0) | packet.qos << 1 | packet.retain;
    return frame(room, kPublish, flags, [&](auto& out) {
        write_text(out, packet.topic);
        if (packet.qos != 0) out.be16(packet.id);
        out.text(packet.payload);
    });
}

int encode(Out room, const Ack& packet) {
    if (packet.type < kPuback || packet.type > kPubcomp) return 0;
    return frame(room, packet.type, flags_of(packet.type), [&](auto& out) { out.be16(packet.id); });
}

int encode(Out room, const Subscribe& packet) {
    if (packet.filters.empty() || packet.qos.size() != packet.filters.size() ||
        std::ranges::max(packet.qos) > kHighestQos) {
        return 0;
    }
    return frame(room, kSubscribe, kAcknowledged, [&](auto& out) {
        out.be16(packet.id);
        for (std::size_t i = 0; i < packet.filters.size(); ++i) {
            write_text(out, packet.filters[i]);
            out.u8(packet.qos[i]);
        }
    });
}

int encode(Out room, const Unsubscribe& packet) {
    if (packet.filters.empty()) return 0;
    return frame(room, kUnsubscribe, kAcknowledged, [&](auto& out) {
        out.be16(packet.id);
        for (const std::string_view filter : packet.filters) write_text(out, filter);
    });
}

int encode(Out room, Type bare) {
    return bare == kPingreq || bare == kDisconnect ? frame(room, bare, 0, [](auto&) {}) : 0;
}

int decode(In bytes, Connack& packet) {
    ByteReader in(bytes);
    if (unframe(in) != kConnack << 4 || in.left() != 2) return 0;
    packet.session_present = (in.u8() & 1) != 0;
    packet.code = in.u8();
    return 1;
}

int decode(In bytes, Publish& packet) {
    ByteReader in(bytes);
    const std::uint8_t first = unframe(in);
    packet.dup = (first & kDupBit) != 0;
    packet.qos = first >> 1 & 3;
    packet.retain = (first & 1) != 0;
    packet.topic = text_of(in.bytes(in.be16()));
    packet.id = packet.qos != 0 ? in.be16() : 0;
    packet.payload = text_of(in.rest());
    return type_of(first) == kPublish && in.ok();
}

int decode(In bytes, Ack& packet) {
    ByteReader in(bytes);
    const std::uint8_t first = unframe(in);
    packet = {type_of(first), in.be16()};
    const bool is_ack =
        (packet.type >= kPuback && packet.type <= kPubcomp) || packet.type == kUnsuback;
    return is_ack && (first & 0x0F) == flags_of(packet.type) && in.ok() && in.left() == 0;
}

int decode(In bytes, Suback& packet) {
    ByteReader in(bytes);
    if (unframe(in) != kSuback << 4) return 0;
    packet.id = in.be16();
    packet.codes = in.rest();
    const auto is_code = [](std::uint8_t code) { return code <= kHighestQos || code == kRefused; };
    return !packet.codes.empty() && std::ranges::all_of(packet.codes, is_code);
}

Length::Progress Length::add(std::uint8_t byte) {
    value |= (byte & ~kContinues) << kDigitBits * bytes++;
    if ((byte & kContinues) == 0) return kWhole;
    return bytes < kMostDigits ? kMore : kMalformed;
}

}  // namespace mqttpacket

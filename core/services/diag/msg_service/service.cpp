// From a message site into the output ring, and out of it in the host's form. A packet in the ring
// holds the address of its site; texts are only read when it leaves.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/services/diag/diagbuf/diagbuf.h"
#include "core/services/diag/msg_service/masks.h"
#include "core/services/diag/msg_service/msg_service.h"
#include "core/services/msg/msg.h"
#include "core/services/time/time.h"
#include "platform/bytes/bytes.h"

namespace {

enum Command : std::uint8_t { kFull = 121, kTerse = 126, kHashed = 146, kWrapped = 152 };

constexpr std::size_t kHead = 12;        // command, 0, argument count, drop count, time stamp
constexpr std::size_t kWrapperHead = 8;  // command, version, 1, parameter
constexpr std::size_t kSiteHead = 8;     // of both site records: line, subsystem, level
constexpr std::size_t kLongestText = 512;
constexpr std::uint64_t kStampBits = ~std::uint64_t{0x3FF};

// Messages of a kind that were lost since the last one that was sent. Interrupts count, too; a
// count that is lost in between does not matter.
struct Drops {
    std::uint32_t since = 0;
    void count() { ++since; }
    std::uint8_t take() {
        return static_cast<std::uint8_t>(std::min<std::uint32_t>(std::exchange(since, 0), 255));
    }
};
Drops terse_drops, hashed_drops, full_drops;

std::uint64_t msg_get_timestamp() { return time_get_ts() & kStampBits; }

void msg_pkt_set_header(ByteWriter& out, Command command, std::size_t arguments, std::uint64_t time,
                        Drops& drops) {
    out.u8(command);
    out.u8(0);
    out.u8(static_cast<std::uint8_t>(arguments));
    out.u8(drops.take());
    out.le64(time);
}

// A packet for a call, with its wrapper and its head written.
struct Packet {
    void* memory;
    ByteWriter out;
    std::uint64_t time = 0;

    Packet(const msg::Call& call, Command command, std::size_t size, Drops& drops)
        : memory(diagbuf_alloc(call.version == 1 ? kWrapped : command, wrapper(call) + size, 0,
                               kDiagbufMessage)),
          out(memory, memory == nullptr ? 0 : wrapper(call) + size) {
        if (memory == nullptr) {
            drops.count();
            return;
        }
        time = call.time != nullptr ? *call.time : msg_get_timestamp();
        if (call.version == 1) {
            out.u8(kWrapped);
            out.u8(1);
            out.le16(1);
            out.le32(*call.parameter);
        }
        msg_pkt_set_header(out, command, call.words.size(), time, drops);
    }

    static std::size_t wrapper(const msg::Call& call) {
        return call.version == 1 ? kWrapperHead : 0;
    }
};

Packet msg_terse_pkt_alloc(const msg::Call& call) {
    return {call, kTerse, kHead + 4 + call.words.size_bytes(), terse_drops};
}

Packet msg_hash_pkt_alloc(const msg::Call& call) {
    return {call, kHashed, kHead + 8 + call.words.size_bytes(), hashed_drops};
}

// A bit for each stream; there is one.
std::uint8_t msg_enabled_streams(const msg_hash_rec& site) {
    return msg_masks::is_wanted(site.ss_id, site.ss_mask) ? 1 : 0;
}

bool is_wanted(const msg::Call& call) {
    if (call.version > 1 || (call.version == 1 && call.parameter == nullptr)) return false;
    return msg_enabled_streams(*static_cast<const msg_hash_rec*>(call.site)) != 0;
}

std::uint64_t send(const msg::Call& call) {
    if (!is_wanted(call)) return 0;
    const bool is_const = call.kind == msg::Kind::kConst;
    Packet packet = is_const ? msg_terse_pkt_alloc(call) : msg_hash_pkt_alloc(call);
    if (packet.memory == nullptr) return 0;
    packet.out.le32(err_word(call.site));
    if (!is_const) packet.out.le32(call.kind == msg::Kind::kHashed);
    packet.out.bytes(call.words.data(), call.words.size_bytes());
    diagbuf_commit(packet.memory);
    return packet.time;
}

std::size_t text_length(const char* format, std::va_list arguments) {
    std::va_list copy;
    va_copy(copy, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, copy);
    va_end(copy);
    return std::clamp<int>(length, 0, kLongestText);
}

// The whole packet is made here. It may get shorter than it was measured, when another task changes
// a text that it prints.
std::uint64_t print(const msg::Call& call, std::va_list arguments) {
    if (!is_wanted(call)) return 0;
    const auto* site = static_cast<const msg_const_rec*>(call.site);
    const std::size_t file = strnlen(site->file, kLongestText);
    const std::size_t size = kHead + kSiteHead + text_length(site->fmt, arguments) + 1 + file + 1;
    Packet packet(call, kFull, size, full_drops);
    if (packet.memory == nullptr) return 0;
    packet.out.bytes(call.site, kSiteHead);

    char* text = reinterpret_cast<char*>(packet.out.written().data()) + packet.out.size();
    const std::size_t room = packet.out.left() - file - 1;
    const int length = std::vsnprintf(text, room, site->fmt, arguments);
    const std::size_t used = length < 0 ? 0 : std::min<std::size_t>(length, room - 1);
    text[used] = '\0';
    std::memcpy(text + used + 1, site->file, file);
    text[used + 1 + file] = '\0';
    diagbuf_shorten(packet.memory, packet.out.size() + used + 1 + file + 1);
    diagbuf_commit(packet.memory);
    return packet.time;
}

void add_text(diagbuf_packet& out, const char* text, std::size_t length) {
    if (length != 0) out.add(text, std::min(length, kLongestText));
    out.add("", 1);
}

void add_terse(ByteReader& in, ByteWriter& head, diagbuf_packet& out) {
    head.u8(kFull);
    head.bytes(in.bytes(kHead - 1));
    const auto* site = reinterpret_cast<const msg_const_rec*>(in.le32());
    out.add(head.written().data(), head.size());
    out.add(site, kSiteHead);
    if (in.left() != 0) out.add(in.rest().data(), in.left());
    add_text(out, site->fmt, std::strlen(site->fmt));
    add_text(out, site->file, std::strlen(site->file));
}

void drain_terse(std::span<const std::uint8_t> item, diagbuf_packet& out) {
    ByteReader in(item);
    in.skip(1);
    ByteWriter head(out.scratch());
    add_terse(in, head, out);
}

void drain_wrapped(std::span<const std::uint8_t> item, diagbuf_packet& out) {
    ByteReader in(item);
    ByteWriter head(out.scratch());
    head.bytes(in.bytes(kWrapperHead));
    if (in.u8() != kTerse) return out.add(item.data(), item.size());
    add_terse(in, head, out);
}

void drain_hashed(std::span<const std::uint8_t> item, diagbuf_packet& out) {
    ByteReader in(item);
    in.skip(1);
    ByteWriter head(out.scratch());
    const auto rest = in.bytes(kHead - 1);
    const auto* site = reinterpret_cast<const msg_hash_rec*>(in.le32());
    const bool is_hashed = (in.le32() & 1) != 0;
    const auto words = in.rest();

    head.u8(is_hashed ? kHashed : kFull);
    head.bytes(rest);
    out.add(head.written().data(), head.size());
    out.add(site, is_hashed ? kSiteHead + sizeof site->text : kSiteHead);
    if (!words.empty()) out.add(words.data(), words.size());
    if (is_hashed) return;

    // "file:format"
    const char* text = site->text.address;
    const char* colon = std::strchr(text, ':');
    const char* format = colon == nullptr ? text : colon + 1;
    add_text(out, format, std::strlen(format));
    add_text(out, text, colon == nullptr ? 0 : colon - text);
}

}  // namespace

void msg_init() {
    diagbuf_register_drain_cb(kTerse, drain_terse);
    diagbuf_register_drain_cb(kHashed, drain_hashed);
    diagbuf_register_drain_cb(kWrapped, drain_wrapped);
    msg::outlets.send = send;
    msg::outlets.print = print;
    msg::outlets.is_wanted = msg_masks::is_wanted;
}

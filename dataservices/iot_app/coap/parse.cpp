// A datagram is read twice. The first walk judges it and counts; then the record, the datagram's
// copy and the nodes of its lists get one block, and the second walk fills it without a kernel
// call.
#include <span>

#include "dataservices/iot_app/coap/options.h"
#include "platform/bytes/bytes.h"

using namespace coap;

namespace {

using Bytes = std::span<const std::uint8_t>;

// Turns a datagram into a message whose record, copy of the bytes and list nodes lie in one block,
// in this order. parse reads header and token, judge walks the options to refuse bad ones and
// count segments, and after the allocation a second walk hands each option to Filler. Texts and
// payload point into the copy, not into the caller's datagram, so they live as long as the block.
// coap_parsed_record finds the way from the buffer back to the start of the block.
constexpr std::uint8_t kFirstMarker = 0xF0;

// Code 0 means accepted. The text is handed to the caller as the error, and its default keeps that
// from being null when only a code is given.
struct Verdict {
    std::uint8_t code = 0;
    const char* text = "";
};
constexpr Verdict kMalformed{kBadRequest, "Malformed message"};

class Options {
  public:
    // The reader is taken by value, so a walk does not move the caller's reader and a second one
    // can start at the same option.
    explicit Options(ByteReader in) : in_(in) {}

    // False at the payload, at the end, and when the option is malformed.
    bool next() {
        if (in_.left() == 0) return false;
        const std::uint8_t first = in_.u8();
        if (first >= kFirstMarker) return false;
        // The bytes that extend the delta come before those that extend the length, hence two
        // statements in this order. For 0xD1 0x02 the delta is 13 + 2 = 15 and the length 1.
        // Deltas add up, so a delta of 0 repeats the previous option.
        number += extend(first >> 4);
        value = in_.bytes(extend(first & 0xF));
        return in_.ok();
    }
    bool ok() const { return in_.ok(); }
    Bytes payload() { return in_.rest(); }

    // This cannot overflow: the largest delta is 269 + 65535 = 65804 and takes at least three
    // bytes, and parse admits at most 65535 bytes, so the sum stays below 1.5 billion.
    std::uint32_t number = 0;
    Bytes value;

  private:
    std::size_t extend(unsigned nibble) {
        if (nibble == kOneByteNibble) return kOneByteBase + in_.u8();
        if (nibble == kTwoByteNibble) return kTwoByteBase + in_.be16();
        // Only a length can be 15 here, as next() has already stopped at a first byte with that
        // delta. SIZE_MAX is more than any datagram holds, so reading the value fails and ok()
        // turns false.
        return nibble == kBadNibble ? SIZE_MAX : nibble;
    }

    ByteReader in_;
};

// The kind decides which length limit applies and whether judge reserves a list node.
enum class Kind { kUnknown, kSegment, kInteger, kOther };

// An option added to Filler::store has to be added here as well. Otherwise an odd number is
// refused as unknown, and a new list option would write nodes that were never counted.
Kind kind_of(std::uint32_t number) {
    switch (number) {
        case kLocationPath:
        case kUriPath:
        case kUriQuery:
        case kLocationQuery:
            return Kind::kSegment;
        case kObserve:
        case kUriPort:
        case kContentFormat:
        case kMaxAge:
        case kAccept:
        case kBlock2:
        case kBlock1:
        case kSize2:
        case kSize1:
            return Kind::kInteger;
        case kIfMatch:
        case kUriHost:
        case kEtag:
        case kIfNoneMatch:
            return Kind::kOther;
        default:
            return Kind::kUnknown;
    }
}

// The limits are those of the fields: a node keeps its length in one byte, and integers are
// gathered in 32 bits. Values of exactly 255 and 4 bytes still pass.
bool is_too_long(Kind kind, Bytes value) {
    return (kind == Kind::kSegment && value.size() > kLongestSegment) ||
           (kind == Kind::kInteger && value.size() > sizeof(std::uint32_t));
}

Verdict judge(Options& options, std::size_t& segments) {
    while (options.next()) {
        // This comes before the test for critical options, which would otherwise answer with the
        // code for an unsupported one.
        if (options.number == kProxyUri)
            return {kNoProxy, "This is a constrained server (Contiki)"};
        const Kind kind = kind_of(options.number);
        // Odd numbers are critical: the peer must learn that such an option was not understood.
        // Even ones that are unknown or too long are tolerated here.
        const bool is_critical = options.number % 2 != 0;
        if (is_critical && (kind == Kind::kUnknown || is_too_long(kind, options.value))) {
            return {kBadOption, "Unsupported critical option"};
        }
        // The count is an upper bound. It includes Location-Query, which join() stores without a
        // node, and elective segments that the second walk skips as too long.
        segments += kind == Kind::kSegment;
    }
    // next() returns false at the regular end and on an error alike; ok() tells them apart.
    return options.ok() ? Verdict{} : kMalformed;
}

std::uint32_t integer_of(Bytes value) {
    std::uint32_t number = 0;
    for (const std::uint8_t byte : value) number = number << 8 | byte;
    return number;
}

// The low three bits are the size exponent, the next one the flag for more, the rest the block's
// number. For 0x2E that is number 2, more 1 and size 16 << 6 = 1024; the offset is 32 << 6 = 2048,
// which is 2 * 1024.
coap_block block_of(Bytes value) {
    const std::uint32_t word = integer_of(value), exponent = word & 7;
    return {word >> 4, static_cast<std::uint8_t>(word >> 3 & 1),
            static_cast<std::uint16_t>(kSmallestBlock << exponent), (word & ~15u) << exponent};
}

Tag tag_of(Bytes value) {
    Tag tag{static_cast<std::uint8_t>(std::min(value.size(), kLongestToken)), {}};
    std::copy_n(value.begin(), tag.length, tag.bytes);
    return tag;
}

class Filler {
  public:
    Filler(coap_message& message, const std::uint8_t* datagram, coap_option_node* nodes)
        : message_(message), datagram_(datagram), nodes_(nodes) {}

    // When a single-valued option is repeated, the last one wins; segments are appended or joined
    // instead. A number without a case is merely marked as present, if it is small enough for
    // mark().
    void store(std::uint32_t number, Bytes value) {
        coap_message& m = message_;
        // clang-format off
        switch (number) {
            case kIfMatch: m.if_match = tag_of(value); break;
            case kUriHost: m.uri_host = {value.size(), in_copy(value)}; break;
            case kEtag: m.etag = tag_of(value); break;
            case kIfNoneMatch: m.if_none_match = 1; break;
            case kObserve: m.observe = integer_of(value); break;
            case kUriPort: m.uri_port = integer_of(value); break;
            case kLocationPath: append(m.location_path, value); break;
            case kUriPath: append(m.uri_path, value); break;
            case kContentFormat: m.content_format = integer_of(value); break;
            case kMaxAge: m.max_age = integer_of(value); break;
            case kUriQuery: append(m.uri_query, value); break;
            case kAccept: coap_set_accept(&m, integer_of(value)); break;
            case kLocationQuery: join(m.location_query, value); break;
            case kBlock2: m.block2 = block_of(value); break;
            case kBlock1: m.block1 = block_of(value); break;
            case kSize2: m.size2 = integer_of(value); break;
            case kSize1: m.size1 = integer_of(value); break;
        }
        // clang-format on
        mark(m, number);
    }

  private:
    // The copy has the datagram's layout, so the offset of a value is the same in both.
    // message_.buffer must be set before the first option is stored.
    char* in_copy(Bytes value) const {
        return reinterpret_cast<char*>(message_.buffer) + (value.data() - datagram_);
    }

    // Options come in the order of their numbers, so the nodes of a list are neighbours.
    void append(coap_option_node*& list, Bytes value) {
        *nodes_ = {nullptr, true, static_cast<std::uint8_t>(value.size()), in_copy(value)};
        (list == nullptr ? list : nodes_[-1].next) = nodes_;
        // The first node hangs on the list itself, each later one on the node written just before
        // it, which is why this advances by exactly one per segment.
        ++nodes_;
    }

    // The '&' takes the place of the option's header.
    void join(Text& text, Bytes value) {
        // The pointer is tested, not the length, since a first value may be empty and still needs
        // its separator.
        if (text.text == nullptr) {
            text = {value.size(), in_copy(value)};
            return;
        }
        char* const end = const_cast<char*>(text.text) + text.length;
        *end = '&';
        // The source is the original datagram, so writing into the copy cannot spoil it. "a=1", a
        // header byte and "b=2" become "a=1&b=2" with length 3 + 1 + 3 = 7; behind a longer header
        // the value moves forward.
        std::ranges::copy(value, end + 1);
        text.length += 1 + value.size();
    }

    coap_message& message_;
    const std::uint8_t* const datagram_;
    coap_option_node* nodes_;
};

Verdict parse(coap_message& message, Bytes datagram, const Memory& memory) {
    ByteReader in(datagram);
    const std::uint8_t first = in.u8(), code = in.u8();
    // Filled in before any check, so that even a refused message has the type and id for its
    // refusal.
    coap_message_init(&message, first >> 4 & 3, code, in.be16());
    message.version = first >> 6;
    if (message.version != kVersion) return {kBadRequest, "CoAP version must be 1"};
    const Bytes token = in.bytes(std::min<std::size_t>(first & 0xF, kLongestToken));
    if (!in.ok() || datagram.size() > UINT16_MAX) return kMalformed;
    coap_set_token(&message, token.data(), token.size());

    Options first_walk(in);
    std::size_t segments = 0;
    if (const Verdict verdict = judge(first_walk, segments); verdict.code != 0) return verdict;
    const Bytes payload = first_walk.payload();

    constexpr std::size_t kAlignment = alignof(coap_option_node);
    // Rounds up to where a node may start: 21 bytes at an alignment of 8 give (21 + 7) / 8 * 8 =
    // 24.
    const std::size_t nodes_at = (datagram.size() + kAlignment - 1) / kAlignment * kAlignment;
    auto* const record = static_cast<coap_message*>(
        memory.allocate(sizeof message + nodes_at + segments * sizeof(coap_option_node)));
    if (record == nullptr) return {kOutOfMemory};
    // The buffer has to follow the record directly, because coap_parsed_record steps back from it
    // by one record.
    message.buffer = reinterpret_cast<std::uint8_t*>(record + 1);
    message.datagram_length = datagram.size();
    std::ranges::copy(datagram, message.buffer);

    Filler filler(message, datagram.data(),
                  reinterpret_cast<coap_option_node*>(message.buffer + nodes_at));
    for (Options options(in); options.next();) {
        // Critical options of this sort were refused by judge, so only elective ones are left out
        // here. They are not marked as present either.
        if (is_too_long(kind_of(options.number), options.value)) continue;
        filler.store(options.number, options.value);
    }
    if (!payload.empty()) {
        // The payload is the datagram's tail, so its place in the copy follows from its size: 10
        // bytes of 30 start at offset 20.
        coap_set_payload(&message, message.buffer + datagram.size() - payload.size(),
                         payload.size());
    }
    *record = message;
    return {};
}

}  // namespace

std::uint8_t coap_message_parse(coap_message* message, const void* datagram, std::size_t length,
                                const Memory& memory, const char** error) {
    const Verdict verdict =
        message != nullptr && datagram != nullptr
            ? parse(*message, {static_cast<const std::uint8_t*>(datagram), length}, memory)
            : Verdict{kOutOfMemory};
    if (error != nullptr) *error = verdict.text;
    return verdict.code;
}

// Only for a message that parse has filled successfully; any other buffer has no record in front
// of it.
coap_message* coap_parsed_record(const coap_message& message) {
    return reinterpret_cast<coap_message*>(message.buffer) - 1;
}

/*
 * Turns the bytes of a datagram into a Message and back. Reading goes through parse, which takes
 * the fixed header and the token and leaves the rest to read_options; that walks the options, each
 * coded as a distance from the one before, and hands them to take_option, which joins texts inside
 * the datagram or decodes numbers. Writing goes through serialise and an OptionWriter, which
 * remembers the last option number, so its calls must follow ascending numbers. Errors of the
 * reader and the writer are collected and looked at after several steps, not at each one.
 */
#include "platform/coap/coap.h"

#include <bit>
#include <cstring>

#include "platform/bytes/bytes.h"

namespace coap_kit {
namespace {

constexpr unsigned kVersion = 1;
constexpr std::uint8_t kPayloadMark = 0xFF;
constexpr std::size_t kLongestPiece = 255;
constexpr std::uint32_t kObserveMask = 0xFF'FFFF;

// An option's distance from the last one, and its length, have four bits each; these values of them
// announce one or two more bytes.
constexpr unsigned kOneMore = 13, kTwoMore = 14, kReserved = 15;
// One more byte reaches 13 + 255 = 268, so the two-byte form starts counting here.
constexpr unsigned kFirstOfTwo = 269;

constexpr unsigned kSmallestBlock = 16;
constexpr unsigned kMoreBlocks = 0x8, kBlockSizeBits = 0x7;

using coap_codes::Option;
using enum coap_codes::Option;
constexpr std::uint32_t kLastOption = 0xFFFF;

constexpr Status kMalformedOption = {kBadRequest, "Malformed option"};

// ---- Reading

std::uint32_t extended(unsigned nibble, ByteReader& in) {
    // A nibble of 13 followed by 0x0a gives 23. The value 15 must be refused by the caller, since
    // here it would pass as a plain 15.
    if (nibble == kOneMore) return kOneMore + in.u8();
    return nibble == kTwoMore ? kFirstOfTwo + in.be16() : nibble;
}

// A further piece moves up behind the text. Its option's head has left room for the separator.
Status join(std::string_view* text, char separator, Bytes piece) {
    // The pointer, not the size, tells whether a piece has been seen, so an empty text can still
    // be continued.
    if (text->data() == nullptr) {
        *text = {reinterpret_cast<const char*>(piece.data()), piece.size()};
        return {};
    }
    // The cast is allowed because the text lies in the writable span given to parse. The byte
    // behind it belongs to the head of the next option, which has been read already: 33 01 30
    // becomes "3/0".
    char* const end = const_cast<char*>(text->data()) + text->size();
    *end = separator;
    // A head of two or more bytes leaves a gap to close, and a long piece then overlaps its new
    // place, hence memmove.
    std::memmove(end + 1, piece.data(), piece.size());
    *text = {text->data(), text->size() + 1 + piece.size()};
    return {};
}

template <typename Number>
Status take_number(std::optional<Number>* out, std::size_t most_bytes, Bytes value) {
    // The limit keeps the shifts below from pushing bits out of Number. An empty value is valid
    // and means 0; a repeated option overwrites the earlier one.
    if (value.size() > most_bytes) return kMalformedOption;
    Number number = 0;
    for (const std::uint8_t byte : value) number = number << 8 | byte;
    *out = number;
    return {};
}

// The lowest three bits are the size's exponent, the next one says whether more follows, and the
// rest is the number: 0x1d is block 1, more to come, 16 << 5 = 512 bytes. Exponent 7 would mean
// 2048 and is refused.
Status take_block(std::optional<Block>* out, Bytes value) {
    std::optional<std::uint32_t> bits;
    take_number(&bits, 3, value);
    // A value that is too long shows here as empty bits, which is why the status of take_number is
    // not looked at.
    if (!bits || (*bits & kBlockSizeBits) == kBlockSizeBits) return kMalformedOption;
    *out = {*bits >> 4, (*bits & kMoreBlocks) != 0,
            static_cast<std::uint16_t>(kSmallestBlock << (*bits & kBlockSizeBits))};
    return {};
}

Status take_option(Message* message, std::uint32_t option, Bytes value) {
    switch (option) {
        case kUriPath:
            return join(&message->uri_path, '/', value);
        case kUriQuery:
            return join(&message->uri_query, '&', value);
        case kLocationPath:
            return join(&message->location_path, '/', value);
        case kLocationQuery:
            return join(&message->location_query, '&', value);
        case kObserve:
            return take_number(&message->observe, 3, value);
        case kContentFormat:
            return take_number(&message->content_format, 2, value);
        case kAccept:
            return take_number(&message->accept, 2, value);
        case kBlock1:
            return take_block(&message->block1, value);
        case kBlock2:
            return take_block(&message->block2, value);
        case kUriHost:
        case kUriPort:
            return {};
        case kProxyUri:
        case kProxyScheme:
            return {kNoProxy, "This is no proxy"};
        default:
            // Even numbers may be ignored, so an entity tag in a received message ends here and
            // leaves etag unset.
            return option % 2 == 0 ? Status{} : Status{kBadOption, "Unknown critical option"};
    }
}

Status read_options(ByteReader& in, Message* message) {
    for (std::uint32_t option = 0; in.left() != 0;) {
        const std::uint8_t head = in.u8();
        if (head == kPayloadMark) {
            message->payload = in.rest();
            return message->payload.empty() ? Status{kBadRequest, "Missing payload"} : Status{};
        }
        const unsigned distance = head >> 4, length = head & 0xF;
        if (distance == kReserved || length == kReserved) return kMalformedOption;
        // The extra bytes of the distance stand before those of the length, so the two calls must
        // stay separate statements in this order.
        option += extended(distance, in);
        const Bytes value = in.bytes(extended(length, in));
        // Checked in every round, so the sum cannot overflow: one distance adds at most 269 +
        // 65535.
        if (!in.ok() || option > kLastOption) return kMalformedOption;
        if (const Status status = take_option(message, option, value); status.code != 0) {
            return status;
        }
    }
    return {};
}

// ---- Writing

// Options must come in the order of their numbers.
class OptionWriter {
  public:
    explicit OptionWriter(ByteWriter& out) : out_(out) {}
    bool ok() const { return ok_; }

    void text(Option option, std::string_view text, char separator) {
        // Cuts off one piece per round: "/3//0/" gives "", "3", "" and "0", of which two are
        // written. The last piece may have no separator behind it, hence the min.
        while (!text.empty()) {
            const std::string_view piece = text.substr(0, text.find(separator));
            text.remove_prefix(std::min(piece.size() + 1, text.size()));
            if (piece.empty()) continue;
            // A longer piece is still written, but its length may not fit the head; ok_ makes
            // serialise discard the whole result.
            ok_ = ok_ && piece.size() <= kLongestPiece;
            head(option, piece.size());
            out_.text(piece);
        }
    }

    void number(Option option, std::optional<std::uint32_t> value) {
        if (!value) return;
        // The fewest bytes that hold the value: 258 has 9 bits and takes two, 0 takes none and is
        // sent as a head alone.
        const unsigned length = (std::bit_width(*value) + 7) / 8;
        head(option, length);
        for (unsigned left = length; left != 0; --left) out_.u8(*value >> 8 * (left - 1));
    }

    void block(Option option, const std::optional<Block>& block) {
        if (!block) return;
        // Reverses take_block: 512 / 16 = 32 has five trailing zeros, so the exponent is 5. This
        // needs a size that is a power of two from 16 on.
        number(option, block->number << 4 | (block->has_more ? kMoreBlocks : 0) |
                           std::countr_zero(block->size / kSmallestBlock));
    }

  private:
    // Neither distance nor length is ever large enough for two more bytes.
    void head(Option option, unsigned length) {
        // Unsigned, so a lower number after a higher one would wrap around. A repeated option has
        // distance 0.
        const unsigned distance = option - last_;
        last_ = option;
        out_.u8(std::min(distance, kOneMore) << 4 | std::min(length, kOneMore));
        if (distance >= kOneMore) out_.u8(distance - kOneMore);
        if (length >= kOneMore) out_.u8(length - kOneMore);
    }

    ByteWriter& out_;
    unsigned last_ = 0;
    bool ok_ = true;
};

}  // namespace

Status parse(std::span<std::uint8_t> bytes, Message* message) {
    *message = {};
    ByteReader in(bytes.data(), bytes.size());
    const std::uint8_t first = in.u8();
    // Type, code and id are stored before any check, so a caller can still refer to them when the
    // message is refused.
    message->type = static_cast<Type>(first >> 4 & 0x3);
    message->code = in.u8();
    message->id = in.be16();
    if (!in.ok()) return {kBadRequest, "Message too short"};
    if (first >> 6 != kVersion) return {kBadRequest, "Unknown version"};
    if (message->code == kEmpty && in.left() != 0) return {kBadRequest, "Not empty"};

    const std::size_t token_length = first & 0xF;
    // Checked before the Token is made, because its constructor would silently cut a longer one to
    // eight bytes.
    if (token_length > Token::kLongest || token_length > in.left()) {
        return {kBadRequest, "Bad token length"};
    }
    message->token = Token(in.bytes(token_length));
    return read_options(in, message);
}

std::size_t serialise(const Message& message, std::span<std::uint8_t> buffer) {
    ByteWriter out(buffer);
    out.u8(kVersion << 6 | message.type << 4 | message.token.bytes().size());
    out.u8(message.code);
    out.be16(message.id);
    out.bytes(message.token.bytes());

    OptionWriter options(out);
    options.number(kEtag, message.etag);
    // The mask keeps the value within the three bytes that take_option accepts.
    if (message.observe) options.number(kObserve, *message.observe & kObserveMask);
    options.text(kLocationPath, message.location_path, '/');
    options.text(kUriPath, message.uri_path, '/');
    options.number(kContentFormat, message.content_format);
    options.text(kUriQuery, message.uri_query, '&');
    options.number(kAccept, message.accept);
    options.text(kLocationQuery, message.location_query, '&');
    options.block(kBlock2, message.block2);
    options.block(kBlock1, message.block1);

    if (!message.payload.empty()) {
        out.u8(kPayloadMark);
        out.bytes(message.payload);
    }
    return out.ok() && options.ok() ? out.size() : 0;
}

// An upper bound. The constant covers the payload mark, the number options and the first head of
// each text; "3/0" takes four bytes as b1 33 01 30, one more than its text.
std::size_t room_for(const Message& message) {
    constexpr std::size_t kHeadsAndNumbers = 40;
    const std::size_t texts = message.uri_path.size() + message.uri_query.size() +
                              message.location_path.size() + message.location_query.size();
    // A piece's head takes its separator's place, and one byte more from 13 bytes on.
    return kHeaderSize + Token::kLongest + kHeadsAndNumbers + texts + texts / kOneMore +
           message.payload.size();
}

}  // namespace coap_kit

/*
 * Turns a message into the bytes of its datagram and bounds their number beforehand. Both public
 * functions walk the options through for_each_option, so the estimate covers exactly the options
 * that the serializer writes. A caller can size its buffer with the estimate and then serialize; a
 * result of 0 tells that the bytes did not fit.
 */
#include <bit>

#include "dataservices/iot_app/coap/options.h"
#include "platform/bytes/bytes.h"

using namespace coap;

namespace {

constexpr std::size_t kLongestOptionHeader = 5;
constexpr std::uint8_t kPayloadMarker = 0xFF;

// The clamp keeps the quotient at 1 or more, so the exponent cannot fall below 0. With a smallest
// block of 16, block 3 of 1024 bytes with more to come gives 3 << 4 | 8 | 6 = 62.
std::uint32_t word_of(const coap_block& block) {
    const unsigned size = std::clamp(block.size, kSmallestBlock, kLargestBlock);
    return block.number << 4 | (block.more != 0) << 3 | (std::bit_width(size / kSmallestBlock) - 1);
}

// Gives `visit` the number and the bytes of each option, in the order of the wire.
template <typename Visit>
void for_each_option(const coap_message& message, Visit visit) {
    const auto text = [&](Option option, std::string_view value) {
        if (message.has(option)) visit(option, value);
    };
    const auto integer = [&](Option option, std::uint32_t value) {
        if (!message.has(option)) return;
        char bytes[sizeof value];
        ByteWriter(bytes, sizeof bytes).be32(value);
        // Leading zero bytes are cut: 60 goes out as one byte, and 0 as an empty value, since its
        // 32 zero bits drop all four.
        visit(option, text_at(bytes, sizeof bytes).substr(std::countl_zero(value) / 8));
    };
    const auto list = [&](Option option, const coap_option_node* node) {
        for (; node != nullptr; node = node->next) text(option, node->view());
    };

    // The numbers must not fall from one call to the next: the serializer writes unsigned
    // differences.
    text(kIfMatch, message.if_match.view());
    text(kUriHost, message.uri_host.view());
    text(kEtag, message.etag.view());
    text(kIfNoneMatch, "");
    integer(kObserve, message.observe);
    integer(kUriPort, message.uri_port);
    list(kLocationPath, message.location_path);
    list(kUriPath, message.uri_path);
    integer(kContentFormat, message.content_format);
    integer(kMaxAge, message.max_age);
    list(kUriQuery, message.uri_query);
    for (unsigned i = 0; i < message.accept_count && i < std::size(message.accept); ++i) {
        integer(kAccept, message.accept[i]);
    }
    for (std::string_view rest = message.location_query.view(); !rest.empty();) {
        text(kLocationQuery, take_part(rest, '&'));
    }
    integer(kBlock2, word_of(message.block2));
    integer(kBlock1, word_of(message.block1));
    integer(kSize2, message.size2);
    text(kProxyUri, message.proxy_uri.view());
    integer(kSize1, message.size1);
}

unsigned nibble_of(std::size_t number) {
    return number < kOneByteBase ? number : number < kTwoByteBase ? kOneByteNibble : kTwoByteNibble;
}

void write_extension(ByteWriter& out, std::size_t number) {
    if (number >= kTwoByteBase) {
        // In CoAP this base is 269: a length of 300 leaves 31, written as 00 1F.
        out.be16(number - kTwoByteBase);
    } else if (number >= kOneByteBase) {
        out.u8(number - kOneByteBase);
    }
}

}  // namespace

std::size_t coap_message_size_estimate(const coap_message* message) {
    std::size_t size = kHeaderSize + message->token.view().size();
    if (message->payload_length != 0) size += 1 + message->payload_length;
    for_each_option(*message, [&](Option, std::string_view value) {
        // One byte of nibbles, and up to two more each for the delta and the length.
        size += kLongestOptionHeader + value.size();
    });
    return size;
}

std::size_t coap_message_serialize(coap_message* message, std::uint8_t* buffer, std::size_t size) {
    ByteWriter out(buffer, size);
    const std::string_view token = message->token.view();
    // The token's length has only the low four bits here.
    out.u8(kVersion << 6 | (message->type & 3) << 4 | token.size());
    out.u8(message->code);
    out.be16(message->id);
    out.text(token);

    unsigned last = 0;
    for_each_option(*message, [&](Option option, std::string_view value) {
        const unsigned delta = option - last;
        last = option;
        // A first option Uri-Path, number 11, with the value a becomes B1 61.
        out.u8(nibble_of(delta) << 4 | nibble_of(value.size()));
        write_extension(out, delta);
        write_extension(out, value.size());
        out.text(value);
    });
    if (message->payload_length != 0) {
        out.u8(kPayloadMarker);
        out.bytes(message->payload, message->payload_length);
    }
    if (!message->is_parsed()) message->buffer = buffer;
    return out.ok() ? out.size() : 0;
}

// Contents that are too long for one message.
#include "m2m/lwm2m/coap/engine.h"

// Cuts a long content into blocks and keeps the whole for the server that reads it, so that all
// blocks come from one state of the value. `cut_block` stores it in the peer's `Answered`;
// `take_whole` finds it there for a later block, which the caller should then cut in the same way.
TRACE_SOURCE("coap_engine", TC_LWM2M);

namespace lwm2m {

std::uint32_t content_of(const Message& request) {
    // Of the formats only the link format counts, so reads of one path in two other formats share
    // a sum.
    return coap_kit::sum_of_read(request.uri_path, request.accept == kLinkFormat);
}

bool take_whole(const Answered* known, const Message& request, Message* response) {
    // Block 0 starts a new read and must get the current value.
    if (known == nullptr || request.code != coap_kit::kGet || !request.block2 ||
        request.block2->number == 0) {
        return false;
    }
    const auto whole = known->answers.find_whole(content_of(request), known->used_s);
    if (!whole) return false;
    tell_session(kResetToutInd);
    response->content_format = whole->format;
    response->payload = whole->content;
    return true;
}

void cut_block(Answered* known, const Message& request, Message* response) {
    const coap_kit::Bytes content = response->payload;
    const std::size_t whole = content.size();
    if (response->code != coap_kit::kContent || (!request.block2 && whole <= kBlockSize)) return;
    const coap_kit::Block asked = request.block2.value_or(coap_kit::Block{0, false, kBlockSize});
    // A server may ask for less than 512 bytes, but gets no more.
    const std::uint16_t size = std::min(asked.size, kBlockSize);
    const std::uint32_t offset = asked.offset();
    AGENT_TRACE(DEBUG, "Blockwise: block request %lu (%u/%u) @ %lu bytes\n",
                static_cast<unsigned long>(asked.number), asked.size, kBlockSize,
                static_cast<unsigned long>(offset));
    AGENT_TRACE(DEBUG, "Blockwise: unaware resource with payload length %u/%u\n", whole, size);
    if (offset != 0 && offset >= whole) {
        AGENT_TRACE(ERROR, "handle_incoming_data(): block_offset >= response->payload_len\n");
        response->code = coap_kit::kBadOption;
        response->content_format.reset();
        response->payload = bytes_of_text("BlockOutOfScope");
        return;
    }
    const std::size_t left = whole - offset;
    // The number is counted in the size really used: block 1 of 1024 bytes starts at 1024 and is
    // answered as block 2 of 512.
    response->block2 = {offset / size, size < left, size};
    response->payload = content.subspan(offset, std::min<std::size_t>(left, size));
    if (whole <= size) return;
    // The lowest bit keeps the tag from being 0.
    response->etag = coap_kit::sum_of(content) | 1;
    if (known == nullptr) return;
    // The third argument says whether blocks remain to be fetched.
    known->answers.keep_whole(content_of(request), {response->content_format.value_or(0), content},
                              size < left, known->used_s);
}

}  // namespace lwm2m

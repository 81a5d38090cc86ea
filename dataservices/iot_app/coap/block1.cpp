#include "dataservices/iot_app/coap/block1.h"

#include <algorithm>
#include <cstring>

#include "dataservices/iot_app/log/log.h"

IOTAPP_LOG_SOURCE("block1");

using namespace coap;

namespace {

constexpr std::uint32_t kLongestBody = 4095;

std::uint8_t append(Block1State& state, const coap_block& block,
                    std::span<const std::uint8_t> payload) {
    if (std::uint64_t{block.size} * block.number != state.length) return kIncomplete;
    if (payload.size() > kLongestBody - state.length) return kTooLarge;
    heap::Ptr<std::uint8_t> longer(
        static_cast<std::uint8_t*>(heap::malloc(state.length + payload.size())));
    if (!longer) return kInternalError;
    std::ranges::copy(payload, std::copy_n(state.buffer.get(), state.length, longer.get()));
    state.buffer = std::move(longer);
    state.length += payload.size();
    state.last_number = block.number;
    return 0;
}

}  // namespace

std::uint8_t block1_handler(Block1State& state, const coap_message& request,
                            std::span<const std::uint8_t>* whole) {
    const coap_block& block = request.block1;
    const std::span payload(request.payload, request.payload_length);
    if (payload.empty() || whole == nullptr) {
        LWM2M_LOG(ERROR, "NULL ARGUMENT PASSED");
        return kInternalError;
    }
    *whole = {};
    heap::Ptr<char> path(coap_path_text(request.uri_path));
    if (!path) return kInternalError;
    if (block.number == 0) {
        state = {};
        state.path = std::move(path);
    } else if (!state.buffer || std::strcmp(state.path.get(), path.get()) != 0) {
        return kIncomplete;
    }
    if (block.number != 0 && block.number <= state.last_number) {
        IOTAPP_LOG(HIGH, "COAP: ***** Block1handler OOO or Duplicate Pkts Recieved*****\n");
    } else if (const std::uint8_t refusal = append(state, block, payload)) {
        return refusal;
    }
    if (block.more) return kContinue;
    *whole = {state.buffer.get(), state.length};
    return 0;
}

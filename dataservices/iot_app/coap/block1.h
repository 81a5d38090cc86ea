// Joins the blocks of a request.
#pragma once

#include <cstdint>
#include <span>

#include "core/memory/heap.h"
#include "dataservices/iot_app/coap/message.h"

namespace coap {

struct Block1State {
    heap::Ptr<char> path;
    heap::Ptr<std::uint8_t> buffer;  // null before the first block
    std::uint32_t length = 0;
    std::uint32_t last_number = 0;
};

}  // namespace coap

// Answers as `coap_join_block`.
std::uint8_t block1_handler(coap::Block1State& state, const coap_message& request,
                            std::span<const std::uint8_t>* whole);

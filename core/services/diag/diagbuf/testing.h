// For tests of what is sent through the output ring.
#pragma once

#include <cstdio>
#include <deque>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/services/diag/diagbuf/diagbuf.h"
#include "core/services/diag/signals/diag_signals.h"

namespace testing_diagbuf {

using Bytes = std::vector<std::uint8_t>;

// Keeps what is sent. `room` buffers are left, of `size` bytes each.
class Port final : public diagbuf_port {
  public:
    bool connected() const override { return is_connected; }
    std::uint32_t session() const override { return number; }
    std::span<std::uint8_t> buffer(diagbuf_lane) override {
        if (room == 0) return {};
        --room;
        return chain.emplace_back(size);
    }
    void send(diagbuf_lane, std::size_t used) override {
        chain.back().resize(used);
        for (const Bytes& bytes : chain) sent.insert(sent.end(), bytes.begin(), bytes.end());
        chain.clear();
    }

    bool is_connected = true;
    std::uint32_t number = 0;
    unsigned room = 1000;
    std::size_t size = 8192;
    std::deque<Bytes> chain;
    Bytes sent;
};
inline Port port;

// Makes the caller the diagnostic task. Packets are framed by their length.
inline void start() {
    osal_register_thread(kron_thread_get_id(), &diag_thread);
    diagbuf_init();
    diagbuf_set_port(&port);
    diagbuf_set_framing(diagbuf_framing::kLength);
}

// What was sent since the last call.
inline std::string sent_text() {
    const Bytes bytes = std::exchange(port.sent, {});
    return {bytes.begin(), bytes.end()};
}

// Bytes as "7D 5D 01".
inline std::string hex(std::string_view data) {
    std::string result;
    for (const char c : data) {
        char text[4];
        std::snprintf(text, sizeof text, "%02X ", static_cast<unsigned char>(c));
        result += text;
    }
    if (!result.empty()) result.pop_back();
    return result;
}

inline Bytes framed(const Bytes& payload) {
    Bytes frame{0x7E, std::uint8_t(payload.size()), std::uint8_t(payload.size() >> 8)};
    frame.insert(frame.end(), payload.begin(), payload.end());
    frame.push_back(0x7E);
    return frame;
}

}  // namespace testing_diagbuf

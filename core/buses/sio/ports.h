// The open ports behind byte_port.h: state that callers change and the serving task works on.
#pragma once

#include "core/buses/sio/byte_port.h"

namespace sio {

inline constexpr std::size_t kPorts = 32;  // open at a time

struct Port {
    enum class State : std::uint8_t { kFree, kTaken, kOpen, kClosing };

    State state = State::kFree;
    std::uint32_t session = 0;  // counts the opens: a callback may close, and even open again
    sio_open_type record{};
    dsm_pool_mgmt_type* pool = nullptr;  // for received bytes
    Wire* wire = nullptr;

    dsm_item_type* sending = nullptr;  // out of the queue, partly written
    bool inbound = true;
    sio_done_callback flushed = nullptr;
    sio_done_callback closed = nullptr;

    std::uint8_t lines = 0;  // the far side's, as the callbacks know them
    sio_line_callback dtr{};
    sio_line_callback cd{};
    sio_line_callback ri{};
    sio_rts_callback rts{};

    bool is_open(std::uint32_t in_session) const {
        return state == State::kOpen && session == in_session;
    }
};

// The I/O control commands of an open port.
int port_ioctl(Port& port, std::uint32_t command, void* parameter);

// What a turn at a port leaves behind. Stuck: none of the bytes that wait has found room in a pool
// or queue, and nobody may announce it.
enum class Rest { kNothing, kStuck, kMore };

// Reports lines and moves bytes both ways. The serving task's.
Rest port_serve(Port& port);

// For a stream that brings no pool; one a port. It bounds what is on its way to a slow receiver: a
// client that passes it on can queue all of it, and the other ports go on.
dsm_pool_mgmt_type* receive_pool(std::size_t port);
void receive_pools_init();

}  // namespace sio

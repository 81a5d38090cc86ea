// What the diagnostic task does with packets.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/services/diag/diagpkt/diagpkt.h"

// Gets the response in place of the host; null when the handler has none.
using diagpkt_completion = void (*)(const void* response, std::size_t length,
                                    std::uint32_t parameter);

// Finds the handler and commits its response.
void diagpkt_process(const void* request, std::size_t length,
                     diagpkt_completion completion = nullptr, std::uint32_t parameter = 0);

// Requests that it refuses are dropped without an answer.
void diagpkt_set_filter(bool (*allowed)(const void* request, std::size_t length));

// The other processor. Without one, what would go to it is a bad command.
struct diagpkt_peer {
    bool (*forward)(const void* request, std::size_t length) = nullptr;  // false: it cannot be sent
    // A command of a table that concerns it, too, has been served here.
    void (*served_everywhere)(std::uint16_t subsystem, std::uint16_t code) = nullptr;
};
void diagpkt_set_peer(const diagpkt_peer& peer);
// A row of commands that it serves; `kind` is a table's `cmd_code`. The 129th is ignored.
void diagpkt_peer_reg(std::uint16_t kind, std::uint16_t subsystem, std::uint16_t first,
                      std::uint16_t last);
void diagpkt_peer_forget();

// Sends committed responses in order. False when one must wait for the port.
bool diagpkt_rsp_q_drain();
// The same when nobody is left to read them: only completions get theirs.
void diagpkt_rsp_q_drop();

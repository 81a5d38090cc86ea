// The link to a remote debugger: packets of the GDB remote serial protocol on the debug port.
//
// The link does the framing, the check sums and the acknowledgements; what the packets say is the
// client's business. There is one client.
#pragma once

#include <cstdint>

// The switch of this image for the link, its serial transport and the debug server above.
inline constexpr bool kRspcomEnabled = true;

inline constexpr std::uint32_t kRspcomLongestPacket = 1000;  // a longer one is refused

using rspcom_handle = std::uint32_t;  // never 0

// The callbacks run in the link's task; the debugger waits meanwhile. Either may be null.
struct rspcom_client {
    std::uint32_t owner;
    const char* name;
    void (*connected)();
    // A packet as it was between its start character and its check sum: what is escaped in it stays
    // so. The data is valid during the call.
    void (*received)(rspcom_handle client, std::uint32_t unused, const void* data,
                     std::uint32_t length);
};

// 0, or -1: there is a client, or no link. With a debugger on the line already, `connected` is
// called before this returns.
int rspcom_register_client(const rspcom_client* client, rspcom_handle* out);

// Sends one packet. 0, or -1: not the client, too long, no debugger, or no memory.
int rspcom_send(rspcom_handle client, std::uint32_t unused, const void* data, std::uint32_t length);

bool rspcom_has_port();  // a debugger can come

void rspcom_init();            // start-up row `rspcom`
void rspcom_xport_sio_init();  // start-up row `rspcom_xport_sio`: does nothing without a debug port

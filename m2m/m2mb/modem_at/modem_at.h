// The client of the module maker's service on the modem: internal commands, the ports' modes, and
// what the modem's AT parser does.
//
// All calls but the first two and the registration answer -2 until the client is up, -3 when
// the message got no answer, -1 when the modem refused, and 0 for success.
#pragma once

#include <cstdint>

// Opens the client, once, without waiting. It comes up whenever its service does, however late, and
// again after each restart. False: there is no memory.
bool m2m_pcx_at_open();
// The same, and waits until it is up: up to ten seconds after it was opened, and not at all later.
bool m2m_pcx_at_clnt();
bool m2m_pcx_at_is_up();

// Runs "at#gpio=1,2" and the like; there is a fixed set of names. At most `size` characters of the
// answer are copied, with a NUL when there is room for one.
int m2m_pcx_at_send_cmd(const char* line, char* answer, std::uint32_t size);
// Kinds 1 to 4, with at most 31 characters of text. -3 also for another kind.
int m2m_pcx_at_send_ext(std::uint32_t kind, const char* text, char* answer, std::uint32_t size);
int m2m_pcx_at_send_text(const char* text);

// Ports are the modem's numbers, 6 to 11 (`m2m_vsd_vsd2smd`).
int m2m_pcx_at_get_port_mode(std::uint32_t port, std::uint32_t* mode);  // 0, 1 or 3
int m2m_pcx_at_set_port_mode(std::uint32_t port);
int m2m_pcx_at_port_notify(std::uint32_t port, std::uint32_t value);

// The functional level (+CFUN) and DTR.
int m2m_pcx_at_get_uart_op_mode(std::uint32_t* level, std::uint32_t* dtr);

// ---- What the modem tells

enum m2m_pcx_at_slot : std::uint32_t {
    M2M_PCX_AT_TEXT = 0,    // (address in `buffer`, length): two codes of 16 bits, and a text
    M2M_PCX_AT_PARSER = 1,  // 1 to 5 for virtual devices 0 to 4: (device, state, value)
    M2M_PCX_AT_LEVEL = 6,   // (functional level, or -1 when only DTR changed; DTR)
    M2M_PCX_AT_DTR = 7,     // (0, DTR)
};
// The states are those of m2m_parser_state in `platform/modem/idl/m2m.h`: 0 idle, with an error as
// its value, 1 running, 2 command mode, 3 online, 4 prompt open, 5 closed, 6 multiplexer on, 7 off.
// One more comes from here: the service has gone, and nobody will tell how a command ends.
inline constexpr std::uint32_t M2M_PCX_AT_GONE = 8;

// Runs in the message framework's thread.
using m2m_pcx_at_callback = void (*)(std::uint32_t first, std::uint32_t second,
                                     std::uint32_t third);
// One function a slot; null ends it. `buffer` is for the text. -2: no such slot.
int m2m_pcx_at_cb_register(std::uint32_t slot, m2m_pcx_at_callback callback, void* buffer = nullptr,
                           std::uint32_t size = 0);

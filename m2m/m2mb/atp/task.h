// The parser's task and the queue through which everybody tells it something.
#pragma once

#include <cstdint>

#include "m2m/m2mb/atp/instance.h"

enum M2MB_ATP_MESSAGE_KIND : std::uint8_t {
    M2MB_ATP_CHAR_IND = 1,          // input waits at the port
    M2MB_ATP_CHANGE_STATE_IND = 3,  // value: an atp::Answer
    M2MB_ATP_COMPLETE_IND = 5,      // unsolicited lines may be written
    M2MB_ATP_OUTPUT_IND = 6,        // the modem has written something
    M2MB_ATP_SENT_IND = 7,          // all output has left
    M2MB_ATP_EXT_ATP_IND = 8,       // value: a m2m_parser_state; flag: the command failed
};
struct M2MB_ATP_MESSAGE_T {
    M2MB_ATP_MESSAGE_KIND kind;
    std::uint8_t flag = 0;
    std::uint16_t value = 0;
    std::uint32_t instance = 0;
    std::uint32_t reserved = 0;
};
static_assert(sizeof(M2MB_ATP_MESSAGE_T) == 12);

// Waits for room, but never in the parser's own task. 0: sent.
std::uint32_t m2m_send_message_to_ATP(const M2MB_ATP_MESSAGE_T& message);

namespace atp {

bool start_task();

// For what is true until the parser has looked: it is told once, however often it happens.
void tell(std::uint32_t instance, M2MB_ATP_MESSAGE_KIND kind);

void ATP_ChangeState(std::uint32_t instance, Answer answer);

}  // namespace atp

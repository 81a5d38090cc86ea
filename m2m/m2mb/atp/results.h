// What the host gets to read: results, lines of an answer, prompts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// Room at the port that only results and prompts use, so that a long answer cannot push out what
// the host waits for.
inline constexpr std::uint32_t kRoomForResults = 256;
// What is left for the bytes of an answer. Negative: there is no port.
int room_for_output(std::uint32_t user_port);

// `type` is a M2MB_ATP_RESULT; `text` stands in place of the code's own, or is null.
void m2mb_atp_send_message(M2MB_ATP_INSTANCE_T& instance, std::int32_t type, std::int32_t code,
                           const char* text);

// One line of an answer. False: there was no room for it.
bool m2mb_atp_send_string_on_instance(M2MB_ATP_INSTANCE_T& instance, std::string_view text);
// A prompt, or "CONNECT" with its line end.
void m2mb_atp_send_string(M2MB_ATP_INSTANCE_T& instance, std::string_view text);
void m2mb_atp_send_crlf(M2MB_ATP_INSTANCE_T& instance);
// For an unsolicited line of that length. One that is longer than what the port holds needs all of
// it.
bool has_room(const M2MB_ATP_INSTANCE_T& instance, std::size_t length);
// A line by itself, with an empty one behind it. What has no room is cut off.
void send_unsolicited(M2MB_ATP_INSTANCE_T& instance, std::string_view line);

// What "+CME ERROR: " is followed by; empty for an unknown code.
std::string_view cme_text(std::int32_t code);

}  // namespace atp

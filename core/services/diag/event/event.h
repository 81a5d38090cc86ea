// Events: numbered notifications with a time stamp and a few bytes, for the host's tool. They are
// gathered for up to a second and leave as one packet.
//
// 1 when it was queued; 0 when the host does not want it, or there is no room. From any thread or
// interrupt.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

struct mask_set;

int event_report_payload_ext(std::uint16_t id, std::uint8_t length, const void* payload,
                             std::uint32_t version, const std::uint32_t* parameter);
inline int event_report_payload(std::uint16_t id, std::uint8_t length, const void* payload) {
    return event_report_payload_ext(id, length, payload, 0, nullptr);
}
inline int event_report(std::uint16_t id) { return event_report_payload(id, 0, nullptr); }

// ---- For the diagnostic task

void event_init();
// Sends the queued events that are due; the results of `diagbuf_drain`.
int event_drain();
const mask_set& event_mask_set();
// While it is set, it gets every wanted event in place of the host, in the reporter's context.
using event_outlet = void (*)(std::uint16_t id, std::span<const std::uint8_t> payload,
                              const std::uint32_t* parameter);
extern std::atomic<event_outlet> event_trace_outlet;
bool event_reporting();  // the host wants at least one

// Command 96: one byte, 1 to switch all events on and 0 for off; answered by a report without
// events.
void* event_report_command(const void* request, std::uint16_t length);
// Commands 129 and 130, which are the same, and 96 of subsystem 18: masks of the ids 0 to 4095
// (mask_commands.h), where 0 is off and anything else on.
void* event_mask_command(const void* request, std::uint16_t length);
void* event_stream_mask_command(const void* request, std::uint16_t length);

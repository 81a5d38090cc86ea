// The output ring: what any thread or interrupt has to tell the host is allocated here, filled in
// place and committed. Nobody waits: when the ring is full the caller's packet is lost, and
// counted.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "core/services/diag/diagbuf/encoder.h"

enum diagbuf_type : std::uint8_t { kDiagbufLog = 1, kDiagbufMessage = 2 };
inline constexpr std::size_t kDiagbufLongest = 6176;

// The payload, its first byte the command; null when there is no room. `reserve` bytes stay free
// besides. Every allocation is committed in the end, or the ring stands still behind it.
void* diagbuf_alloc(std::uint8_t command, std::size_t length, std::size_t reserve,
                    diagbuf_type type);
// Version 1, for log packets only, puts a wrapper with the parameter in front.
void* diagbuf_alloc_ext(std::uint8_t command, std::size_t length, std::size_t reserve,
                        diagbuf_type type, std::uint32_t version, std::uint32_t parameter);
void diagbuf_shorten(void* payload, std::size_t length);  // to 0: it will not be sent
void diagbuf_commit(void* payload);
void diagbuf_set_stream(void* payload, std::uint8_t streams);
std::uint8_t diagbuf_get_stream(const void* payload);

struct diagbuf_counts_type {  // they stop at their highest value
    std::uint32_t log_allocations, log_failures;
    std::uint32_t msg_allocations, msg_failures;
};
diagbuf_counts_type diagbuf_counts();

// ---- For the diagnostic task

void diagbuf_init();

// Turns an item of the ring into what the host gets. Without one the item is sent as it is.
using diagbuf_drain_cb = void (*)(std::span<const std::uint8_t> item, diagbuf_packet& out);
void diagbuf_register_drain_cb(std::uint8_t command, diagbuf_drain_cb callback);

// While it is set, it gets every packet in place of the host: at the commit, in its caller's
// context.
extern std::atomic<void (*)(const diagbuf_packet& packet)> diagbuf_trace_outlet;

// Sends what is committed, until a signal of `stop` waits. 0: the ring is empty, 1: there is more
// to do, 2: blocked by the port or by an item that is still being filled.
int diagbuf_drain(std::uint32_t stop);

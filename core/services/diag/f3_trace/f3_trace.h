// The latest debug messages in a ring of 64 KB, for reading out of a crashed image's RAM. What the
// host's masks let through does not matter here.
//
// A record, little-endian, wrapping around at the ring's end:
//
//     4  A55A6BB6
//     2  bit 0 arguments, bit 1 time, bits 2-3 w, bits 4-7 kind, bits 8-12 count, bit 13 set
//     4  address of the message's site (msg.h)
//     6  with time: the low 48 bits of the time stamp
//        with arguments: each in its low 4 - w bytes
//
// Which messages are kept is said by the board's device "diag_f3_trace", then by files of one byte,
// "f3_trace_control" and "f3_trace_detail" in "/nv/item_files/f3_trace/config/".
#pragma once

#include <cstdint>

enum f3_trace_control : std::uint8_t {
    kF3TraceOn = 0x01,
    kF3TraceOnlySent = 0x08,  // what goes to the host, whatever its level
};
enum f3_trace_detail : std::uint8_t {
    kF3TraceArguments = 0x01,
    kF3TraceTime = 0x02,
    kF3TraceLevels = 0xF8,  // shifted by 3
};

struct f3_trace_memory {
    std::uint32_t reserved[2];
    const f3_trace_memory* self;  // tells where the image lay
    char image[40];
    std::uint8_t ring[0x10000];
};
extern const f3_trace_memory* const f3_trace_header;

// What `msg::outlets.trace` calls while the trace is on. Also from interrupts.
void f3_trace_save(const void* site, const std::uint32_t* words, std::uint32_t count,
                   const std::uint64_t* time, std::uint32_t kind);
void f3_trace_set_control(std::uint8_t control, std::uint8_t detail);

// Rows of the start-up table.
void f3_trace_devcfg_init();
void f3_trace_nv_init();
int f3_trace_init();  // 1, or 0 when it was done before

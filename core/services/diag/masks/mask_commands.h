// How the host reads and sets masks: a 32-bit word for each 16-bit id. Messages, events and log
// packets have a command of this form each:
//
//     byte 1 is the operation; `first` and `last` are ids
//
//     1  ranges        -> command, 1, status, 0, count (32 bits), first and last of each
//     2  built-in masks, 3 masks: first, last -> command, 2 or 3, first, last, status, 0, masks
//     4  set masks: first, last, two bytes, masks -> the request, byte 6 the status
//     5  set all: two bytes, mask -> command, 5, status, 0, mask
//
// and one of subsystem 18, which is the same behind an 8-byte head: byte 4 what byte 6 names (1 a
// stream, 2 a preset), byte 5 the operation, byte 6 always 1. `first` and `last` follow at 8, masks
// at 12. What is read comes back behind the head and `first`, with the status at 10 and the data
// from 12 on; what is set comes back as the request, with the status at 7.
//
// Status: 1, or 0 when an id lies outside every range.
#pragma once

#include <cstddef>
#include <cstdint>

struct mask_range {
    std::uint16_t first;
    std::uint16_t last;
};

struct mask_set {
    std::size_t range_count;
    mask_range (*range)(std::size_t index);
    // These three are false for an id outside every range, whose mask is 0.
    bool (*get)(std::uint16_t id, std::uint32_t* mask);
    bool (*get_built)(std::uint16_t id, std::uint32_t* mask);
    bool (*set)(std::uint16_t id, std::uint32_t mask);
    void (*set_all)(std::uint32_t mask);
    void (*changed)();  // after the calls of one request
};

// A command that counts its operations from 0 says so.
void* mask_command(const mask_set& masks, const void* request, std::uint16_t length,
                   std::uint8_t first_operation = 1);
void* mask_stream_command(const mask_set& masks, const void* request, std::uint16_t length);

// Codes of other processors, subsystem 18: the header, then the count (32 bits) and the ranges; and
// first, last, operation 1 -> the header, first, last, operation, status, two bytes, masks.
void* mask_ranges_command(const mask_set& masks, const void* request);
void* mask_built_command(const mask_set& masks, const void* request, std::uint16_t length);

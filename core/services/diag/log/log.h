// Log packets: binary records by code, for the host's tool. A record is only made when the host has
// asked for its code:
//
//     auto* record = static_cast<Record*>(log_alloc(kCode, sizeof(Record)));
//     if (record == nullptr) return;
//     ...
//     log_commit(record);
//
// From any thread or interrupt.
#pragma once

#include <cstdint>

struct mask_set;

struct [[gnu::packed]] log_header {  // every record begins with it
    std::uint16_t length;            // of the whole record
    std::uint16_t code;              // bits 12 to 15 the equipment, below them the item
    std::uint64_t time;              // `time_get_ts`
};
static_assert(sizeof(log_header) == 12);

inline constexpr std::uint32_t kLogLongest = 6172;

// Null when the code is not wanted, or there is no room. What is allocated is committed or freed.
void* log_alloc(std::uint16_t code, std::uint32_t length);
// Version 1 puts the parameter in front of the packet.
void* log_alloc_ext(std::uint16_t code, std::uint32_t length, std::uint32_t version,
                    const std::uint32_t* parameter);
void log_set_timestamp(void* record);
void log_shorten(void* record, std::uint32_t length);
void log_commit(void* record);
void log_free(void* record);  // it is not sent

// Copies a finished record. 1, or 0 when it is not sent.
int log_submit(const void* record);
int log_submit_ext(const void* record, std::uint32_t version, const std::uint32_t* parameter);

std::uint8_t log_status(std::uint16_t code);  // the streams that want it

// ---- For the diagnostic task

void log_init();
const mask_set& log_mask_set();

// Command 115, whose operations count from 0, and 98 of subsystem 18: masks of the codes
// (mask_commands.h), where 0 is off and anything else on. Items above 3999 have none.
void* log_mask_command(const void* request, std::uint16_t length);
void* log_stream_mask_command(const void* request, std::uint16_t length);

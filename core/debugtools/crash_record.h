// What a fatal error leaves behind. It lies in RAM that is kept over a reset, and its layout is
// read from RAM dumps.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/debugtools/err.h"

struct err_crash_slot {
    err_crash_cb callback;
    std::uint8_t started;
    alignas(8) std::uint64_t reached;  // system counter
};
static_assert(sizeof(err_crash_slot) == 16);

// Places in the record's `registers`.
enum err_crash_register : unsigned {
    kCrashStackPointer = 13,
    kCrashReturnAddress = 14,
    kCrashProgramCounter = 16,
    kCrashFlags = 39,
};

struct err_crash_record_type {
    std::uint32_t version;
    std::uint8_t version_minor;
    std::uint32_t version_layout;
    std::uint32_t registers[40];
    std::uint8_t descriptor;
    std::uint32_t cores;
    std::uint32_t thread;  // 0: in an interrupt, or before the kernel ran
    std::uint32_t descriptor_end;
    std::uint32_t line;
    alignas(8) std::uint64_t time_of_day;
    std::uint64_t spare;
    std::uint64_t entered;       // system counter
    std::uint64_t final_action;  // system counter
    char file[50];
    char format[80];
    std::uint32_t parameters[3];
    char auxiliary[80];
    char reentrancy[80];
    err_crash_slot callbacks[10];
    std::uint64_t callbacks_done;  // system counter
    err_crash_cb current_callback;
    const err_fatal_rec* site;  // null without a crash
    char image_versions[3][128];
};
static_assert(offsetof(err_crash_record_type, registers) == 12);
static_assert(sizeof(err_crash_record_type) == 1088);

// The record of the image that runs now.
err_crash_record_type& err_crash_record();

// The record of the fatal error that restarted the image; null when none did. Pointers in it are
// those of the earlier image.
const err_crash_record_type* err_last_crash();

// From the stored crash to the reset.
#pragma once

#include <cstdint>

#include "core/debugtools/crash_record.h"

namespace fatal_path {

// What the configuration item `err_fatal_action` says, as a number.
enum Action : std::uint8_t {
    kRestart = 0,
    kStayInDownload = 1,  // the boot loader keeps the RAM for a tool to read
    kAsItIs = 2,          // the secure world decides
};

// Filled by `err_init`. Until `ready`, a fatal error resets at once and calls nobody.
struct Setup {
    bool ready;
    Action action;
    std::uint64_t (*counter)();  // the system's
    char* failure_reason;        // 80 bytes
};
extern Setup setup;

std::uint64_t counter();  // 0 until there is one

void stamp_layout(err_crash_record_type& record);
std::uint32_t download_cookie(Action action);

[[noreturn]] void run(err_crash_record_type& record, const char* thread);

}  // namespace fatal_path

// Secure monitor calls: all that the firmware asks of the secure world goes through here.
//
//     scm_desc desc{.arginfo = 1, .args = {secure::kVersionFeature}};
//     if (scm_call2(secure::kFeatureVersion, &desc) == 0) use(desc.ret[0]);
//
// A result tells how the call travelled. What the secure world thinks of it is in the result words.
#pragma once

#include <cstdint>

#include "platform/secure/protocol/protocol.h"

inline constexpr int kScmError = -1;
inline constexpr int kScmNotLegacy = -2;
inline constexpr int kScmNotSupported = -4;
inline constexpr int kScmNoMemory = -15;
inline constexpr int kScmBadArgument = -16;
inline constexpr int kScmBadAddress = -18;
inline constexpr int kScmBusy = -55;

struct scm_desc {
    // The number of arguments in the low four bits, then two bits for each: value or buffer.
    std::uint32_t arginfo = 0;
    std::uint64_t args[secure::kMostCallArguments] = {};  // this core passes the low words
    std::uint64_t ret[3] = {};
};

// While it is clear, every call answers 0 and reaches nobody.
extern bool scm_enabled;

int scm_init();  // start-up row `scm`

bool scm_armv8_check();  // which convention the monitor speaks is asked once

// ---- The ARMv8 convention; -4 without it

// Holds the monitor-call lock until the secure world has answered, which may take seconds. A busy
// monitor is asked again every 30 ms, 68 times in all.
[[nodiscard]] int scm_call2(std::uint32_t id, scm_desc* desc);
// A fast call: no lock, and no second try.
[[nodiscard]] int scm_call2_atomic(std::uint32_t id, scm_desc* desc);

int tz_set_warm_boot_addr(std::uint32_t entry, std::uint32_t flags);

// ---- The legacy convention; -2 with the other one. Request and response have 171 bytes at most.

int tz_syscall(std::uint32_t service, std::uint32_t command, const void* request,
               std::uint32_t request_length, void* response, std::uint32_t response_length);
// For the fatal path, where the failed thread may hold the lock.
int tz_syscall_unlocked(std::uint32_t service, std::uint32_t command, const void* request,
                        std::uint32_t request_length, void* response,
                        std::uint32_t response_length);

// The legacy service for crashes.
inline constexpr std::uint32_t kTzCrashService = 254;
inline constexpr std::uint32_t kTzCrashNotice = 2;
inline constexpr std::uint32_t kTzCrashMode = 3;

// ---- With either convention. The atomic forms take no lock and never wait.

std::uint32_t tz_io_read(std::uint32_t address);  // 0 after a failure
std::uint32_t tz_io_read_atomic(std::uint32_t address);
int tz_io_write(std::uint32_t address, std::uint32_t value);
int tz_io_write_atomic(std::uint32_t address, std::uint32_t value);

int tz_set_dload_mode(std::uint32_t value);  // the download cookie; a failure is fatal
int tz_boot_command();                       // command 9 of the boot service

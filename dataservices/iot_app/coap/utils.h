// The library's logged lock, and its helpers for texts.
//
// Its lines that begin "COAP" are logged with `IOTAPP_LOG`, the others with `LWM2M_LOG`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/kernel/mutexes.h"
#include "core/kernel/time_counts.h"
#include "dataservices/iot_app/log/log.h"

namespace coap {

// Holds a mutex for a scope, unless it was not to be had within the time-out (counts of 19.2 MHz).
class Locked {
  public:
    explicit Locked(kron_mutex_t& mutex, std::uint64_t timeout = kKronForever,
                    const char* file = __builtin_FILE(), int line = __builtin_LINE());
    ~Locked();
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

    explicit operator bool() const { return is_held_; }

  private:
    kron_mutex_t& mutex_;
    const char* const file_;
    const int line_;
    const bool is_held_;
};

// Terminated. The length, or -1 when it does not fit.
int decimal_text(std::int32_t number, std::span<char> buffer);

// For a developer who looks for a fault: bytes may be secrets.
void log_bytes(std::span<const std::uint8_t> bytes);
void log_bytes_with_offsets(std::span<const std::uint8_t> bytes);

}  // namespace coap

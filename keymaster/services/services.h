// The secure world's library in the keymaster's terms: log, time, random numbers and properties
// here, the heap in memory.h, cryptography in crypto.h. Results are those of ikeyrix.h.
#pragma once

#include <cstdint>

#include "platform/secure/ikeyrix/ikeyrix.h"
#include "platform/secure/tabase/tabase.h"

#define KM_LOG(...) vault_log(km::kLogLevel, __VA_ARGS__)

// Logs a failure with its place, and gives the result back.
#define KM_FAILURE(result) km::log_failure(__func__, __LINE__, result)

// Logs two values and the relation that they should not be in.
#define KM_LOG_VALUES(left, relation, right)                                                 \
    KM_LOG("%s:%u: 0x%x %s 0x%x", __func__, __LINE__, static_cast<unsigned>(left), relation, \
           static_cast<unsigned>(right))

// What the loader may look up in the shared object.
#define KM_EXPORT extern "C" [[gnu::visibility("default")]]

namespace km {

inline constexpr std::uint8_t kLogLevel = 8;

int log_failure(const char* function, unsigned line, int result);

std::uint64_t random_id();  // 0 when the source fails

// The next use reads each property again.
void forget_properties();

}  // namespace km

[[nodiscard]] int km_platform_prng_getdata(km::MutableBytes out);

// Milliseconds since 1970. There is no calendar here: it is a fixed day at the first call.
std::uint64_t km_current_time_date();

// The device's properties; each is read once.
std::uint32_t get_enable_spu_default();
std::uint32_t get_enable_set_bandwidth();
std::uint32_t get_use_128_256();
std::uint32_t get_enable_throttle_iterations();

void km_bandwidth_vote(bool raise);

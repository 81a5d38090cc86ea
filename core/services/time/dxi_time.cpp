/*
 * Answers a request for the time by type, copying the value into the caller's buffer.
 */
#include "core/services/time/dxi_time.h"

#include <cstring>

#include "core/services/time/time.h"

namespace {

constexpr std::int32_t kBadArgument = -2;

template <typename Value>
std::int32_t give(void* out, const Value& value) {
    // Copies bytes, so the buffer needs no alignment. The type of the value sets the length: the
    // buffer must hold 8 bytes for a 64-bit time, 14 for a record.
    std::memcpy(out, &value, sizeof value);
    return 0;
}

}  // namespace

std::int32_t dxi_time_get_kernel(std::uint32_t type, void* out) {
    if (out == nullptr) return kBadArgument;
    switch (type) {
        case kDxiTimeStamp:
            return give(out, time_get_ts());
        case kDxiTimeMs:
            return give(out, time_get_ms_u64());
        case kDxiTimeSecs:
            return give(out, time_get_secs());
        case kDxiTimeJulian: {
            time_julian_type record;
            time_get_julian(&record);
            return give(out, record);
        }
        default:
            return kBadArgument;
    }
}

// The ways to tell a bandwidth.
#include "core/power/icb/arbiter.h"

namespace {

constexpr std::uint32_t kWays = 3;  // the same three again from type 3 and from type 6 on
constexpr std::uint32_t kFirstWithLatency = 6;

// False when the product does not fit in 64 bits; `product` then holds the wrapped value and must
// not be used.
bool multiply(std::uint64_t a, std::uint64_t b, std::uint64_t& product) {
    return !__builtin_mul_overflow(a, b, &product);
}

// Rounds up without adding to `a` first, which could overflow near the top of the range. `b` must
// not be 0.
std::uint64_t divide_up(std::uint64_t a, std::uint32_t b) { return a / b + (a % b != 0); }

// Bytes a second when so many come in that time.
bool rate(std::uint64_t bytes, std::uint32_t microseconds, std::uint64_t& result) {
    // Leaves `result` alone, which relies on `convert` having cleared the need.
    if (bytes == 0) return true;
    return microseconds != 0 && multiply(divide_up(bytes, microseconds), 1'000'000, result);
}

bool bandwidth(const icb_request& request, icb::Need& need) {
    // Type 7, for example, gives 7 % 3 = 1, a usage.
    switch (request.type % kWays) {
        case kIcbTransfer:
            return rate(request.transfer.bytes, request.transfer.transfer_us, need.peak) &&
                   rate(request.transfer.bytes, request.transfer.period_us, need.average);
        case kIcbUsage:
            need.peak = request.usage.bandwidth;
            return multiply(divide_up(need.peak, 100), request.usage.percentage, need.average);
        default:
            need.peak = request.bandwidth.peak;
            need.average = request.bandwidth.average;
            return true;
    }
}

}  // namespace

// On false the need may be partly filled, as when the peak is sound but the average overflows.
bool icb::convert(const icb_request& request, Need& need) {
    need = {};
    if (request.type >= kIcbRequestTypes || !bandwidth(request, need)) return false;
    if (request.type >= kFirstWithLatency) need.latency = request.latency;
    return true;
}

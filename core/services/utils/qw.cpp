#include "core/services/utils/qw.h"

#include <algorithm>
#include <cstring>

#include "core/debugtools/err.h"

namespace {

template <std::uint16_t kLine>
void require(const void* pointer) {
    if (pointer == nullptr) ERR_FATAL("qw", kLine, 0, 0, 0);
}

std::uint64_t value(const std::uint32_t* q) { return std::uint64_t{q[1]} << 32 | q[0]; }

void store(std::uint32_t* q, std::uint64_t new_value) {
    q[0] = static_cast<std::uint32_t>(new_value);
    q[1] = static_cast<std::uint32_t>(new_value >> 32);
}

}  // namespace

void qw_set(std::uint32_t* q, std::uint32_t high, std::uint32_t low) {
    require<171>(q);
    q[0] = low;
    q[1] = high;
}

std::uint32_t qw_get_hi(const std::uint32_t* q) {
    require<212>(q);
    return q[1];
}

std::uint32_t qw_get_lo(const std::uint32_t* q) {
    require<248>(q);
    return q[0];
}

void qw_copy(std::uint32_t* to, const std::uint32_t* from) {
    require<285>(to);
    require<286>(from);
    store(to, value(from));
}

void qw_add_u32(std::uint32_t* q, std::uint32_t addend) {
    require<325>(q);
    store(q, value(q) + addend);
}

void qw_sub_u32(std::uint32_t* q, std::uint32_t subtrahend) {
    require<364>(q);
    store(q, value(q) - subtrahend);
}

void qw_add(std::uint32_t* result, const std::uint32_t* a, const std::uint32_t* b) {
    require<406>(result);
    require<407>(a);
    require<408>(b);
    store(result, value(a) + value(b));
}

void qw_subtract(std::uint32_t* result, const std::uint32_t* a, const std::uint32_t* b) {
    require<__LINE__>(result);
    require<__LINE__>(a);
    require<__LINE__>(b);
    store(result, value(a) - value(b));
}

void qw_mul_u32(std::uint32_t* result, const std::uint32_t* a, std::uint32_t factor) {
    require<528>(result);
    require<529>(a);
    store(result, value(a) * factor);
}

std::uint16_t qw_div_u16(std::uint32_t* result, const std::uint32_t* a, std::uint32_t divisor) {
    require<__LINE__>(result);
    require<__LINE__>(a);
    if (divisor == 0) ERR_FATAL("qw", __LINE__, 0, 0, 0);
    const std::uint64_t dividend = value(a);
    store(result, dividend / divisor);
    return static_cast<std::uint16_t>(dividend % divisor);
}

std::uint16_t qw_shift_right(std::uint32_t* result, const std::uint32_t* a, std::uint32_t count) {
    require<__LINE__>(result);
    require<__LINE__>(a);
    const std::uint64_t before = value(a);
    store(result, count < 64 ? before >> count : 0);
    const std::uint32_t out = count < 32 ? (1u << count) - 1 : ~0u;
    return static_cast<std::uint16_t>(before & out);
}

int qw_compare(const std::uint32_t* a, const std::uint32_t* b) {
    require<__LINE__>(a);
    require<__LINE__>(b);
    if (value(a) == value(b)) return 0;
    return value(a) > value(b) ? 1 : -1;
}

void qw_shift(std::uint32_t* q, std::int32_t count) {
    require<__LINE__>(q);
    if (count <= -64 || count >= 64) {
        store(q, 0);
    } else {
        store(q, count < 0 ? value(q) >> -count : value(q) << count);
    }
}

std::size_t memcpy_bounded(void* to, std::size_t to_size, const void* from, std::size_t size) {
    const std::size_t copied = std::min(to_size, size);
    if (copied != 0) std::memcpy(to, from, copied);
    return copied;
}

std::size_t memmove_bounded(void* to, std::size_t to_size, const void* from, std::size_t size) {
    const std::size_t copied = std::min(to_size, size);
    if (copied != 0) std::memmove(to, from, copied);
    return copied;
}

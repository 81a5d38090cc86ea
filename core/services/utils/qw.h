// Arithmetic on 64-bit values kept as two words, and copies that know their destination's size.
#pragma once

#include <cstddef>
#include <cstdint>

using qword = std::uint32_t[2];  // low word first

void qw_set(std::uint32_t* q, std::uint32_t high, std::uint32_t low);
std::uint32_t qw_get_hi(const std::uint32_t* q);
std::uint32_t qw_get_lo(const std::uint32_t* q);
void qw_copy(std::uint32_t* to, const std::uint32_t* from);
void qw_add_u32(std::uint32_t* q, std::uint32_t value);
void qw_sub_u32(std::uint32_t* q, std::uint32_t value);
void qw_add(std::uint32_t* result, const std::uint32_t* a, const std::uint32_t* b);
void qw_subtract(std::uint32_t* result, const std::uint32_t* a, const std::uint32_t* b);
void qw_mul_u32(std::uint32_t* result, const std::uint32_t* a, std::uint32_t value);
std::uint16_t qw_div_u16(std::uint32_t* result, const std::uint32_t* a, std::uint32_t divisor);
std::uint16_t qw_shift_right(std::uint32_t* result, const std::uint32_t* a, std::uint32_t count);
int qw_compare(const std::uint32_t* a, const std::uint32_t* b);
void qw_shift(std::uint32_t* q, std::int32_t count);  // left for a positive count

// Copy the smaller of the two sizes and return it.
std::size_t memcpy_bounded(void* to, std::size_t to_size, const void* from, std::size_t size);
std::size_t memmove_bounded(void* to, std::size_t to_size, const void* from, std::size_t size);

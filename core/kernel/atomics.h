// Atomic operations on 32-bit words, all with full barriers. Bits are those of a bit array.
#pragma once

#include <cstdint>

using kron_atomic_t = volatile std::uint32_t;

std::uint32_t kron_atomic_set(kron_atomic_t* word, std::uint32_t value);
std::uint32_t kron_atomic_exchange(kron_atomic_t* word, std::uint32_t value);  // the new value
kron_atomic_t* kron_atomic_add(kron_atomic_t* word, std::uint32_t n);
kron_atomic_t* kron_atomic_inc(kron_atomic_t* word);
kron_atomic_t* kron_atomic_dec(kron_atomic_t* word);
std::uint32_t kron_atomic_add_return(kron_atomic_t* word, std::uint32_t n);
std::uint32_t kron_atomic_inc_return(kron_atomic_t* word);
std::uint32_t kron_atomic_dec_return(kron_atomic_t* word);
kron_atomic_t* kron_atomic_set_bit(kron_atomic_t* words, std::uint32_t bit);
kron_atomic_t* kron_atomic_clear_bit(kron_atomic_t* words, std::uint32_t bit);
int kron_atomic_compare_and_set(kron_atomic_t* word, std::uint32_t expected, std::uint32_t value);
int kron_atomic_compare_and_set_2(kron_atomic_t* word, std::uint32_t expected, std::uint32_t value);
std::uint32_t kron_atomic_load(const kron_atomic_t* word);

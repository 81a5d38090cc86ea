#include "core/kernel/atomics.h"

namespace {

kron_atomic_t* word_of(kron_atomic_t* words, std::uint32_t bit) { return words + bit / 32; }
std::uint32_t mask_of(std::uint32_t bit) { return std::uint32_t{1} << bit % 32; }

}  // namespace

std::uint32_t kron_atomic_set(kron_atomic_t* word, std::uint32_t value) {
    __atomic_store_n(word, value, __ATOMIC_SEQ_CST);
    return value;
}

std::uint32_t kron_atomic_exchange(kron_atomic_t* word, std::uint32_t value) {
    return kron_atomic_set(word, value);
}

kron_atomic_t* kron_atomic_add(kron_atomic_t* word, std::uint32_t n) {
    kron_atomic_add_return(word, n);
    return word;
}

kron_atomic_t* kron_atomic_inc(kron_atomic_t* word) { return kron_atomic_add(word, 1); }

kron_atomic_t* kron_atomic_dec(kron_atomic_t* word) { return kron_atomic_add(word, ~0u); }

std::uint32_t kron_atomic_add_return(kron_atomic_t* word, std::uint32_t n) {
    return __atomic_add_fetch(word, n, __ATOMIC_SEQ_CST);
}

std::uint32_t kron_atomic_inc_return(kron_atomic_t* word) {
    return kron_atomic_add_return(word, 1);
}

std::uint32_t kron_atomic_dec_return(kron_atomic_t* word) {
    return kron_atomic_add_return(word, ~0u);
}

kron_atomic_t* kron_atomic_set_bit(kron_atomic_t* words, std::uint32_t bit) {
    __atomic_or_fetch(word_of(words, bit), mask_of(bit), __ATOMIC_SEQ_CST);
    return word_of(words, bit);
}

kron_atomic_t* kron_atomic_clear_bit(kron_atomic_t* words, std::uint32_t bit) {
    __atomic_and_fetch(word_of(words, bit), ~mask_of(bit), __ATOMIC_SEQ_CST);
    return word_of(words, bit);
}

int kron_atomic_compare_and_set(kron_atomic_t* word, std::uint32_t expected, std::uint32_t value) {
    return __atomic_compare_exchange_n(word, &expected, value, false, __ATOMIC_SEQ_CST,
                                       __ATOMIC_SEQ_CST);
}

int kron_atomic_compare_and_set_2(kron_atomic_t* word, std::uint32_t expected,
                                  std::uint32_t value) {
    return kron_atomic_compare_and_set(word, expected, value);
}

std::uint32_t kron_atomic_load(const kron_atomic_t* word) {
    return __atomic_load_n(word, __ATOMIC_RELAXED);
}

// Names of start-up rows and policies: compared without case, found by binary search.
#pragma once

#include <cstddef>
#include <span>

constexpr int rcinit_compare(const char* a, const char* b) {
    const auto folded = [](char c) {
        return static_cast<unsigned char>(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c);
    };
    while (*a != '\0' && folded(*a) == folded(*b)) ++a, ++b;
    return folded(*a) - folded(*b);
}

// The record of that name in a list that ascends by name; null when there is none.
template <typename Record>
const Record* rcinit_find(std::span<const Record> records, const char* name) {
    std::size_t low = 0;
    std::size_t high = records.size();
    while (low < high) {
        const std::size_t middle = (low + high) / 2;
        const int order = rcinit_compare(records[middle].name, name);
        if (order == 0) return &records[middle];
        if (order < 0) {
            low = middle + 1;
        } else {
            high = middle;
        }
    }
    return nullptr;
}

// The record of a queue.
#pragma once

#include "m2m/m2mb/os/handles.h"

struct M2MB_OS_Q_T {
    static constexpr std::uint32_t kTag = os::tag("QUEU");

    std::uint32_t tag;
    kernel::Queue queue;
    const char* label;
    void* area;
    bool owns_area;
    std::uint32_t size;
    std::uint32_t message_words;
};

// Between the tests of the debug server and their module.
#pragma once

#include <cstdint>

namespace workers {

inline constexpr std::uint32_t kHandOver = 0x20000;  // the request that brings the address of this:

enum Who { kStartThread, kTask, kCallback, kAll };

struct Memory {
    std::uint32_t turns[kAll];
    std::uint32_t calls[kAll];    // not 0: its next turn calls `echo` with that
    std::uint32_t results[kAll];  // of that call
    std::uint32_t callback;       // makes one turn
    // Gives its argument back by way of xmm3. A jump over two bytes, a move of six, a nop, the
    // rest.
    std::uint32_t echo;
};

}  // namespace workers

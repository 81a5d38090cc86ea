// State words between this processor and the modem. Each side writes its own words, which the other
// reads. Callable from anywhere, the fatal path included.
#pragma once

#include <cstdint>

#include "platform/modem/smem/words.h"

inline constexpr std::uint32_t kSmp2pQuiet = 1;  // flag: the modem gets no interrupt

// Puts the bits of `value` that `mask` selects into this processor's word. `entry` is its name, at
// most 15 characters; the first write makes it. Nothing happens when there is no room.
void smp2p_write(const char* entry, std::uint32_t mask, std::uint32_t value, std::uint32_t flags);

// The modem's word of that name; 0 when there is none.
std::uint32_t smp2p_read(const char* entry);

void smp2p_init();  // start-up row `smp2p`

/*
 * Writes this processor's state words and reads the modem's, by name.
 */
#include "core/mproc/smem/smp2p.h"

#include "platform/kernel/kernel.h"

void smp2p_write(const char* entry, std::uint32_t mask, std::uint32_t value, std::uint32_t flags) {
    // Changing some bits takes a read and a write, which no interrupt may separate.
    kernel::InterruptLock masked;
    std::uint32_t* word = smem::word(smem::Owner::kFirmware, entry);
    if (word == nullptr) return;
    *word = (*word & ~mask) | (value & mask);
    // Only after the word is written, so that the modem finds the new value.
    if ((flags & kSmp2pQuiet) == 0) modem::words_changed();
}

std::uint32_t smp2p_read(const char* entry) {
    kernel::InterruptLock masked;
    const std::uint32_t* word = smem::word(smem::Owner::kModem, entry);
    return word == nullptr ? 0 : *word;
}

// A fatal error must not find the memory full.
void smp2p_init() { smp2p_write(smem::kFirmwareState, ~0u, 0, kSmp2pQuiet); }

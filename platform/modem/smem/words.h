// State words: each processor writes its own and reads the others'. A name tells what they say.
#pragma once

#include <cstdint>

namespace smem {

enum class Owner { kFirmware, kModem };

// Names have at most 15 characters.
inline constexpr char kFirmwareState[] = "master-kernel";
inline constexpr char kModemState[] = "slave-kernel";
// In `kFirmwareState`: a fatal error.
inline constexpr std::uint32_t kFirmwareFailed = 1;
// In `kModemState`: the modem has put its own affairs in order after the firmware's failure.
inline constexpr std::uint32_t kModemReady = 8;

// The start-up state of either processor, under the same name.
inline constexpr char kStartState[] = "start";
inline constexpr std::uint32_t kStarted = 1;

// Null when there is no shared memory yet, or no room for one more.
std::uint32_t* word(Owner owner, const char* name);

}  // namespace smem

namespace modem {

// The firmware's interrupt at the modem: words have changed. Writing 2 to the register does the
// same.
void words_changed();
inline constexpr std::uint32_t kInterrupt = 0x01000004;
void claim_interrupt();

// How long the modem takes for its affairs after the firmware's failure, in counts of 19.2 MHz;
// `hw::kNever`: it hangs, too.
void ready_after(std::uint64_t counts);

}  // namespace modem

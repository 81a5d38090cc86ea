// Where this board's registers lie, and which lines its devices raise.
#pragma once

#include <cstdint>

namespace hw {

// Identity of the chip: upper half the board's data, lower half the chip's version.
inline constexpr std::uint32_t kIdentity = 0x0194D000;
inline constexpr std::uint32_t kIdentityValue = 0x2013'0100;

// Mutexes between processors: one word each, 0 while free.
inline constexpr std::uint32_t kControlBlock = 0x01900000;
inline constexpr std::uint32_t kMutexes = kControlBlock + 0x5000;
inline constexpr std::uint32_t kMutexStride = 0x1000;
inline constexpr std::uint32_t kMutexCount = 32;

// What the boot loader does after a reset: with `kStayInDownload` the board keeps its RAM for a
// tool to read, and does not start. Kept over a reset, 0 at power-on.
inline constexpr std::uint32_t kDownloadCookie = 0x0193D100;
inline constexpr std::uint32_t kStayInDownload = 0x10;

// What the boot loader leaves behind: why the chip started, whether it has started the modem (not
// 0; a test may write it), and a page that begins with its cookie.
inline constexpr std::uint32_t kBootReason = 0x0193D03C;
inline constexpr std::uint32_t kBootAfterHibernation = 100, kBootAfterPowerSaving = 200;
inline constexpr std::uint32_t kModemStarted = 0x0193D010;
inline constexpr std::uint32_t kBootPage = 0x08628000;
inline constexpr std::uint32_t kBootPageSize = 0x1000;
inline constexpr std::uint32_t kBootCookieMagic = 0xC1F8DB40;
// In that page, what is to be traced from the start on: 0 unless a test writes it.
inline constexpr std::uint32_t kTraceRequestOffset = 0x728;
inline constexpr std::uint32_t kTraceRequestMarker = 0x71CE;  // in its upper half

// How the pins of the card slot are driven and pulled.
inline constexpr std::uint32_t kCardPinDrive = 0x0119E000;
inline constexpr std::uint32_t kCardPinPull = 0x0119C000;

// The timer: an access-control frame and one counter frame.
inline constexpr std::uint32_t kTimerBase = 0x0B120000;
inline constexpr std::uint32_t kTimerSize = 0x2000;
inline constexpr std::uint32_t kTimerAccessOffset = 0x0000;
inline constexpr std::uint32_t kTimerOffset = 0x1000;
inline constexpr std::uint32_t kTimerFrame = 0;
// In the counter frame. The count is two words, low and high.
inline constexpr std::uint32_t kTimerFrequency = 0x10;
inline constexpr std::uint32_t kTimerCount = 0x08;
// From the compare offset on: the value at +32 and +36, its control at +44.
inline constexpr std::uint32_t kTimerCompare = 0x20;
inline constexpr unsigned kTimerLine = 38;

inline constexpr std::uint32_t kWatchdogBase = 0x0B017000;
inline constexpr unsigned kWatchdogLine = 19;

// The buses' own settings, and the word that lets them answer errors.
inline constexpr std::uint32_t kMemoryBus = 0x00400000;
inline constexpr std::uint32_t kNetworkBus = 0x00500000;
inline constexpr std::uint32_t kBusSize = 0x4000;
inline constexpr std::uint32_t kBusErrors = kControlBlock + 0x40000;

// Connects all of them; done at the first register access.
void claim_board();
void claim_chip();      // identity and mutexes
void claim_download();  // the cookie
void claim_boot();
void claim_timer();
void claim_watchdog();
void claim_buses();
void claim_clocks();
void claim_pins();
void claim_sensors();
void claim_usb();

}  // namespace hw

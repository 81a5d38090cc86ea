// Binary records in USB memory, each with the system timer's count. Any thread or interrupt may
// write, but only threads capture data.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace hsu {

void start_records();  // nothing is recorded before

// ---- Health counters, 1 to 64

enum HealthEvent : std::uint32_t {
    kClocksOnInState3 = 1,  // of the device, with VBUS. Each "off" is its "on" plus 1.
    kClocksOnConfigured = 3,
    kClocksOnAttached = 5,
    kClocksOnInOtherState = 7,
    kClocksOnWithoutVbus = 9,
    kRemoteWakeupEvent = 14,
    kSuspendEvent = 21,
    kResumeEvent = 22,
    kResetEvent = 23,
    kVoteOutsideSuspend = 28,
    kSsPhyDisabledEvent = 54,
    kVbusHighAgain = 61,
    kVbusLowAgain = 62,
};
void count_event(std::uint32_t event);
std::uint32_t event_count(std::uint32_t event);

// ---- The latest event of each kind

enum TracePoint : std::uint16_t { kEventWait = 1, kEventSignal = 2 };

void record_event(std::uint8_t event, std::uint32_t value);
void record_thread_event(std::uint16_t event, std::uint32_t value);
// Unless bit 2 of `aggressive_ep0_error_capturing` is set.
void record_core_event(std::uint16_t event, std::uint32_t first, std::uint32_t second);
void record_interval(std::uint32_t value);  // with the milliseconds since the last one
void record_pair(std::uint32_t first, std::uint32_t second);

// ---- Where the stack is at the moment

enum class Context { kInterrupt, kDeferred, kLowPowerDeferred, kRead, kWrite };

class InContext {
  public:
    explicit InContext(Context context);
    ~InContext();
    InContext(const InContext&) = delete;
    InContext& operator=(const InContext&) = delete;

  private:
    Context context_;
};
std::array<std::uint8_t, 5> context_markers();

// ---- The data of the modem port, as far as `dun_log_enabled` asks for it

enum class Direction : std::uint8_t { kTransmit = 1, kReceive = 2 };

struct Capture {
    std::uint64_t time;
    Direction direction;
    std::uint32_t length;  // of the copy: at most 128
    std::uint8_t* data;
    std::uint32_t unused;
};
static_assert(sizeof(Capture) == 24);

void capture_modem_data(Direction direction, std::span<const std::uint8_t> data);
std::span<const Capture> captures();    // a ring
bool captures_network(unsigned which);  // 0 or 1

}  // namespace hsu

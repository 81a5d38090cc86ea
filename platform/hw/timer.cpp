/*
 * Models a timer that raises an interrupt line once the running count reaches a 64-bit compare
 * value. Reads take the count straight from the clock, so nothing has to tick. Writes to the
 * compare value or the control word end in update(), which sets either the line or an alarm, and
 * the alarm calls update() again when it fires.
 */
#include "platform/hw/board.h"

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/registers.h"

namespace hw {
namespace {

constexpr std::uint32_t kCompareLow = kTimerCompare + 32;
constexpr std::uint32_t kCompareHigh = kTimerCompare + 36;
constexpr std::uint32_t kControl = kTimerCompare + 44;
constexpr std::uint32_t kEnable = 1;

class TimerDevice : public Device {
  public:
    TimerDevice() {
        alarm_.fire = [](void* timer) { static_cast<TimerDevice*>(timer)->update(); };
        alarm_.context = this;
    }

    std::uint32_t read(std::uint32_t offset) override {
        // All offsets below kTimerOffset share this one word, which is only kept and read back.
        if (offset < kTimerOffset) return access_;
        switch (offset - kTimerOffset) {
            case kTimerCount:
                return static_cast<std::uint32_t>(clock_now());
            case kTimerCount + 4:
                return clock_now() >> 32;
            case kTimerFrequency:
                return kCountsPerSecond;
            case kCompareLow:
                return static_cast<std::uint32_t>(compare_);
            case kCompareHigh:
                return compare_ >> 32;
            case kControl:
                return control_;
            default:
                return 0;
        }
    }

    void write(std::uint32_t offset, std::uint32_t value) override {
        if (offset < kTimerOffset) {
            access_ = value;
            return;
        }
        switch (offset - kTimerOffset) {
            case kCompareLow:
                // Each half is replaced on its own and takes effect at once, so between two writes
                // the compare value is a mixture of old and new. Writing 5 over 0x1'00000009 gives
                // 0x1'00000005.
                compare_ = (compare_ & ~0xFFFFFFFFull) | value;
                break;
            case kCompareHigh:
                compare_ = (compare_ & 0xFFFFFFFF) | std::uint64_t{value} << 32;
                break;
            case kControl:
                // Three bits are kept for reading back, but only the lowest changes what update()
                // does.
                control_ = value & 7;
                break;
            default:
                return;
        }
        update();
    }

  private:
    // Starts from a clean state, no alarm and the line down, so that an old compare value can't
    // fire later. A compare value already reached raises the line immediately; moving it into the
    // future or disabling the timer takes the line down.
    void update() {
        alarm_clear(alarm_);
        interrupt_lower(kTimerLine);
        if ((control_ & kEnable) == 0) return;
        if (clock_now() >= compare_) {
            interrupt_raise(kTimerLine);
        } else {
            alarm_set(alarm_, compare_);
        }
    }

    // The largest value, so that enabling the timer before a compare value is written raises
    // nothing.
    std::uint64_t compare_ = ~std::uint64_t{0};
    std::uint32_t control_ = 0;
    std::uint32_t access_ = 0;
    Alarm alarm_;
};

}  // namespace

void claim_timer() {
    static TimerDevice timer;
    claim(kTimerBase, kTimerSize, timer);
}

}  // namespace hw

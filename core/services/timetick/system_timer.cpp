/*
 * Drives a memory-mapped 64-bit counter with a compare register, and converts between its counts
 * and time units. Clients attach to the device and call through a table of functions, which all
 * work on one static state. The init function has to run first, because it fills in the register
 * addresses and the frequency that the reads and conversions depend on. Both functions that
 * program the compare value take the mutex, while reading the counter and switching the interrupt
 * on or off do without it.
 */
#include "core/services/timetick/system_timer.h"

#include "core/debugtools/ulog/ulog.h"
#include "core/kernel/mutexes.h"
#include "core/services/msg/msg.h"
#include "core/services/timetick/registers.h"
#include "core/services/timetick/units.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kFrequency = 0x10;  // in the counter frame
constexpr std::uint32_t kAccessControl =
    0x40;  // in the access-control frame, a word for each frame
constexpr std::uint32_t kAllRights = 0x3F;
// From the compare offset on.
constexpr std::uint32_t kCompareLow = 32;
constexpr std::uint32_t kCompareHigh = 36;
constexpr std::uint32_t kControl = 44;
constexpr std::uint32_t kControlEnable = 1;
// Bits 1 and 2 of the control word, carried over when bit 0 changes.
constexpr std::uint32_t kControlKept = 6;

constexpr std::uint32_t kLogBytes = 512;

// Shared by all clients of the device. The addresses are sums worked out once in init; frequency
// can be refreshed later by get_frequency.
struct State {
    std::uint32_t frequency;
    std::uint32_t frame;
    std::uint32_t count;    // address of the low word
    std::uint32_t compare;  // address that the compare offset names
    std::uint32_t interrupt;
    std::uint32_t word;
    std::uint64_t last_compare;
    kron_mutex_t mutex;
    ULogHandle log;
};
State timer;

DalDriverContext<1> driver;

// Reads a 64-bit register in two halves without mixing values from before and after a carry. If
// the counter goes from 0x0_FFFFFFFF to 0x1_00000000 after the first read, high is 0 and low is 0,
// which would lose 2^32 counts. The second read of the high word then gives 1, the two differ, and
// the loop starts again.
std::uint64_t read_pair(std::uint32_t low_address, std::uint32_t high_address) {
    for (;;) {
        const std::uint32_t high = hw::read32(high_address);
        const std::uint32_t low = hw::read32(low_address);
        if (hw::read32(high_address) == high) return std::uint64_t{high} << 32 | low;
    }
}

std::uint64_t count() { return read_pair(timer.count, timer.count + 4); }
std::uint32_t count_low() { return hw::read32(timer.count); }

// Logs only: the caller goes on with the conversion whatever the unit. The conversion's name is
// passed in so that the log line shows which call had the bad unit.
void check(const char* conversion, std::uint32_t unit) {
    if (unit > units::kHours)
        MSG_TEXT(kMsgHigh, "%s: Invalid timetick conversion %d", conversion, unit);
}

std::uint32_t from_ticks32(std::uint32_t ticks, std::uint32_t unit) {
    check("Timetick_CvtFromTimetick32", unit);
    // Microseconds come out in steps of 100: ten times the ticks are converted to whole
    // milliseconds, then multiplied by 100. At 19.2 MHz, 19,200 ticks become 192,000, then 10,
    // then 1000 microseconds. The factor 10 is applied in 64 bits, as it would overflow 32 bits
    // above 429,496,729 ticks.
    const std::uint64_t value =
        unit == units::kMicroseconds
            ? units::round_to_ms(std::uint64_t{ticks} * 10, timer.frequency) * 100
            : units::from_counts(ticks, unit, timer.frequency);
    return static_cast<std::uint32_t>(value);
}

// Declared ahead because the table below holds a pointer to this function, while the function
// itself needs the table.
int attach(const char* name, std::uint32_t id, DalDeviceHandle** handle);

int init(DalDeviceHandle*) {
    DalPropHandle properties;
    if (DalSys_GetPropertyHandleByName("SystemTimer", &properties) != kDalOk) return kDalFailure;

    std::uint32_t block, access, offset, frame, count_offset, compare_offset, interrupt;
    // The chain stops at the first property that is missing, and no field of the state has been
    // touched by then.
    const bool complete = read_property(properties, "HTIMER_INTVECTNUM", &interrupt) &&
                          map_timer_block(properties, &block) &&
                          read_property(properties, "HTIMER_AC_OFFSET", &access) &&
                          read_property(properties, "HTIMER_OFFSET", &offset) &&
                          read_property(properties, "HTIMER_FRAME", &frame) &&
                          read_property(properties, "HTIMER_CNT_VIRTUAL_OFFSET", &count_offset) &&
                          read_property(properties, "HTIMER_CVAL_VIRTUAL_OFFSET", &compare_offset);
    if (!complete) return kDalFailure;

    timer.frame = block + offset;
    timer.count = timer.frame + count_offset;
    timer.compare = timer.frame + compare_offset;
    timer.interrupt = interrupt;
    // Each frame has its own 4-byte access word, so frame 2 is at 0x48 in the access-control
    // frame. The rights are written before the first read from the counter frame, which is the
    // frequency on the next line.
    hw::write32(block + access + kAccessControl + 4 * frame, kAllRights);
    timer.frequency = hw::read32(timer.frame + kFrequency);
    kron_pimutex_init(&timer.mutex);
    // The log is optional: if it can't be created, the header is left out and init still succeeds.
    if (ULogFront_CreateLog(&timer.log, "TimeTick Log", kLogBytes, 0, 0) == kULogOk) {
        ulog_header(timer.log, "Content-Type: text/tagged-log-1.0;");
    }
    return kDalOk;
}

int sys_request(DalDeviceHandle*, std::uint32_t, const void*, std::uint32_t, void*, std::uint32_t,
                std::uint32_t*) {
    return kDalFailure;
}

// Keeps the low 32 bits of the result. At 19.2 MHz 223 seconds still fit, while 224 seconds make
// 4,300,800,000 counts and come out as 5,832,704.
int cvt_to_ticks32(DalDeviceHandle*, std::uint32_t value, std::uint32_t unit,
                   std::uint32_t* ticks) {
    check("Timetick_CvtToTimetick32", unit);
    *ticks = static_cast<std::uint32_t>(units::to_counts(value, unit, timer.frequency));
    return kDalOk;
}

int cvt_from_ticks32(DalDeviceHandle*, std::uint32_t ticks, std::uint32_t unit,
                     std::uint32_t* value) {
    *value = from_ticks32(ticks, unit);
    return kDalOk;
}

int get_count_low(DalDeviceHandle*, std::uint32_t* value) {
    *value = count_low();
    return kDalOk;
}

// The subtraction is modulo 2^32, so a single wrap since start does no harm. Spans of 2^32 counts
// or more, about 223.7 seconds at 19.2 MHz, lose their whole wraps.
int elapsed(DalDeviceHandle*, std::uint32_t start, std::uint32_t unit, std::uint32_t* value) {
    *value = from_ticks32(count_low() - start, unit);
    return kDalOk;
}

int difference(DalDeviceHandle*, std::uint32_t start, std::uint32_t end, std::uint32_t unit,
               std::uint32_t* value) {
    *value = from_ticks32(end - start, unit);
    return kDalOk;
}

int get_count(DalDeviceHandle*, std::uint64_t* value) {
    *value = count();
    return kDalOk;
}

int get_ms(DalDeviceHandle*, std::uint64_t* ms) {
    *ms = units::scale(count(), 1000, timer.frequency);
    return kDalOk;
}

// Writes the low word alone and leaves the high word in the hardware as it was. What is remembered
// is the value read back, with zeros in its upper half, so get_last_compare and get_compare can
// differ afterwards.
int set_compare_low(DalDeviceHandle*, std::uint32_t value, std::uint32_t* read_back) {
    Lock lock(timer.mutex);
    hw::write32(timer.compare + kCompareLow, value);
    *read_back = hw::read32(timer.compare + kCompareLow);
    timer.last_compare = *read_back;
    return kDalOk;
}

int enable(DalDeviceHandle*, std::uint32_t on) {
    // Bits outside the kept mask and the enable bit are written as zero. A control word of 7
    // becomes 6 when switched off.
    const std::uint32_t kept = hw::read32(timer.compare + kControl) & kControlKept;
    hw::write32(timer.compare + kControl, kept | (on != 0 ? kControlEnable : 0));
    return kDalOk;
}

int get_frequency(DalDeviceHandle*, std::uint32_t* hertz) {
    // Reading the register again also updates the shared state, so later conversions for every
    // client use the new value.
    timer.frequency = hw::read32(timer.frame + kFrequency);
    *hertz = timer.frequency;
    return kDalOk;
}

int cvt_to_ticks64(DalDeviceHandle*, std::uint64_t value, std::uint32_t unit,
                   std::uint64_t* ticks) {
    check("Timetick_CvtToTimetick64", unit);
    *ticks = units::to_counts(value, unit, timer.frequency);
    return kDalOk;
}

int cvt_from_ticks64(DalDeviceHandle*, std::uint64_t ticks, std::uint32_t unit,
                     std::uint64_t* value) {
    check("Timetick_CvtFromTimetick64", unit);
    *value = units::from_counts(ticks, unit, timer.frequency);
    return kDalOk;
}

int set_context_word(DalDeviceHandle*, std::uint32_t word) {
    timer.word = word;
    return kDalOk;
}

// Goes straight through the 64-bit conversion, without the steps of 100 that from_ticks32
// produces.
int ticks_to_us(DalDeviceHandle*, std::uint64_t ticks, std::uint64_t* us) {
    *us = units::from_counts(ticks, units::kMicroseconds, timer.frequency);
    return kDalOk;
}

int cvt_to_us(DalDeviceHandle* handle, std::uint64_t value, std::uint32_t unit, std::uint64_t* us) {
    check("Timetick_CvtToUsec", unit);
    // Only ticks depend on the counter's frequency. The other units have fixed ratios to a
    // microsecond, so units::to_us gets no frequency.
    if (unit == units::kTicks) return ticks_to_us(handle, value, us);
    *us = units::to_us(value, unit);
    return kDalOk;
}

int cvt_from_us(DalDeviceHandle*, std::uint64_t us, std::uint32_t unit, std::uint64_t* value) {
    check("Timetick_CvtFromUsec", unit);
    *value = unit == units::kTicks ? units::to_counts(us, units::kMicroseconds, timer.frequency)
                                   : units::from_us(us, unit);
    return kDalOk;
}

int get_last_compare(DalDeviceHandle*, std::uint64_t* value) {
    *value = timer.last_compare;
    return kDalOk;
}

// Programs the match exactly as given, even if it has already gone by; the third argument is
// ignored. The mutex keeps both register writes and last_compare together against the other
// setter.
int set_next_interrupt(DalDeviceHandle*, std::uint64_t match, std::uint64_t,
                       std::uint64_t* programmed) {
    Lock lock(timer.mutex);
    // High word first: moving from 0x0_FFFFFFF0 to 0x1_00000010 passes through 0x1_FFFFFFF0, which
    // is still ahead. Low first would pass through 0x0_00000010, behind a count near the old
    // match.
    hw::write32(timer.compare + kCompareHigh, static_cast<std::uint32_t>(match >> 32));
    hw::write32(timer.compare + kCompareLow, static_cast<std::uint32_t>(match));
    timer.last_compare = match;
    *programmed = match;
    return kDalOk;
}

int get_compare(DalDeviceHandle*, std::uint64_t* value) {
    *value = read_pair(timer.compare + kCompareLow, timer.compare + kCompareHigh);
    return kDalOk;
}

int get_interrupt(DalDeviceHandle*, std::uint32_t* vector) {
    *vector = timer.interrupt;
    return kDalOk;
}

// The entries follow the member order of SystemTimerInterface, as designated initialisers must.
// Clients call by position in this table, so slots filled with dal_nothing have to stay in place.
constexpr SystemTimerInterface kInterface = {
    .common = {.attach = attach,
               .init = init,
               .info = dal_info<0x10000>,
               .sys_request = sys_request},
    .min_rearm = dal_nothing<>,
    .Timetick_CvtToTimetick32 = cvt_to_ticks32,
    .Timetick_CvtFromTimetick32 = cvt_from_ticks32,
    .get_count_low = get_count_low,
    .get_count_low_2 = get_count_low,
    .elapsed = elapsed,
    .difference = difference,
    .nothing_8 = dal_nothing<>,
    .get_count = get_count,
    .get_ms = get_ms,
    .nothing_11 = dal_nothing<>,
    .second_stamp = dal_nothing<>,
    .set_compare_low = set_compare_low,
    .enable = enable,
    .get_frequency = get_frequency,
    .Timetick_CvtToTimetick64 = cvt_to_ticks64,
    .Timetick_CvtFromTimetick64 = cvt_from_ticks64,
    .set_context_word = set_context_word,
    .Timetick_CvtToUsec = cvt_to_us,
    .Timetick_CvtFromUsec = cvt_from_us,
    .get_last_compare = get_last_compare,
    .ticks_to_us = ticks_to_us,
    .set_next_interrupt = set_next_interrupt,
    .get_compare = get_compare,
    .get_interrupt = get_interrupt,
};

int attach(const char* name, std::uint32_t id, DalDeviceHandle** handle) {
    return dal_client_attach(name, id, driver, kInterface.common, handle);
}

}  // namespace

// The only name here that other sources can link to; the extern declaration in the header gives
// this const object external linkage.
const DalDriverInfo system_timer_driver = {attach, 0, nullptr};

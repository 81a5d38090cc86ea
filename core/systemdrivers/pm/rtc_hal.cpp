/*
 * Reads and writes one chip's clock, alarm and calibration registers through the pm_comm calls,
 * with kSlaves turning the chip's index into its bus address. Words travel as four bytes, lowest
 * first, so the count needs care: pm_rtc_start halts it before writing, and
 * pm_dev_hal_rtc_get_time reads it until two reads agree. The alarm calls share one control
 * register, which tells both whether the alarm is enabled and whether it has expired. Results pass
 * through checked, which logs failures under the public function's name.
 */
#include "core/systemdrivers/pm/rtc_hal.h"

#include <array>

#include "core/systemdrivers/pm/log.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/pmic.h"

namespace {

// The chips' places on the bus.
constexpr std::array<std::uint32_t, 7> kSlaves = {hw::kPmicSlave, 2, 4, 6, 8, 10, 12};

constexpr unsigned kFurtherReads = 10;
constexpr std::uint8_t kAdjustMask = 0x7F;

constexpr std::uint16_t at(hw::RtcRegister name) { return hw::kPmicRtc + name; }

pm_err_flag checked(const char* function, int error) {
    if (error != 0) PM_LOG("ERROR: %s: error = %d", function, error);
    return static_cast<pm_err_flag>(error);
}

pm_err_flag bad_pointer(const char* function, std::uint32_t pmic, const void* pointer) {
    PM_LOG("ERROR: %s: error = %d, pmic=%d, time_ptr=0x%x", function, kPmBadValue, pmic,
           static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(pointer)));
    return kPmBadValue;
}

// The mask confines the write to the enable bit, so the register's other bits stay as they are.
int enable(std::uint32_t slave, hw::RtcRegister control, bool on) {
    return pm_comm_write_byte_mask(slave, at(control), hw::kRtcEnable, on ? hw::kRtcEnable : 0);
}

int write_word(std::uint32_t slave, hw::RtcRegister word, std::uint32_t value) {
    std::uint8_t bytes[4];
    ByteWriter(bytes, sizeof bytes).le32(value);
    int error = 0;
    for (unsigned i = 0; i < sizeof bytes; ++i) {
        // The codes are ORed: later bytes are still written after a failure, and the result is
        // non-zero if one failed.
        error |= pm_comm_write_byte(slave, at(word) + i, bytes[i]);
    }
    return error;
}

int read_word(std::uint32_t slave, hw::RtcRegister word, std::uint32_t* value) {
    std::uint8_t bytes[4] = {};
    const int error = pm_comm_read_byte_array(slave, at(word), sizeof bytes, bytes);
    *value = ByteReader(bytes).le32();
    return error;
}

// The count may change while its bytes are read: two reads in a row have to agree.
int read_count(std::uint32_t slave, std::uint32_t* time) {
    std::uint32_t before;
    int error = read_word(slave, hw::kRtcRead, &before);
    for (unsigned i = 0; error == 0 && i < kFurtherReads; ++i) {
        error = read_word(slave, hw::kRtcRead, time);
        // Reads of 5, 6, 6 settle on 6 at the third. After the first read and 10 more without a
        // match, the time is 0.
        if (*time == before) return error;
        before = *time;
    }
    *time = 0;
    return error != 0 ? error : kPmNotSettled;
}

}  // namespace

pm_err_flag pm_rtc_start(std::uint32_t pmic, std::uint32_t time) {
    if (pmic >= kSlaves.size()) return checked(__func__, kPmNoDevice);
    const std::uint32_t slave = kSlaves[pmic];
    // Stopped first, so that the count cannot carry from byte to byte between the four single
    // writes. It is started again even if one of them failed.
    int error = enable(slave, hw::kRtcControl, false);
    error |= write_word(slave, hw::kRtcWrite, time);
    error |= enable(slave, hw::kRtcControl, true);
    return checked(__func__, error);
}

pm_err_flag pm_rtc_stop(std::uint32_t pmic) {
    if (pmic >= kSlaves.size()) return checked(__func__, kPmNoDevice);
    return checked(__func__, enable(kSlaves[pmic], hw::kRtcControl, false));
}

pm_err_flag pm_dev_hal_rtc_get_time(std::uint32_t pmic, std::uint32_t* time) {
    if (time == nullptr) return bad_pointer(__func__, pmic, time);
    if (pmic >= kSlaves.size()) return checked(__func__, kPmNoDevice);
    std::uint8_t control = 0;
    const int error = pm_comm_read_byte(kSlaves[pmic], at(hw::kRtcControl), &control);
    if (error != 0) return checked(__func__, error);
    // A stopped clock would give two equal reads and pass for a settled one, so it is refused
    // first; `time` is left as it was.
    if ((control & hw::kRtcEnable) == 0) return checked(__func__, kPmNotRunning);
    return checked(__func__, read_count(kSlaves[pmic], time));
}

pm_err_flag pm_rtc_set_time_adjust(std::uint32_t pmic, std::uint8_t value) {
    if (pmic >= kSlaves.size()) return checked(__func__, kPmNoDevice);
    if (value > kAdjustMask) {
        PM_LOG("ERROR: %s: error = %d, pmic=%d, time_adjust=0x%x", __func__, kPmBadValue, pmic,
               value);
        return kPmBadValue;
    }
    // Bit 7 of the register is outside the mask and keeps its value.
    return checked(__func__,
                   pm_comm_write_byte_mask(kSlaves[pmic], at(hw::kRtcAdjust), kAdjustMask, value));
}

pm_err_flag pm_rtc_get_time_adjust(std::uint32_t pmic, std::uint8_t* value) {
    if (value == nullptr) return bad_pointer(__func__, pmic, value);
    if (pmic >= kSlaves.size()) return checked(__func__, kPmNoDevice);
    return checked(__func__, pm_comm_read_byte(kSlaves[pmic], at(hw::kRtcAdjust), value));
}

namespace {

// Gives kPmOk when the alarm exists, which has to be 0 because the callers test the result as a
// condition. A bad chip is reported before a bad alarm.
pm_err_flag no_alarm(std::uint32_t pmic, std::uint32_t alarm) {
    if (pmic >= kSlaves.size()) return kPmNoDevice;
    return alarm != 0 ? kPmOutOfRange : kPmOk;
}

}  // namespace

pm_err_flag pm_rtc_alarm_write(std::uint32_t pmic, std::uint32_t alarm, std::uint32_t time) {
    if (const auto error = no_alarm(pmic, alarm)) return checked(__func__, error);
    const std::uint32_t slave = kSlaves[pmic];
    // Clears an earlier expiry, which pm_rtc_alarm_status would otherwise report for the new time.
    // Enabling comes last, once the time is complete.
    int error = pm_comm_write_byte(slave, at(hw::kRtcAlarmClear), 0xFF);
    error |= write_word(slave, hw::kRtcAlarm, time);
    error |= enable(slave, hw::kRtcAlarmControl, true);
    return checked(__func__, error);
}

pm_err_flag pm_rtc_alarm_read(std::uint32_t pmic, std::uint32_t alarm, std::uint32_t* time) {
    if (time == nullptr) return bad_pointer(__func__, pmic, time);
    if (const auto error = no_alarm(pmic, alarm)) return checked(__func__, error);
    return checked(__func__, read_word(kSlaves[pmic], hw::kRtcAlarm, time));
}

pm_err_flag pm_rtc_alarm_disable(std::uint32_t pmic, std::uint32_t alarm) {
    if (const auto error = no_alarm(pmic, alarm)) return checked(__func__, error);
    const std::uint32_t slave = kSlaves[pmic];
    // Disabled before it is cleared: the other way round, it could expire between the two writes
    // and stay marked.
    int error = enable(slave, hw::kRtcAlarmControl, false);
    error |= pm_comm_write_byte(slave, at(hw::kRtcAlarmClear), 0xFF);
    return checked(__func__, error);
}

pm_err_flag pm_rtc_alarm_armed(std::uint32_t pmic, std::uint32_t* time) {
    std::uint8_t control = 0;
    *time = 0;
    const int error = pm_comm_read_byte(kSlaves[pmic], at(hw::kRtcAlarmControl), &control);
    // A time of 0 with kPmOk means disabled; with an error it says nothing about the alarm.
    if (error != 0 || (control & hw::kRtcEnable) == 0) return checked(__func__, error);
    return pm_rtc_alarm_read(pmic, 0, time);
}

pm_err_flag pm_rtc_alarm_status(std::uint32_t pmic, std::uint8_t* expired) {
    if (expired == nullptr) return checked(__func__, kPmOutOfRange);
    if (pmic >= kSlaves.size()) return checked(__func__, kPmNoDevice);
    std::uint8_t control = 0;
    // The flag is set even when this read fails, so it counts only together with kPmOk.
    const int error = pm_comm_read_byte(kSlaves[pmic], at(hw::kRtcAlarmControl), &control);
    *expired = (control & hw::kRtcAlarmExpired) != 0;
    return checked(__func__, error);
}

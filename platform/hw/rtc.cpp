/*
 * Models a seconds counter with an alarm behind byte-wide registers, and keeps its setting in a
 * file. The running count isn't stored: it is the reference time plus an offset, modulo 32 bits,
 * while a stopped clock returns a fixed count. Rtc serves register accesses and the rtc_ functions
 * from one Kept, which KeptFile loads at construction and saves after changes to the control
 * registers, arming and jumps. Without a flash folder nothing outlasts the process.
 */
#include "platform/hw/rtc.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace hw {
namespace {

constexpr std::int64_t kEpoch = 315'964'800;           // 1980-01-06 in the host's seconds
// Counted from kEpoch, not from 1970: 315'964'800 + 1'388'102'400 = 1'704'067'200, that day in the
// host's seconds.
constexpr std::int64_t kVirtualStart = 1'388'102'400;  // 2024-01-01

std::int64_t reference_seconds() {
    if (clock_mode() == ClockMode::kHost) return std::time(nullptr) - kEpoch;
    return kVirtualStart + static_cast<std::int64_t>(clock_now() / kCountsPerSecond);
}

// Whether the offset is one of the four bytes from `word` on.
bool in_word(unsigned offset, unsigned word) { return offset - word < 4; }

void set_byte(std::uint32_t& word, unsigned index, std::uint8_t value) {
    const unsigned shift = 8 * index;
    word = (word & ~(0xFFu << shift)) | std::uint32_t{value} << shift;
}

// What a board's battery keeps.
struct Kept {
    bool running = true;
    std::uint32_t offset = 0;  // of the running clock to the reference, modulo 32 bits
    std::uint32_t stood = 0;   // the standing clock's count
    std::uint32_t adjust = 0;
    bool armed = false;
    std::uint32_t alarm = 0;
};

class KeptFile {
  public:
    // Falls back to the defaults unless all six fields can be read. They go into `read` first, so
    // a file that breaks off halfway leaves no mixture.
    Kept load() const {
        Kept kept, read;
        std::FILE* file = folder_.empty() ? nullptr : std::fopen(path_.c_str(), "re");
        if (file == nullptr) return kept;
        int running, armed;
        if (std::fscanf(file, kFormat, &running, &read.offset, &read.stood, &read.adjust, &armed,
                        &read.alarm) == 6) {
            kept = read;
            kept.running = running != 0;
            kept.armed = armed != 0;
        }
        std::fclose(file);
        return kept;
    }

    // Writes and syncs a second file, then renames it over the old one, so that a process ending
    // midway leaves the former setting readable. The text has at most 88 characters with one-digit
    // flags and ten-digit numbers, well within the buffer.
    void save(const Kept& kept) const {
        if (folder_.empty()) return;
        char text[160];
        const int length = std::snprintf(text, sizeof text, kFormat, kept.running, kept.offset,
                                         kept.stood, kept.adjust, kept.armed, kept.alarm);
        const std::string fresh = path_ + ".new";
        const int file = ::open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
        const bool written =
            file >= 0 && ::write(file, text, length) == length && ::fsync(file) == 0;
        if (file >= 0) ::close(file);
        if (!written || std::rename(fresh.c_str(), path_.c_str()) != 0) {
            log_line("rtc: the clock's setting is not kept: %s", std::strerror(errno));
        }
    }

  private:
    static constexpr char kFormat[] =
        "running %d\noffset %u\nstood %u\nadjust %u\narmed %d\nalarm %u\n";
    // Has to stand before path_, which is built from it.
    const std::string folder_ = flash_folder();
    const std::string path_ = folder_ + "/rtc";
};

class Rtc : public PmicPeripheral {
  public:
    // The return type cuts the shifted word down to its lowest byte, so offset kRtcRead + 1 gives
    // bits 8 to 15.
    std::uint8_t read(std::uint8_t offset) override {
        if (in_word(offset, kRtcRead)) return count() >> 8 * (offset - kRtcRead);
        if (in_word(offset, kRtcAlarm)) return kept_.alarm >> 8 * (offset - kRtcAlarm);
        switch (offset) {
            case kRtcControl:
                return kept_.running ? kRtcEnable : 0;
            case kRtcAdjust:
                return kept_.adjust;
            case kRtcAlarmControl:
                return (kept_.armed ? kRtcEnable : 0) | (expired() ? kRtcAlarmExpired : 0);
            default:
                return 0;
        }
    }

    // Bytes of the count and of the alarm time change only the memory. They reach the file with
    // the next write to a control register, such as the one that starts the clock or arms the
    // alarm.
    void write(std::uint8_t offset, std::uint8_t value) override {
        if (in_word(offset, kRtcWrite)) {
            // The count can be set only while the clock stands; run() later takes it over into the
            // offset.
            if (!kept_.running) set_byte(kept_.stood, offset - kRtcWrite, value);
            return;
        }
        if (in_word(offset, kRtcAlarm)) return set_byte(kept_.alarm, offset - kRtcAlarm, value);
        switch (offset) {
            case kRtcControl:
                run((value & kRtcEnable) != 0);
                break;
            case kRtcAdjust:
                kept_.adjust = value;
                break;
            case kRtcAlarmControl:
                kept_.armed = (value & kRtcEnable) != 0;
                break;
            case kRtcAlarmClear:
                // Disarms an alarm that is due. One still to come stays armed.
                kept_.armed &= !expired();
                break;
            default:
                return;
        }
        file_.save(kept_);
    }

    // Computed in 64 bits so that an alarm in the past comes out negative instead of wrapping.
    std::optional<std::int64_t> until_alarm() const {
        if (!kept_.armed || !kept_.running) return std::nullopt;
        return std::int64_t{kept_.alarm} - count();
    }

    std::int64_t ahead() const {
        const std::int64_t reference = reference_seconds();
        // Both terms use the same reference, so a second that ticks over in between can't show up
        // as a difference.
        return count(reference) - reference;
    }

    void arm(std::uint32_t seconds) {
        // The alarm stops at the largest count instead of wrapping into the past: at 4'294'967'000
        // only 295 seconds are left, so 600 becomes 295.
        kept_.alarm = count() + std::min(seconds, UINT32_MAX - count());
        kept_.armed = true;
        file_.save(kept_);
    }

    void jump(std::uint32_t seconds) {
        // Adds the virtual time already elapsed, which the next process loses by starting at
        // kVirtualStart again. After 10 seconds, a jump of 600 raises the offset by 610.
        kept_.offset += static_cast<std::uint32_t>(reference_seconds() - kVirtualStart) + seconds;
        file_.save(kept_);
    }

  private:
    std::uint32_t count(std::int64_t reference = reference_seconds()) const {
        if (!kept_.running) return kept_.stood;
        return static_cast<std::uint32_t>(reference) + kept_.offset;
    }
    // An alarm due this very second counts as expired. With none armed or the clock stopped, the 1
    // stands for "not yet".
    bool expired() const { return until_alarm().value_or(1) <= 0; }

    // Carries the count across the change, so the clock goes on from where it stood. The count
    // must be taken before `running` changes, as count() depends on it. Starting from 1000 at
    // reference 1'388'102'400 gives the offset 2'906'865'896, and adding the reference wraps back
    // to 1000.
    void run(bool wanted) {
        if (wanted == kept_.running) return;
        const std::uint32_t now = count();
        kept_.running = wanted;
        kept_.stood = now;
        kept_.offset = now - static_cast<std::uint32_t>(reference_seconds());
    }

    // Declared before kept_, whose initialiser loads from it.
    const KeptFile file_;
    Kept kept_ = file_.load();
};

Rtc& rtc() {
    static Rtc clock;  // made at the first use, when the flash folder is known
    return clock;
}

}  // namespace

PmicPeripheral& rtc_peripheral() { return rtc(); }

std::optional<std::int64_t> rtc_until_alarm() { return rtc().until_alarm(); }

std::int64_t rtc_ahead() { return rtc().ahead(); }

void rtc_arm_alarm(std::uint32_t seconds_from_now) { rtc().arm(seconds_from_now); }

void rtc_jump(std::uint32_t seconds) { rtc().jump(seconds); }

}  // namespace hw

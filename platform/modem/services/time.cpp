// The time bases that both processors keep.
#include "platform/modem/idl/time.h"

#include <algorithm>
#include <array>

#include "platform/hw/rtc.h"
#include "platform/modem/services/clock.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"

namespace modem {
namespace {

constexpr std::uint32_t kTimeOfDay = 1;
constexpr std::uint8_t kLeapSeconds = 18;

constexpr std::uint16_t kBaseChanged[] = {kTimeBaseChanged1, kTimeBaseChanged2, kTimeBaseChanged3,
                                          kTimeBaseChanged4};

constexpr char kFile[] = "time_bases";

UtcTime chip_time() { return network_time() + std::chrono::seconds(hw::rtc_ahead()); }

// Without a backup battery the chip's clock begins anew with the power, and offsets to the old one
// are worth nothing. But its first minute may be the one in which they were set.
bool has_begun_anew(UtcTime when_set) {
    using namespace std::chrono;
    return chip_time() < std::min<UtcTime>(when_set, sys_days(1980y / January / 6) + 1min);
}

class TimeBases : public NamedService {
  public:
    TimeBases() : NamedService("time", kTimeService) {
        if (const auto bytes = kept(kFile)) {
            ByteReader in{std::span(*bytes)};
            for (std::int64_t& offset : offsets_) offset = static_cast<std::int64_t>(in.le64());
            const bool tells_when = in.left() != 0;  // an older file does not
            const auto when_set = std::chrono::milliseconds(in.le64());
            if (has_begun_anew(tells_when ? UtcTime(when_set) : UtcTime::max())) {
                offsets_ = {};
                keep(kFile, {});
            }
        }
        on(kTimeSetBase, [this](const time_set_base_req& in) {
            if (in.base.base >= offsets_.size()) return kPcxErrorBadArgument;
            return answer_kept(set(in.base.base, in.base.offset));
        });
        on(kTimeRegisterIndications,
           [this](Client& client, const time_register_req& in, time_register_resp&) {
               for (const std::uint16_t message : kBaseChanged) client.want(message, in.one != 0);
               // The firmware does not store what it was told here.
               if (in.one != 0 && offsets_[kTimeOfDay] != 0) tells_.start(0);
           });
        on(kTimeGetLeapSeconds,
           [](time_leap_seconds_resp& out) { out.leap_seconds = kLeapSeconds; });
    }

    // To the real-time clock.
    std::chrono::milliseconds offset() const {
        return std::chrono::milliseconds(offsets_[kTimeOfDay]);
    }
    bool change_offset(std::chrono::milliseconds offset) {
        if (!set(kTimeOfDay, offset.count())) return false;
        indicate(kTimeBaseChanged1, time_of_day());
        return true;
    }

  private:
    time_base_ind time_of_day() const {
        time_base_ind base{};
        base.base = kTimeOfDay;
        base.offset = offsets_[kTimeOfDay];
        return base;
    }

    bool set(std::uint32_t base, std::int64_t offset) {
        if (offsets_[base] == offset) return true;
        auto wanted = offsets_;
        wanted[base] = offset;
        std::array<std::uint8_t, sizeof offsets_ + 8> bytes;
        ByteWriter out(bytes);
        for (const std::int64_t each : wanted) out.le64(static_cast<std::uint64_t>(each));
        out.le64(chip_time().time_since_epoch().count());
        if (!keep(kFile, bytes)) return false;
        offsets_ = wanted;
        return true;
    }

    std::array<std::int64_t, 13> offsets_{};
    // Tells a new client, behind the answer to its registration. It does not wait for an answer
    // that is late: the firmware may set another offset meanwhile.
    Timer tells_{[this] { indicate(kTimeBaseChanged1, time_of_day()); }};
};

TimeBases& bases() {
    static TimeBases& service = *new TimeBases;
    return service;
}

}  // namespace

NamedService& time_service() { return bases(); }

UtcTime module_time() { return chip_time() + bases().offset(); }
bool set_module_time(UtcTime time) { return bases().change_offset(time - chip_time()); }

}  // namespace modem

#include "core/services/time/time.h"

namespace {

void transfer(std::uint16_t operation, std::uint32_t base, std::uint8_t unit, void* value) {
    time_genoff_args args{};
    args.base_id = base;
    args.value = value;
    args.unit = unit;
    args.operation = operation;
    time_genoff_opr(&args);
}

}  // namespace

std::uint64_t time_get_ts() {
    const std::uint32_t base = time_genoff_get_offset(kTimeBaseTod) != 0 ? kTimeBaseTod : 2;
    std::uint64_t ts;
    transfer(kTimeGet, base, kTimeUnitStamp, &ts);
    return ts;
}

void time_get_ms(std::uint64_t* ms) { transfer(kTimeGet, kTimeBaseTod, kTimeUnitMs, ms); }

std::uint64_t time_get_ms_u64() {
    std::uint64_t ms;
    time_get_ms(&ms);
    return ms;
}

std::uint32_t time_get_secs() { return static_cast<std::uint32_t>(time_get_ms_u64() / 1000); }

std::uint32_t time_get_rtc_secs() {
    std::uint64_t seconds;
    transfer(kTimeGet, kTimeBaseRtc, kTimeUnitSecs, &seconds);
    return static_cast<std::uint32_t>(seconds);
}

void time_get_julian(time_julian_type* record) {
    transfer(kTimeGet, kTimeBaseTod, kTimeUnitJulian, record);
}

bool time_set_julian(const time_julian_type* record) {
    const bool started = time_genoff_get_base(kTimeBaseTod)->initialised != 0;
    if (!started || !time_jul_has_secs(record)) return false;
    time_julian_type copy = *record;
    transfer(kTimeSet, kTimeBaseTod, kTimeUnitJulian, &copy);
    return true;
}

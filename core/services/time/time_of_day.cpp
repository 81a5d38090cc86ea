/*
 * Gives and sets the time of day by sending requests for base 1 to `time_genoff_opr`. The getters
 * differ in the unit they ask for, and both setters end in `time_set_ms`, which refuses until the
 * base is initialised.
 */
#include "core/services/time/time.h"

#include <string_view>

namespace {

void transfer(std::uint16_t operation, std::uint32_t base, std::uint8_t unit, void* value) {
    // Zeroed, so `marker` does not claim a given uptime and the counter is used.
    time_genoff_args args{};
    args.base_id = base;
    args.value = value;
    args.unit = unit;
    args.operation = operation;
    time_genoff_opr(&args);
}

}  // namespace

std::uint64_t time_get_ts() {
    // Offset 0 counts as not set; base 2 then stands in.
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

std::uint32_t time_of_build() {
    constexpr std::string_view kDate = __DATE__, kMonths = "JanFebMarAprMayJunJulAugSepOctNovDec";
    constexpr auto number = [](std::string_view digits) {
        std::uint16_t value = 0;
        // `__DATE__` pads a one-digit day with a space, which counts as 0.
        for (const char digit : digits) value = value * 10 + (digit == ' ' ? 0 : digit - '0');
        return value;
    };
    // "Mar" is found at 6, and 6 / 3 + 1 = 3.
    constexpr std::uint16_t kMonth = kMonths.find(kDate.substr(0, 3)) / 3 + 1;
    constexpr time_julian_type kDay{
        number(kDate.substr(7)), kMonth, number(kDate.substr(4, 2)), 0, 0, 0, 0};
    return time_jul_to_secs(&kDay);
}

void time_get_julian(time_julian_type* record) {
    transfer(kTimeGet, kTimeBaseTod, kTimeUnitJulian, record);
}

bool time_set_ms(std::uint64_t ms) {
    if (time_genoff_get_base(kTimeBaseTod)->initialised == 0) return false;
    transfer(kTimeSet, kTimeBaseTod, kTimeUnitMs, &ms);
    return true;
}

bool time_set_julian(const time_julian_type* record) {
    // Checked before the conversion, and widened before the product, because seconds times 1000
    // pass 32 bits.
    return time_jul_has_secs(record) && time_set_ms(std::uint64_t{time_jul_to_secs(record)} * 1000);
}

/*
 * Supplies the algorithm and the monitor with the clock's levels, its present speed, the time and
 * sleep counters, and their logs. The level table is filled from clock queries on the first call
 * of `levels` and kept from then on. A failed query is fatal while the table is built, but gives
 * an empty value when only the present speed is asked for.
 */
#include "core/power/dcvs/load.h"

#include "core/debugtools/err.h"
#include "core/kernel/threads.h"
#include "core/power/dcvs/parameters.h"
#include "core/power/npa/query.h"
#include "core/systemdrivers/clock/clock.h"
#include "platform/kernel/kernel.h"

namespace dcvs {
namespace {

constexpr std::uint32_t kBusPerMips = 4;

// The level queries are numbered from `kClockCpuLevel` up to the count query, which bounds how
// many there can be.
Level table[kClockCpuLevelCount - kClockCpuLevel];
std::uint32_t level_count;

std::optional<std::uint32_t> ask_clock(std::uint32_t query) {
    npa_query_result result;
    if (npa_query_by_name(kClock, query, &result) != kNpaQueryOk) return {};
    return result.value;
}

void build_table() {
    const std::uint32_t count = ask_clock(kClockCpuLevelCount).value_or(0);
    if (count == 0 || count > std::size(table)) ERR_FATAL("dcvs.c", __LINE__, count, 0, 0);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto khz = ask_clock(kClockCpuLevel + i);
        if (!khz) ERR_FATAL("dcvs.c", __LINE__, i, 0, 0);
        // 1305600 kHz becomes 1305 MIPS and a bus value of 5220.
        table[i] = {mips_of(*khz), *khz, mips_of(*khz) * kBusPerMips};
    }
    level_count = count;
}

}  // namespace

std::span<const Level> levels() {
    if (level_count == 0) build_table();
    return {table, level_count};
}

std::optional<std::uint32_t> present_khz() { return ask_clock(kNpaActiveState); }

Reading read_counters() { return {kron_sysclock_get_ticks(), kernel::sleep_time()}; }

ULogHandle open_log(const char* name, const char* header, std::uint32_t bytes) {
    ULogHandle log;
    if (ULogFront_CreateLog(&log, name, bytes, 0, 0) != kULogOk &&
        ULogFront_CreateLog(&log, name, kDefaultLogBytes, 0, 0) != kULogOk) {
        ERR_FATAL("dcvs.c", __LINE__, bytes, 0, 0);
    }
    ulog_header(log, header);
    return log;
}

}  // namespace dcvs

/*
 * Enters and leaves a mode part by part and derives the properties of the whole from its parts.
 * Parts are entered in order and left in reverse. For a part that cores share, the count of awake
 * cores decides who acts: the last core to go in enters it, the first to come back leaves it. The
 * entry leaves its time in the part, from which the exit adds up the time slept.
 */
#include <algorithm>
#include <string_view>

#include "core/power/coreutils/core_mutex.h"
#include "core/power/coreutils/time_stamp.h"
#include "core/power/sleep/logs.h"
#include "core/power/sleep/registry.h"
#include "core/power/sleep/sleep.h"

using namespace sleeping;

namespace {

// Other cores would leave their modes at the same time.
core_mutex* sleep_lock() {
    static core_mutex* const lock = core_mutex_create(kCoreMutexPlain, 0);
    return lock;
}

template <typename Call>
void call(const sleep_lprm& mode, Call function) {
    // Parts with this attribute run their functions without mutual exclusion and must cope with
    // other cores themselves.
    if ((mode.attributes & kSleepModeUnlocked) != 0) return function();
    CoreLock lock(sleep_lock());
    function();
}

SleepCrystalCounts crystal_counts;

// Every part needs its resource here, which is null until registration; `enabled()` refuses such
// modes before they are chosen.
bool includes(const SynthesizedMode& mode, std::string_view resource) {
    return std::any_of(mode.parts.begin(), mode.parts.end(),
                       [=](const sleep_lprm* part) { return part->lpr->name == resource; });
}

void count_entry(sleep_lprm& mode, std::uint64_t expected) {
    ++mode.lpr->entries;
    ++mode.statistics.entries;
    // Finds the first limit that is not below the duration: 192,000 counts go to the first bin,
    // 192,001 to the second. The last limit is the largest 64-bit number, so the index stays
    // within the array.
    const auto* bin = std::lower_bound(std::begin(sleep_statistics::kBins),
                                       std::end(sleep_statistics::kBins), expected);
    ++mode.statistics.by_duration[bin - sleep_statistics::kBins];
}

void enter_part(sleep_lprm& mode, std::uint64_t wakeup) {
    const bool own = (mode.attributes & kSleepModeOfOneCore) != 0;
    // With two cores awake, the first gets 1 and leaves it at that; the second gets 0 and enters
    // the mode.
    if (!own && kron_atomic_dec_return(&mode.cores_awake) != 0) return;
    mode.entered_at = core_time_stamp();
    // The planned wake-up may already be past, and the unsigned difference would then be huge.
    count_entry(mode, wakeup > mode.entered_at ? wakeup - mode.entered_at : 0);
    ulog_print(logs.info, "Mode entering (lpr: %s) (lprm: %s) (Enter Time: 0x%llx)", mode.lpr->name,
               mode.name, mode.entered_at);
    if (mode.enter != nullptr) call(mode, [&] { mode.enter(wakeup); });
}

void exit_part(sleep_lprm& mode) {
    // Read before the exit function runs, so that its time does not count as time in the mode.
    const std::uint64_t now = core_time_stamp();
    ulog_print(logs.info, "Mode exiting (lpr: %s) (lprm: %s) (Exit Time: 0x%llx)", mode.lpr->name,
               mode.name, now);
    const bool own = (mode.attributes & kSleepModeOfOneCore) != 0;
    // Each core has to count itself back in, even when it does nothing more; otherwise the next
    // entry would not reach zero at the right core.
    if (!own && kron_atomic_inc_return(&mode.cores_awake) != 1) return;
    if (mode.exit != nullptr) call(mode, [&] { mode.exit(); });
    mode.statistics.counts += now - mode.entered_at;
}

}  // namespace

std::uint32_t sleep_latency::at(std::uint32_t khz) const {
    std::uint32_t counts = fixed;
    for (const Step& step : steps) {
        // Later steps overwrite earlier ones, which is why they must ascend. With 900 counts from
        // 0 kHz and 400 from 600,000 kHz, a clock of 500,000 gives 900.
        if (step.khz <= khz) counts = step.counts;
    }
    return counts;
}

bool SynthesizedMode::enabled() const {
    return std::all_of(parts.begin(), parts.end(), [](const sleep_lprm* mode) {
        const sleep_lpr* lpr = mode->lpr;  // null: nobody has registered it
        if (lpr == nullptr || lpr->disabled || mode->disabled) return false;
        // The bit is the position of the mode in its resource's array, so the third mode needs bit
        // 2. The mode must be an element of that array for the subtraction to hold.
        return (lpr->allowed >> (mode - lpr->modes.data()) & 1) != 0;
    });
}

Latency SynthesizedMode::latency(std::uint32_t khz) const {
    // The parts are entered and left one after another, so their times add up.
    Latency sum{};
    for (const sleep_lprm* mode : parts) {
        sum.enter += mode->enter_latency.at(khz);
        sum.exit += mode->exit_latency.at(khz);
    }
    return sum;
}

std::uint32_t SynthesizedMode::backoff() const {
    std::uint32_t sum = 0;
    for (const sleep_lprm* mode : parts) sum += mode->backoff;
    return sum;
}

bool SynthesizedMode::collapses() const {
    return std::any_of(parts.begin(), parts.end(), [](const sleep_lprm* mode) {
        return (mode->attributes & kSleepModeCollapses) != 0;
    });
}

void sleeping::enter(const SynthesizedMode& mode, std::uint64_t wakeup) {
    if (includes(mode, "cxo")) {
        // Counted per entry of the whole mode, before any part is entered, so also when another
        // core is still awake.
        ++(includes(mode, "vdd_dig") ? crystal_counts.at_minimum_voltage
                                     : crystal_counts.at_full_voltage);
    }
    for (sleep_lprm* part : mode.parts) enter_part(*part, wakeup);
}

SleepCrystalCounts sleep_crystal_counts() { return crystal_counts; }

void sleeping::exit(const SynthesizedMode& mode) {
    // Undoes the entry, the last part first. The index runs one ahead, so the unsigned count ends
    // at zero without wrapping, also for a mode without parts.
    for (std::size_t i = mode.parts.size(); i > 0; --i) exit_part(*mode.parts[i - 1]);
}

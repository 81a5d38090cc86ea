/*
 * Models the clock controller as a map of written words plus a rate for each source. Status bits
 * are not stored: read works them out from the words, the votes and the faults. write stores the
 * word, lets sources take up new settings, starts the counter if asked, and tells the watcher
 * last. hz follows a clock from its source through the divider and M / N of its root to its own
 * divider, and the counter uses that rate at the moment it starts.
 */
#include "platform/hw/clock_controller.h"

#include <algorithm>
#include <map>

#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/registers.h"

namespace hw {
namespace {

constexpr std::uint32_t kCrystal = 1;
constexpr std::uint32_t kStatus = 1u << 31;
constexpr std::uint32_t kCounterRuns = 1 << 20;
constexpr std::uint32_t kCounterDone = 1 << 25;
constexpr std::uint32_t kMostClocks = 15;
constexpr std::uint32_t kBlock = 0x1000;

std::map<std::uint32_t, ClockFault> faults;
void (*watcher)(std::uint32_t address);

// The registers as they were written; what they do is worked out when somebody looks.
class ClockController : public Device {
  public:
    // As the boot loader and the power manager leave it: the processor on the source 2, the
    // devices' bus on the source 3.
    ClockController() {
        word(kSourceVotes) = 1 << 2;
        // The crystal's 19.2 MHz * (41 + 2/3) is 800 MHz for the processor. Source 3 below gives
        // 19.2 MHz * (20 + 5/6) = 400 MHz, which the bus root's divider 7 turns into 400 * 2 / 8 =
        // 100 MHz.
        set_source(2, 41, 2, 3);
        word(clock_source(3)) = 1;
        set_source(3, 20, 5, 6);
        word(clock_root(kProcessorBlock) + kRootConfiguration) = 2 << 8;
        word(clock_branch(kProcessorBlock, 0)) = kBranchEnable;
        word(clock_root(kBusBlock) + kRootConfiguration) = 3 << 8 | 7;
    }

    std::uint32_t read(std::uint32_t offset) override {
        const std::uint32_t address = kClockController + offset;
        const std::uint32_t value = word(address);
        if (address == kMeasureStatus) return measured();
        // Has to be tested before the sources, because the branch for those takes every higher
        // address too.
        if (address >= power_domain(0) && address < power_domain(32)) {
            return value | (value & 1 ? kStatus : 0);
        }
        if (address >= clock_source(0)) {
            const std::uint32_t source = (address - clock_source(0)) / kBlock;
            // Only the first word of a source carries the status. The number is tested first,
            // since higher addresses give numbers too large for the shift in source_runs.
            const bool runs =
                source < kClockSources && address == clock_source(source) && source_runs(source);
            return value | (runs ? kStatus : 0);
        }
        const std::uint32_t block = offset / kBlock;
        // From here on bit 31 has the opposite sense: for roots and clocks it means off.
        if (address == clock_root(block)) return value | (root_used(block) ? 0 : kStatus);
        if (address > clock_block(block) && address < clock_root(block)) {
            // Offset 0x13010, for example, is block 0x13 and clock (0x10 - 0x04) / 4 = 3.
            return value | (is_on(block, (address - clock_branch(block, 0)) / 4) ? 0 : kStatus);
        }
        return value;
    }

    void write(std::uint32_t offset, std::uint32_t value) override {
        const std::uint32_t address = kClockController + offset;
        // Without bit 31, so that a value read and written back does not leave an old status in
        // the map.
        word(address) = value & ~kStatus;
        if (address == kMeasureControl && (value & kCounterRuns) != 0) start_counter(value);
        if (concerns_sources(address)) {
            for (std::uint32_t source = 0; source < kClockSources; ++source) {
                if (address == clock_source(source) + kSourceUpdate) take_words(source);
                // A stopped source follows its words at every write to the sources, so its rate is
                // ready when it is switched on. A running one keeps its rate until its update word
                // is written.
                if (!source_runs(source)) take_words(source);
            }
        }
        if (watcher != nullptr) watcher(address);
    }

  private:
    std::uint32_t& word(std::uint32_t address) { return words_[address]; }

    // A fault set for the register's address overrides what the words ask for; with none, or
    // kNone, `wanted` stands.
    static bool decide(std::uint32_t address, bool wanted) {
        const auto fault = faults.find(address);
        if (fault == faults.end() || fault->second == ClockFault::kNone) return wanted;
        return fault->second == ClockFault::kStaysOn;
    }

    // ---- Sources

    static bool concerns_sources(std::uint32_t address) {
        return address == kSourceVotes ||
               (address >= clock_source(0) && address < clock_source(kClockSources));
    }

    void set_source(std::uint32_t source, std::uint32_t l, std::uint32_t m, std::uint32_t n) {
        word(clock_source(source) + kSourceL) = l;
        word(clock_source(source) + kSourceM) = m;
        word(clock_source(source) + kSourceN) = n;
        word(clock_source(source) + kSourceDividers) = kCrystal << 16 | 1 << 8 | 1;
        take_words(source);
    }

    bool source_runs(std::uint32_t source) {
        const bool wanted = source == kCrystal || (word(kSourceVotes) >> source & 1) != 0 ||
                            (word(clock_source(source)) & 1) != 0;
        return decide(clock_source(source), wanted);
    }

    void take_words(std::uint32_t source) {
        const std::uint32_t block = clock_source(source);
        const std::uint32_t dividers = word(block + kSourceDividers);
        const std::uint32_t parent = dividers >> 16 & 0xFF;
        // An unknown parent leaves the old rate in place and keeps the index within source_hz_.
        if (parent >= kClockSources) return;
        // The 40 bits as a part of 1: an upper byte of 0x80 over a lower word of 0 gives 0.5.
        const double fraction = (word(block + kSourceFraction) +
                                 4294967296.0 * (word(block + kSourceFraction + 4) & 0xFF)) /
                                1099511627776.0;
        const std::uint32_t n = word(block + kSourceN);
        const double times = word(block + kSourceL) + fraction +
                             (n != 0 ? static_cast<double>(word(block + kSourceM)) / n : 0);
        const double pre = std::max<std::uint32_t>(dividers & 0xFF, 1);
        const double post = std::max<std::uint32_t>(dividers >> 8 & 0xFF, 1);
        // The parent's rate goes in as it is now. If the parent changes later, this source keeps
        // its result until it takes its words again.
        source_hz_[source] = source_hz(parent) / pre * times / post;
    }

    double source_hz(std::uint32_t source) const {
        return source == kCrystal ? kCountsPerSecond : source_hz_[source];
    }

    // ---- Roots and clocks

    std::uint32_t source_of(std::uint32_t block) {
        const std::uint32_t source = word(clock_root(block) + kRootConfiguration) >> 8 & 0x1F;
        return source != 0 ? source : kCrystal;
    }

    bool enabled(std::uint32_t block, std::uint32_t clock) {
        for (const VotedClock& voted : kVotedClocks) {
            if (voted.block != block || voted.clock != clock) continue;
            return (word(kClockVotes) >> voted.bit & 1) != 0;
        }
        return (word(clock_branch(block, clock)) & kBranchEnable) != 0;
    }

    bool is_on(std::uint32_t block, std::uint32_t clock) {
        const std::uint32_t source = source_of(block);
        // The root's source field reaches 31, so numbers without a source behind them are sorted
        // out before source_runs is asked.
        const bool wanted = enabled(block, clock) && source < kClockSources && source_runs(source);
        return decide(clock_branch(block, clock), wanted);
    }

    // Asks only whether a clock is enabled; a root counts as used even while its source stands
    // still.
    bool root_used(std::uint32_t block) {
        bool used = false;
        for (std::uint32_t clock = 0; clock < kMostClocks; ++clock) used |= enabled(block, clock);
        return decide(clock_root(block), used);
    }

    double hz(std::uint32_t block, std::uint32_t clock) {
        if (!is_on(block, clock)) return 0;
        const std::uint32_t root = clock_root(block);
        const std::uint32_t configuration = word(root + kRootConfiguration);
        const std::uint32_t divider = configuration & 0x1F;
        double rate = source_hz(source_of(block));
        // The field counts in halves: 7 divides by 4, and 2 divides by 1.5.
        if (divider != 0) rate = rate * 2 / (divider + 1);
        if ((configuration & 1 << 13) != 0) {
            rate = rate * word(root + kRootM) / std::max<std::uint32_t>(word(root + kRootN), 1);
        }
        // The field holds the divisor minus 1, so 0x300 divides by 4.
        return rate / ((word(clock_branch(block, clock)) & kBranchDivider) / 0x100 + 1);
    }

    // ---- The counter

    void start_counter(std::uint32_t control) {
        std::uint32_t input = word(kMeasureInput);
        if (input == kProcessorInput) input = word(kMeasureProcessor);
        const std::uint32_t periods = control & (kCounterRuns - 1);
        // An input beyond block 31 names no clock and counts 0.
        const double rate = input / 16 < 32 ? hz(input / 16, input % 16) : 0;
        // Fixed at the start, so later writes do not change a running count. A clock of 100 MHz
        // over 19'200 periods, one millisecond, gives about 100'000.
        count_ = static_cast<std::uint32_t>(rate * periods / kCountsPerSecond);
        counted_at_ = clock_now() + periods;
    }

    std::uint32_t measured() const {
        // In virtual mode the reader has to let time pass with busy_wait between reads, or the
        // count never gets done. Before the first start counted_at_ is kNever, which reads as 0.
        return clock_now() >= counted_at_ ? count_ | kCounterDone : 0;
    }

    std::map<std::uint32_t, std::uint32_t> words_;
    double source_hz_[kClockSources] = {};
    std::uint32_t count_ = 0;
    std::uint64_t counted_at_ = kNever;
};

}  // namespace

// Kept outside the controller, so it can be set before claim_clocks has built one. It shows at the
// next read, but a count already started keeps its result.
void clock_fault(std::uint32_t address, ClockFault fault) { faults[address] = fault; }

void clock_watch(void (*written)(std::uint32_t address)) { watcher = written; }

void claim_clocks() {
    static ClockController controller;
    claim(kClockController, kClockControllerSize, controller);
}

}  // namespace hw

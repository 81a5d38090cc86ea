// The crystal and the PLLs: each runs while somebody needs it.
#include <algorithm>

#include "core/debugtrace/writers/writers.h"
#include "core/systemdrivers/clock/nodes.h"

namespace {

ClockDriverCtxt& driver = clock_driver_context;

const HalSource& registers(const ClockSourceNode& source) { return hal_source(source.id); }

// On an emulated chip a source with this flag gets no hardware calls: configure and enable report
// success, disable and set_outputs return at once. Votes, counts and flags in the node are kept as
// usual.
bool is_emulated(const ClockSourceNode& source) {
    return driver.emulated && (source.flags & kSourceNotEmulated) != 0;
}

bool configure(const ClockSourceNode& source, const ClockSourceFreqConfigType& config,
               HalPllChange how) {
    return is_emulated(source) || hal(registers(source).control, &HalSourceControl::configure,
                                      registers(source), config.pll, how);
}

bool enable(ClockSourceNode& source) {
    if (is_emulated(source)) return true;
    const HalSource& hardware = registers(source);
    if ((source.board->flags & kSourceVote) != 0) {
        return hal(hardware.control, &HalSourceControl::enable_vote, hardware);
    }
    // The saved words are handed over only once kSourceConfigured is set, so the enable inside a
    // first set_up gets null. The disable below passes them each time.
    std::uint32_t* saved = (source.flags & kSourceConfigured) != 0 ? &source.saved : nullptr;
    return hal(hardware.control, &HalSourceControl::enable, hardware, source.board->enable_mode,
               saved);
}

void disable(ClockSourceNode& source) {
    if (is_emulated(source)) return;
    const HalSource& hardware = registers(source);
    if ((source.board->flags & kSourceVote) != 0) {
        hal(hardware.control, &HalSourceControl::disable_vote, hardware);
    } else {
        hal(hardware.control, &HalSourceControl::disable, hardware, source.board->enable_mode,
            &source.saved);
    }
}

// `opening` is 0 to close the outputs and 1 to open them.
void set_outputs(const ClockSourceNode& source, std::uint32_t opening) {
    if (is_emulated(source)) return;
    constexpr struct {
        std::uint32_t flag, selector;
    } kOutputs[] = {{kSourceMainOutput, kCloseMain},
                    {kSourceAuxOutput, kCloseAux},
                    {kSourceEarlyOutput, kCloseEarly}};
    const HalSource& hardware = registers(source);
    const auto set = [&](std::uint32_t selector) {
        // The sum relies on each opening selector being its closing one plus 1. kCloseAll goes
        // last in both directions, after the outputs that the board names.
        hal(hardware.control, &HalSourceControl::outputs, hardware, selector + opening);
    };
    for (const auto& output : kOutputs) {
        if ((source.board->flags & output.flag) != 0) set(output.selector);
    }
    set(kCloseAll);
}

void set_vote(ClockSourceNode& source, std::uint32_t corner, ClockNeed need) {
    if ((source.flags & kSourceExternal) == 0) clock_vote(source.vote, corner, need);
}

void log_switch(const ClockSourceNode& source, const char* format) {
    const bool wanted = (source.flags & kSourceLogEnable) != 0 || (driver.flags & kLogSources) != 0;
    clock_note(wanted, format, source.name);
    tracer_swevent_data(kTracerSourceSwitched, {source.id, source.runs, source.vote.corner});
}

void log_frequency(const ClockSourceNode& source) {
    constexpr std::uint32_t kAll = kLogFrequency | kLogSwitchedSources;
    const bool wanted = (source.flags & kSourceLogFrequency) != 0 || (driver.flags & kAll) != 0;
    clock_note(wanted, "%s (Freq: %lu)", source.name, source.config->hz);
    tracer_swevent_data(kTracerSourceFrequency, {source.id, source.config->hz});
}

void take(ClockSourceNode& source, const ClockSourceFreqConfigType& config) {
    // The address is kept, not a copy, so the table entry must outlive its use here.
    // clock_source_configure also tells configurations apart by address.
    source.config = &config;
    source.parent = clock_find_source(config.pll.parent);
}

// Starts the PLL at a frequency that is known to lock, and moves it from there.
int set_up(ClockSourceNode& source, const ClockSourceFreqConfigType& config, ClockNeed need) {
    const ClockSourceFreqConfigType* start = source.calibration;
    // A slew moves the frequency but cannot change the parent, so a start on another parent, or
    // none, is of no use.
    if (start == nullptr || start->pll.parent != config.pll.parent) return kClockFailed;
    set_outputs(source, 0);
    if (!configure(source, *start, HalPllChange::kStopped)) return kClockFailed;
    // The rail must carry both ends of the slew. With a start at corner 4 and a target at 3, the
    // vote is 4 here and falls to 3 once the slew is done.
    set_vote(source, std::max(start->corner, config.corner), need);
    if (!enable(source)) return kClockFailed;
    if (start->pll != config.pll) {
        if (!configure(source, config, HalPllChange::kSlew)) return kClockFailed;
        set_vote(source, config.corner, need);
    }
    set_outputs(source, 1);
    source.flags |= kSourceConfigured;
    take(source, config);
    return kClockOk;
}

// The resource lets the crystal stop while the processor sleeps, unless it is required.
void ask_resource(const ClockSourceNode& source, ClockNeed need) {
    // The request is 1 for a required need and 0 for a suppressible one.
    npa_issue_scalar_request(source.client, need == ClockNeed::kRequired);
}

std::uint32_t corner_of(const ClockSourceNode& source) {
    return source.config != nullptr ? source.config->corner : std::uint32_t{kCornerOff};
}

void switch_on(ClockSourceNode& source, ClockNeed need) {
    if ((source.flags & kSourceUntouched) != 0) return;
    constexpr std::uint32_t kSetUp = kSourceReprogrammable | kSourceConfigured;
    int result = kClockOk;
    // True for a reprogrammable source that has not been through set_up. Afterwards
    // kSourceConfigured is set as well, the masked value differs, and the plain path below serves.
    if ((source.flags & kSetUp) == kSourceReprogrammable && source.config != nullptr) {
        result = set_up(source, *source.config, need);
    } else {
        // The corner is voted before the source starts, so that the rail is asked first;
        // switch_off goes the other way round and drops the vote last.
        set_vote(source, corner_of(source), need);
        if (source.client != nullptr) {
            ask_resource(source, need);
        } else if (source.id != kCrystal && !enable(source)) {
            result = kClockFailed;
        }
    }
    if (result != kClockOk) CLOCK_FATAL(source.id, result, 0);
    source.runs = true;
    log_switch(source, "%s (Enabled: 1)");
}

void switch_off(ClockSourceNode& source) {
    if ((source.flags & kSourceUntouched) != 0) return;
    if (source.client != nullptr) {
        npa_issue_scalar_request(source.client, 0);
    } else if (source.id != kCrystal) {
        disable(source);
    }
    source.runs = false;
    set_vote(source, kCornerOff, source.vote.need);
    log_switch(source, "%s (Enabled: 0)");
}

// The source runs on, for others than before.
void change_need(ClockSourceNode& source, ClockNeed need) {
    if ((source.flags & kSourceUntouched) != 0) return;
    // The corner stays as it is; only the tally that counts it changes.
    set_vote(source, source.vote.corner, need);
    if (source.client != nullptr) ask_resource(source, need);
}

ClockSourceNode* parent_of(const ClockSourceNode& source) {
    return (source.flags & kSourceExternal) != 0 ? nullptr : source.parent;
}

}  // namespace

ClockSourceNode* clock_find_source(std::uint32_t id) {
    // Ids missing from the board hold index 255, which the comparison with source_count turns into
    // null. Before the sources are built the count is 0, so each lookup gives null.
    if (id >= kClockSourceCount || driver.source_index[id] >= driver.source_count) return nullptr;
    return &driver.sources[driver.source_index[id]];
}

// Counts references for each need separately. Only the first of a need reaches the parent, which
// is enabled before its child; later ones just add to the count. A source held as suppressible
// moves to the required tally with its first required reference, while a suppressible one added to
// a required source changes nothing.
void clock_source_enable(ClockSourceNode& source, ClockNeed need) {
    if (source.references.of(need) == 0) {
        if (ClockSourceNode* parent = parent_of(source)) clock_source_enable(*parent, need);
        if (!source.references.any()) {
            switch_on(source, need);
        } else if (need == ClockNeed::kRequired) {
            change_need(source, need);
        }
    }
    // Counted last, because the tests above must see the state before this reference.
    ++source.references.of(need);
}

// Undoes one enable; a call without a matching reference is ignored. With one required and one
// suppressible reference, giving up the required one leaves the source running, moves its vote to
// the remaining need and drops the parent's required reference.
void clock_source_disable(ClockSourceNode& source, ClockNeed need, bool keep) {
    std::uint32_t& count = source.references.of(need);
    if (count == 0 || --count != 0) return;
    // The flag is passed on to the parent, so that a source left running does not lose the source
    // that feeds it.
    keep |= (source.flags & kSourceNeverOff) != 0 || (driver.flags & kSourcesNeverOff) != 0;
    if (source.references.any()) {
        change_need(source, source.references.need());
    } else if (!keep) {
        switch_off(source);
    }
    if (ClockSourceNode* parent = parent_of(source)) clock_source_disable(*parent, need, keep);
}

// Changes the frequency, or only notes it for a stopped source that set_up has still to program. A
// running source can only slew, which needs a finished set_up, the same parent and the same kind
// of divider, fractional or not; otherwise nothing is touched and kClockError is returned.
int clock_source_configure(ClockSourceNode& source, const ClockSourceFreqConfigType& config) {
    if (source.config == &config) return kClockOk;
    const bool is_set_up = (source.flags & kSourceConfigured) != 0;
    if (!source.runs) {
        // A source that was never set up gets its words when it is switched on.
        const bool later = !is_set_up && (source.flags & kSourceReprogrammable) != 0;
        if (!later && !configure(source, config, HalPllChange::kStopped)) return kClockError;
        take(source, config);
        log_frequency(source);
        return kClockOk;
    }
    if (!is_set_up || source.config == nullptr || source.config->pll.parent != config.pll.parent ||
        source.config->pll.is_fractional() != config.pll.is_fractional()) {
        return kClockError;
    }
    const ClockNeed need = source.vote.need;
    // Going from corner 2 to 4, the vote rises before the slew; going from 4 to 2, it stays at 4
    // until the slew has succeeded. A failed slew returns to the old configuration's corner.
    if (config.corner > source.vote.corner) set_vote(source, config.corner, need);
    if (!configure(source, config, HalPllChange::kSlew)) {
        set_vote(source, source.config->corner, need);
        return kClockError;
    }
    set_vote(source, config.corner, need);
    take(source, config);
    log_frequency(source);
    return kClockOk;
}

// Runs the source once through set_up and stops it again, so that a later switch_on finds it
// configured and needs only the plain enable. No references are counted, neither here nor on the
// parent, and a failure is returned instead of being fatal as in switch_on.
int clock_source_prepare(ClockSourceNode& source, const ClockSourceFreqConfigType& config) {
    const int result = set_up(source, config, ClockNeed::kSuppressible);
    if (result == kClockOk) switch_off(source);
    return result;
}

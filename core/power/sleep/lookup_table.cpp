/*
 * Chooses a mode by looking up the expected duration in a table for the processor clock. Each
 * clock that is learnt gets its own copy of the board's candidates, with counters, in a list
 * sorted by frequency; its `data` index selects the latencies cached in each mode. The mode tables
 * must be set first, because that learns 0 kHz, the table every later search can fall back on.
 * Learning allocates memory, whereas choosing only searches, counts and logs.
 */
#include <new>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"
#include "core/power/sleep/logs.h"
#include "core/power/sleep/solver.h"

using namespace sleeping;

namespace {

struct Entry {
    // Longest duration of the range, itself included. The ranges have to ascend, since the first
    // that fits is taken.
    std::uint64_t up_to;
    SynthesizedMode* modes[kCandidates];
    std::uint32_t chosen[kCandidates];
    std::uint32_t none_chosen;
    std::uint32_t visits;
    // This and `longest` mean something only once `visits` is above zero.
    std::uint64_t shortest;
    std::uint64_t longest;
};
static_assert(sizeof(Entry) == 56);

struct FrequencyTable {
    FrequencyTable* next;  // of a higher frequency
    std::uint32_t khz;
    std::uint32_t mode_table;  // index of the board's table
    std::uint32_t data;        // index of the cached sums
    std::uint32_t count;
    Entry* entries;
};

std::span<const ModeTable> mode_tables;
const sleep_synthesized_lpr* modes;
FrequencyTable* tables;
FrequencyTable* last;  // found
std::uint32_t table_count;

// The one for that frequency, or for the highest below it.
FrequencyTable* find(std::uint32_t khz) {
    // Only an exact match is taken from the last search, so a table added since is still found.
    // With tables for 0, 300,000 and 600,000 kHz, a clock of 500,000 gets the one for 300,000.
    if (last != nullptr && last->khz == khz) return last;
    last = tables;
    for (FrequencyTable* each = tables; each != nullptr && each->khz <= khz; each = each->next) {
        last = each;
    }
    return last;
}

void cache_latencies(SynthesizedMode& mode, const FrequencyTable& table) {
    // Sums of earlier tables are missing here, and an array begun now would hold garbage in their
    // places.
    if (mode.sums == nullptr && table.data != 0) return;  // there was no memory before
    void* sums = heap::realloc(mode.sums, (table.data + 1) * sizeof(Latency));
    if (sums == nullptr) {
        ulog_print(logs.warnings,
                   "WARNING (message: \"Malloc failure for caching data. Some optimizations will "
                   "not be performed.\") (LPR: \"%s\") (LPRM: \"%s\")",
                   modes->name, mode.name);
        // The old array is given up as well: it has no place for this table, and `choose` would
        // read past its end. With null, the sums are worked out at each choice.
        heap::free(mode.sums);
        mode.sums = nullptr;
        return;
    }
    mode.sums = static_cast<Latency*>(sums);
    mode.sums[table.data] = mode.latency(table.khz);
}

// Takes the last board table that does not start above this clock. The first one also serves
// clocks below its own, and the tables have to ascend.
std::uint32_t mode_table_for(std::uint32_t khz) {
    std::uint32_t index = 0;
    while (index + 1 < mode_tables.size() && mode_tables[index + 1].khz <= khz) ++index;
    return index;
}

void learn(std::uint32_t khz) {
    const FrequencyTable* known = find(khz);
    if (known != nullptr && known->khz == khz) return;
    const std::uint32_t index = mode_table_for(khz);
    const auto candidates = mode_tables[index].entries;
    // Header and entries share one block, the entries right behind the header. The zeroes are
    // needed as the starting values of the counters.
    void* block = heap::calloc(1, sizeof(FrequencyTable) + candidates.size() * sizeof(Entry));
    if (block == nullptr) return;  // the table below it serves too
    // The index is taken only once there is memory, so the indices have no gaps; the cached arrays
    // grow by one place at a time and rely on that.
    auto* table = new (block) FrequencyTable{nullptr, khz, index, table_count++, 0, nullptr};
    table->count = candidates.size();
    table->entries = reinterpret_cast<Entry*>(table + 1);
    for (std::uint32_t i = 0; i < table->count; ++i) {
        Entry& entry = table->entries[i];
        entry.up_to = candidates[i].up_to;
        for (std::uint32_t j = 0; j < kCandidates; ++j) entry.modes[j] = candidates[i].modes[j];
    }
    ulog_print(logs.info, "Adding frequency LUT (freq: %d) (mode_LUT_idx: %d) (data_idx: %d)", khz,
               index, table->data);
    for (SynthesizedMode& mode : modes->modes) cache_latencies(mode, *table);

    // Linked in only when its entries and sums are complete, and in ascending order, because
    // `find` stops at the first higher frequency.
    FrequencyTable** link = &tables;
    while (*link != nullptr && (*link)->khz < khz) link = &(*link)->next;
    table->next = *link;
    *link = table;
}

Entry& entry_for(const FrequencyTable& table, std::uint64_t duration) {
    for (Entry& entry : std::span(table.entries, table.count)) {
        if (duration <= entry.up_to) return entry;
    }
    // The board's last range must reach the longest duration that can come, as anything beyond it
    // is fatal.
    ulog_print(logs.errors, "Invalid duration (Value: 0x%llx)", duration);
    ERR_FATAL("sleep_solver", __LINE__, duration, table.khz, 0);
}

void visit(Entry& entry, std::uint64_t duration) {
    // The first visit has to set the shortest duration, otherwise the initial zero would remain
    // the minimum.
    if (entry.visits++ == 0 || duration < entry.shortest) entry.shortest = duration;
    if (duration > entry.longest) entry.longest = duration;
}

Choice choose(const Situation& situation) {
    const std::uint64_t duration = situation.duration();
    const FrequencyTable& table = *find(situation.khz);
    Entry& entry = entry_for(table, duration);
    visit(entry, duration);
    ulog_print(logs.info, "Solver table (mLUT: %d) (Duration: %lld)", table.mode_table, duration);
    // The order of the candidates is their rank: the first that is enabled and fits wins, even if
    // a later one would fit as well. Empty places are passed over.
    for (std::uint32_t i = 0; i < kCandidates; ++i) {
        SynthesizedMode* mode = entry.modes[i];
        if (mode == nullptr || !mode->enabled()) continue;
        const Latency latency =
            mode->sums != nullptr ? mode->sums[table.data] : mode->latency(table.khz);
        const std::uint32_t needed = latency.enter + latency.exit;
        // Both limits must hold: a mode that needs 900 + 1,100 = 2,000 counts is skipped at a
        // budget of 1,500, even if the sleep would last 5,000.
        if (duration >= needed && situation.budget >= needed) {
            ulog_print(logs.info, "Mode chosen: (\"%s\")", mode->name);
            ++entry.chosen[i];
            return {mode, mode->backoff(), latency};
        }
        ulog_print(logs.info,
                   "Mode skipped (name: \"%s\") (reason: \"Insufficient Time\") (enter latency: "
                   "0x%08x) (exit latency: 0x%08x) (latency budget: 0x%08x) (duration: 0x%llx)",
                   mode->name, latency.enter, latency.exit, situation.budget, duration);
    }
    ulog_print(logs.info, "No mode chosen");
    ++entry.none_chosen;
    // The empty choice has no mode, by which the caller knows that it should just wait.
    return {};
}

}  // namespace

const Solver sleeping::lookup_table = {"Lookup Table", learn, choose};
const Solver* sleeping::solver;

void sleeping::set_solver(const Solver& other) {
    solver = &other;
    ulog_print(logs.info, "Sleep solver set (name: %s)", other.name);
}

// Keeps the span and the address, so both arguments have to outlive the solver. They are stored
// before `learn`, which reads them.
void sleeping::set_mode_tables(std::span<const ModeTable> board_tables,
                               const sleep_synthesized_lpr& lpr) {
    mode_tables = board_tables;
    modes = &lpr;
    learn(0);
    // Without the table for 0 kHz, `choose` would dereference null. Missing memory for a later
    // frequency is tolerable, as a lower table stands in.
    if (tables == nullptr) ERR_FATAL("sleep_solver", __LINE__, 0, 0, 0);
}

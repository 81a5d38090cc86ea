/*
 * Holds the trace blocks in fixed tables and finds them by name. The lookups return pointers into
 * those tables, so callers change the shared state directly, and get null for an unknown name.
 */
#include <algorithm>

#include "platform/hw/trace/trace.h"

namespace hw::trace {
namespace {

template <typename Block>
struct Named {
    std::string_view name;
    // Value-initialised, so the funnel ports start out false.
    Block block{};
};

Named<bool> funnel_ports[] = {
    {"port_apps_etm"}, {"port_mpss"}, {"port_dozuro"}, {"port_adsp"}, {"port_rpm"}};
Named<Triggers> trigger_blocks[] = {{"cti0"}, {"cti1"}, {"cti_apps"}, {"cti_modem"}};
Named<Aggregator> aggregators[] = {{"dbgss"}, {"modem"}, {"nav"}, {"swao"}};
// The second name matches an entry of `aggregators`, and the number counts from 0 within it: dbgss
// has 0 to 4, modem 0 and 1.
Monitor monitors[] = {
    {"dbgss", "dbgss", 0},     {"vsense", "dbgss", 1}, {"ddr", "dbgss", 2},
    {"dcc", "dbgss", 3},       {"center", "dbgss", 4}, {"modem_mcmb", "modem", 0},
    {"modem_dsb", "modem", 1}, {"nav", "nav", 0},      {"swao_mcmb", "swao", 0},
    {"swao_dsb", "swao", 1},
};

// Takes the array by reference, so its length is deduced and a new table entry needs no change
// here.
template <typename Block, std::size_t kCount>
Block* find(Named<Block> (&all)[kCount], std::string_view name) {
    const auto found = std::ranges::find(all, name, &Named<Block>::name);
    return found == std::end(all) ? nullptr : &found->block;
}

}  // namespace

EventBlock event_block;

bool* funnel_port(std::string_view name) { return find(funnel_ports, name); }
Triggers* triggers(std::string_view name) { return find(trigger_blocks, name); }
Aggregator* aggregator(std::string_view name) { return find(aggregators, name); }

// A Monitor carries its own name, so these have no Named wrapper and need their own search.
Monitor* monitor(std::string_view name) {
    const auto found = std::ranges::find(monitors, name, &Monitor::name);
    return found == std::end(monitors) ? nullptr : found;
}

}  // namespace hw::trace

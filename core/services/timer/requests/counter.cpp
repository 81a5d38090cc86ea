/*
 * Answers three requests of customer modules: read the system counter, or convert a number in
 * place between counts and a unit. A table ties each id to its function, and both directions of
 * conversion share one template.
 */
#include "core/kernel/dxi/block.h"
#include "core/services/timer/requests/requests.h"
#include "core/services/timetick/sysclock.h"
#include "platform/hw/clock.h"

namespace {

using namespace dxi::arguments;

void read(std::uint64_t* ticks) { *ticks = hw::clock_now(); }

// A result that 64 bits cannot hold is all ones, too.
template <auto conversion>
int convert(std::uint64_t* number, std::uint32_t unit) {
    const std::uint64_t result = conversion(*number, unit);
    // Leaves the number untouched: 5 in unit 4 is refused and stays 5.
    if (result == kSysclockBadUnit) return dxi::kBadParameter;
    *number = result;
    return 0;
}

constexpr dxi::Row kRows[] = {
    dxi::row<read>(kDxiCounterRead, out),
    dxi::row<convert<kron_sysclock_ticks_to_units>>(kDxiCounterToTime, out, value),
    dxi::row<convert<kron_sysclock_units_to_ticks>>(kDxiCounterFromTime, out, value),
};
constexpr dxi::Block kBlock{.rows = kRows, .refused = dxi::kBadParameter};

}  // namespace

const kron_dxi_handler dxi_counter_request = dxi::handler<kBlock>;

/*
 * Keeps the set deadlines in a heap and one hardware alarm for the earliest. The alarm raises the
 * tick interrupt, whose handler expires what is due and sets the alarm anew. Each deadline knows
 * its place in the heap, so it can be taken out from the middle. Setting one moves the alarm only
 * forward; clearing leaves it alone until deadlines_settle.
 */
#include "platform/kernel/deadlines.h"

#include <vector>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/hw/processor.h"
#include "platform/kernel/kernel.h"

namespace kernel {
namespace {

// A binary heap, the next deadline first. Never destroyed: timers that still run when the process
// ends take themselves out of it.
std::vector<Deadline*>& heap() {
    static auto& all = *new std::vector<Deadline*>;
    return all;
}
std::uint64_t order;
hw::Alarm alarm{.fire = [](void*) { hw::interrupt_raise(hw::kTickLine); }};

bool before(const Deadline& a, const Deadline& b) {
    return a.tick != b.tick ? a.tick < b.tick : a.order < b.order;
}

void put(Deadline& deadline, std::size_t place) {
    // Slot and place must change together: deadline_clear finds the entry by its place.
    heap()[place] = &deadline;
    deadline.place = place;
}

void rise(Deadline& deadline) {
    std::size_t place = deadline.place;
    // The parent of place 5 is 2, whose children are 5 and 6. Later parents move down until the
    // deadline fits.
    while (place > 0 && before(deadline, *heap()[(place - 1) / 2])) {
        put(*heap()[(place - 1) / 2], place);
        place = (place - 1) / 2;
    }
    put(deadline, place);
}

void sink(Deadline& deadline) {
    std::size_t place = deadline.place;
    for (;;) {
        std::size_t child = 2 * place + 1;
        if (child >= heap().size()) break;
        // The earlier child must move up, or it would end below a later one.
        if (child + 1 < heap().size() && before(*heap()[child + 1], *heap()[child])) ++child;
        if (!before(*heap()[child], deadline)) break;
        put(*heap()[child], place);
        place = child;
    }
    put(deadline, place);
}

void take_tick(void*) {
    const std::uint64_t now = tick_now();
    while (!heap().empty() && heap().front()->tick <= now) {
        Deadline& deadline = *heap().front();
        // Cleared before the call, so that the callback can set it again. The front is read anew
        // each round because callbacks may change the heap.
        deadline_clear(deadline);
        deadline.expired(deadline.owner);
    }
    deadlines_settle();
}

}  // namespace

std::uint64_t tick_now() { return hw::clock_now() / kCountsPerTick; }

void deadline_set(Deadline& deadline, std::uint64_t tick) {
    deadline_clear(deadline);
    deadline.tick = tick;
    deadline.order = ++order;
    heap().push_back(&deadline);
    deadline.place = heap().size() - 1;
    rise(deadline);
    const std::uint64_t due = tick * kCountsPerTick;
    // A deadline moved to a later tick leaves the alarm too early. The handler then finds nothing
    // due and settles it.
    if (due < alarm.due) hw::alarm_set(alarm, due);
}

void deadline_clear(Deadline& deadline) {
    if (!deadline.is_set()) return;
    Deadline& last = *heap().back();
    heap().pop_back();
    if (&last != &deadline) {
        // The last entry fills the gap. It may come from another branch and be earlier than its
        // new parent, so it has to be tried in both directions.
        put(last, deadline.place);
        rise(last);
        sink(last);
    }
    deadline.place = Deadline::kUnset;
}

std::uint32_t deadline_remaining(const Deadline& deadline) {
    if (!deadline.is_set()) return 0;
    const std::uint64_t now = tick_now();
    return deadline.tick > now ? static_cast<std::uint32_t>(deadline.tick - now) : 0;
}

void deadlines_start() {
    hw::interrupt_register(hw::kTickLine, take_tick, nullptr, hw::Trigger::kRisingEdge);
}

// Cleared one by one, since each deadline's place must also say that it is unset.
void deadlines_stop() {
    while (!heap().empty()) deadline_clear(*heap().front());
    deadlines_settle();
}

void deadlines_settle() {
    const std::uint64_t due = heap().empty() ? hw::kNever : heap().front()->tick * kCountsPerTick;
    if (due == alarm.due) return;
    if (due == hw::kNever) {
        hw::alarm_clear(alarm);
    } else {
        hw::alarm_set(alarm, due);
    }
}

}  // namespace kernel

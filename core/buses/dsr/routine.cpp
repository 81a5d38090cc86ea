/*
 * Keeps the turns of one routine from overlapping: a turn that finds running_ set leaves only
 * again_, and the earlier turn's loop then runs the routine once more.
 */
#include "core/buses/dsr/routine.h"

#include <utility>

#include "platform/kernel/kernel.h"

bool DsrRoutine::create(void (*run)(void* context), void* context) {
    if (object_ != nullptr) return true;
    run_ = run;
    context_ = context;
    return dsr_create(&object_, take_turn, this, 1, kDsrInterruptLevel) != 0;
}

bool DsrRoutine::has_more() {
    const kernel::InterruptLock masked;
    // Both flags change under one lock; a turn that came between two separate steps would be lost.
    running_ = std::exchange(again_, false);
    return running_;
}

void DsrRoutine::take_turn(void* context, std::uint32_t) {
    auto& self = *static_cast<DsrRoutine*>(context);
    {
        const kernel::InterruptLock masked;
        if (self.running_) {  // and waits for something: its task comes back to this
            self.again_ = true;
            return;
        }
        self.running_ = true;
    }
    do {
        self.run_(self.context_);
    } while (self.has_more());
}

/*
 * Sends numbered requests to the power manager and lets callers wait until they are acknowledged.
 * A post notes what stands in the set, takes a number and sends; the interrupt handler later
 * strikes the number out and wakes whoever waits for it. The mutex orders the posts, while masked
 * interrupts protect the table and the waiters from the handler. `rpm_transport_init()` has to run
 * before the first post.
 */
#include "core/power/rpm/rpm.h"

#include <algorithm>
#include <new>

#include "core/debugtools/err.h"
#include "core/kernel/threads.h"
#include "core/memory/heap.h"
#include "core/power/coreutils/core_mutex.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "platform/hw/clock.h"
#include "platform/hw/rpm.h"
#include "platform/kernel/kernel.h"

namespace {

// ---- What waits for its acknowledgement. Touched with interrupts masked only.

constexpr std::uint32_t kMostInFlight = 32;
constexpr std::uint64_t kPollCounts = 19;  // 1 us

struct Waiter {
    std::uint32_t message;
    Waiter* next;
    kernel::Semaphore acknowledged;
};

// The first `in_flight_count` entries count, oldest first: new ones go to the end and `forget`
// keeps the order.
std::uint32_t in_flight[kMostInFlight];
std::uint32_t in_flight_count;
Waiter* waiters;

bool is_in_flight(std::uint32_t message) {
    std::uint32_t* end = in_flight + in_flight_count;
    return std::find(in_flight, end, message) != end;
}

// Called with interrupts masked. Several threads may wait for one message, so the walk goes on
// after a match.
void forget(std::uint32_t message) {
    const std::uint32_t* end =
        std::remove(in_flight, in_flight + in_flight_count, message);  // one we don't know: nothing
    in_flight_count = end - in_flight;
    for (Waiter** link = &waiters; *link != nullptr;) {
        Waiter* waiter = *link;
        if (waiter->message != message) {
            link = &waiter->next;
            continue;
        }
        *link = waiter->next;
        // Put only after unlinking: the waiter lies on its thread's stack and is gone once that
        // thread returns.
        kernel::semaphore_put(&waiter->acknowledged);
    }
}

// Reads until nothing is left, as one rising edge may stand for several acknowledgements. Serves
// as the interrupt handler and for polling in `rpm_barrier`.
void take_acknowledgements(void* = nullptr) {
    kernel::InterruptLock masked;
    while (const auto message = hw::rpm_read_acknowledgement()) forget(*message);
}

// False when the message was acknowledged already.
bool queue_up(Waiter& waiter) {
    // Check and linking share one masked stretch. An acknowledgement between them would find no
    // waiter, and the thread would sleep forever.
    kernel::InterruptLock masked;
    if (!is_in_flight(waiter.message)) return false;
    waiter.next = waiters;
    waiters = &waiter;
    return true;
}

// ---- What this processor asks for, so that nothing is withdrawn that was never asked

struct Standing {
    Standing* next;
    std::uint32_t type;
    std::uint32_t id;
    std::uint32_t sets;  // a bit each
};

core_mutex* lock;
Standing* standing;
std::uint32_t last_message;

Standing& find_standing(std::uint32_t type, std::uint32_t id) {
    for (Standing* known = standing; known != nullptr; known = known->next) {
        if (known->type == type && known->id == id) return *known;
    }
    void* block = heap::malloc(sizeof(Standing));
    if (block == nullptr) ERR_FATAL("rpm", __LINE__, type, id, 0);
    standing = new (block) Standing{standing, type, id, 0};
    return *standing;
}

// False when there is nothing to withdraw.
bool note(std::uint32_t set, std::uint32_t type, std::uint32_t id, bool asks) {
    // For the sleep set, bit 1: a request makes 0 into 2, a withdrawal makes it 0 again and is
    // sent, a second one changes nothing and isn't.
    std::uint32_t& sets = find_standing(type, id).sets;
    const std::uint32_t before = sets;
    sets = asks ? sets | 1u << set : sets & ~(1u << set);
    return asks || sets != before;
}

// 0 when all places are taken.
std::uint32_t take_number() {
    kernel::InterruptLock masked;
    if (in_flight_count == kMostInFlight) return 0;
    // Skips 0 when the count wraps, since 0 means that nothing was sent.
    if (++last_message == 0) ++last_message;
    in_flight[in_flight_count++] = last_message;
    return last_message;
}

}  // namespace

std::uint32_t rpm_post_request(std::uint32_t set, std::uint32_t type, std::uint32_t id,
                               const kvp_buffer* pairs) {
    return rpm_post_pairs(set, type, id, pairs != nullptr ? kvp_bytes(pairs) : KvpBytes{});
}

std::uint32_t rpm_post_pairs(std::uint32_t set, std::uint32_t type, std::uint32_t id,
                             KvpBytes pairs) {
    if (set >= hw::kRpmSets) ERR_FATAL("rpm", __LINE__, set, type, id);
    // Held until the send, so that messages leave in the order of their numbers, even while this
    // post waits for a free place.
    CoreLock guard(lock);
    if (!note(set, type, id, !pairs.empty())) return 0;
    std::uint32_t number = take_number();
    while (number == 0) {
        // The oldest message is the likeliest to free a place first.
        rpm_barrier(in_flight[0]);
        number = take_number();
    }
    hw::rpm_send({number, set, type, id}, pairs);
    return number;
}

void rpm_barrier(std::uint32_t message) {
    // Here the thread can't block and the handler may not get to run, so it fetches the
    // acknowledgements itself.
    if (kron_interrupts_masked() || kron_in_interrupt()) {
        while (is_in_flight(message)) {
            hw::busy_wait(kPollCounts);
            take_acknowledgements();
        }
        return;
    }
    {
        const kernel::InterruptLock masked;
        // Spares the semaphore when there is nothing to wait for, as with 0.
        if (!is_in_flight(message)) return;
    }
    Waiter waiter{message, nullptr, {}};
    kernel::semaphore_create(&waiter.acknowledged, "rpm", 0, sizeof waiter.acknowledged);
    // False if the acknowledgement came since the check above; nobody would put the semaphore
    // then.
    if (queue_up(waiter)) kernel::semaphore_get(&waiter.acknowledged, kernel::kForever);
    kernel::semaphore_delete(&waiter.acknowledged);
}

std::uint32_t rpm_message_in_flight() { return in_flight_count; }

void rpm_transport_init() {
    // The lock also marks that this has run, so a second call doesn't register the handler again.
    if (lock != nullptr) return;
    lock = core_mutex_create(kCoreMutexPlain, 0);
    DalDeviceHandle* controller;
    int result = DalSys_DeviceAttach(kInterruptControllerId, &controller);
    if (result == kDalOk) {
        result = dal_call(controller, &InterruptControllerInterface::register_handler, hw::kRpmLine,
                          take_acknowledgements, nullptr, kTriggerRising);
    }
    if (result != kDalOk) ERR_FATAL("rpm", __LINE__, result, 0, 0);
}

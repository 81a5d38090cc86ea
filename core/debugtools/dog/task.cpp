// The task that pets the hardware's watchdog, and how that one is set up.
#include "core/debugtools/dog/clients.h"
#include "core/debugtools/dog/dog.h"
#include "core/debugtools/dog_hw.h"
#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/signals.h"
#include "core/kernel/time_counts.h"
#include "core/kernel/timers.h"
#include "core/systemdrivers/chip/interrupt_controller.h"
#include "platform/hw/clock.h"
#include "platform/kernel/kernel.h"

// `held_off` is read at each pet, the start-up limit once, when watch_start begins.
dog_debug_type dog_debug;

namespace {

// These four are bits of the one signal that the task waits on, so they must stay distinct.
constexpr std::uint32_t kPet = 0x800;
constexpr std::uint32_t kSlept = 0x1000;
constexpr std::uint32_t kStarted = 0x8000;
constexpr std::uint32_t kStartTooLong = 0x10000;

// A tenth of a second, against a bark after 0x3000 / 32,768 = 0.375 s: a pet may come a quarter of
// a second late.
constexpr std::uint64_t kPetInterval = hw::kCountsPerSecond / 10;
constexpr std::uint64_t kSettleTime = 120ull * hw::kCountsPerSecond / 1'000'000;

// In counts of 32,768 Hz.
constexpr std::uint32_t kBarkTime = 0x3000;
// 499 counts after the bark, about 15 ms, within which `barked` has to pet.
constexpr std::uint32_t kBiteTime = 12'787;
constexpr std::uint32_t kBarkInterrupt = 19;

kron_signal_t signal;
// Null until the task has set itself up; dog_set_sleep_state does nothing before that.
kron_timer_t pet_timer;
std::uint64_t pet_remaining;  // while the chip sleeps
std::uint64_t counted;        // until when the clients have aged

// The timer fires once and starts out stopped; kron_timer_restart arms it with the duration that
// counts.
kron_timer_t create_timer(std::uint32_t bit) {
    kron_timer_attr_t attr{};
    kron_timer_attr_set_duration(&attr, kPetInterval);
    kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped | kTimerDeferrable);
    kron_timer_attr_set_signal(&attr, &signal, bit);
    kron_timer_t timer = nullptr;
    const int result = kron_timer_create(&timer, &attr);
    if (result != 0) ERR_FATAL("dog.cpp", __LINE__, result, bit, 0);
    return timer;
}

void barked(void*) {
    // Comes first, or the bite could cut the fatal path short.
    dog_hw_pet_unlocked();
    ERR_FATAL("dog.cpp", __LINE__, kBarkInterrupt, 0, 0);
}

void register_bark() {
    DalDeviceHandle* controller = nullptr;
    int result = DalSys_DeviceAttach(kInterruptControllerId, &controller);
    if (result != kDalOk) ERR_FATAL("dog.cpp", __LINE__, result, 0, 0);
    result = dal_call(controller, &InterruptControllerInterface::register_handler, kBarkInterrupt,
                      barked, nullptr, kTriggerBothEdges);
    if (result != kDalOk) ERR_FATAL("dog.cpp", __LINE__, result, kBarkInterrupt, 0);
}

void start_hardware() {
    hw::write32(kDogBiteTime, kBiteTime);
    hw::write32(kDogEnable, 1);
}

// Callers include kPet in `bits`. The timer fires once, so without the restart here no further pet
// would follow.
std::uint32_t wait_and_pet(std::uint32_t bits) {
    const std::uint32_t set = kron_signal_wait(&signal, bits, kSignalClear);
    if ((set & kPet) != 0) {
        dog_hw_pet();
        kron_timer_restart(pet_timer, kPetInterval);
    }
    return set;
}

std::int32_t seconds_to_count() {
    return static_cast<std::int32_t>((hw::clock_served() - counted) / hw::kCountsPerSecond);
}

// Keeps petting until start-up is over and is fatal when that takes too long. The clients do not
// age meanwhile.
void watch_start() {
    // Null: start-up is over already.
    const bool waiting =
        rcevt_register_by_name("initgroups", 1, kRcevtSignal, {&signal, kStarted}) != nullptr;
    const std::uint64_t limit = dog_debug.startup_limit_ms * kKronCountsPerMs;
    const std::uint64_t began = hw::clock_served();
    kron_timer_t guard = nullptr;
    if (limit != 0) {
        guard = create_timer(kStartTooLong);
        kron_timer_restart(guard, limit);
    }
    while (waiting) {
        const std::uint32_t set = wait_and_pet(kPet | kStarted | kStartTooLong);
        // Looked at before the guard, so a start that ends just as the guard fires is accepted.
        if ((set & kStarted) != 0) break;
        if ((set & kStartTooLong) == 0) continue;
        // The host may have stopped the process for some of the time.
        const std::uint64_t took = hw::clock_served() - began;
        // The guard can fire before the limit is reached in served time: with a limit of 1000 ms
        // and 300 ms served, it is armed again for 700 ms.
        if (took >= limit) ERR_FATAL("dog.cpp", __LINE__, took / kKronCountsPerMs, 0, 0);
        kron_timer_restart(guard, limit - took);
    }
    rcevt_unregister_by_name("initgroups", kRcevtSignal, {&signal, kStarted});
    kron_timer_delete(guard);
}

}  // namespace

void dog_hw_pet() {
    // With interrupts masked, nothing on this core comes between the check and the write.
    const kernel::InterruptLock masked;
    if (!dog_debug.held_off) dog_hw_pet_unlocked();
}

void dog_set_sleep_state(std::uint32_t sleeping) {
    if (pet_timer == nullptr) return;
    if (sleeping != 0) {
        kron_timer_attr_t attr{};
        kron_timer_get_attr(pet_timer, &attr);
        kron_timer_stop(pet_timer);
        // Kept so that petting goes on after the sleep with what was left of the interval.
        pet_remaining = attr.remaining;
        hw::busy_wait(kSettleTime);
        if (!dog_debug.held_off) hw::write32(kDogEnable, 0);
    } else {
        start_hardware();
        hw::busy_wait(kSettleTime);
        dog_hw_pet();
        kron_timer_restart(pet_timer, pet_remaining);
        // Wakes the task to age the clients by the seconds slept, without waiting for the next
        // pet.
        if (seconds_to_count() != 0) kron_signal_set(&signal, kSlept);
    }
}

void dog_task(std::uint32_t) {
    kron_signal_init(&signal);
    // The hardware starts when nothing holds this task up any more.
    rcinit_task_ready();

    hw::write32(kDogBarkTime, kBarkTime);
    // The handler and the timer come before the hardware starts, so that a bark finds its handler
    // and petting can follow at once.
    register_bark();
    pet_timer = create_timer(kPet);
    start_hardware();
    dog_hw_pet();
    kron_timer_restart(pet_timer, kPetInterval);
    watch_start();

    // Counting from here keeps start-up out of the clients' ages.
    for (counted = hw::clock_served();;) {
        wait_and_pet(kPet | kSlept);
        const std::int32_t seconds = seconds_to_count();
        if (seconds == 0) continue;
        // Moves by whole seconds, so the fraction carries over: after 2.7 s the clients age by 2
        // and 0.7 s stay for the next round. The product is formed in 64 bits.
        counted += std::uint64_t{hw::kCountsPerSecond} * seconds;
        dog_count_down(seconds);
    }
}

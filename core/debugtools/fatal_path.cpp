#include "core/debugtools/fatal_path.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "core/debugtools/dog_hw.h"
#include "core/kernel/memory/memory.h"
#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"

namespace fatal_path {
namespace {

constexpr std::uint32_t kCountsPerMs = hw::kCountsPerSecond / 1000;
constexpr std::size_t kReasonSize = 80;
constexpr char kReentered[] = "ERR_FATAL reentrancy violation, remove cb until resolved";

bool entered = false;
const char* failed_thread;

// What reads the RAM afterwards does not see the caches.
void clean_caches() {
    kron_mem_cache_clean(&err_crash_record(), ~0u, CacheOperation::kCleanInvalidate, Cache::kData);
}

// ---- Told first

void tell_secure_world() {
    if (err_notices.secure_world != nullptr) err_notices.secure_world();
}

void interrupt_modem() {
    if (err_notices.modem_interrupt != nullptr) err_notices.modem_interrupt();
}

void write_shared_log() {
    const err_crash_record_type& record = err_crash_record();
    if (err_notices.shared_log == nullptr) return;
    err_notices.shared_log(failed_thread, record.thread, record.file,
                           static_cast<std::uint16_t>(record.line));
}

void write_failure_reason() {
    if (setup.failure_reason == nullptr) return;
    const err_crash_record_type& record = err_crash_record();
    std::snprintf(setup.failure_reason, kReasonSize, "%s:%u:", record.file, unsigned(record.line));
    const std::size_t used = std::strlen(setup.failure_reason);
    std::snprintf(setup.failure_reason + used, kReasonSize - used, record.site->format,
                  record.parameters[0], record.parameters[1], record.parameters[2]);
}

void write_modem_word() {
    if (err_notices.modem_word != nullptr) err_notices.modem_word();
}

constexpr err_crash_cb kFirst[] = {tell_secure_world, interrupt_modem, write_shared_log,
                                   write_failure_reason, write_modem_word};

// ---- Done last

void wait_for_modem() {
    if (err_notices.modem_is_ready == nullptr) return;
    for (int round = 0; round < 20 && !err_notices.modem_is_ready(); ++round) {
        dog_hw_pet_unlocked();
        hw::busy_wait(100 * kCountsPerMs);
    }
}

// The bite ends the image; the reset is for a processor whose watchdog does not answer.
[[noreturn]] void bite() {
    dog_hw_bite();
    hw::reset(hw::ResetReason::kWatchdog);
}

void reset_as_configured() {
    err_crash_record().final_action = counter();
    clean_caches();
    if (setup.action != kAsItIs && err_notices.download_cookie != nullptr) {
        err_notices.download_cookie(download_cookie(setup.action));
    }
    hw::busy_wait(50 * kCountsPerMs);
    bite();
}

constexpr err_crash_cb kLast[] = {wait_for_modem, clean_caches, reset_as_configured};

[[noreturn]] void halt() {
    clean_caches();
    if (!setup.ready) {
        interrupt_modem();
        write_modem_word();
    }
    bite();
}

}  // namespace

constinit Setup setup{};

std::uint64_t counter() { return setup.counter == nullptr ? 0 : setup.counter(); }

void stamp_layout(err_crash_record_type& record) {
    record.version = 1;
    record.version_minor = 1;
    record.version_layout = 1;
    record.descriptor = 2;
    record.cores = 1;
    record.descriptor_end = 4;
}

std::uint32_t download_cookie(Action action) {
    return action == kStayInDownload ? hw::kStayInDownload : 0;
}

void run(err_crash_record_type& record, const char* thread) {
    if (!setup.ready) {
        stamp_layout(record);
        halt();
    }
    if (std::exchange(entered, true)) {
        std::memcpy(record.reentrancy, kReentered, sizeof kReentered);
        halt();
    }
    failed_thread = thread;
    clean_caches();
    dog_hw_pet_unlocked();

    for (const err_crash_cb tell : kFirst) {
        record.current_callback = tell;
        clean_caches();
        tell();
    }
    for (err_crash_slot& slot : record.callbacks) {
        slot.reached = counter();
        if (slot.callback == nullptr) continue;
        dog_hw_pet_unlocked();
        record.current_callback = slot.callback;
        slot.started = 1;
        clean_caches();
        slot.callback();
    }
    record.callbacks_done = counter();
    dog_hw_pet_unlocked();
    for (const err_crash_cb step : kLast) {
        record.current_callback = step;
        step();
    }
    bite();  // the last step has done it
}

}  // namespace fatal_path

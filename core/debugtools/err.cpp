/*
 * Takes a fatal error from the failing line to the shared fatal path. It masks interrupts, fills
 * the crash record that is kept over a reset, logs the site and then hands the record on.
 * Callbacks and a clock can be registered beforehand; the callbacks lie in that same record. The
 * hardware's watchdog is petted on the way so that it does not cut this short.
 */
#include "core/debugtools/err.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <utility>

#include "core/debugtools/crash_record.h"
#include "core/debugtools/dog_hw.h"
#include "core/debugtools/fatal_path.h"
#include "platform/hw/register_context.h"
#include "platform/kernel/kernel.h"
#include "platform/log/log.h"

namespace {

// May be null, and the record's time of day is then left as it is.
std::uint64_t (*g_clock)() = nullptr;

template <std::size_t kSize>
void copy_text(char (&to)[kSize], const char* from) {
    // Cuts the text to kSize - 1 characters and ends it with a null. Going through "%s" keeps the
    // percent signs of a stored format from being interpreted.
    std::snprintf(to, kSize, "%s", from);
}

// A fault of the processor has stored its own registers already.
void save_registers(std::uint32_t (&words)[40], const void* stack, const void* return_address) {
    if (words[kCrashProgramCounter] != 0) return;
    const hw::Registers now = hw::read_registers();
    std::copy(std::begin(now.general), std::end(now.general), words);
    // These follow the copy so that they win over what it wrote: they describe err_fatal's frame
    // and its caller, not this helper. The program counter set below is not 0, so a second error
    // leaves the first one's registers alone.
    words[kCrashStackPointer] = err_word(stack);
    words[kCrashReturnAddress] = err_word(return_address);
    words[kCrashProgramCounter] = err_word(&save_registers);
    words[kCrashFlags] = now.flags;
}

const char* thread_name(const kernel::Thread* thread) {
    kernel::ThreadInfo info;
    if (thread == nullptr || kernel::thread_info(thread, &info) != kernel::kSuccess) return "none";
    return info.name;
}

void log_site(const err_fatal_rec& site, const std::uint32_t (&parameters)[3],
              const kernel::Thread* thread) {
    char text[160];
    // The three parameters are passed whatever the format uses; surplus ones are ignored, and a
    // long text is cut at 159 characters.
    std::snprintf(text, sizeof text, site.format, parameters[0], parameters[1], parameters[2]);
    log_line("fatal error: %s:%u: %s, thread %s", site.file, unsigned{site.line}, text,
             thread_name(thread));
}

void store_crash(err_crash_record_type& record, const err_fatal_rec& site,
                 const std::uint32_t (&parameters)[3], const kernel::Thread* thread) {
    // A clock that fails itself is not asked again.
    if (const auto now = std::exchange(g_clock, nullptr)) record.time_of_day = now();
    // A thread that is already recorded stays, while the line, file, format and parameters below
    // are overwritten.
    if (record.thread == 0) record.thread = err_word(thread);
    record.line = site.line;
    copy_text(record.file, site.file);
    copy_text(record.format, site.format);
    std::memcpy(record.parameters, parameters, sizeof parameters);
}

}  // namespace

// Initialised at compile time, so an error before the constructors run finds a valid, null
// `trace`.
constinit err_notices_type err_notices{};

void err_fatal(const err_fatal_rec& site, std::uint32_t p1, std::uint32_t p2, std::uint32_t p3) {
    kernel::interrupts(kernel::Posture::kMasked);
    err_log_disable();  // it keeps what led here, not what fails on the way down
    err_crash_record_type& record = err_crash_record();
    record.entered = fatal_path::counter();
    dog_hw_pet_unlocked();
    // The two builtins have to be evaluated here; inside save_registers they would describe the
    // wrong frame.
    save_registers(record.registers, __builtin_frame_address(0), __builtin_return_address(0));
    dog_hw_pet_unlocked();

    const std::uint32_t parameters[3] = {p1, p2, p3};
    const kernel::Thread* thread = kernel::current();
    // Set before the steps that could fail themselves: a site that is not null is what tells the
    // next image of a crash.
    record.site = &site;
    if (err_notices.trace != nullptr) err_notices.trace(site, parameters);
    // Stored before the text is formatted, so the record is filled even if logging fails.
    store_crash(record, site, parameters, thread);
    log_site(site, parameters, thread);
    fatal_path::run(record, thread_name(thread));
}

// Takes the first empty one of ten slots and returns 0 when they are full. The same callback given
// twice takes two slots. Fetching the record first clears out the earlier image's slots.
int err_crash_cb_register(err_crash_cb callback) {
    for (err_crash_slot& slot : err_crash_record().callbacks) {
        if (slot.callback != nullptr) continue;
        slot.callback = callback;
        return 1;
    }
    return 0;
}

// The clock serves one fatal error: store_crash removes it before calling it.
void err_set_clock(std::uint64_t (*now)()) { g_clock = now; }

#include "core/kernel/fault.h"

#include <algorithm>
#include <iterator>

#include "core/debugtools/crash_record.h"
#include "core/debugtools/err.h"
#include "core/kernel/threads.h"
#include "platform/log/log.h"

namespace {

[[maybe_unused]] void on_fault(const kernel::Fault& fault) {
    log_line("%s at 0x%08x, pc 0x%08x, sp 0x%08x", fault.what, fault.address, fault.pc, fault.sp);
    std::uint32_t(&registers)[40] = err_crash_record().registers;
    std::copy(std::begin(fault.registers), std::end(fault.registers), registers);
    registers[kCrashStackPointer] = fault.sp;
    registers[kCrashProgramCounter] = fault.pc;
    ERR_FATAL("exception", __LINE__, fault.address, fault.pc, fault.sp);
}

}  // namespace

void kron_catch_faults() {
#ifndef __SANITIZE_ADDRESS__
    kernel::fault_handler(on_fault);
#endif
}

void kron_abort_entry(const char* text) {
    kernel::interrupts(kernel::Posture::kMasked);
    // The text is the record's format, so it is what the crash record shows.
    const err_fatal_rec site{0, text, "kron_abort"};
    err_fatal(site, 0, 0, 0);
}

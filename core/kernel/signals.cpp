#include "core/kernel/signals.h"

#include "core/debugtools/err.h"
#include "core/kernel/results.h"
#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"

namespace {

kernel::GetOption get_option(std::uint32_t flags) {
    const bool clear = (flags & kSignalClear) != 0;
    if ((flags & kSignalAll) != 0) {
        return clear ? kernel::GetOption::kAllClear : kernel::GetOption::kAll;
    }
    return clear ? kernel::GetOption::kAnyClear : kernel::GetOption::kAny;
}

std::uint32_t address(const kron_signal_t* signal) {
    return reinterpret_cast<std::uint32_t>(signal);
}

int get(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags, std::uint32_t* bits,
        kernel::Ticks wait) {
    std::uint32_t satisfied = 0;
    const kernel::Status status =
        kernel::flags_get(&signal->flags, mask, get_option(flags), &satisfied, wait);
    if (status == kernel::kNoEvents) return kKronTimeout;
    if (status != kernel::kSuccess) return kKronKernelFailure;
    if (bits != nullptr) *bits = satisfied;
    return kKronOk;
}

}  // namespace

std::uint32_t kron_signal_init(kron_signal_t* signal) {
    if (signal == nullptr) return kernel::kNullArgument;
    return kernel::flags_create(&signal->flags, "kron_sig", sizeof signal->flags);
}

std::uint32_t kron_signal_destroy(kron_signal_t* signal) {
    return signal == nullptr ? kernel::kSuccess : kernel::flags_delete(&signal->flags);
}

std::uint32_t kron_signal_set(kron_signal_t* signal, std::uint32_t mask) {
    if (signal == nullptr) return kernel::kNullArgument;
    return kernel::flags_set(&signal->flags, mask, kernel::SetOption::kOr);
}

std::uint32_t kron_signal_clear(kron_signal_t* signal, std::uint32_t mask) {
    if (signal == nullptr) return kernel::kNullArgument;
    return kernel::flags_set(&signal->flags, ~mask, kernel::SetOption::kAnd);
}

std::uint32_t kron_signal_get(kron_signal_t* signal) {
    kernel::ObjectInfo info{};
    if (signal == nullptr || kernel::flags_info(&signal->flags, &info) != kernel::kSuccess)
        return 0;
    return info.value;
}

std::uint32_t kron_signal_wait(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags) {
    if (kron_interrupts_masked()) ERR_FATAL("kron_signal", 91, address(signal), mask, flags);
    if (kron_in_interrupt()) ERR_FATAL("kron_signal", 96, address(signal), mask, flags);
    std::uint32_t bits = 0;
    if (signal != nullptr) get(signal, mask, flags, &bits, kernel::kForever);
    return bits;
}

int kron_signal_wait_timed(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags,
                           std::uint32_t* bits, std::uint64_t timeout) {
    return kron_signal_wait_timed_ext(signal, mask, flags, bits, timeout, false);
}

int kron_signal_wait_timed_exact(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags,
                                 std::uint32_t* bits, std::uint64_t timeout) {
    return kron_signal_wait_timed_ext(signal, mask, flags, bits, timeout, true);
}

int kron_signal_wait_timed_ext(kron_signal_t* signal, std::uint32_t mask, std::uint32_t flags,
                               std::uint32_t* bits, std::uint64_t timeout, bool exact) {
    if (signal == nullptr) return kKronBadArgument;
    if (kron_interrupts_masked()) ERR_FATAL("kron_signal", 123, address(signal), mask, flags);
    if (kron_in_interrupt()) ERR_FATAL("kron_signal", 128, address(signal), mask, flags);
    return get(signal, mask, flags, bits, kron_timeout_to_ticks(timeout, exact));
}

// What the compiler's stack checks refer to. The loader draws the guard's value.
#include "keymaster/services/services.h"

KM_EXPORT std::uint32_t __stack_chk_guard;
KM_EXPORT const std::uint32_t __stack_guard_size;

std::uint32_t __stack_chk_guard = 0xDEADDEAD;
const std::uint32_t __stack_guard_size = sizeof __stack_chk_guard;

extern "C" [[noreturn]] void __stack_chk_fail_local() { vault_err_fatal(); }

// Where a module begins.
#include "m2m/sdk/library/module.h"
#include "platform/modules/services.h"

namespace {

modules::KernelCall call;

}  // namespace

extern "C" void module_start(const modules::StartRecord* record) {
    call = record->call;
    for (std::uint32_t i = 0; i < record->initialiser_count; ++i) record->initialisers[i]();
    module_main();
    asm volatile("");  // a call, not a jump: a debugger shows this frame
}

// A module ends with its memory: nothing is destroyed before.
extern "C" int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }
extern "C" [[gnu::visibility("hidden")]] void* __dso_handle;
void* __dso_handle;
extern "C" void __cxa_pure_virtual() { __builtin_trap(); }

namespace module {

std::uint32_t kernel_call(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2) {
    return call(id, p0, p1, p2);
}

void dispatch(std::uint32_t function, std::uint32_t a, std::uint32_t b, std::uint32_t c,
              std::uint32_t d, std::uint32_t e) {
    reinterpret_cast<void (*)(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                              std::uint32_t)>(function)(a, b, c, d, e);
}

}  // namespace module

// For tests of a block without a loaded module.
#pragma once

#include <tuple>
#include <utility>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/module_access.h"

namespace testing_dxi {

// Packs the arguments as a module's library does.
template <typename... Arguments>
std::int32_t request(kron_dxi_handler handler, std::uint32_t id, Arguments... arguments) {
    return std::apply([=](auto... words) { return handler(id, words...); },
                      dxi::to_words(arguments...));
}

// Every caller is this module, whose requests come back at `end_callers`.
inline struct {
    std::uint32_t module = 1;
    bool is_ending;
    void (*wake)(void* context);
    void* context;
} caller;

inline void pretend_module() {
    dxi_set_module_access({
        .caller = [] { return caller.module; },
        .is_ending = [] { return caller.is_ending; },
        .set_waker =
            [](void (*wake)(void*), void* context) {
                caller.wake = wake;
                caller.context = context;
            },
    });
}

inline void end_callers() {
    caller.is_ending = true;
    if (const auto wake = std::exchange(caller.wake, nullptr)) wake(caller.context);
}

}  // namespace testing_dxi

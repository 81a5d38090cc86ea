// For tests of everything above the kernel: runs code as a thread of a fresh kernel.
#pragma once

#include <functional>

#include "core/kernel/threads.h"

namespace testing_kernel {

// Starts the Kron layer on virtual time, runs `body` in a thread of that priority and returns when
// it has ended. Once a process, hence once a test; an `EXPECT_EXIT(run(...), ...)` has a process of
// its own and stands in front of the test's other run. Deferred work (`dsr_`) is served as in the
// image.
void run(std::function<void()> body, std::uint16_t priority = 100);

// Inside `run`: another thread, with a small stack of its own.
kron_thread_t spawn(const char* name, std::uint16_t priority, std::function<void()> body);

// Inside `run`: sleeps that long in virtual time.
void sleep_ms(std::uint32_t ms);

}  // namespace testing_kernel

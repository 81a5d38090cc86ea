#include "core/kernel/module/module.h"

#include <gtest/gtest.h>

#include "core/kernel/module/testing.h"
#include "core/memory/heap.h"
#include "core/memory/reserve.h"

namespace {

// As with the copy of a large buffer, which a request keeps while it waits.
TEST(Module, ItsRequestsLeaveTheFirmwareMemory) {
    testing_kernel::run([] {
        testing_module::start({});
        testing_module::Guest guest;
        guest.run([] {
            for (std::size_t size = heap::record().usable; size > heap::kSmall; size /= 2) {
                while (heap::malloc(size) != nullptr) continue;
            }
            EXPECT_NE(heap::malloc(heap::kSmall), nullptr);
            while (heap::malloc_data(16) != nullptr) continue;
        });
        EXPECT_NE(heap::malloc(heap::kReserve / 2), nullptr);
    });
}

// However many of its threads are in requests that do not come back.
TEST(Module, LetsItsStopReturnInTwoSeconds) {
    testing_kernel::run([] {
        testing_module::start({});
        testing_module::Guest guest;
        const auto hang = [] { kernel::thread_sleep(1000); };
        guest.on_call = hang;
        guest.run([&] {
            const std::uint32_t routine = kron_module_callable({guest.memory->routine, 0, nullptr});
            ASSERT_NE(routine, 0u);
            reinterpret_cast<void (*)(int, int, int, int, int)>(routine)(0, 0, 0, 0, 0);
        });
        guest.begin(hang);
        int refused = 0;
        const auto ask = [&] {
            refused += !modules::call(guest.id(), guest.memory->routine, {}, nullptr);
        };
        for (int i = 0; i < 2; ++i) testing_kernel::spawn("waits for it", 100, ask);
        testing_kernel::sleep_ms(100);
        ASSERT_EQ(guest.calls.size(), 1u);
        const kernel::Ticks start = kernel::tick_get();
        guest.stop();
        EXPECT_LT(kernel::tick_get() - start, 250u);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(refused, 2) << "whoever waits for it is let go";
        testing_kernel::sleep_ms(10'000);
        guest.on_call = nullptr;
        guest.start();
        EXPECT_EQ(guest.calls.size(), 1u);
    });
}

}  // namespace

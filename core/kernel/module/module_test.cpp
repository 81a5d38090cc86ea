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
        });
        EXPECT_NE(heap::malloc(heap::kReserve / 2), nullptr);
    });
}

}  // namespace

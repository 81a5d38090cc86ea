// Requests in a module's own thread, and what is left of them when it ends.
#include <gtest/gtest.h>

#include <vector>

#include "core/kernel/module/testing.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/rm/testing.h"

namespace {

constexpr std::uint32_t kFamily = M2MB_FAMILY_GPIO;

struct Module : testing_module::Guest {
    void join() {
        client = 1;
        const std::uint16_t size = sizeof size;
        send(M2MB_FAMILY_RM, M2MB_RM_REGISTER, put(size));
        client = response->word;
    }
    std::int32_t send(std::uint32_t family, std::uint32_t subfunction, void* request) {
        std::int32_t result = 0;
        run([&] { result = request_of(family, subfunction, request); });
        return result;
    }
    std::int32_t request_of(std::uint32_t family, std::uint32_t subfunction, void* request) {
        M2MB_RESPONSE_T empty{};
        empty.size = sizeof empty;
        response = put(empty);
        m2mb_data record{};
        record.size = sizeof record;
        record.client = client;
        record.target = client == 1 ? 3 : 0;
        record.family = static_cast<std::uint16_t>(family);
        record.subfunction = static_cast<std::uint16_t>(subfunction);
        record.request = request;
        record.response = response;
        return m2mb_rm_entry(M2MB_REQUEST, 0, dxi::to_word(put(record)));
    }

    std::uint32_t client = 1;
    M2MB_RESPONSE_T* response = nullptr;
};

// ---- A family that a client of the firmware provides

constexpr std::int32_t kProvided = 6;
std::vector<std::uint32_t> asked;  // families; M2MB_FAMILY_RM: for the id of a new client
std::uint32_t slow_ms;

std::uint32_t provide(std::uint32_t, M2MB_RM_RECEIVER_T*, m2mb_data* record) {
    asked.push_back(record->family);
    testing_kernel::sleep_ms(slow_ms);
    return record->family == M2MB_FAMILY_RM ? 0 : kProvided;
}

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        testing_module::start({});
        m2mb_os_init();
        m2mb_rm_start();
        static M2MB_RM_RECEIVER_T::Ends ends{nullptr, provide};
        static testing_rm::Client provider = testing_rm::new_client();
        provider.receiver.delivery = M2MB_DELIVERY_CALL;
        provider.receiver.ends = &ends;
        M2MB_RM_PROVIDE_T wanted{sizeof wanted, kFamily};
        provider.ask(M2MB_FAMILY_RM, M2MB_RM_PROVIDE, wanted);
        provider.send(kFamily, 0, nullptr, nullptr);
        body();
    });
}

TEST(ModuleRequests, LeaveTheFirmwareItsReserveOnTheirWayToAProvider) {
    run([] {
        constexpr std::uint16_t kSize = 3000;
        Module module;
        module.join();
        std::memcpy(module.memory->buffer, &kSize, sizeof kSize);
        EXPECT_EQ(module.send(kFamily, 0, module.memory->buffer), kProvided);

        // Enough for the firmware's own copy, but not for the provider's.
        std::uint32_t free = 0;
        m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &free);
        ASSERT_NE(m2mb_os_malloc(free - os::heap_reserve - 8000), nullptr);
        EXPECT_EQ(module.send(kFamily, 0, module.memory->buffer), M2MB_REQIND_FAILED);
    });
}

TEST(ModuleRequests, ThatEndWithTheirModuleLeaveNoIdForTheNextOne) {
    run([] {
        Module module;
        module.join();
        M2MB_REQUEST_T* request = module.put(M2MB_REQUEST_T{sizeof *request, 0, 1});
        slow_ms = 100;
        module.begin([&] { module.request_of(kFamily, 0, request); });
        testing_kernel::sleep_ms(50);
        const std::uint32_t client = module.client;
        module.stop();
        module.start();
        module.join();
        ASSERT_EQ(module.client, client) << "at the same address";
        asked.clear();
        EXPECT_EQ(module.send(kFamily, 0, module.put(M2MB_REQUEST_T{8, 0, 1})), kProvided);
        EXPECT_EQ(asked, (std::vector<std::uint32_t>{M2MB_FAMILY_RM, kFamily}));
    });
}

}  // namespace

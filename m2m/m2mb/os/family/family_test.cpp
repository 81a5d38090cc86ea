#include "m2m/m2mb/os/family/family.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <vector>

#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/hw/clock.h"

namespace {

using testing_rm::Client;

void run(const std::function<void()>& body) {
    testing_m2mb::run({.starts = {m2mb_os_register, m2mb_hwTmr_register}}, body);
}

TEST(OsOfModules, TellsTickAndMemory) {
    run([] {
        Client client = testing_rm::new_client();
        std::uint16_t size = sizeof size;
        M2MB_RESPONSE_T response{};
        response.size = 12;
        EXPECT_EQ(client.send(M2MB_FAMILY_OS, 0x106, &size, &response), 0);
        EXPECT_EQ(response.word, 0x4122F5C3u) << "10.185 as 32 bits";

        std::uint32_t total = 0, available = 0;
        std::array<std::uint32_t, 3> request{12, 0, reinterpret_cast<std::uint32_t>(&available)};
        response.word = 99;
        EXPECT_EQ(client.send(M2MB_FAMILY_OS, 0x11A, request.data(), &response), 0);
        EXPECT_EQ(response.word, 99u) << "an address is missing";
        request[1] = reinterpret_cast<std::uint32_t>(&total);
        EXPECT_EQ(client.send(M2MB_FAMILY_OS, 0x11A, request.data(), &response), 0);
        EXPECT_EQ(response.word, 0u);
        EXPECT_GT(total, available);

        for (const std::uint32_t other : {0x0FF, 0x100, 0x11B, 0x205, 0x800}) {
            EXPECT_EQ(client.send(M2MB_FAMILY_OS, other, request.data(), &response), 2) << other;
        }
    });
}

std::uint32_t expiries;

std::uint32_t take(std::uint32_t, M2MB_RM_RECEIVER_T*, m2mb_data*) {
    ++expiries;
    return 0;
}

TEST(TimersOfModules, AnswerEachStep) {
    run([] {
        M2MB_RM_RECEIVER_T::Ends ends{nullptr, take};
        Client client = testing_rm::new_client();
        client.receiver.delivery = M2MB_DELIVERY_CALL;
        client.receiver.ends = &ends;
        M2MB_HWTMR_T timer{};
        timer.auto_start = 1;  // counts only when the request leaves it to the record
        const auto handle = reinterpret_cast<std::uint32_t>(&timer);
        const struct {
            std::uint32_t subfunction;
            std::array<std::uint32_t, 6> request;
            std::uint32_t result, expiries;
        } steps[] = {
            {2, {8, handle}, 2, 0},                      // there is none yet
            {0, {24, handle, 0, 1, 0, 0}, 23, 0},        // no period
            {0, {24, handle, 50, 1, 0, 7}, 0, 0},        // the upper word does not count
            {3, {8, handle}, 27, 0},                     // not started
            {4, {24, handle, 4, 1}, 14, 0},              // a selector of another kind
            {2, {8, handle}, 0, 1},                      // once
            {3, {8, handle}, 28, 1},                     // it has expired
            {4, {24, handle, 9, 1}, 0, 1},               // restarts
            {4, {24, handle, 8, 35'000}, 0, 1},          // every 35 ms
            {2, {8, handle}, 0, 3},                      // and again
            {4, {24, handle, 8, 50'000}, 12, 6},         // not while it runs
            {4, {24, handle, 9, 0}, 9, 9},               // nor this
            {1, {8, handle}, 0, 9},                      // ends it
            {0, {24, handle, 70'000, 0, 0, 0}, 0, 10},   // starts at once
            {0, {24, handle, 70'000, 1, 0x100}, 3, 10},  // the record is in use
        };
        for (const auto& step : steps) {
            auto request = step.request;
            M2MB_RESPONSE_T response{};
            response.size = 12;
            EXPECT_EQ(client.send(M2MB_FAMILY_HWTMR, step.subfunction, request.data(), &response),
                      0);
            EXPECT_EQ(response.word, step.result) << &step - steps;
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(expiries, step.expiries) << &step - steps;
        }
        EXPECT_EQ(client.send(M2MB_FAMILY_HWTMR, 6, nullptr, nullptr), 2);
    });
}

TEST(TimersOfModules, AreNoFasterThanTheirModuleBears) {
    run([] {
        static constexpr auto slowly = [](std::uint32_t, M2MB_RM_RECEIVER_T*,
                                          m2mb_data*) -> std::uint32_t {
            testing_kernel::sleep_ms(50);
            return 0;
        };
        M2MB_RM_RECEIVER_T::Ends ends{nullptr, slowly};
        Client client = testing_rm::new_client();
        client.receiver.delivery = M2MB_DELIVERY_CALL;
        client.receiver.ends = &ends;
        M2MB_HWTMR_T timer{};
        const auto handle = reinterpret_cast<std::uint32_t>(&timer);
        std::array<std::uint32_t, 6> request{24, handle, 100, 1, 0x101};  // again and again
        M2MB_RESPONSE_T response{};
        response.size = 12;
        EXPECT_EQ(client.send(M2MB_FAMILY_HWTMR, 0, request.data(), &response), 0);
        EXPECT_EQ(response.word, 0u);
        const std::uint32_t before = hw::clock_waits();
        testing_kernel::sleep_ms(1000);
        EXPECT_LT(hw::clock_waits() - before, 3000u) << "10,000 expiries would be due";
    });
}

std::vector<std::uint32_t> counts;  // that the module tells

void keep_counts() {
    modules::set_request_hook(
        [](std::uint32_t index, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2) {
            if (index != 0) return dxi_module_request_hook(index, p0, p1, p2);
            counts.push_back(p0);
            return 0;
        });
}

TEST(TimersOfModules, WorkAsSoonAsTheFirmwareHasRoom) {
    run([] {
        keep_counts();
        void* others = m2mb_os_malloc(os::heap_free() - os::heap_reserve);
        const testing_m2mb::Module module(RESTARTED_IMAGE);
        testing_kernel::sleep_ms(15);
        m2mb_os_free(others);
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ(counts.front(), 1u);
    });
}

TEST(TimersOfModules, AreSilentAfterAStopOrANewStart) {
    run([] {
        keep_counts();
        const testing_m2mb::Module module(RESTARTED_IMAGE);
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ(counts, (std::vector<std::uint32_t>{1, 0, 0}));
    });
}

bool had_its_memory;

int compute(rm::Call& call, const M2MB_HWTMR_INIT_T& request) {
    testing_kernel::sleep_ms(10'000);
    had_its_memory = call.may_write(rm::from_word<void*>(request.timer), sizeof(M2MB_HWTMR_T));
    return M2MB_HWTMR_FAILED;
}

constexpr rm::Operation kSlowOperations[] = {rm::operation<compute>(M2MB_HWTMR_INIT)};
constexpr rm::Family kSlowTimers = {.id = M2MB_FAMILY_HWTMR,
                                    .operations = kSlowOperations,
                                    .response_size = 12,
                                    .runs = rm::Runs::kOnWorker};

TEST(WorkForAModule, IsOverBeforeTheModuleGoesAndHoldsUpNobody) {
    run([] {
        rm::serve<kSlowTimers>();
        modules::set_request_hook(dxi_module_request_hook);
        testing_m2mb::Module module(RESTARTED_IMAGE);
        testing_kernel::sleep_ms(100);
        const std::uint32_t start = m2mb_os_getSysTicks();
        EXPECT_EQ(kernel::kNotDone, modules::stop(module.instance));
        EXPECT_LT(m2mb_os_getSysTicks() - start, 300u);
        testing_kernel::sleep_ms(9000);
        EXPECT_TRUE(had_its_memory);
    });
}

}  // namespace

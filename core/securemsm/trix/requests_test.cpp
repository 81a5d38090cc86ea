#include "core/securemsm/trix/requests.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "core/kernel/memory/memory.h"
#include "core/kernel/module/module.h"
#include "core/securemsm/listeners/testing.h"
#include "core/securemsm/objects/testing.h"
#include "core/securemsm/random/random.h"
#include "core/securemsm/trix/testing/secure_client.h"
#include "core/storage/efs/efs.h"
#include "platform/hw/clock.h"

namespace {

using secure_client::Memory;
using testing_kernel::sleep_ms;
using testing_objects::entries;
using testing_secure::Probe;

std::function<void(Memory&)> g_body;
bool g_returned;

std::int32_t take_over(const dxi::Request& request) {
    Memory& memory = *reinterpret_cast<Memory*>(request.words[0]);
    EXPECT_EQ(memory.opened, 0);
    std::exchange(g_body, nullptr)(memory);
    g_returned = true;
    return 0;
}

void run(const std::function<void(const Probe&)>& body) {
    testing_secure::run({"probe.mbn"}, [&] {
        const kron_dxi_block blocks[] = {
            {dxi::kSecureObjectIds, dxi_trix_request}, {dxi::kPwmIds, dxi::handler<take_over>}, {}};
        kron_dxi_init(blocks);
        modules::set_request_hook(kron_dxi_dispatch);
        kron_txm_module_manager();
        const std::string image =
            (std::ostringstream() << std::ifstream(SECURE_CLIENT_IMAGE).rdbuf()).str();
        efs_put("/client", image.data(), image.size(), kEfsCreate, 0644);
        body(Probe());
    });
}

// Returns when the module's thread has reached `body`.
void start(modules::Instance& module, std::function<void(Memory&)> body) {
    g_body = std::move(body);
    g_returned = false;
    ASSERT_EQ(modules::load(module, "client", "/client"), kernel::kSuccess);
    ASSERT_EQ(modules::start(module), kernel::kSuccess);
    while (g_body) sleep_ms(10);
}

void run_to_end(modules::Instance& module, std::function<void(Memory&)> body) {
    start(module, std::move(body));
    while (!g_returned) sleep_ms(10);
}

template <typename First, typename Second = int>
int request(std::uint32_t id, First first, Second second = 0) {
    return kron_dxi_dispatch(id - 0x10000, dxi::to_word(first), dxi::to_word(second), kDxiNoWords);
}

// With the arguments that stand in the module's memory.
int invoke(Memory& m, std::int32_t id, std::uint32_t op, trix_counts counts) {
    m.request = {.op = op, .counts = counts, .result = 99, .args = m.args};
    return request(0x10485, id, &m.request);
}

TEST(SecureRequests, AModuleInvokesItsOwnObjectsUnderItsOwnUid) {
    run([](const Probe& probe) {
        modules::Instance module{};
        run_to_end(module, [&](Memory& m) {
            EXPECT_TRUE(m.opener >= 100 && m.service > m.opener && m.service <= 163);
            m.args[0].b = {m.words, sizeof m.words};
            ASSERT_EQ(invoke(m, m.service, probe::kWhoAsks, 0x10), 0);
            EXPECT_EQ(m.request.result, 0);
            EXPECT_EQ(std::string(static_cast<char*>(m.args[0].b.addr), m.args[0].b.size),
                      std::string("\xA1\x00\x44\x0D\x50\x00\x00", 7));

            EXPECT_EQ(probe.invoke(probe::kCount), 2) << "firmware code in the module's thread";
            EXPECT_EQ(request(0x10486, m.service), 0);
            EXPECT_EQ(probe.invoke(probe::kCount), 1);
            EXPECT_EQ(invoke(m, m.service, probe::kWhoAsks, 0x10), -4);
        });
    });
}

TEST(SecureRequests, WhatIsNotTheModulesOwnIsRefused) {
    run([](const Probe&) {
        modules::Instance first{}, second{};
        static Memory* other;
        run_to_end(first, [](Memory& m) { other = &m; });
        run_to_end(second, [](Memory& m) {
            for (std::int32_t id = 99; id < m.opener; ++id) {
                m.args[0].id = m.service;
                EXPECT_EQ(invoke(m, id, probe::kIsOwn, 0x100), -4) << id;
                m.args[0].id = id;
                EXPECT_EQ(invoke(m, m.service, probe::kIsOwn, 0x100), 46) << id;
                EXPECT_EQ(request(0x10486, id), 1) << id;
            }

            static Memory firmware;
            for (void* foreign : std::initializer_list<void*>{nullptr, &firmware, other,
                                                              reinterpret_cast<void*>(0x1000)}) {
                EXPECT_EQ(request(0x10484, foreign), -4);
                EXPECT_EQ(request(0x10485, m.service, foreign), -4);
                m.args[0].b = {foreign, 4};
                EXPECT_EQ(invoke(m, m.service, probe::kNothing, 0x01), -4);
                EXPECT_EQ(invoke(m, m.service, probe::kNothing, 0x10), -4);
                m.request.args = static_cast<trix_driver_arg*>(foreign);
                EXPECT_EQ(request(0x10485, m.service, &m.request), -4);
            }
            for (const std::uint32_t size : {0u, 0x1000'0000u, ~0u}) {
                m.args[0].b = {m.words, size};
                EXPECT_EQ(invoke(m, m.service, probe::kNothing, 0x01), -4) << size;
            }
            m.args[0].b = {m.words, 4};
            EXPECT_EQ(invoke(m, m.service, 0xFFFE, 0x01), -98);
            EXPECT_EQ(invoke(m, m.service, 0x1FFFF, 0x01), -98);
            EXPECT_EQ(invoke(m, m.service, probe::kNothing, 0x01), 0);
            m.request.argsize = 16;
            EXPECT_EQ(request(0x10485, m.service, &m.request), -4);
            for (const std::uint32_t id : {0x10483, 0x10487, 0x1048C})
                EXPECT_EQ(request(id, 0), -4);
        });
    });
}

TEST(SecureRequests, AGreedyModuleLeavesRoomAndAllItsObjectsGoWithIt) {
    run([](const Probe& probe) {
        const int before = entries();
        modules::Instance module{};
        run_to_end(module, [](Memory& m) {
            while (invoke(m, m.service, probe::kCopy, 0x1000) == 0) continue;
            EXPECT_EQ(request(0x10484, &m.opener), 43);
        });
        EXPECT_EQ(entries(), before + 12);
        EXPECT_EQ(probe.invoke(probe::kCount), 12);
        EXPECT_TRUE(trix::Ref(client_env_get()));

        modules::stop(module);
        EXPECT_EQ(entries(), before);
        EXPECT_EQ(probe.invoke(probe::kCount), 1);
    });
}

TEST(SecureRequests, AModuleThatIsStoppedInALongCallLeavesNothingBehind) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([](const Probe& probe) {
        kron_mem_pool_t driver_pool;
        kron_mem_pool_attach("VAULTCOM_POOL", &driver_pool);
        const auto state = [&] {
            return std::tuple(entries(), kron_mem_pool_free(DEFAULT_PHYSPOOL),
                              kron_mem_pool_free(driver_pool),
                              testing_clock_vote::clocks_enabled());
        };
        secure_random_u32();
        const auto before = state();

        modules::Instance module{};
        start(module, [](Memory& m) {
            m.words[0] = 3000;
            m.args[0].b = {m.words, 4};
            EXPECT_EQ(invoke(m, m.service, probe::kCompute, 0x01), -1);
        });
        bool lazy_ran = false;
        testing_kernel::spawn("lazy", 250, [&] { lazy_ran = true; });
        sleep_ms(100);
        EXPECT_TRUE(lazy_ran);
        EXPECT_EQ(modules::unload(module), kernel::kSuccess);
        EXPECT_EQ(entries(), std::get<0>(before));
        EXPECT_EQ(testing_clock_vote::clocks_enabled(), 3) << "it still computes";

        EXPECT_EQ(probe.invoke_with(probe::kAnswer, 77), 77);
        for (int i = 0; i < 1000 && state() != before; ++i) sleep_ms(10);
        EXPECT_EQ(state(), before);
        for (int i = 0; i < 1000 && probe.invoke(probe::kCount) != 1; ++i) sleep_ms(10);
        EXPECT_EQ(probe.invoke(probe::kCount), 1);
    });
}

}  // namespace

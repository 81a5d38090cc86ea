#include "core/securemsm/vaultcom/vaultcom.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/securemsm/listeners/testing.h"
#include "core/securemsm/objects/testing.h"
#include "core/securemsm/random/random.h"
#include "core/securemsm/vaultcom/driver.h"
#include "core/storage/efs/efs.h"
#include "platform/secure/monitor/testing.h"

namespace {

using Ids = std::vector<std::uint32_t>;
using Message = std::array<std::uint8_t, 4>;
using testing_kernel::sleep_ms;
using testing_kernel::spawn;
using testing_objects::entries;
using testing_secure::Probe;

constexpr std::uint32_t kListener = 77;

void run(const std::function<void()>& body) { testing_secure::run({"probe.mbn"}, body); }

VaultCom_handle* listen() {
    VaultCom_handle* handle = nullptr;
    EXPECT_EQ(VaultCom_register_listener(&handle, kListener, 16, 0), 0);
    return handle;
}

// In a thread of its own; `results` gets the invocation's, then the response's first byte.
void ask(const Probe& probe, std::vector<int>* results) {
    spawn("asker", 90, [&probe, results] {
        Message response{};
        const int result = probe.ask({kListener, -33}, Message{1, 2, 3, 4}, response);
        results->insert(results->end(), {result, response[0]});
    });
}

TEST(VaultCom, StartsInOrder) {
    Ids ids;
    testing_monitor::record(&ids);
    run([&] {
        ids.resize(7);
        EXPECT_EQ(ids, (Ids{0x82000601, 0x02000603, 0x32000105, 0x32000106, 0x32000107, 0x32000206,
                            0x32000206}));
        vaultcom::scm_resp response;
        EXPECT_EQ(vaultcom::send({6}, &response), -124);
        EXPECT_EQ(vaultcom::vaultcom_scm_send(6, 4, {10}, &response), -124);
    });
}

TEST(VaultCom, ARefusedRegionEndsTheStart) {
    testing_clock_vote::run([] {
        secure::script_monitor([](const secure::Call& call) -> std::optional<secure::Scripted> {
            if (call.id != 0x32000105) return std::nullopt;
            EXPECT_EQ(Ids(call.args.begin(), call.args.begin() + 2), (Ids{0x81D42000, 0xE0000}));
            return secure::Scripted{0, {1}};
        });
        EXPECT_EQ(vaultcom_init(), -124);
        EXPECT_EQ(vaultcom_ioctl(kVaultcomOpen, 0, nullptr), -124);
        EXPECT_EQ(testing_clock_vote::clocks_enabled(), 0);
    });
}

TEST(VaultCom, AnOlderWorldGetsTheOlderRegistrationAndNoSmallListenerForWholeFiles) {
    testing_clock_vote::run([] {
        Ids ids;
        secure::script_monitor([&](const secure::Call& call) -> std::optional<secure::Scripted> {
            ids.push_back(call.id);
            if (call.id == 0x02000603) return secure::Scripted{0, {0x1400FFF}};
            return call.id == 0x32000206 ? std::optional(secure::Scripted{-1}) : std::nullopt;
        });
        EXPECT_EQ(vaultcom_init(), -1);
        EXPECT_EQ(Ids(ids.end() - 3, ids.end()), (Ids{0x32000206, 0x32000201, 0x32000202}));
        EXPECT_EQ(entries(), 0);
        vaultcom::scm_resp response;
        vaultcom::send({26, 1}, &response);
        EXPECT_EQ(ids.back(), 0x32000204u);
    });
}

TEST(VaultCom, WhileOneInvocationWaitsASecondOneIsBlockedAndADrawGoesThrough) {
    run([] {
        const Probe probe;
        VaultCom_handle* handle = listen();
        std::vector<int> results;
        ask(probe, &results);
        Message request;
        ASSERT_EQ(VaultCom_rcv_req(handle, request.data(), 4), 0);
        EXPECT_EQ(request, (Message{1, 2, 3, 4}));

        spawn("second", 80, [&] { results.push_back(probe.invoke_with(probe::kAnswer, 5)); });
        sleep_ms(1000);
        EXPECT_EQ(ssl_tz_prng_get(4, request.data()), 0);
        std::uint8_t response[17] = {9};
        vaultcom_buffer_req too_long{response, handle->memory, 17};
        EXPECT_EQ(vaultcom_ioctl(kVaultcomSendResponse, handle->client, &too_long), -128);
        EXPECT_EQ(VaultCom_send_resp(handle, response, 17), -1);
        sleep_ms(1000);
        EXPECT_TRUE(results.empty());

        EXPECT_EQ(VaultCom_send_resp(handle, response, 16), 0);
        sleep_ms(100);
        std::ranges::sort(results);
        EXPECT_EQ(results, (std::vector{-33, 5, 9}));
    });
}

TEST(VaultCom, AListenerThatIsMissingOrVanishesFailsTheCallAndFreesTheApplication) {
    run([] {
        const Probe probe;
        const int before = entries();
        std::vector<int> results;
        ask(probe, &results);
        sleep_ms(100);

        VaultCom_handle* handle = listen();
        ask(probe, &results);
        sleep_ms(100);
        EXPECT_EQ(VaultCom_unregister_listener(handle), 0);
        sleep_ms(100);
        EXPECT_EQ(results, (std::vector{-124, 0, -812, 0}));
        EXPECT_EQ(probe.invoke(probe::kNothing), 0);
        EXPECT_EQ(entries(), before);
    });
}

TEST(VaultCom, AListenerIsRegisteredOnceAndItsReceiverEndsWithIt) {
    run([] {
        VaultCom_handle* handle = listen();
        const int before = entries();
        VaultCom_handle* second = nullptr;
        EXPECT_EQ(VaultCom_register_listener(&second, kListener, 16, 0), -2);
        EXPECT_EQ(VaultCom_register_listener(&handle, kListener + 1, 16, 0), -1);
        EXPECT_EQ(entries(), before);

        std::uint8_t request[17];
        EXPECT_EQ(VaultCom_rcv_req(handle, request, 17), -128);
        int received = 0;
        spawn("receiver", 90, [&] { received = VaultCom_rcv_req(handle, request, 16); });
        EXPECT_EQ(vaultcom_ioctl(kVaultcomUnregisterListener, handle->client, nullptr), 0);
        sleep_ms(10);
        EXPECT_EQ(received, -812);
        EXPECT_EQ(VaultCom_rcv_req(handle, request, 16), -812);

        EXPECT_EQ(vaultcom_ioctl(kVaultcomClose, listen()->client, nullptr), 0);
        listen();
    });
}

TEST(VaultCom, AnApplicationIsUnloadedWithItsLastClient) {
    run([] {
        const int before = entries();
        VaultCom_handle *first, *second;
        ASSERT_EQ(dxi_VaultCom_start_app(&first, "/firmware/image", "probe", 0), 0);
        ASSERT_EQ(dxi_VaultCom_start_app(&second, "/nowhere", "probe", 0), 0);
        EXPECT_EQ(entries(), before + 2);
        const trix::Ref opener(client_env_get());
        EXPECT_TRUE(trix::Ref(client_env_open(opener.get(), probe::kService)));
        vaultcom_load_app_req again{0, 0, 0, "probe", 0, 0};
        EXPECT_EQ(vaultcom_ioctl(kVaultcomLoadApp, second->client, &again), 0);
        vaultcom_query_app_req query{"probe", 0, 0};
        EXPECT_EQ(vaultcom_ioctl(kVaultcomQueryApp, second->client, &query), -806);
        EXPECT_EQ(query.app_id, again.app_id);

        Ids ids;
        testing_monitor::record(&ids);
        EXPECT_EQ(vaultcom_ioctl(kVaultcomUnloadApp, first->client, nullptr), 0);
        EXPECT_EQ(vaultcom_ioctl(kVaultcomUnloadApp, first->client, nullptr), -124);
        EXPECT_EQ(ids, Ids{});
        EXPECT_EQ(vaultcom_ioctl(kVaultcomClose, second->client, nullptr), 0);
        EXPECT_EQ(ids, Ids{0x32000102});
        EXPECT_FALSE(trix::Ref(client_env_open(opener.get(), probe::kService)));
        secure::script_monitor(nullptr);
    });
}

TEST(VaultCom, AnApplicationWhoseStartIsBlockedGoesOnLater) {
    run([] {
        secure::script_monitor([](const secure::Call& call) -> std::optional<secure::Scripted> {
            if (call.id == 0x32000101) return secure::Scripted{0, {2, 5, 10}};
            if (call.id != 0x32000207) return std::nullopt;
            EXPECT_EQ(call.args[0], 5u);
            return secure::Scripted{0, {0, 0xEE01, 44}};
        });
        VaultCom_handle* handle = nullptr;
        EXPECT_EQ(dxi_VaultCom_start_app(&handle, "/firmware/image", "probe", 0), 0);
        secure::script_monitor(nullptr);
    });
}

TEST(VaultCom, AnApplicationThatDoesNotStartLeavesNothingBehind) {
    run([] {
        efs_put("/firmware/image/forged.mbn", "\177ELF", 4, kEfsCreate, 0644);
        const int before = entries();
        const std::uint32_t pool = kron_mem_pool_free(DEFAULT_PHYSPOOL);
        for (const char* name : {"missing", "forged", "tabase"}) {
            VaultCom_handle* handle = nullptr;
            EXPECT_EQ(dxi_VaultCom_start_app(&handle, "/firmware/image", name, 0), -14) << name;
        }
        EXPECT_EQ(entries(), before);
        EXPECT_EQ(kron_mem_pool_free(DEFAULT_PHYSPOOL), pool);
        EXPECT_EQ(testing_clock_vote::clocks_enabled(), 0);
    });
}

TEST(VaultCom, RequestsMustFitTheirObject) {
    run([] {
        const int client = vaultcom_ioctl(kVaultcomOpen, 0, nullptr);
        vaultcom_allocate_req wanted{2 << 20, 4096, 1};
        EXPECT_EQ(vaultcom_ioctl(kVaultcomAllocate, 0, &wanted), -128);
        wanted = {100, 4096, 2};
        EXPECT_EQ(vaultcom_ioctl(kVaultcomAllocate, 0, &wanted), -124);
        wanted.pool = 1;
        const int memory = vaultcom_ioctl(kVaultcomAllocate, 0, &wanted);
        vaultcom_read_file_req beyond{0, 1, 50, 51, 0};

        const struct {
            std::uint32_t request;
            int id;
            void* record;
            int result;
        } cases[] = {
            {kVaultcomUnloadApp, client, nullptr, -124},
            {kVaultcomReceive, client, &wanted, -124},
            {kVaultcomReadFile, client, &beyond, -4},
            {kVaultcomFree, client, nullptr, -4},
            {kVaultcomGetVersion, client, nullptr, -2},
            {kVaultcomGetVersion, client, reinterpret_cast<void*>(0x1000), -9},
            {kVaultcomQueryApp, client, nullptr, -101},
            {kVaultcomGetVersion, memory, &wanted, -4},
            {kVaultcomReadFile, memory, &beyond, -128},
            {kVaultcomGetVersion, 163, &wanted, -4},
            {kVaultcomFree, memory, nullptr, 0},
        };
        for (const auto& c : cases) {
            EXPECT_EQ(vaultcom_ioctl(c.request, c.id, c.record), c.result) << &c - cases;
        }
    });
}

}  // namespace

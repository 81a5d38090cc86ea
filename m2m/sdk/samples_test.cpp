#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "m2m/at/base/base.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/ati/family/family.h"
#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/fs/family/family.h"
#include "m2m/m2mb/gnss/family/records.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/uart/family/family.h"
#include "m2m/sdk/testing/lines.h"
#include "platform/modules/modules.h"

namespace {

using testing_atp::host;
using testing_module::lines;

void run(
    const std::function<void()>& body, const std::function<void()>& before = [] {}) {
    const auto start_commands = [&](M2MB_ATP_T* parser) {
        m2mb_ati_start();
        app_init_atbase(parser);
        app_init_atplus(parser);
        testing_module::keep_lines();
        host.talk("ATE0\r");
        body();
    };
    testing_atp::run(
        start_commands,
        {before, m2mb_fs_register, m2mb_os_register, m2mb_hwTmr_register, m2mb_trace_register,
         m2mb_ati_register, m2mb_uart_register, m2mb_atp_register_family, m2mb_trace_enableAll});
}

using Sample = testing_m2mb::Module;

TEST(Samples, HelloAnswersItsCommand) {
    run([] {
        {
            const Sample hello(HELLO_IMAGE);
            testing_kernel::sleep_ms(100);
            for (int i = 0; i < 2; ++i) {
                EXPECT_EQ(host.talk("AT#HELLO=1,\"a,b\"\r"), "\r\n#HELLO: 2,\"a,b\"\r\n\r\nOK\r\n");
            }
            EXPECT_EQ(host.talk("AT#HELLO\r"), "\r\nERROR\r\n");
        }
        // The modem knows no such command.
        EXPECT_EQ(host.talk("AT#HELLO=1\r"), "\r\nERROR\r\n");
        const Sample again(HELLO_IMAGE);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(host.talk("AT#HELLO=1\r"), "\r\n#HELLO: 1,1\r\n\r\nOK\r\n");
    });
}

TEST(Samples, MayBeEarlierThanTheFirmware) {
    static std::unique_ptr<Sample> hello;
    run(
        [] {
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(host.talk("AT#HELLO=1\r"), "\r\n#HELLO: 1,1\r\n\r\nOK\r\n");
            hello.reset();
        },
        [] {
            hello = std::make_unique<Sample>(HELLO_IMAGE);
            testing_kernel::sleep_ms(500);
        });
}

TEST(Samples, UseServices) {
    run([] {
        const Sample services(SERVICES_IMAGE);
        testing_kernel::sleep_ms(20'000);
        const std::vector<std::string> wanted{
            "stream: one, 4, closed 0",
            "status: 0, 8 bytes",
            "descriptor: 3 one, closed 0",
            "missing: -1, error 2",
            "folder: . .. a, closed 0",
            "timer: 0, 3 times, stopped 28, deleted 0",
            "at: 1, 1, 0, ..+IFC: 0,0....OK.., closed 1",
            "done",
        };
        EXPECT_EQ(lines, wanted);
        EXPECT_EQ(host.talk("AT+IFC?\r"), "\r\n+IFC: 0,0\r\n\r\nOK\r\n") << "the port is back";
    });
}

TEST(Samples, DoNoHarm) {
    run([] {
        const Sample hello(HELLO_IMAGE);
        testing_kernel::sleep_ms(100);
        const Sample attacker(ATTACKER_IMAGE);
        testing_kernel::sleep_ms(5'000);
        const std::vector<std::string> wanted{
            "client: unknown 3, firmware's 3, near 2",
            "kind 3: -5, family 30: 1, no record: 11",
            "size: 12 0, 11 0, 13 9, 65535 9",
            "query: 11",
            "addresses: 11, 11, 11, 11, response 11",
            "callback: 11, in data 11",
            "files: as directory 0, others' descriptors 0, client 1",
            "protected: -1, error 13",
            "receivers: 20",
            "last",
        };
        EXPECT_EQ(lines, wanted);
        EXPECT_EQ(host.talk("AT#HELLO=1\r"), "\r\n#HELLO: 1,1\r\n\r\nOK\r\n");
    });
}

TEST(Commands, BelongToTheirModule) {
    run([] {
        {
            const Sample commands(COMMANDS_IMAGE);
            testing_kernel::sleep_ms(500);
            const std::vector<std::string> wanted{
                "parser: 1, again 1",
                "register: 1, -1, -1, 0",
                "deregister: 1, others' -1",
                "parameter: 1, 1, 1, 9, 0, 1, stored 1",
                "profile: 1, 1, 1, echo 1, 0",
                "slept: 0",
                "line: 1",
            };
            EXPECT_EQ(lines, wanted);
            EXPECT_EQ(host.received(), "\r\n#READY\r\n\r\n");
            EXPECT_EQ(host.talk("AT#ASK\r"), "\r\n> ");
            EXPECT_EQ(host.talk("some data"), "got 9 of 9: some data\r\n\r\nERROR\r\n");
            EXPECT_EQ(host.talk("AT#GONE\r"), "\r\nERROR\r\n");
            EXPECT_EQ(host.talk("AT#STUCK\r"), "");
        }
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(host.received(), "\r\nERROR\r\n") << "its module has ended";
        EXPECT_EQ(host.talk("AT\r"), "\r\nOK\r\n");
    });
}

// Until the program at the second port has its OK.
int answer_ms() {
    testing_atp::hosts[1].send("AT\r");
    int ms = 0;
    while (!testing_atp::hosts[1].received().ends_with("OK\r\n") && ms < 5000) {
        testing_kernel::sleep_ms(10);
        ms += 10;
    }
    return ms;
}

// All that a module holds when it ends comes back: places for events, timers, files and memory.
// While it hangs, it holds up nobody else.
TEST(Modules, LeaveNothingBehind) {
    run([] {
        const int usual_ms = answer_ms();
        static int opened;
        static std::vector<std::string> at_port;
        constexpr static M2MB_TRACE_DEVICES_T kDevices = {
            .open = [](const char*, std::uint32_t) { return ++opened; },
            .close = [](int) { return --opened; },
            .write =
                [](int, const void* text, std::uint32_t size) {
                    at_port.emplace_back(static_cast<const char*>(text), size);
                    return static_cast<int>(size);
                },
        };
        m2mb_trace_register_devices(TC_USB, &kDevices);
        std::uint32_t free_before = 0;
        for (int i = 0; i < 12; ++i) {
            {
                const Sample deaf(DEAF_IMAGE);
                testing_kernel::sleep_ms(500);
                EXPECT_EQ(opened, 1);
                EXPECT_LE(answer_ms(), 2 * usual_ms);
            }
            EXPECT_EQ(opened, 0);
            std::uint32_t free_now = 0;
            m2mb_os_getMemInfo(1, &free_now);
            if (i < 2) free_before = free_now;
            EXPECT_NEAR(free_now, free_before, 64) << i << ": more than the heads of free pieces";
        }
        EXPECT_EQ(at_port.size(), 24u)
            << "each hangs in its timer's callback, and sleeps beside it";
        EXPECT_TRUE(at_port[0].starts_with("M2M_USER/Log [deaf ")) << at_port[0];
        EXPECT_TRUE(at_port[1].ends_with(":slept\r\n")) << at_port[1];
        EXPECT_EQ(host.talk("AT\r"), "\r\nOK\r\n") << "the port is back";
        lines.clear();
        const Sample services(SERVICES_IMAGE);
        testing_kernel::sleep_ms(20'000);
        ASSERT_EQ(lines.size(), 8u);
        EXPECT_EQ(lines[5], "timer: 0, 3 times, stopped 28, deleted 0");
    });
}

TEST(Modules, ThatTakeEverythingCostTheOthersNothing) {
    run([] {
        std::uint32_t free_before = 0, free_now = 0;
        for (int i = 0; i < 3; ++i) {
            lines.clear();
            {
                const Sample greedy(GREEDY_IMAGE);
                for (int s = 0; s < 60 && lines.empty(); ++s) testing_kernel::sleep_ms(1000);
                EXPECT_EQ(lines,
                          std::vector<std::string>{"19 streams, 52 files, 10 folders, 256 timers"});
                const Sample hello(HELLO_IMAGE);
                testing_kernel::sleep_ms(100);
                EXPECT_EQ(host.talk("AT#HELLO=1\r"), "\r\n#HELLO: 1,1\r\n\r\nOK\r\n");
            }
            m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &free_now);
            if (i < 2) free_before = free_now;
        }
        EXPECT_NEAR(free_now, free_before, 64);
    });
}

// A family whose objects all lie at one address, and bring three events at their start.
namespace reborn {

constexpr std::uint32_t kObject = 77;
int close(std::uint32_t object) { return object == kObject; }
using Handles = rm::Handles<M2MB_FAMILY_GNSS, std::uint32_t, close>;

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::adopt(call, request.handle, kObject);
}
int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, close, 1);
}
int start(rm::Call& call, const M2MB_REQUEST_T& request) {
    if (Handles::find(call, request.handle) == 0) return 0;
    for (int event = 1; event <= 3; ++event) {
        Handles::forward(kObject, event, 0, static_cast<void*>(nullptr), call.client);
    }
    return 1;
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_GNSS_INIT),
    rm::operation<deinit>(M2MB_GNSS_DEINIT),
    rm::operation<start>(M2MB_GNSS_START),
};
constexpr rm::Family kFamily = {M2MB_FAMILY_GNSS, kOperations, rm::Result::kByte};

}  // namespace reborn

TEST(Modules, HearOfNoHandleThatTheyHaveClosed) {
    run(
        [] {
            const Sample closer(CLOSER_IMAGE);
            testing_kernel::sleep_ms(2000);
            EXPECT_EQ(lines, (std::vector<std::string>{"first: 1", "first: over",  //
                                                       "first: closed 1, then 0",  //
                                                       "second: 1", "second: over",
                                                       "second: closed 1, then 0",  //
                                                       "itself: 1, closed 1", "failed: closed 1",
                                                       "closed 0, then -1", "closed 0, then -1"}));
        },
        rm::serve<reborn::kFamily>);
}

TEST(Modules, ServeAFamilyForOthers) {
    run([] {
        static std::uint32_t handle;
        const auto take = [](std::uint32_t, M2MB_RM_RECEIVER_T*, m2mb_data* record) {
            EXPECT_EQ(record->subfunction, 9);
            handle = static_cast<M2MB_RM_IND_T*>(record->request)->handle;
            return 0u;
        };
        M2MB_RM_RECEIVER_T::Ends ends{nullptr, take};
        testing_rm::Client client = testing_rm::new_client();
        client.receiver.delivery = M2MB_DELIVERY_CALL;
        client.receiver.ends = &ends;
        M2MB_REQUEST_T request{sizeof request, 0, 21};
        {
            const Sample provider(PROVIDER_IMAGE);
            testing_kernel::sleep_ms(100);
            EXPECT_EQ(client.ask(M2MB_FAMILY_GPIO, 0, request).word, 42u);
            EXPECT_EQ(handle, 21u);
        }
        EXPECT_EQ(client.ask(M2MB_FAMILY_GPIO, 0, request, M2MB_REQIND_NOT_SERVED).word, 0u);
    });
}

TEST(Modules, MaySendAnything) {
    run([] {
        {
            const Sample random(RANDOM_IMAGE);
            for (int i = 0; i < 600 && lines.empty(); ++i) testing_kernel::sleep_ms(1000);
            ASSERT_FALSE(lines.empty());
            EXPECT_EQ(lines.back(), "done");
        }
        lines.clear();
        const Sample services(SERVICES_IMAGE);
        testing_kernel::sleep_ms(20'000);
        EXPECT_EQ(lines.back(), "done");
    });
}

}  // namespace

// Applications as customers build them, from the list to the running module.
#include "m2m/m2mb/appmng/appmng.h"

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "core/debugtools/sys_m/sys_m.h"
#include "core/kernel/module/module.h"
#include "core/storage/efs/efs.h"
#include "core/storage/efs/testing.h"
#include "core/storage/flash/flash_device.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "m2m/m2mb/appmng/app_ini.h"
#include "m2m/m2mb/appmng/arguments.h"
#include "m2m/m2mb/os/testing.h"
#include "m2m/sdk/testing/probe.h"
#include "platform/flash/testing.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace {

using testing_efs::content;
using testing_efs::put;

constexpr char kList[] = "/mod/appcfg.ini";

const std::string& image() {
    static const std::string content = [] {
        std::ifstream in(PROBE_IMAGE, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(in), {});
    }();
    return content;
}

std::string damaged_image() {
    std::string content = image();
    content[content.size() / 2] ^= 1;
    return content;
}

int started;                  // modules
std::uint32_t first_address;  // as the list had it when the first one ran

void start() {
    testing_os::start_with(flash_driver);
    kron_txm_module_manager();
    // Each module tells that it is there, then sleeps for ever.
    modules::set_request_hook([](std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
        M2MB_APP_INI_ENTRY_T entry;
        if (started++ == 0 && ini_app_get("a.bin", &entry) == 1) first_address = entry.address;
        return static_cast<std::int32_t>(probe::Order::kSleep);
    });
}

void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    testing_kernel::run([&] {
        start();
        put("/mod/a.bin", image());
        put("/mod/b.bin", image());
        body();
    });
}

std::uint32_t item(M2MB_APPMNG_HANDLE_T* application, std::uint32_t selector) {
    std::uint32_t value = 0;
    EXPECT_EQ(0u, m2mb_appMng_getItem(application, selector, &value));
    return value;
}

// ---- The list

TEST(AppIni, LeavesTheHeapToOthers) {
    run([] {
        std::string list;
        for (int i = 0; i < 1400; ++i) list += "[exe]\nname=" + std::to_string(i) + "\n";
        put(kList, list);
        EXPECT_EQ(0u, m2mb_appMng_init());
        EXPECT_EQ(255, m2mb_appMng_getCount());
        EXPECT_EQ(0, ini_app_add("a.bin"));
        EXPECT_EQ(1, ini_app_del("254"));
        EXPECT_EQ(1, ini_app_add("a.bin"));
        std::uint32_t free = 0;
        m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &free);
        EXPECT_GT(free, M2MB_OS_HEAP_SIZE / 2);
    });
}

TEST(AppIni, WritesTheWholeFile) {
    run([] {
        EXPECT_EQ(0, ini_app_load());
        EXPECT_EQ(0, ini_app_add("none.bin"));
        EXPECT_EQ("(none)", content(kList));
        EXPECT_EQ(1, ini_app_mod_m2m_fields(10, 4));
        EXPECT_EQ(0, ini_app_mod_m2m_fields(61, 4));
        EXPECT_EQ(0, ini_app_mod_m2m_fields(10, 2));
        EXPECT_EQ(1, ini_app_add("a.bin"));
        EXPECT_EQ(1, ini_app_add("b.bin"));
        EXPECT_EQ(1, ini_app_change("a.bin", [](M2MB_APP_INI_ENTRY_T& entry) {
                      entry = {"a.bin", 0xABC0, "x,y z", 7, 0};
                      return true;
                  }));
        ASSERT_EQ(1, ini_app_load());
        EXPECT_EQ(1, ini_app_mod_m2m_fields(0, 1));
        EXPECT_EQ(
            "\r\n[m2m]\r\nrun=1\r\ndelay=0\r\n"
            "\r\n[exe]\r\nname=b.bin\r\naddress=0x0\r\nargs=\r\ndelay=0\r\nrun=1\r\n"
            "\r\n[exe]\r\nname=a.bin\r\naddress=0xabc0\r\nargs=x,y z\r\ndelay=7\r\nrun=0\r\n",
            content(kList))
            << "by delay";
        EXPECT_EQ(1, ini_app_del("b.bin"));
        EXPECT_EQ(0, ini_app_del("b.bin"));
        EXPECT_EQ(1, ini_app_del("a.bin"));
        EXPECT_EQ("\r\n[m2m]\r\nrun=1\r\ndelay=0\r\n", content(kList)) << "for the next one";
        EXPECT_EQ(1, ini_app_add("b.bin"));
        EXPECT_EQ(1, ini_app_mod_m2m_fields(0, 0));
        EXPECT_EQ(1, ini_app_del("b.bin"));
        EXPECT_EQ("(none)", content(kList));
    });
}

TEST(AppIni, KeepsNothingThatReadsOtherwise) {
    run([] {
        const std::string longest(122, 'n');
        for (const std::string& name : std::vector<std::string>{
                 "", "../datatx/a.bin", "a\r\nrun=1", "a ;b", " a", "a ", "a\x7F", longest + "n"}) {
            EXPECT_FALSE(ini_app_is_name(name.c_str())) << name;
        }
        EXPECT_TRUE(ini_app_is_name(longest.c_str()));
        EXPECT_TRUE(ini_app_are_arguments(std::string(144, 'a').c_str()));
        EXPECT_FALSE(ini_app_are_arguments(std::string(145, 'a').c_str()));
        EXPECT_FALSE(ini_app_are_arguments("a\nb"));

        put(kList,
            "args=lost\n[exe]\nname=../a\nrun=1\nname=c\ndelay=-5\naddress=0x1F\nrun=99999999999\n"
            "[exe]\nname=c\nargs=two\n[m2m]\nrun=one\n");
        ASSERT_EQ(1, ini_app_load());
        EXPECT_EQ(1, m2mb_GetCountList(ini_app_get_list()));
        M2MB_APP_INI_ENTRY_T entry;
        ASSERT_EQ(1, ini_app_get("c", &entry));
        EXPECT_EQ(0u, entry.delay);
        EXPECT_EQ(0u, entry.run);
        EXPECT_EQ(0x1Fu, entry.address);
        EXPECT_STREQ("two", entry.arguments);
        EXPECT_EQ(0u, ini_app_get_run_mode());
    });
}

TEST(AppIni, SetsOneArgument) {
    char arguments[kAppArgumentsSize] = "";
    EXPECT_FALSE(set_argument(arguments, 0, "a"));
    EXPECT_TRUE(set_argument(arguments, 5, "a"));
    EXPECT_TRUE(set_argument(arguments, 2, "b"));
    EXPECT_TRUE(set_argument(arguments, 9, "c"));
    EXPECT_STREQ("a,b,c", arguments);
    EXPECT_TRUE(set_argument(arguments, 2, ""));
    EXPECT_STREQ("a,,c", arguments);
    EXPECT_EQ(3u, argument_count(arguments));
    EXPECT_EQ("c", argument_at(arguments, 3));
    EXPECT_FALSE(set_argument(arguments, 1, std::string(142, 'x')));
    EXPECT_STREQ("a,,c", arguments);
}

// ---- The manager

TEST(AppMng, StartsWhatIsListed) {
    run([] {
        put(kList, "[m2m]\nrun=1\n[exe]\nname=b.bin\nrun=1\ndelay=3\n[exe]\nname=a.bin\nrun=1\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        EXPECT_EQ(2, m2mb_appMng_getCount());
        M2MB_APPMNG_HANDLE_T* a = m2mb_appMng_getHandle(0);
        M2MB_APPMNG_HANDLE_T* b = m2mb_appMng_getHandleByName("b.bin");
        EXPECT_EQ(a, m2mb_appMng_getHandleByName("a.bin")) << "by delay";
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(1, started);
        EXPECT_EQ(M2MB_APPMNG_STARTED, item(a, M2MB_APPMNG_STATE));
        char line[40];
        std::snprintf(line, sizeof line, "name=a.bin\r\naddress=0x%x",
                      unsigned(item(a, M2MB_APPMNG_ADDRESS)));
        EXPECT_NE(0u, item(a, M2MB_APPMNG_ADDRESS));
        EXPECT_EQ(first_address, item(a, M2MB_APPMNG_ADDRESS));
        EXPECT_NE(std::string::npos, content(kList).find(line));
        EXPECT_EQ(M2MB_APPMNG_IDLE, item(b, M2MB_APPMNG_STATE));
        testing_kernel::sleep_ms(2500);
        EXPECT_EQ(M2MB_APPMNG_STARTED, item(b, M2MB_APPMNG_STATE));

        EXPECT_EQ(0u, m2mb_appMng_stop(b));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(M2MB_APPMNG_STOPPED, item(b, M2MB_APPMNG_STATE));
        EXPECT_EQ(0u, m2mb_appMng_start(b));
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(8u, m2mb_appMng_stop(b)) << "it still waits";
        testing_kernel::sleep_ms(5000);
        EXPECT_EQ(2, started);
        m2mb_appMng_setItem(b, M2MB_APPMNG_DELAY, 0);
        EXPECT_EQ(0u, m2mb_appMng_start(b));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(3, started) << "the same module again";
        EXPECT_EQ(0u, m2mb_appMng_deinit());
        EXPECT_EQ(17u, m2mb_appMng_start(a));
    });
}

// More than find room in the manager's queue.
TEST(AppMng, StartsAllOfOneDelayAndLeavesTheirListAsItIs) {
    run([] {
        std::string list = "[m2m]\nrun=1\n";
        for (int i = 0; i < 14; ++i) {
            const std::string name = "many" + std::to_string(i) + ".bin";
            put(("/mod/" + name).c_str(), image());
            list += "[exe]\nname=" + name + "\nrun=1\ndelay=1\n";
        }
        put(kList, list);
        ASSERT_EQ(0u, m2mb_appMng_init());
        testing_kernel::sleep_ms(500);
        list.replace(list.find("run=1\ndelay"), 11, "args=new\nrun=0\ndelay");
        put(kList, list);
        testing_kernel::sleep_ms(10'000);
        EXPECT_EQ(14, started);
        EXPECT_NE(std::string::npos, content(kList).find("args=new\r\ndelay=1\r\nrun=0"));
    });
}

TEST(AppMng, StopsWhatHasNotQuiteStarted) {
    run([] {
        put(kList, "[m2m]\nrun=1\n[exe]\nname=a.bin\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        static M2MB_APPMNG_HANDLE_T* a;
        a = m2mb_appMng_getHandle(0);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(0u, m2mb_appMng_start(a));
        EXPECT_EQ(8u, m2mb_appMng_stop(a)) << "the manager has not seen it yet";
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(M2MB_APPMNG_IDLE, item(a, M2MB_APPMNG_STATE));

        // The module runs before the manager has noted it.
        modules::set_request_hook([](std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
            EXPECT_EQ(0u, m2mb_appMng_stop(a));
            return static_cast<std::int32_t>(probe::Order::kSleep);
        });
        EXPECT_EQ(0u, m2mb_appMng_start(a));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(M2MB_APPMNG_STOPPED, item(a, M2MB_APPMNG_STATE));
    });
}

TEST(AppMng, AStopAlsoCallsOffTheStartOfOneThatRuns) {
    run([] {
        put(kList, "[m2m]\nrun=1\n[exe]\nname=a.bin\ndelay=1\nrun=1\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        M2MB_APPMNG_HANDLE_T* a = m2mb_appMng_getHandle(0);
        testing_kernel::sleep_ms(1500);
        ASSERT_EQ(M2MB_APPMNG_STARTED, item(a, M2MB_APPMNG_STATE));
        EXPECT_EQ(0u, m2mb_appMng_start(a));
        EXPECT_EQ(0u, m2mb_appMng_stop(a));
        testing_kernel::sleep_ms(1500);
        EXPECT_EQ(M2MB_APPMNG_STOPPED, item(a, M2MB_APPMNG_STATE));
    });
}

TEST(AppMng, CountsOneAsStartedUntilItsRequestIsDone) {
    run([] {
        modules::set_request_hook([](auto...) {
            if (started++ == 0) testing_kernel::sleep_ms(5000);
            return static_cast<std::int32_t>(probe::Order::kSleep);
        });
        put(kList, "[m2m]\nrun=1\n[exe]\nname=a.bin\nrun=1\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        M2MB_APPMNG_HANDLE_T* a = m2mb_appMng_getHandle(0);
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(0u, m2mb_appMng_stop(a));
        testing_kernel::sleep_ms(2500);
        EXPECT_TRUE(m2mb_appMng_isLate(a));
        EXPECT_EQ(M2MB_APPMNG_STARTED, item(a, M2MB_APPMNG_STATE));

        testing_kernel::sleep_ms(3000);
        EXPECT_FALSE(m2mb_appMng_isLate(a));
        EXPECT_EQ(M2MB_APPMNG_STOPPED, item(a, M2MB_APPMNG_STATE));
        EXPECT_EQ(0u, m2mb_appMng_start(a));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(M2MB_APPMNG_STARTED, item(a, M2MB_APPMNG_STATE));
        EXPECT_EQ(2, started);
    });
}

TEST(AppMng, AHostKeepsThemFromStarting) {
    const auto listed = [] {
        put(kList, "[m2m]\nrun=4\ndelay=10\n[exe]\nname=a.bin\nrun=1\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        testing_kernel::sleep_ms(9500);
        EXPECT_EQ(0, started);
    };
    run([=] {
        listed();
        m2mb_appMng_hostIsActive();
        testing_kernel::sleep_ms(20'000);
        EXPECT_EQ(0, started);
        EXPECT_EQ(1u, m2mb_appMng_start(m2mb_appMng_getHandle(0)));
        EXPECT_EQ(0u, m2mb_appMng_deinit());

        // It was active before.
        listed();
        std::uint32_t with_manager, without;
        m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &with_manager);
        testing_kernel::sleep_ms(20'000);
        m2mb_os_getMemInfo(M2MB_OS_MEMPOOL_FREE_BYTES, &without);
        EXPECT_GT(without, with_manager + 2000) << "the task's stack";
        EXPECT_EQ(0, started);
        EXPECT_EQ(1u, m2mb_appMng_start(m2mb_appMng_getHandle(0)));
        EXPECT_EQ(0u, m2mb_appMng_deinit());
    });
}

TEST(AppMng, StartsThemAllAfterTheCommonDelay) {
    run([] {
        std::string list = "[m2m]\nrun=4\ndelay=10\n";
        // More than the manager's queue holds.
        for (int i = 0; i < 12; ++i) {
            const std::string name = std::to_string(i) + ".bin";
            put(("/mod/" + name).c_str(), image());
            list += "[exe]\nname=" + name + "\nrun=1\n";
        }
        put(kList, list);
        ASSERT_EQ(0u, m2mb_appMng_init());
        testing_kernel::sleep_ms(9500);
        EXPECT_EQ(0, started);
        testing_kernel::sleep_ms(2000);
        m2mb_appMng_hostIsActive();
        EXPECT_EQ(12, started);
        EXPECT_EQ(0u, m2mb_appMng_stop(m2mb_appMng_getHandle(0)));
        EXPECT_EQ(0u, m2mb_appMng_deinit());
    });
}

void answer(psm_daemon_status* message) {
    if (message->status == kPsmHealthCheck) psm_client_health_check_ack(message->client_id);
}

// Nobody knows of them before they have run once.
TEST(AppMng, TheModuleSleepsOnlyBehindADelayOfAMinute) {
    constexpr struct {
        const char* list;
        bool starts;
        std::uint32_t most_s;
    } kCases[] = {
        {"[m2m]\nrun=4\ndelay=60\n[exe]\nname=a.bin\nrun=1\ndelay=60\n", true, 140},
        {"[m2m]\nrun=1\n[exe]\nname=a.bin\nrun=1\ndelay=86400\n", false, 20},
    };
    for (const auto& one : kCases) {
        const testing_flash::Folder folder;
        const std::string log = testing_psm::live(folder, "set psm 1", [&] {
            testing_os::start_service();
            modules::set_request_hook([](auto...) { return std::int32_t(probe::Order::kSleep); });
            put("/mod/a.bin", image());
            put(kList, one.list);
            ASSERT_EQ(0u, m2mb_appMng_init());
            std::int32_t other;
            ASSERT_EQ(kPsmOk, psm_client_register(&other, answer));
            const psm_vote_times hours{0, 1, psm_in(36'000)};
            ASSERT_EQ(kPsmOk, psm_client_enter_power_save(other, &hours));
            testing_kernel::sleep_ms(1000 * one.most_s);
            log_line("> on for nothing");
        });
        EXPECT_EQ(one.starts, log.find("module a.bin: started") != log.npos) << log;
        EXPECT_NE(log.npos, log.find("power off for ")) << log;
        EXPECT_EQ(log.npos, log.find("> on for nothing")) << log;
    }
}

TEST(AppMng, RefusesOtherModes) {
    run([] {
        EXPECT_EQ(16u, m2mb_appMng_init());
        const struct {
            const char* settings;
            std::uint32_t result;
        } kCases[] = {
            {"run=4\ndelay=5\n", 24},
            {"run=4\ndelay=61\n", 24},
            {"run=1\ndelay=61\n", 24},
            {"run=2\n", 24},
            {"run=0\n", 0},
        };
        for (const auto& one : kCases) {
            put(kList, std::string("[m2m]\n") + one.settings + "[exe]\nname=a.bin\nrun=1\n");
            EXPECT_EQ(one.result, m2mb_appMng_init()) << one.settings;
        }
        EXPECT_EQ(1u, m2mb_appMng_start(m2mb_appMng_getHandle(0))) << "there is no manager";
        EXPECT_EQ(0u, m2mb_appMng_deinit());
        put(kList, "[m2m]\nrun=1\n");
        EXPECT_EQ(17u, m2mb_appMng_init());
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(0, started);
    });
}

TEST(AppMng, KeepsTheListAndItsItems) {
    run([] {
        EXPECT_EQ(0, m2mb_appMg_update());
        EXPECT_EQ(-1, m2mb_appMng_add("none.bin"));
        EXPECT_EQ(1, m2mb_appMng_add("a.bin"));
        EXPECT_EQ(1, m2mb_appMng_add("a.bin"));
        EXPECT_EQ(1, m2mb_appMng_add("b.bin"));
        EXPECT_EQ(2, m2mb_appMng_getCount());
        M2MB_APPMNG_HANDLE_T* a = m2mb_appMng_getHandleByName("a.bin");
        char text[kAppArgumentsSize];
        EXPECT_EQ(7u, m2mb_appMng_getItem(a, M2MB_APPMNG_ARGUMENT, text, 1));
        const auto set = [=](const char* argument, std::uint32_t index) {
            return m2mb_appMng_setItem(a, M2MB_APPMNG_ARGUMENT,
                                       reinterpret_cast<std::uint32_t>(argument), index);
        };
        EXPECT_EQ(0u, set("one", 1));
        EXPECT_EQ(0u, set("two", 2));
        EXPECT_EQ(2u, set(nullptr, 2));
        EXPECT_EQ(11u, set("a\r\nname=b", 2));
        EXPECT_EQ(0u, m2mb_appMng_setItem(a, M2MB_APPMNG_ARGUMENT_LENGTH, 3));
        EXPECT_EQ(11u, set("three", 3));
        EXPECT_EQ(0u, m2mb_appMng_getItem(a, M2MB_APPMNG_ARGUMENT, text, 2));
        EXPECT_STREQ("two", text);
        EXPECT_NE(std::string::npos, content(kList).find("args=one,two\r\n"));
        EXPECT_EQ(0u, m2mb_appMng_setItem(a, M2MB_APPMNG_SAVED_DELAY, 4));
        EXPECT_EQ(4u, item(a, M2MB_APPMNG_SAVED_DELAY));
        EXPECT_EQ(0u, item(a, M2MB_APPMNG_DELAY));
        EXPECT_EQ(5u, item(a, M2MB_APPMNG_NAME_LENGTH));
        EXPECT_EQ(10u, m2mb_appMng_setItem(a, 3, 0));
        EXPECT_EQ(10u, m2mb_appMng_getItem(a, 11, text));
        EXPECT_EQ(2u, m2mb_appMng_getItem(a, 1, nullptr));
        EXPECT_EQ(2u, m2mb_appMng_start(nullptr));
        EXPECT_EQ(11u, m2mb_appMng_start(reinterpret_cast<M2MB_APPMNG_HANDLE_T*>(0x10)));

        EXPECT_EQ(0, efs_unlink("/mod/b.bin"));
        EXPECT_EQ(0, m2mb_appMg_update());
        EXPECT_EQ(1, m2mb_appMng_getCount());
        EXPECT_EQ(std::string::npos, content(kList).find("b.bin"));
        EXPECT_EQ(0u, m2mb_appMng_del(a));
        EXPECT_EQ(17u, m2mb_appMng_del(a));
        EXPECT_EQ("(none)", content(kList));
    });
}

TEST(AppMng, KnowsOnlyWhatTheFileSays) {
    run([] {
        EXPECT_EQ(1, m2mb_appMng_add("a.bin"));
        EXPECT_EQ(1, m2mb_appMng_add("b.bin"));
        M2MB_APPMNG_HANDLE_T* a = m2mb_appMng_getHandleByName("a.bin");
        EXPECT_EQ(0, efs_unlink(kList));
        EXPECT_EQ(0, efs_mkdir(kList, 0770));
        EXPECT_EQ(6u, m2mb_appMng_setItem(a, M2MB_APPMNG_SAVED_DELAY, 4));
        EXPECT_EQ(0u, item(a, M2MB_APPMNG_SAVED_DELAY)) << "it was not saved";
        EXPECT_EQ(0, ini_app_mod_m2m_fields(10, 4));
        EXPECT_EQ(0u, ini_app_get_run_mode());

        EXPECT_EQ(0, efs_rmdir(kList));
        EXPECT_EQ(1, m2mb_appMng_add("b.bin"));
        EXPECT_NE(std::string::npos, content(kList).find("b.bin"));
        EXPECT_EQ(std::string::npos, content(kList).find("a.bin"));
        EXPECT_EQ(0u, m2mb_appMng_del(a));
        EXPECT_EQ(1, m2mb_appMng_getCount());
    });
}

TEST(AppMng, RunsNoDamagedImage) {
    run([] {
        put("/mod/a.bin", damaged_image());
        put("/mod/b.bin", image().substr(0, 100));
        put(kList,
            "[m2m]\nrun=1\n[exe]\nname=a.bin\nrun=1\n[exe]\nname=b.bin\nrun=1\n"
            "[exe]\nname=none.bin\nrun=1\n");
        std::string log;
        log_capture(&log);
        ASSERT_EQ(0u, m2mb_appMng_init());
        testing_kernel::sleep_ms(1000);
        log_capture(nullptr);
        EXPECT_EQ(log,
                  "module file /mod/a.bin: not a module's image, or damaged\n"
                  "module file /mod/b.bin: not a module's image, or damaged\n"
                  "module file /mod/none.bin: not found\n");
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(19u, m2mb_appMng_start(m2mb_appMng_getHandle(i)));
        }
        put("/core/file_load", damaged_image());
        EXPECT_EQ(14u, _m2mb_appMng_loadSpecified("core/none"));
        EXPECT_EQ(1u, _m2mb_appMng_loadSpecified("core/file_load"));
        testing_kernel::sleep_ms(2000);
        EXPECT_EQ(0, started);
        put("/core/file_load", image());
        EXPECT_EQ(0u, _m2mb_appMng_loadSpecified("core/file_load"));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(1, started);
        EXPECT_EQ(0u, m2mb_appMng_deinit());
    });
}

TEST(AppMng, RestartsWithTheSafetyCopy) {
    const testing_flash::Folder folder;
    const auto start_system = [&](const std::function<void()>& prepare) {
        return folder.start([&] {
            testing_kernel::run([&] {
                start();
                testing_kernel::spawn("sys_m", 20, [] { sys_m_task(0); });
                prepare();
                EXPECT_EQ(0u, m2mb_appMng_init());
                testing_kernel::sleep_ms(60'000);
                EXPECT_EQ(1, started);
            });
        });
    };
    EXPECT_EQ(0, start_system([] {
                  put("/m2m/backupen", "1");
                  put("/mod/a.bin", image());
                  put(kList, "[m2m]\nrun=1\n[exe]\nname=a.bin\nrun=1\n");
              }));
    EXPECT_EQ(hw::kResetStatus, start_system([] { put("/mod/a.bin", damaged_image()); }));
    EXPECT_EQ(0, start_system([] { EXPECT_EQ(image(), content("/mod/a.bin")); }));
    // It is the copy of that one alone.
    EXPECT_EQ(0, start_system([] {
                  put("/mod/new.bin", damaged_image());
                  put(kList,
                      "[m2m]\nrun=1\n[exe]\nname=new.bin\nrun=1\n[exe]\nname=a.bin\nrun=1\n");
              }));
}

}  // namespace

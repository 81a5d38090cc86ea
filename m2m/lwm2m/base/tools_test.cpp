// Clocks, timers, files, buffers and texts.
#include <set>

#include "m2m/lwm2m/base/testing.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "platform/flash/power_cut.h"

namespace {

using namespace lwm2m;
using testing_agent::content;
using testing_agent::free_heap;
using testing_agent::put;
using testing_agent::run;
using testing_kernel::sleep_ms;

void set_clock(std::uint32_t seconds) {
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    M2MB_RTC_TIMEVAL_T time{seconds, 0};
    EXPECT_EQ(0, m2mb_rtc_ioctl(clock, M2MB_RTC_SET_TIMEVAL, &time));
    m2mb_rtc_close(clock);
}

TEST(AgentTime, TimeOutsGoOnWhenTheClockIsSetBack) {
    run(
        [] {
            constexpr std::uint64_t kNoon = 1'700'000'000;
            set_clock(kNoon);
            EXPECT_EQ(kNoon, brant_lwm2m_time_seconds(nullptr));
            set_clock(kNoon - 3600);
            sleep_ms(2500);
            TimeValue now;
            brant_lwm2m_time_now(&now);
            EXPECT_EQ(kNoon + 2, now.seconds);
            EXPECT_NEAR(500, now.milliseconds, 50);
            std::uint64_t ms = 0;
            EXPECT_EQ(0, brant_lwm2m_utils_rtc_now_ms(&ms));
            EXPECT_EQ(kNoon - 3598, ms / 1000);
            EXPECT_EQ(0, brant_lwm2m_utils_rtc_elapsed_ms(kNoon * 1000, &ms));
            EXPECT_EQ(0u, ms);
        },
        {.modem = true});
}

TEST(AgentTimers, CallbacksMayWaitAndAreDroppedOnTheirWay) {
    run([] {
        static std::string calls;
        constexpr TimerCallback kNote = [](Timer*, void* name) {
            calls += static_cast<char*>(name);
        };
        constexpr TimerCallback kSlow = [](Timer* timer, void*) {
            sleep_ms(1000);
            calls += "slow ";
            EXPECT_EQ(0, brant_lwm2m_utils_tmr_stop(timer));
        };
        char stopped_name[] = "stopped ", restarted_name[] = "restarted ", kept_name[] = "kept ";
        const std::uint32_t before = free_heap();
        Timer *slow{}, *stopped{}, *restarted{}, *kept{};
        ASSERT_EQ(0, brant_lwm2m_utils_tmr_start(&slow, 100, kSlow, nullptr));
        ASSERT_EQ(0, brant_lwm2m_utils_tmr_start(&stopped, 200, kNote, stopped_name));
        ASSERT_EQ(0, brant_lwm2m_utils_tmr_start(&restarted, 700, kNote, restarted_name));
        ASSERT_EQ(0, brant_lwm2m_utils_tmr_start(&kept, 300, kNote, kept_name));
        ASSERT_EQ(0, brant_lwm2m_utils_tmr_start(&kept, 300, kNote, stopped_name)) << "it stays";
        sleep_ms(900);  // all have expired, and three wait behind the first
        EXPECT_EQ(0, brant_lwm2m_utils_tmr_stop(stopped));
        EXPECT_EQ(0, brant_lwm2m_utils_tmr_restart(restarted));
        EXPECT_TRUE(defer([](void*) { calls += "work "; }, nullptr));
        sleep_ms(500);
        EXPECT_EQ("slow kept work ", calls);
        sleep_ms(5000);
        EXPECT_EQ("slow kept work restarted ", calls);

        EXPECT_EQ(-1, brant_lwm2m_utils_tmr_stop(slow));
        EXPECT_EQ(0, brant_lwm2m_utils_tmr_stop(kept) | brant_lwm2m_utils_tmr_stop(restarted));
        EXPECT_EQ(before, free_heap());
    });
}

std::set<std::string> scan(const char* directory, bool names_only) {
    std::set<std::string> paths;
    ListHead* list = brant_lwm2m_utils_files_scan(directory, names_only);
    if (list == nullptr) return {"(none)"};
    for (const ScanEntry& entry : entries<ScanEntry>(*list)) paths.insert(entry.path);
    brant_lwm2m_utils_files_deleteScanInfo(list);
    return paths;
}

TEST(AgentFiles, DirectoriesAreMadeCopiedAndRemoved) {
    run([] {
        using Names = std::set<std::string>;
        EXPECT_EQ(0, brant_lwm2m_utils_create_file("a/b/empty"));
        EXPECT_EQ(0, brant_lwm2m_utils_mkdirs("/a/b/c/d"));
        EXPECT_EQ(-1, brant_lwm2m_utils_file_exists("a/b/c/d"));
        EXPECT_EQ(-1, brant_lwm2m_utils_mkdirs("a/b/empty/e/"));
        EXPECT_EQ(-1, brant_lwm2m_utils_mkdirs((std::string(31, 'd') + "/").c_str()));
        const std::string big(5000, 'x');
        put("a/b/big", big);
        EXPECT_EQ(0, brant_lwm2m_utils_create_file("a/b/big"));
        EXPECT_EQ((Names{"a/b/big", "a/b/empty"}), scan("a/b", false));

        const std::uint32_t before = free_heap();
        for (int twice = 0; twice < 2; ++twice)
            EXPECT_EQ(0, brant_lwm2m_utils_files_copy_dir("a/b/"));
        EXPECT_EQ((Names{"big", "cp_big", "empty"}), scan("a/b/", true));
        EXPECT_EQ(big, content("a/b/cp_big"));
        EXPECT_EQ(0, brant_lwm2m_utils_files_remove_copies("a/b/"));
        EXPECT_EQ((Names{"big", "empty"}), scan("a/b/", true));

        EXPECT_EQ(-1, brant_lwm2m_utils_files_removeDirFromEfs("a/b/")) << "it holds c";
        EXPECT_EQ(Names{}, scan("a/b/", true));
        EXPECT_EQ(0, brant_lwm2m_utils_files_removeDirFromEfs("a/b/c/"));
        EXPECT_EQ(Names{"(none)"}, scan("a/b/c", true));
        EXPECT_EQ(0, brant_lwm2m_utils_files_removeFileFromEfs("a/none"));
        EXPECT_EQ(-1, brant_lwm2m_utils_files_removeFileFromEfs(".."));
        EXPECT_EQ(before, free_heap());
    });
}

TEST(AgentFiles, AWrittenFileIsNeverEmptyOrGone) {
    run([] {
        put("value", "old");
        Buffer buffer;
        brant_lwm2m_utils_set_generic_data(&buffer, "newer", 5, false);
        static int writes;
        flash::watch_writes([](std::size_t) {
            ++writes;
            const int size = brant_lwm2m_utils_file_size("value");
            EXPECT_TRUE(size == 3 || size == 5) << size;
        });
        EXPECT_EQ(0, brant_lwm2m_utils_write_file("value", &buffer));
        flash::watch_writes([](std::size_t) {});
        EXPECT_GT(writes, 0);
        EXPECT_EQ(0, brant_lwm2m_utils_read_file("value", &buffer));
        EXPECT_STREQ("newer", reinterpret_cast<char*>(buffer.data));
        put("value", std::string(3001, 'x'));
        EXPECT_EQ(-1, brant_lwm2m_utils_read_file("value", &buffer));
        EXPECT_EQ(-1, brant_lwm2m_utils_write_file("none/value", &buffer));
    });
}

TEST(AgentFiles, SplitsPaths) {
    const std::string directory = std::string(31, 'd') + "/", name(79, 'n');
    const std::pair<std::string, std::string> kCases[] = {
        {"name", "|name"},
        {"a/b/", "a/b/|"},
        {directory + name, directory + "|" + name},
        {"d" + directory + "n", "refused"},
        {name + "n", "refused"},
    };
    for (const auto& [path, parts] : kCases) {
        SplitPath split;
        const bool is_split = brant_lwm2m_utils_split_path(path.c_str(), &split) == 0;
        EXPECT_EQ(parts, is_split ? std::string(split.directory) + "|" + split.name : "refused");
    }
}

TEST(AgentBuffer, GrowsToItsLimitAndGivesLines) {
    run([] {
        Buffer buffer, line;
        EXPECT_EQ(0, brant_lwm2m_utils_set_generic_data(&buffer, "a\r\n\nb", 5, true));
        EXPECT_EQ(0, brant_lwm2m_utils_set_generic_data(&buffer, buffer.data, 3, true));
        EXPECT_EQ(-1, brant_lwm2m_utils_set_generic_data(&buffer, std::string(2993, 'x').data(),
                                                         2993, true));
        int number = 0;
        for (const std::string expected : {"a", "", "ba"}) {
            ASSERT_EQ(0, brant_lwm2m_utils_get_line(&buffer, ++number, &line));
            EXPECT_EQ(expected, std::string(line.data, line.data + line.length));
        }
        EXPECT_EQ(-1, brant_lwm2m_utils_get_line(&buffer, 4, &line));
        EXPECT_EQ(-2, brant_lwm2m_utils_get_line(&buffer, 0, &line));
        EXPECT_EQ(0, brant_lwm2m_utils_generic_resize(&buffer, 3000));
        EXPECT_EQ(-1, brant_lwm2m_utils_generic_resize(&buffer, 3001));
    });
}

TEST(AgentText, HexadecimalAndFingerprints) {
    run([] {
        char text[kSha256TextSize] = "";
        brant_lwm2m_utils_bin2hex(text, "\x0a\xf1", 2);
        EXPECT_STREQ("0AF1", text);
        std::uint8_t bytes[4] = {9, 9, 9, 9};
        EXPECT_EQ(0, brant_lwm2m_utils_hex2bin(bytes, "aF0gg1", 6));
        EXPECT_EQ(0, std::memcmp("\xaf\x00\x01", bytes, 4));
        EXPECT_EQ(-2, brant_lwm2m_utils_hex2bin(bytes, "abc", 3));
        std::uint8_t* many = nullptr;
        const std::string digits = std::string(298, '0') + "7f";
        EXPECT_EQ(-2, brant_lwm2m_utils_hex2bin_alloc(digits.c_str(), &many, 44));
        ASSERT_EQ(0, brant_lwm2m_utils_hex2bin_alloc(digits.c_str(), &many, 300));
        EXPECT_EQ(0x7f, many[149]);

        EXPECT_EQ(-2, brant_lwm2m_utils_sha256_hex("abc", text, 64));
        EXPECT_EQ(0, brant_lwm2m_utils_sha256_hex("abc", text, sizeof text));
        EXPECT_STREQ("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad", text);
    });
}

TEST(AgentText, TrimsComparesAndWidens) {
    char blank[] = " \t", padded[] = " a b\r\n";
    EXPECT_STREQ("", brant_lwm2m_utils_rtrim(blank));
    EXPECT_STREQ("a b", brant_lwm2m_utils_ltrim(brant_lwm2m_utils_rtrim(padded)));
    EXPECT_EQ(0, brant_lwm2m_utils_prefix("abc", "abd", 2));
    EXPECT_EQ(-1, brant_lwm2m_utils_prefix("ab", "ab", 3));
    EXPECT_EQ(0, brant_lwm2m_utils_strncasecmp("aB", "Ab", 9));
    EXPECT_EQ(-2, brant_lwm2m_utils_strncasecmp("aB", "Ad", 2));
    EXPECT_STREQ("_2", brant_lwm2m_utils_find_last("0_1_2", "_"));
    EXPECT_STREQ("\nc", brant_lwm2m_utils_line_end("a\rb\nc"));
    EXPECT_FALSE(brant_lwm2m_utils_all_printable("a\xe4", 2));
    const std::int16_t level = -80;
    std::int64_t wide = 0;
    EXPECT_EQ(0, brant_lwm2m_utils_widen(&wide, &level, 2));
    EXPECT_EQ(-80, wide);
    EXPECT_EQ(-2, brant_lwm2m_utils_widen(&wide, &level, 3));
}

TEST(AgentAddress, OrdersByHostThenPort) {
    const Address server = Address::of_ipv4({10, 0, 2, 2}, 0x0200, false);
    const std::pair<Address, int> kCases[] = {
        {Address::of_ipv4({10, 0, 2, 2}, 0x0200, true), 0},
        {Address::of_ipv4({10, 0, 2, 2}, 0x01FF, false), 1},
        {Address::of_ipv4({10, 0, 2, 9}, 1, false), -1},
        {Address::of_ipv6({}, 1, false), -1},
    };
    for (const auto& [other, order] : kCases)
        EXPECT_EQ(order, Lwm2mCore_AddressOrder(&server, &other));
}

}  // namespace

#include "m2m/lwm2m/objects/device/device.h"

#include "core/debugtools/sys_m/sys_m.h"
#include "m2m/lwm2m/objects/testing/testing.h"
#include "m2m/m2mb/fs/fs.h"
#include "platform/testing/fatal.h"

namespace {

using namespace testing_agent_objects;

int zone(std::optional<int> wanted = std::nullopt) {
    const int clock = m2mb_rtc_open("/dev/rtc0", 0);
    M2MB_RTC_TIME_T now{};
    EXPECT_EQ(0, m2mb_rtc_ioctl(clock, M2MB_RTC_GET_TIME, &now));
    if (wanted) {
        now.time_zone = static_cast<std::int16_t>(*wanted);
        EXPECT_EQ(0, m2mb_rtc_ioctl(clock, M2MB_RTC_SET_TIME, &now));
    }
    m2mb_rtc_close(clock);
    return now.time_zone;
}
void set_zone(int quarters) { zone(quarters); }

TEST(DeviceObject, TellsWhatTheModuleIs) {
    run([] {
        const Agent agent({OBJECT(Device)});
        M2MB_FS_STATVFS_T space{};
        ASSERT_EQ(0, m2mb_fs_statvfs("/", &space));
        const auto kib = [&](std::uint64_t blocks) {
            return "205 " + std::to_string(blocks * space.block_size / 1024);
        };
        const std::pair<const char*, std::string> cases[] = {
            {"/3/0/0", "205 Brant"},
            {"/3/0/1", "205 NX510"},
            {"/3/0/2", "205 490154203237518"},
            {"/3/0/18", "205 1.0"},
            {"/3/0/16", "205 UQ"},
            {"/3/0/17", "205 Cellular module"},
            {"/3/0/10", kib(space.free_blocks)},
            {"/3/0/21", kib(space.blocks)},
            {"/3/0/30000", "404"},
        };
        for (const auto& [path, answer] : cases) EXPECT_EQ(answer, agent.get(path)) << path;
        EXPECT_EQ("(500)", agent.value(3, 0, 9));
        EXPECT_EQ("204", agent.post("/3/0/12"));
        EXPECT_EQ(raw(0), agent.value(3, 0, 11, 9));
        EXPECT_EQ("(500)", agent.value(3, 0, 11, 10));
        script("fail dms 33 3");
        EXPECT_EQ("205", agent.get("/3/0/0")) << "a text that cannot be had is empty";
    });
}

TEST(DeviceObject, OperatorsHaveTheirOwnValues) {
    run([] {
        script("set svn 07");
        EXPECT_EQ("205 07", Agent({OBJECT(Device)}, "ATT").get("/3/0/19"));
        const Agent agent({OBJECT(Device)}, "VZW");
        EXPECT_NE("205 07", agent.get("/3/0/19"));
        EXPECT_EQ("89882110000001234567", agent.value(3, 0, 30000, 0));
        for (const auto& [net, text] :
             {std::pair{"home", "Home"}, {"roaming", "Roaming"}, {"none", "(500)"}}) {
            script(std::string("net ") + net);
            EXPECT_EQ(text, agent.value(3, 0, 30000, 1));
        }
        EXPECT_EQ("204", agent.write("/3/0/14", "UTC-03:00"));
        EXPECT_EQ(-12, zone());
        EXPECT_EQ("205 UTC-03:00", agent.get("/3/0/14"));
        EXPECT_EQ("400", agent.write("/3/0/14", "+01:00"));
    });
}

TEST(DeviceObject, SetsTheClockButNotAgainAtARestart) {
    run([] {
        {
            const Agent agent({OBJECT(Device)});
            EXPECT_EQ("204", agent.write("/3/0/14", "-00:45"));
            EXPECT_EQ("205 -00:45", agent.get("/3/0/14"));
            EXPECT_EQ("204", agent.write("/3/0/14", "+05:30"));
            EXPECT_EQ(22, zone());
            EXPECT_EQ("205 +05:30", agent.get("/3/0/14"));
            EXPECT_EQ("400", agent.write("/3/0/14", "+05:20"));
            EXPECT_EQ("204", agent.write("/3/0/13", "1800000000"));
            set_zone(4);
            agent.expect_refusals(3, 0,
                                  {{14, "*02:00", 400},
                                   {14, "+25:00", 400},
                                   {14, "+01:-15", 400},
                                   {14, "+01", 400},
                                   {14, "", 400},
                                   {14, "+00:983040", 400},
                                   {14, "+24:15", 500},
                                   {14, std::string(255, '+'), 500},
                                   {13, "123456789", 500},
                                   {13, "", 500},
                                   {13, raw(5), 500},
                                   {13, raw(-5), 500},
                                   {13, raw(std::int64_t{1735000000000}), 500},
                                   {0, "Other", 500}});
        }
        sleep_ms(100'000);
        EXPECT_EQ("205 1800000100", Agent({OBJECT(Device)}).get("/3/0/13"));
        EXPECT_EQ(4, zone()) << "as the host has set it since";
    });
}

TEST(DeviceObject, RebootIsAnnouncedAndComesFourSecondsLater) {
    const auto reboot = [] {
        testing_kernel::spawn("sys_m", 20, [] { sys_m_task(0); });
        Agent({OBJECT(Device)}).post("/3/0/4");
        sleep_ms(60'000);
    };
    EXPECT_FATAL(run(reboot), "reset: requested");
    run([] {
        pretend_session();
        const Agent agent({OBJECT(Device)});
        testing_agent::Trace trace;
        EXPECT_EQ("204", agent.post("/3/0/4"));
        EXPECT_EQ("1 after 4000", next_notice());
        sleep_ms(3950);
        EXPECT_FALSE(trace.had("Reboot scheduled from server"));
        sleep_ms(100);
        EXPECT_TRUE(trace.had("Reboot scheduled from server"));
    });
}

TEST(DeviceObject, AFactoryResetLeavesTheNextStartTheDefaultTree) {
    run([] {
        put("lwm2m/BRN/custom/white_listed", "");
        const auto present = [] {
            std::string names;
            for (const std::string name : {"DEF", "CUR", "BST", "custom", "factoryReset"}) {
                if (brant_lwm2m_utils_file_exists(("lwm2m/BRN/" + name).c_str()) == 0)
                    names += name;
            }
            return names;
        };
        {
            const Agent agent({OBJECT(Device)});
            put("lwm2m/BRN/CUR/object_list", "");
            put("lwm2m/BRN/BST/object_list", "");
            EXPECT_EQ("204", agent.post("/3/0/5"));
        }
        EXPECT_EQ("DEFCURBSTcustomfactoryReset", present());
        brant_lwm2m_utils_check_fw_updated(true, "BRN");
        EXPECT_EQ("DEF", present());
    });
}

TEST(DeviceObject, ReadsTakeNothing) {
    run([] {
        const Agent agent({OBJECT(Device)}, "VZW");
        const auto read_all = [&] {
            for (int resource = 0; resource <= 21; ++resource) agent.value(3, 0, resource);
        };
        read_all();
        const auto before = testing_pdp::heaps_used();
        for (int i = 0; i < 1000; ++i) read_all();
        EXPECT_EQ(before, testing_pdp::heaps_used());
    });
}

}  // namespace

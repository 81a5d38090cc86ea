#include "dataservices/iot_app/psm/test_app/test_app.h"

#include <gtest/gtest.h>

#include "dataservices/iot_app/psm/client/testing.h"

namespace {

using Files = std::vector<std::pair<const char*, std::string>>;

// The seconds that the modem is asked for; empty when it is not asked within 200 s.
std::string asked(const Files& files, const char* steps = "") {
    const testing_flash::Folder folder;
    for (const auto& [name, content] : files) testing_psm::put(folder, name, content);
    const std::string log = testing_psm::live(folder, std::string("set psm 1\n") + steps, [] {
        testing_kernel::spawn("psm_test_app", 148, psm_test_main);
        testing_kernel::sleep_ms(200'000);
    });
    constexpr std::string_view kLine = "modem: power saving for ";
    const std::size_t place = log.find(kLine);
    return place == log.npos ? "" : std::to_string(std::stoi(log.substr(place + kLine.size())));
}

TEST(PsmTestApp, VotesByItsFiles) {
    const std::string module = testing_host::read_file(SLEEPER_IMAGE);
    EXPECT_EQ(asked({{"dam_psmtest.bin", module}}), "");
    EXPECT_EQ(asked({{"enable_auto_test", ""}}), "150");
    EXPECT_EQ(
        asked({{"enable_auto_test", "TIME_IN_PSM=600"}, {"enable_legacy_test", "TIME_IN_PSM=70"}}),
        "70");
    EXPECT_EQ(asked({{"enable_auto_test", "ACTIVE_TIMER=3"}}), "");
    EXPECT_EQ(asked({{"enable_auto_test", ""}, {"dam_psmtest_llvm.bin", module}}), "50");
    EXPECT_EQ(asked({{"enable_auto_test", ""}, {"dam_psmtest.bin", "damaged"}}), "");
}

TEST(PsmTestApp, WaitsForTheNetwork) {
    EXPECT_EQ(asked({{"enable_auto_test", ""}}, "net none"), "");
    EXPECT_EQ(asked({{"enable_auto_test", ""}}, "net none\nat 100 net home"), "150");
}

}  // namespace

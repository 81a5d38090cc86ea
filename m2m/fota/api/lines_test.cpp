#include "m2m/fota/api/report.h"
#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;

TEST(FotaLines, AllReachAHostThatReadsAndWaitForNoOther) {
    testing_m2mb::run({.modem = true, .starts = {testing_atp::join_modem}}, [] {
        testing_atp::start_parser();
        ASSERT_EQ(1, m2mb_fota_printfInit(0, 1));
        constexpr int kLines = 250;
        const auto write_all = [] {
            for (int line = 0; line < kLines; ++line) m2mb_fota_progress(0, line);
        };
        std::string expected;
        for (int line = 0; line < kLines; ++line) {
            expected += "\r\n[OTA] Prctg " + std::to_string(line) + "\r\n";
        }
        write_all();
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(expected + "\r\n", host.received());

        host.send("AT");  // half a line holds all others up
        const std::uint32_t start = m2mb_os_getSysTicks();
        write_all();
        EXPECT_LT(m2mb_os_getSysTicks() - start, 200u);
    });
}

}  // namespace

#include "m2m/m2mb/fota/family/family.h"

#include "m2m/fota/api/downloads.h"
#include "m2m/fota/testing.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/testing/lines.h"

namespace {

using Lines = std::vector<std::string>;

Lines lines() {
    testing_kernel::sleep_ms(500);
    return std::exchange(testing_module::lines, {});
}

TEST(FotaOfModule, CallsReachTheServiceAndADownloadOutlivesItsModule) {
    nand::geometry.block_pages = 1;
    const testing_m2mb::Ground ground{
        .device = &flash_driver,
        .starts = {m2mb_fota_register, m2mb_trace_register, m2mb_trace_enableAll},
    };
    testing_m2mb::run(ground, [] {
        testing_module::keep_lines();
        for (const auto type : {M2MB_FOTA_HTTP, M2MB_FOTA_FTP}) {
            fota::register_download(type,
                                    [](const fota::Download&, M2MB_OS_TASK_T**) { return 1; });
        }
        const Lines kBegun{"8 0: area 2048 296960, config 2 9, state FFFF, code 10",
                           "foreign 0, download 1, deinit 0"};
        {
            const testing_m2mb::Module module(FOTA_CALLS_IMAGE);
            EXPECT_EQ(kBegun, lines());
        }
        fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED);
        EXPECT_EQ("first", testing_fota::content(fota::kPackageArea, 5, 2048));

        const testing_m2mb::Module module(FOTA_CALLS_IMAGE);
        EXPECT_EQ(kBegun, lines());
        fota::end_download(M2MB_FOTA_FTP_ENDED, M2MB_FOTA_NO_FOLDER);
        EXPECT_EQ(Lines{"event 1 of 8 bytes, status 6"}, lines());
    });
}

}  // namespace

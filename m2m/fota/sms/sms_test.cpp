/*
 * Drives an update started by SMS from end to end on a simulated module with flash, modem, parser
 * and FTP server. `run` brings up that ground for a test body; `begin` sets the state to 1 before
 * it calls `sms_fota_init`, and a test then polls the state each second until it is 0 again. The
 * first test goes through a real download and check, while the second registers a download that
 * only records what it is given and ends each attempt by hand.
 */
#include "m2m/fota/sms/sms.h"

#include "core/power/npa/resource.h"
#include "m2m/fota/api/downloads.h"
#include "m2m/fota/download/download.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/start/start.h"
#include "m2m/fota/testing.h"
#include "m2m/ftpc/testing.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/pdp/testing.h"

namespace {

using testing_atp::host;
using testing_kernel::sleep_ms;

const sms_fota_fields kFields{"10.0.2.2:2121", "me", "secret", "new/u.bin", "", ""};

void run(const std::function<void()>& body) {
    nand::geometry.block_pages = 2;
    const testing_m2mb::Ground ground{
        .modem = true,
        .device = &flash_driver,
        .starts = {npa_init, testing_pdp::start, testing_atp::join_modem},
    };
    testing_m2mb::run(ground, [&] {
        testing_atp::start_parser();
        body();
    });
}

void begin(const sms_fota_fields& fields) {
    sms_fota_state_set(1);
    EXPECT_EQ(1, sms_fota_init(fields));
}

void run_to_its_end() {
    begin(kFields);
    // Bounded at 300 polls, so an update that never ends fails the expectation below instead of
    // hanging the test.
    for (int i = 0; i < 300 && sms_fota_state_get(); ++i) sleep_ms(1000);
    EXPECT_EQ(0, sms_fota_state_get());
}

TEST(SmsFota, InstallsAPackageThatPassesTheCheck) {
    run([] {
        m2mb_fota_downloads_register();
        testing_ftp::Server server;
        const std::string apps = testing_fota::noise(20'000, 1);
        std::string& file = server.files["u.bin"];
        file = fota::Package{.images = {fota::raw_image(fota::kApps, apps)}}.bytes();
        // `file` is a reference to the server's copy, so the flipped bit spoils what the next
        // download fetches. The same flip further down restores it.
        file.back() ^= 1;
        run_to_its_end();
        EXPECT_EQ("", host.received());
        EXPECT_EQ(0, fota_main_urc_init());

        file.back() ^= 1;
        run_to_its_end();
        EXPECT_EQ("\r\n#OTAEV: \"FOTA REBOOT\"\r\n\r\n", host.received());
        ASSERT_EQ(1, fota_main_urc_init());
        // An installing `fota_main_run` does not return, so it gets a task of its own and the test
        // only sleeps beside it.
        testing_kernel::spawn("next start", 230, fota_main_run);
        sleep_ms(20'000);
        EXPECT_TRUE(testing_fota::content(fota::kApps, apps.size()) == apps);
    });
}

TEST(SmsFota, TriesOtherContextsUnlessTheOperatorHasItsOwn) {
    run([] {
        // Static, because the download registered below is a lambda without captures.
        static std::string cids, url;
        const auto failing_run = [](const char* operator_name, const sms_fota_fields& fields) {
            testing_m2mb::script(std::string("set nv 50107 ") + operator_name);
            cids.clear();
            begin(fields);
            // Each attempt is ended with a failed login. The bound of nine contexts stops a run
            // that would go on trying for ever.
            for (sleep_ms(1000); sms_fota_state_get() && cids.size() < 9; sleep_ms(1000)) {
                fota::end_download(M2MB_FOTA_FTP_ENDED, M2MB_FOTA_NO_LOGIN);
            }
            return cids;
        };
        EXPECT_EQ("", failing_run("585858", kFields)) << "refused: there is no FTP download yet";

        fota::register_download(M2MB_FOTA_FTP, [](const fota::Download& given, M2MB_OS_TASK_T**) {
            cids += std::to_string(given.ftp.cid);
            url = given.ftp.url;
            return 1;
        });
        // Each digit is the context of one attempt: here 1 to 6 in turn, for the two operators
        // below just one.
        EXPECT_EQ("123456", failing_run("585858", kFields));
        EXPECT_EQ("ftp://10.0.2.2:2121/new/u.bin", url);
        EXPECT_EQ("3", failing_run("565A57", kFields));
        sms_fota_fields endless{"ftp://h", "", "", "", "more", ""};
        // Leaves no terminating zero in the path, so a copy that ran on would pick up "more" from
        // the next field. The URL must stop after 95 characters.
        std::ranges::fill(endless.path, 'p');
        EXPECT_EQ("1", failing_run("415454", endless));
        EXPECT_EQ("ftp://h/" + std::string(95, 'p'), url);
    });
}

}  // namespace

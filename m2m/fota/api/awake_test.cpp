#include "dataservices/iot_app/psm/client/testing.h"
#include "m2m/fota/api/downloads.h"
#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/os/testing.h"

namespace {

using testing_kernel::sleep_ms;

void answer(psm_daemon_status* message) {
    if (message->status == kPsmHealthCheck) psm_client_health_check_ack(message->client_id);
}

void vote() {
    static std::int32_t id;
    ASSERT_EQ(kPsmOk, psm_client_register(&id, answer));
    const psm_vote_times hours{0, 1, psm_in(36'000)};
    ASSERT_EQ(kPsmOk, psm_client_enter_power_save(id, &hours));
}

TEST(FotaAwake, PowerSavingWaitsForADownloadAndForTheCheckBehindIt) {
    const testing_flash::Folder folder;
    const std::string log = testing_psm::live(folder, "set psm 1", [] {
        time_init();
        time_init_conf();
        m2mb_os_init();
        fota::register_download(M2MB_FOTA_HTTP, [](const auto&, auto**) { return 1; });
        M2MB_FOTA_T* fota;
        ASSERT_EQ(1, m2mb_fota_init(&fota, nullptr, nullptr));
        const M2MB_FOTA_HTTP_T where{1, "host", 0, "/p", 0, 0, nullptr};
        ASSERT_EQ(1, m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where));
        vote();
        sleep_ms(1'800'000);
        fota::end_download(M2MB_FOTA_HTTP_ENDED, M2MB_FOTA_DOWNLOADED);
        sleep_ms(100'000);
        log_line("> on for the check");
        sleep_ms(60'000);
        log_line("> on for nothing");
    });
    EXPECT_NE(log.npos, log.find("> on for the check")) << log;
    EXPECT_NE(log.npos, log.find("power off for ")) << log;
    EXPECT_EQ(log.npos, log.find("> on for nothing")) << log;
}

}  // namespace

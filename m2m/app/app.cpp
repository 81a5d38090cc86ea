#include "m2m/app/app.h"

#include <clocale>
#include <cstdint>
#include <cstdlib>

#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/time_counts.h"
#include "core/services/timer/timer.h"
#include "m2m/app/agent.h"
#include "m2m/at/apps/apps.h"
#include "m2m/at/base/base.h"
#include "m2m/at/cmux/cmux.h"
#include "m2m/at/config/config.h"
#include "m2m/at/gps/gps.h"
#include "m2m/at/lwm2m/lwm2m.h"
#include "m2m/at/nipd/nipd.h"
#include "m2m/at/ntp/ntp.h"
#include "m2m/at/update/update.h"
#include "m2m/fota/autofwswitch/autofwswitch.h"
#include "m2m/fota/download/download.h"
#include "m2m/fota/installer/agent/agent.h"
#include "m2m/fota/start/start.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/appmng/family/family.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/ati/family/family.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/backup/family/family.h"
#include "m2m/m2mb/crypto/family/family.h"
#include "m2m/m2mb/fota/family/family.h"
#include "m2m/m2mb/fs/family/family.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/gnss/family/family.h"
#include "m2m/m2mb/gpio/family/family.h"
#include "m2m/m2mb/i2c/family/family.h"
#include "m2m/m2mb/info/family/family.h"
#include "m2m/m2mb/ipraw/family/family.h"
#include "m2m/m2mb/lwm2m/family/family.h"
#include "m2m/m2mb/net/family/family.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/parser_service/parser_service.h"
#include "m2m/m2mb/pdp/family/family.h"
#include "m2m/m2mb/power/family/family.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/rtc/family/family.h"
#include "m2m/m2mb/secure_ms/family/family.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "m2m/m2mb/sim/family/family.h"
#include "m2m/m2mb/sms/family/family.h"
#include "m2m/m2mb/socket/family/family.h"
#include "m2m/m2mb/spi/family/family.h"
#include "m2m/m2mb/ssl/family/family.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/uart/family/family.h"
#include "m2m/m2mb/usb/family/family.h"

TRACE_SOURCE("m2m_app", TC_GENERIC);

namespace {

constexpr std::uint32_t kSettleMs = 6000;

struct {
    M2MB_ATP_T* parser = nullptr;
    bool has_no_modules_folder = false;
    std::uint32_t seconds = 0;
} g;

void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

void prepare_library() {
    std::setlocale(LC_ALL, "C");
    std::srand(static_cast<unsigned>(kron_sysclock_get_ticks()));
}

// The parser demands one of whoever starts it, but tells it nothing.
void atpCallback_test(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void*, void*) {
    TRACE(DEBUG, "atpCallback_test: event [%u]", unsigned(event));
}

void make_modules_folder() {
    constexpr char kFolder[] = "mod";
    constexpr std::uint32_t kMode = 0660;
    M2MB_FS_DIR_T* folder = m2mb_fs_opendir(kFolder);
    if (folder != nullptr) {
        m2mb_fs_closedir(folder);
    } else {
        g.has_no_modules_folder = m2mb_fs_mkdir(kFolder, kMode) != 0;
    }
}

// What customer modules may call.
constexpr void (*kFamilies[])() = {
    m2mb_fs_register,         m2mb_os_register,        m2mb_hwTmr_register,
    m2mb_atp_register_family, m2mb_uart_register,      m2mb_rtc_register,
    m2mb_power_register,      m2mb_ati_register,       m2mb_trace_register,
    m2mb_backup_register,     m2mb_appMng_register,    m2mb_info_register,
    m2mb_gpio_register,       m2mb_i2c_register,       m2mb_spi_register,
    m2mb_usb_register,        m2mb_pdp_register,       m2mb_socket_register,
    m2mb_ssl_register,        m2mb_net_register,       m2mb_ipraw_register,
    m2mb_fota_register,       m2mb_sms_register,       m2mb_sim_register,
    m2mb_crypto_register,     m2mb_secure_ms_register, m2mb_secure_ms_crypto_register,
    m2mb_gnss_register,       m2mb_lwm2m_register,
};

// Does not return when there are any: nothing else may start on half-installed firmware.
void install_waiting_images() {
    if (fota_main_urc_init() != 1) return;
    m2mb_trace_enableAll();
    fota_main_run();
}

void start_applications() {
    _m2mb_appMng_loadSpecified("core/file_load");
    const std::uint32_t result = m2mb_appMng_init();
    if (result == M2MB_APPMNG_SUCCESS || result == M2MB_APPMNG_NO_FILE) return;  // there are none
    TRACE(ERROR, "ERROR starting appfield applications");
}

// In this order: each needs those before it. The first command that is registered with a name
// keeps it, and the list of names is written when all are there.
constexpr void (*kStartSteps[])() = {
    prepare_library,
    // For two agents with many instances, beside the modules' connections.
    [] { m2mb_os_memInit(2 * M2MB_OS_HEAP_SIZE); },
    install_waiting_images,
    m2mb_fota_downloads_register,
    fota_agent_rb_register,
    [] {
        for (const auto add : kFamilies) add();
    },
    [] { m2mb_rm_start(); },
    [] { m2mb_trace_enableAll(); },
    [] { m2mb_secure_ms_init(); },
    at_parser::open,
    [] { m2mb_atp_init(&g.parser, atpCallback_test, nullptr); },
    [] { m2mb_atp_register_activity(m2mb_appMng_hostIsActive); },
    m2mb_ati_start,
    [] { app_init_atbase(g.parser); },
    [] { app_init_atamp(g.parser); },
    [] { app_init_atplus(g.parser); },
    [] { app_init_NIPD(g.parser); },
    [] { app_init_atm2m(g.parser); },
    [] { app_init_atlwm2m(g.parser); },
    atcmux_app_init,
    [] { ntp_at_app_init(); },
    [] { app_init_AUTOFWSWITCH(g.parser); },
    [] { app_init_atgps(g.parser); },
    [] { fota_main_run(); },
    [] { m2mb_extatp_start(g.parser); },
    make_modules_folder,
    start_applications,
    [] {
        init_m2mapps_AT_cmd({register_OTAUPW, register_OTAUP});
    },
    m2mb_atp_clac_list_init,
    [] { sleep_ms(kSettleMs); },
};

}  // namespace

void m2m_app() {
    rcinit_task_ready();
    for (const auto step : kStartSteps) step();
    TRACE(LOG, "M2M Main started...");
    if (g.has_no_modules_folder) TRACE(LOG, "Folder mod not created ");
    m2m_main::start_agent();
    for (;;) {
        timer_sleep(1000, units::kMilliseconds, g.seconds < m2m_main::kResumeSecond);
        TRACE(DEBUG, "Cnt M2M main [%u]", unsigned(++g.seconds));
        m2m_main::resume_agent_after_update(g.seconds);
    }
}

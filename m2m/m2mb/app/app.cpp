#include "m2m/m2mb/app/app.h"

#include <clocale>
#include <cstdint>
#include <cstdlib>

#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/time_counts.h"
#include "m2m/at/base/base.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"

namespace {

constexpr std::uint32_t kSettleMs = 6000;

struct {
    M2MB_ATP_T* parser = nullptr;
    bool has_no_modules_folder = false;
    std::uint32_t seconds = 0;
} g;

void trace(std::uint32_t line, const char* text) {
    m2mb_trace_printf("m2m_app", line, TC_GENERIC, M2MB_TRACE_LOG, "%s", text);
}

void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

void prepare_library() {
    std::setlocale(LC_ALL, "C");
    std::srand(static_cast<unsigned>(kron_sysclock_get_ticks()));
}

void atpCallback_test(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void*, void*) {
    m2mb_trace_printf("m2m_app", __LINE__, TC_GENERIC, M2MB_TRACE_DEBUG,
                      "atpCallback_test: event [%u]", unsigned(event));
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

// In this order: each needs those before it. The first command that is registered with a name
// keeps it, and the list of names is written when all are there.
constexpr void (*kStartSteps[])() = {
    prepare_library,
    [] { m2mb_os_init(); },
    [] { m2mb_trace_enableAll(); },
    [] { m2mb_atp_init(&g.parser, atpCallback_test, nullptr); },
    [] { app_init_atbase(g.parser); },
    [] { app_init_atamp(g.parser); },
    [] { app_init_atplus(g.parser); },
    [] { m2mb_extatp_start(g.parser); },
    make_modules_folder,
    m2mb_atp_clac_list_init,
    [] { sleep_ms(kSettleMs); },
};

}  // namespace

void m2m_app() {
    rcinit_task_ready();
    for (const auto step : kStartSteps) step();
    trace(__LINE__, "M2M Main started...");
    if (g.has_no_modules_folder) trace(__LINE__, "Folder mod not created ");
    for (;;) {
        sleep_ms(1000);
        m2mb_trace_printf("m2m_app", __LINE__, TC_GENERIC, M2MB_TRACE_DEBUG, "Cnt M2M main [%u]",
                          unsigned(++g.seconds));
    }
}

#include "core/debugtools/err_init/err_init.h"

#include <cstdio>

#include "core/debugtools/err.h"
#include "core/debugtools/fatal_path.h"
#include "core/debugtools/image_version.h"
#include "core/debugtools/sys_m/sys_m.h"
#include "core/securemsm/scm/scm.h"
#include "core/services/dnt_nv_efs/dnt_nv_efs.h"
#include "core/services/msg/msg.h"
#include "core/services/timetick/system_timer.h"
#include "core/systemdrivers/chip/chip_power.h"
#include "platform/log/log.h"

namespace {

using fatal_path::Action;
using fatal_path::setup;

constexpr char kDirectory[] = "err";
constexpr dnt_nv_item kItems[] = {
    {"err_fatal_action", 1, 0},
    {"err_fatal_mproc_timeout_value", 1, 0},
    {"err_hw_reset_detect_enable", 1, 0},
};
constexpr std::uint8_t kLastItem = std::size(kItems) - 1;

DalDeviceHandle* timer;

std::uint64_t read_counter() {
    std::uint64_t count = 0;
    dal_call(timer, &SystemTimerInterface::get_count, &count);
    return count;
}

// Only a legacy monitor takes this call.
void set_crash_mode(std::uint32_t secure_world_decides) {
    std::uint32_t response;
    tz_syscall(kTzCrashService, kTzCrashMode, &secure_world_decides, sizeof secure_world_decides,
               &response, sizeof response);
}

// What is no action leaves it as it was.
void store_action(unsigned value) {
    set_crash_mode(0);
    if (value > fatal_path::kAsItIs) return;
    setup.action = static_cast<Action>(value);
    if (setup.action == fatal_path::kAsItIs) set_crash_mode(1);
}

void read_action() {
    dnt_nv_efs_register(0, 0, kLastItem, kItems, kDirectory);
    for (std::uint32_t index = 0; index <= kLastItem; ++index) {
        dnt_nv_efs_create_item(index, kItems, kDirectory, '0');
    }
    if (sys_m_platform_query()) return store_action(fatal_path::kStayInDownload);
    std::uint8_t digit;
    if (dnt_nv_efs_read_item(0, 1, &digit) != kDntRead) {
        // A fatal error here would come again at every start.
        log_line("err: %s cannot be read, action 0", kItems[0].name);
        digit = '0';
    }
    store_action(digit - unsigned{'0'});
}

void copy_image_versions() {
    auto& versions = err_crash_record().image_versions;
    const char* const texts[] = {kImageVersion, kImageVariant, kImageBuild};
    for (std::size_t i = 0; i < std::size(texts); ++i) {
        std::snprintf(versions[i], sizeof versions[i], "%s", texts[i]);
    }
}

}  // namespace

int err_init() {
    DalDeviceHandle* power;
    if (DalSys_DeviceAttach(kChipPowerId, &power) != kDalOk) {
        MSG_ERROR("no device for the chip's power: fatal errors only reset");
        return 1;
    }
    if (DalSys_DeviceAttachByName("SystemTimer", &timer) != kDalOk) {
        ERR_FATAL("err", __LINE__, 0, 0, 0);
    }
    setup.counter = read_counter;
    setup.failure_reason = sys_m_failure_reason();
    std::snprintf(setup.failure_reason, kFailureReasonSize, "%s",
                  "SFR Init: wdog or kernel error suspected.");
    err_log_init();

    read_action();
    if (setup.action != fatal_path::kAsItIs) {
        tz_set_dload_mode(fatal_path::download_cookie(setup.action));
    }
    fatal_path::stamp_layout(err_crash_record());
    copy_image_versions();
    setup.ready = true;
    MSG(kMsgHigh, "error services are up, action %u", setup.action);
    return 1;
}

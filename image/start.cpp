/*
 * Brings the program up in two stages. start_board opens what the rest depends on and gives up at
 * the first failure, before the secure world is started or files are provisioned. start_firmware
 * then installs the hooks and tables and hands over to rcinit_start, which gets
 * termination_setting to look up numbers by name.
 */
#include "image/start.h"

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/storage/efs/protected_paths.h"
#include "core/systemdrivers/properties/properties.h"
#include "dataservices/iot_app/iot_app.h"
#include "dataservices/location/orbd/orbd.h"
#include "dataservices/location/terra/terra.h"
#include "image/battery_hooks.h"
#include "image/bridge_hooks.h"
#include "image/device_table.h"
#include "image/dxi_blocks.h"
#include "image/factory_files.h"
#include "image/fatal_notices.h"
#include "image/lwm2m_hooks.h"
#include "image/net_hooks.h"
#include "image/pcx_services.h"
#include "image/startup_table.h"
#include "image/time_files.h"
#include "m2m/m2mb/fs/fs.h"
#include "platform/flash/files.h"
#include "platform/hw/i2c/charger.h"
#include "platform/hw/uart/uart.h"
#include "platform/modem/modem.h"
#include "platform/modules/modules.h"
#include "platform/secure/images/images.h"
#include "platform/secure/monitor/monitor.h"

namespace {

// On failure `value` is left untouched, so the caller must go by the result.
bool termination_setting(const char* name, std::uint32_t* value) {
    DalPropHandle settings;
    DalPropVar setting;
    if (DalSys_GetPropertyHandleByName("tms_rcinit", &settings) != kDalOk ||
        DalSys_GetPropertyValue(settings, name, 0, &setting) != kDalOk) {
        return false;
    }
    *value = setting.number;
    return true;
}

}  // namespace

bool start_board() {
    hw::charger_fit(true);
    // The order counts: a failure skips the steps to its right, and nothing already opened is
    // closed here.
    if (!flash::open_store() || !modem::start() || !hw::uarts_start()) return false;
    secure::start_world();  // now, so that it is ready when the firmware first calls it
    secure::renew_images();
    factory_files_provision();
    flash::settle_when_idle();
    return true;
}

void start_firmware() {
    fatal_notices_install();
    kron_dxi_init(kDxiBlocks);
    modules::set_request_hook(dxi_module_request_hook);
    m2mb_fs_protect_areas();
    // Each image path gets secure::is_whole as its check, before any start-up row runs.
    for (const std::string& path : secure::image_paths()) {
        fs_firmware_file_register(path.c_str(), secure::is_whole);
    }
    device_table_install();
    battery_hooks_install();
    bridge_hooks_install();
    lwm2m_hooks_install();
    net_hooks_install();
    geon_orbd::install();
    geon_terrawwan::install();
    pcx_services_install();
    time_files_install();
    // Comes last so that the rows find every hook above in place.
    rcinit_start(kStartupTable, termination_setting);
}

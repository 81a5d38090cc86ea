/*
 * Fills hbx_bridge_above with four functions whose headers lie in m2m, so that a lower layer can
 * call them through that table.
 */
#include "image/bridge_hooks.h"

#include "dataservices/tethering/hbx_bridge/hbx_bridge.h"
#include "m2m/fota/status.h"
#include "m2m/m2mb/info/ico.h"
#include "m2m/m2mb/modem_at/modem_at.h"

void bridge_hooks_install() {
    hbx_bridge_above.ico_get_hw_variant = ico_get_hw_variant;
    hbx_bridge_above.fota_stat_boot_check = fota_stat_boot_check;
    hbx_bridge_above.m2m_pcx_at_open = m2m_pcx_at_open;
    hbx_bridge_above.m2m_pcx_at_send_cmd = m2m_pcx_at_send_cmd;
}

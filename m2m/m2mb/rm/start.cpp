#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/rm/support.h"

int m2mb_rm_start() {
    if (rm::start_clients() && rm::start_support() && rm::start_worker()) m2mb_rm_markReady();
    dxi_set_module_api(m2mb_rm_entry);
    return 1;
}

#include "image/pcx_services.h"

#include "core/mproc/pcx/csi.h"
#include "core/mproc/pcx_fs_svc/fs_svc.h"
#include "core/services/time/alarm/alarm.h"
#include "m2m/m2mb/parser_service/parser_service.h"

void pcx_services_install() {
    // One row a service.
    for (const auto start : {
             pcx_at_parser_service_start,
             pcx_fs_service_start,
             pcx_rtc_service_start,
         }) {
        pcx_fw_add_service(start);
    }
}

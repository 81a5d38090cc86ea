/*
 * Ties each download type to the function that begins such a download.
 */
#include "m2m/fota/download/download.h"

#include "m2m/fota/download/protocols.h"

void m2mb_fota_downloads_register() {
    fota::register_download(M2MB_FOTA_HTTP, fota::m2mb_fota_http_start);
    fota::register_download(M2MB_FOTA_FTP, fota::m2mb_fota_ftp_task_create);
}

// Between `m2mb_fota_get_delta` and the protocols that it starts.
#pragma once

#include <cstdint>

#include "m2m/fota/api/fota.h"
#include "m2m/m2mb/os/os.h"

namespace fota {

// The caller's parameters, copied. They are good until the download ends.
struct Download {
    M2MB_FOTA_HTTP_T http;  // its `tls` leads here, or is null
    M2MB_FOTA_TLS_T tls;    // its count may be more than `ciphers` has room for
    std::uint8_t ciphers[M2MB_FOTA_MOST_CIPHERS];
    M2MB_FOTA_FTP_T ftp;
};

// Makes the download's task and stores it in `slot`: 1 or 0.
using StartDownload = int (*)(const Download& download, M2MB_OS_TASK_T** slot);
void register_download(M2MB_FOTA_DOWNLOAD type, StartDownload start);

// The last thing that the task does: frees the context and tells the client.
void end_download(M2MB_FOTA_EVENT event, M2MB_FOTA_STATUS status);

}  // namespace fota

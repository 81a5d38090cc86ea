// An application's image against its checks, and the safety copy of the first application.
#pragma once

#include <cstdint>

#include "m2m/m2mb/backup/backup.h"

struct AppImage {
    char path[128];
    std::uint32_t size;  // of the file
    M2MB_BACKUP_CRC_T crc;
};

// 0, or an M2MB_APPMNG_RESULT. `out` is filled when the image is sound, its path always.
std::uint32_t check_crc_single_app(const char* name, AppImage* out);

// Both do nothing but for the first application (index 0), and while copies are not kept.
void verifyAndStoreBackupApp(const AppImage& image, int index);
// When there is a copy, the module restarts with it.
void verifyAndRestoreBackupApp(const AppImage& image, int index);

// One safety copy of a customer's application, in the flash partition "0:BACKUP", and the switch
// that says whether such copies are kept.
//
// One operation runs at a time; another one meanwhile answers 0.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_BACKUP_T;
using M2MB_BACKUP_CALLBACK = void (*)(M2MB_BACKUP_T* handle, std::uint32_t event,
                                      std::uint16_t size, void* data, void* user_data);

// 1, or 0 when there is a handle with this callback and user data already. No event is sent.
int m2mb_backup_init(M2MB_BACKUP_T** out, M2MB_BACKUP_CALLBACK callback, void* user_data);
int m2mb_backup_deinit(M2MB_BACKUP_T* handle);  // 1, also for an unknown one

// All answer 1 for success, 0 for a failure, -1 when an argument is missing.
int m2mb_backup_get(M2MB_BACKUP_T* handle, std::uint8_t* out);  // as it was at start
// Counts from the next start on. 0 also deletes the copy.
int m2mb_backup_set(M2MB_BACKUP_T* handle, std::uint8_t value);

struct M2MB_BACKUP_CRC_T {
    std::uint32_t header;
    std::uint32_t code;
};
// 1: there is a sound copy. `matches`: it has this size and these checks.
int m2mb_backup_verify(M2MB_BACKUP_T* handle, std::uint32_t size, const M2MB_BACKUP_CRC_T* crc,
                       std::uint8_t* matches);
int m2mb_backup_store(M2MB_BACKUP_T* handle, const char* path, const M2MB_BACKUP_CRC_T* crc,
                      std::uint32_t size);
// Writes the copy back. A failure leaves a part of the file, which no check accepts.
int m2mb_backup_restore(M2MB_BACKUP_T* handle, const char* path);

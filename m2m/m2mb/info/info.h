// What the module and its SIM are: identity numbers, versions, the model. Each item is asked for
// anew, in the caller's task.
//
// The factory record is in ico.h, what is derived from it in identity.h. Whether the SIM lets a
// command run is the AT parser's own question (m2m/m2mb/atp/questions.h).
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_INFO_T;

enum M2MB_INFO_ITEM : std::uint8_t {
    M2MB_INFO_IMEI = 0,
    M2MB_INFO_FIRMWARE_VERSION = 1,
    M2MB_INFO_SOFTWARE_VERSION = 2,
    M2MB_INFO_MANUFACTURER = 3,
    M2MB_INFO_MODEL = 4,
    M2MB_INFO_HARDWARE_REVISION = 5,
    M2MB_INFO_MSISDN = 6,  // empty when the SIM has none
    M2MB_INFO_IMSI = 7,
    M2MB_INFO_SVN = 8,
    M2MB_INFO_FRAMEWORK_REVISION = 9,
    M2MB_INFO_SMS_SENT = 10,     // no text: its first byte is the number
    M2MB_INFO_TERMINAL_ID = 11,  // 32 hexadecimal digits, then ",0" (derived) or ",1" (stored)
    M2MB_INFO_ICCID = 12,
    M2MB_INFO_FACTORY_IMEI = 13,
};

// All answer 1 or 0.
int m2mb_info_init(M2MB_INFO_T** out);
int m2mb_info_deinit(M2MB_INFO_T* handle);
// The text belongs to the handle, and is good until its next item or its end.
int m2mb_info_get(M2MB_INFO_T* handle, std::uint32_t item, const char** out);
// The item M2MB_INFO_TERMINAL_ID, for callers without a handle.
int m2mb_info_get_tid(char (&out)[36]);

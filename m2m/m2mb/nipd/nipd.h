// Contexts that carry data without IP. For the firmware only. The calls answer 1 or 0 unless their
// line says otherwise.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_NIPD_EVENT : std::uint32_t {
    M2MB_NIPD_UP = 0,
    M2MB_NIPD_DOWN = 1,  // or it did not come up
    M2MB_NIPD_DATA = 2,  // good during the call
};

struct M2MB_NIPD_T;
// Runs in the thread of the data-call manager, or in that of who deactivates the context.
using M2MB_NIPD_CALLBACK = void (*)(M2MB_NIPD_T* handle, std::uint32_t event, std::uint32_t length,
                                    const void* data, std::uint8_t cid, void* user_data);

// The handle lasts as long as the firmware. -1 for a null `out`.
int m2mb_nipd_init(M2MB_NIPD_T** out, M2MB_NIPD_CALLBACK callback, void* user_data);

// The profile of `cid` must be one without IP, and have an APN. User and password may be null. With
// `mo_exception` all data is sent as exception data. A context that has a call keeps it.
int m2mb_nipd_activate(M2MB_NIPD_T* handle, std::uint8_t cid, const char* user,
                       const char* password, std::uint8_t mo_exception);
int m2mb_nipd_deactivate(M2MB_NIPD_T* handle, std::uint8_t cid);  // always 1; "down" comes first
int m2mb_nipd_get_status(M2MB_NIPD_T* handle, std::uint8_t cid, std::uint8_t* is_active);

// -1 when the context has no call.
int m2mb_nipd_send(M2MB_NIPD_T* handle, std::uint8_t cid, const void* data, std::uint32_t length);

// Requests of customer modules to the LwM2M family. The response's byte is the call's result; an
// indication's event is an M2MB_LWM2M_EVENT.
#pragma once

#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/rm/records.h"

// With an M2MB_REQUEST_T, unless the line says otherwise.
enum M2MB_LWM2M_SUBFUNCTION : std::uint16_t {
    M2MB_LWM2M_REQ_INIT = 0,
    M2MB_LWM2M_REQ_DEINIT = 1,
    M2MB_LWM2M_REQ_ENABLE = 2,  // M2MB_LWM2M_WITH_T
    M2MB_LWM2M_REQ_DISABLE = 3,
    M2MB_LWM2M_REQ_ACK = 4,    // M2MB_LWM2M_WITH_T
    M2MB_LWM2M_REQ_READ = 5,   // M2MB_LWM2M_VALUE_T
    M2MB_LWM2M_REQ_WRITE = 6,  // M2MB_LWM2M_VALUE_T
    M2MB_LWM2M_REQ_EXEC = 7,   // M2MB_LWM2M_WITH_T
    M2MB_LWM2M_REQ_SET = 8,    // M2MB_LWM2M_VALUE_T
    M2MB_LWM2M_REQ_GET = 9,    // M2MB_LWM2M_VALUE_T
    M2MB_LWM2M_REQ_GET_STAT = 10,
    M2MB_LWM2M_REQ_STS = 11,      // M2MB_LWM2M_WITH_T
    M2MB_LWM2M_REQ_MON = 12,      // M2MB_LWM2M_AT_T
    M2MB_LWM2M_REQ_NEWINST = 13,  // M2MB_LWM2M_AT_T
};

template <typename Argument>
struct M2MB_LWM2M_WITH_T {
    M2MB_REQUEST_T about;
    const Argument* argument;
};

template <typename Argument>
struct M2MB_LWM2M_AT_T {
    M2MB_REQUEST_T about;
    const m2mb_lwm2m_uri* uri;
    const Argument* argument;
};

struct M2MB_LWM2M_VALUE_T {
    M2MB_REQUEST_T about;
    const m2mb_lwm2m_uri* uri;
    void* data;
    std::uint16_t size;
};
inline constexpr std::uint16_t M2MB_LWM2M_VALUE_SIZE = 18;  // without the padding at its end

static_assert(sizeof(M2MB_LWM2M_WITH_T<char>) == 12 && sizeof(M2MB_LWM2M_AT_T<char>) == 16 &&
              offsetof(M2MB_LWM2M_VALUE_T, size) == 16);

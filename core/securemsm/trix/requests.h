// The requests by which customer modules, and the firmware's proxies, reach secure objects.
//
// An object is an id from 100 to 163 and belongs to who got it; a module's ids are released at its
// end. All ranges must be the caller's own and not empty, the array of arguments too.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    TRIX_OPEN_OVER_DXI = dxi::kSecureObjectIds.first + 1,  // where the opener's id is written
    TRIX_INVOKE_OVER_DXI,                                  // id, `trix_invoke_req`
    TRIX_RELEASE_OVER_DXI,  // id; answers 1 when it is not the caller's
};

// How a request has travelled, besides 0, the results of objects.h and those of the monitor call.
inline constexpr int kTrixNoModule = -1;
inline constexpr int kTrixNoRecord = -3;
inline constexpr int kTrixBadRequest = -4;
inline constexpr int kTrixFailure = -7;
inline constexpr int kTrixNoCopy = 42;
inline constexpr int kTrixTableRefused = 43;
inline constexpr int kTrixUnknownInput = 46;
inline constexpr int kTrixBadBuffer = 47;

inline constexpr std::int32_t kTrixNullId = -1;

// Like `trix_arg`, with an id in place of an object.
union trix_driver_arg {
    struct {
        void* addr;
        std::uint32_t size;
    } b;
    std::int32_t id;
};

struct trix_invoke_req {
    std::uint32_t op;
    std::uint32_t counts;
    std::int32_t result;  // the object's, written back
    std::uint32_t argsize = sizeof(trix_driver_arg);
    trix_driver_arg* args;
};
static_assert(sizeof(trix_driver_arg) == 8 && sizeof(trix_invoke_req) == 20);

// In the library of customer modules.
int dxi_trix_open(std::int32_t* opener);
int dxi_trix_invoke(std::int32_t id, trix_invoke_req* request);
int dxi_trix_release(std::int32_t id);

extern const kron_dxi_handler dxi_trix_request;

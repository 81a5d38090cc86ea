// The pin requests of customer modules; dxi_tlmm.h tells their results. An id serves only the
// module that got it, and is released at its end.
#pragma once

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiTlmmGetId = dxi::kPinIds.first,  // address of the pin's number, out id of 16 bits
    kDxiTlmmReleaseId,                   // address of the pin's number, id
    kDxiTlmmConfigure,                   // id, `dxi_TLMM_Config`
    kDxiTlmmDrive,                       // id, pin, value
    kDxiTlmmRead,                        // unused, pin, out level of 32 bits
};

extern const kron_dxi_handler dxi_tlmm_request;

#include "m2m/m2mb/pdp/calls.h"

#include <cstring>

#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_pdp", TC_PDP);

void _m2mb_init_dss() {
    constexpr int kGeneralMode = 0;
    static bool is_done = false;
    if (is_done) {
        TRACE(LOG, "_m2mb_init_dss already done \r\n");
    } else if (dxi_DSS_Init(kGeneralMode) == kDssOk) {
        is_done = true;
        TRACE(LOG, "_m2mb_init_dss successful \r\n");
    } else {
        TRACE(ERROR, "_m2mb_init_dss failed !! \r\n");
    }
}

namespace pdp {

bool set_number(dss_handle call, dss_parameter parameter, std::int32_t value) {
    const dss_value number{nullptr, value};
    return dxi_DSS_Set_Data_Call_Param(call, parameter, &number) == kDssOk;
}

bool set_text(dss_handle call, dss_parameter parameter, const char* text) {
    if (text[0] == '\0') return true;
    const dss_value value{text, static_cast<std::int32_t>(std::strlen(text))};
    return dxi_DSS_Set_Data_Call_Param(call, parameter, &value) == kDssOk;
}

}  // namespace pdp

#include "m2m/lwm2m/core/application.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("brant_lwm2m_static", TC_LWM2M);

BrantApplicationContext* BrantApplicationContext_New() {
    BrantApplicationContext* application = m2mb::make<BrantApplicationContext>().release();
    if (application == nullptr) {
        AGENT_TRACE(ERROR, "Application context NOT created.");
        return nullptr;
    }
    AGENT_TRACE(DEBUG, "Application context successfully created with address %x",
                lwm2m::word(application));
    return application;
}

void BrantApplicationContext_Free(BrantApplicationContext* application) {
    if (application == nullptr) return;
    MGMTData_ResetTmp(application);
    m2mb_os_free(application);
}

int MGMTData_ResetTmp(BrantApplicationContext* application) {
    if (application == nullptr) return lwm2m::kFailed;
    const int result = brant_lwm2m_utils_generic_free(&application->tmp.buffer);
    if (result != 0) AGENT_TRACE(ERROR, "Error resetting application TMP variables.");
    application->tmp = {};
    return result;
}

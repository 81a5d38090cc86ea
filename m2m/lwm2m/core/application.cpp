/*
 * Makes and frees the application context and clears its scratch area `tmp`. Freeing goes through
 * the same reset that handlers begin with, so a buffer left by the last read goes before the
 * context that holds it.
 */
#include "m2m/lwm2m/core/application.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/secrets.h"

TRACE_SOURCE("brant_lwm2m_static", TC_LWM2M);

BrantApplicationContext* BrantApplicationContext_New() {
    // A server reads what it has written, such as an address with a login.
    BrantApplicationContext* application = lwm2m::make_secret<BrantApplicationContext>().release();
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
    lwm2m::FreeSecret()(application);
}

int MGMTData_ResetTmp(BrantApplicationContext* application) {
    if (application == nullptr) return lwm2m::kFailed;
    const int result = brant_lwm2m_utils_generic_free(&application->tmp.buffer);
    if (result != 0) AGENT_TRACE(ERROR, "Error resetting application TMP variables.");
    // The buffer is released before this, as the assignment overwrites what `tmp` knew of it. It
    // runs after a failed release, too.
    application->tmp = {};
    return result;
}

// What a client keeps for its objects' handlers.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/formats/formats.h"

struct BrantApplicationContext {
    // Where a handler leaves the value of a read. It is good until the next handler is called.
    struct Temporary {
        std::uint8_t flag = 0;
        char text[256] = "";
        std::int32_t number = 0;
        std::int64_t wide_number = 0;
        lwm2m::Buffer buffer;
    } tmp;

    int default_format = lwm2m::kPlainText;
    int fallback_format = lwm2m::kTlv;
    int default_short_server_id = 101;
    std::uint64_t last_poll_seconds = 0;  // of the observations
};

BrantApplicationContext* BrantApplicationContext_New();  // null: no memory
void BrantApplicationContext_Free(BrantApplicationContext* application);
// Clears `tmp`; every handler begins with it. 0 or -1.
int MGMTData_ResetTmp(BrantApplicationContext* application);

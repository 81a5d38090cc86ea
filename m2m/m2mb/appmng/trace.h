// The manager's lines.
#pragma once

#include "m2m/m2mb/trace/trace.h"

#define APP_TRACE(level, ...) \
    m2mb_trace_printf("m2mb_appMng", __LINE__, TC_GENERIC, M2MB_TRACE_##level, __VA_ARGS__)

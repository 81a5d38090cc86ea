// What the calls to the power-management chip report, while its log is on.
#pragma once

#include "core/systemdrivers/pm/results.h"
#include "platform/log/log.h"

inline bool pm_log_enabled = true;

#define PM_LOG(...) (pm_log_enabled ? log_line(__VA_ARGS__) : void())

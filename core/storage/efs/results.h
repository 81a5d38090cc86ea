// How the calls of this component answer.
#pragma once

#include "core/storage/efs/efs.h"
#include "platform/flash/files.h"

// -1, with the reason in the task's error number.
int efs_fail(fs_error::Number reason);

// 0, or `efs_fail`.
int efs_result(fs_error::Number error);

efs_stat_buf efs_to_stat_buf(const flash::Status& status);

// Whether a caller's buffer and count can be used at all.
bool efs_is_buffer(const void* buffer, std::int32_t count);

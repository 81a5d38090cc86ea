#include "core/storage/efs/results.h"

#include "core/kernel/threads.h"

int* efs_errno_ptr() {
    // Before the kernel runs and in interrupts there is no task.
    static int of_nobody;
    static int key = -1;
    const kron_thread_t task = kron_thread_get_id();
    if (task == nullptr) return &of_nobody;
    if (key < 0 && kron_tls_create_key(&key, nullptr) != 0) return &of_nobody;
    return reinterpret_cast<int*>(&task->slots[key]);
}

int efs_fail(fs_error::Number reason) {
    *efs_errno_ptr() = reason;
    return -1;
}

int efs_result(fs_error::Number error) { return error == fs_error::kNone ? 0 : efs_fail(error); }

efs_stat_buf efs_to_stat_buf(const flash::Status& status) {
    return {
        .device = 0,
        .inode = status.inode,
        .mode = status.attributes.mode,
        .links = 1,
        .size = status.size,
        .block_size = flash::kFileBlock,
        .blocks = status.blocks(),
        .accessed = status.accessed,
        .modified = status.modified,
        .changed = status.changed,
        .special_device = 0,
        .owner = status.attributes.owner,
        .group = status.attributes.group,
    };
}

bool efs_is_buffer(const void* buffer, std::int32_t count) {
    return count == 0 || (count > 0 && buffer != nullptr);
}

/*
 * Registers the flush of all streams before it reports ready, then switches the error log on and
 * waits for ever on a signal nobody sets.
 */
#include "core/storage/efs/fs_task.h"

#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/signals.h"
#include "core/storage/efs/stdio.h"

void fs_task(std::uint32_t) {
    rcinit_term_register(
        rcinit_lookup_group("fs"), [](void*) { efs_stdio_flush(nullptr); }, nullptr);
    rcinit_task_ready();
    err_log_enable();
    kron_signal_t nothing;
    kron_signal_init(&nothing);
    for (;;) kron_signal_wait(&nothing, 1, kSignalClear);
}

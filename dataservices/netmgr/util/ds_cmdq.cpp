#include "dataservices/netmgr/util/ds_cmdq.h"

#include "core/kernel/start_thread.h"
#include "core/services/msg/msg.h"

namespace {

constexpr std::uint32_t kCondition = 0x01;
constexpr std::uint32_t kWake = 0x10;
constexpr std::uint32_t kEnded = 0x20;
constexpr std::uint32_t kStackSize = 8192;
constexpr char kKernelError[] = "kernel error";

void discard(ds_cmd* command) {
    if (command->free_f != nullptr) command->free_f(command, command->data);
}

// False when the thread cannot go on.
bool serve_one(ds_cmdq& queue) {
    if (const int status = kron_pimutex_lock(&queue.mutex); status != 0) {
        MSG_TEXT(kMsgError, "pthread_mutex_lock failed: (%d)%s", status, kKernelError);
        return false;
    }
    ds_cmd* command = ds_cmdq_deq(&queue);
    kron_pimutex_unlock(&queue.mutex);

    if (command == nullptr) {
        if (kron_signal_wait(&queue.signal, kWake, kSignalClear) != 0) return true;
        MSG_TEXT(kMsgError, "pthread_cond_wait failed: (%d)%s", -1, kKernelError);
        return false;
    }
    if (command->execute_f == nullptr) {
        MSG(kMsgError, "ds_cmdthrd_main: NULL for cmd->execute_f");
        return false;
    }
    command->execute_f(command, command->data);
    discard(command);
    return true;
}

void ds_cmdthrd_main(void* argument) {
    auto& queue = *static_cast<ds_cmdq*>(argument);
    while (queue.running && serve_one(queue)) {
    }
    kron_signal_set(&queue.signal, kEnded);
}

bool create_lock_and_signal(ds_cmdq& queue) {
    if (const int status = kron_pimutex_init(&queue.mutex); status != 0) {
        MSG_TEXT(kMsgError, "pthread_mutex_init failed: (%d)%s", status, kKernelError);
        return false;
    }
    if (const int status = kron_signal_init(&queue.signal); status != 0) {
        MSG_TEXT(kMsgError, "pthread_cond_init failed: (%d)%s", status, kKernelError);
        kron_pimutex_destroy(&queue.mutex);
        return false;
    }
    return true;
}

}  // namespace

int ds_cmdq_init(ds_cmdq* queue, int maximum, std::uint16_t priority, const char* name) {
    if (queue == nullptr) {
        MSG(kMsgError, "ds_cmdq_init: Bad Param cmdq NULL\n");
        return -1;
    }
    *queue = {};
    queue->maximum = maximum;
    queue->head = queue->tail = ds_dll_init(nullptr);
    if (queue->head == nullptr) {
        MSG(kMsgError, "Failed to allocate memory for cmdq\n");
        return -1;
    }
    if (!create_lock_and_signal(*queue)) {
        ds_dll_free(queue->head);
        *queue = {};
        return -1;
    }
    if (ds_cmdthrd_init(queue, priority, name) == 0) return 0;
    ds_cmdq_deinit(queue);
    return -1;
}

int ds_cmdthrd_init(ds_cmdq* queue, std::uint16_t priority, const char* name) {
    queue->running = true;
    const int result = start_thread(&queue->thread, name != nullptr ? name : "ds_cmdq", priority,
                                    kStackSize, ds_cmdthrd_main, queue);
    if (result == 0) return 0;
    MSG_TEXT(kMsgError, "Cannot start cmdthrd: (%d)%s", result, kKernelError);
    queue->running = false;
    queue->thread = nullptr;
    return -1;
}

int ds_cmdq_enq(ds_cmdq* queue, ds_cmd* command) {
    if (queue == nullptr || queue->head == nullptr || command == nullptr) return -1;
    if (command->execute_f == nullptr) {
        MSG(kMsgError, "ds_cmdq_enq: Bad Param cmd->execute_f NULL");
        return -1;
    }
    if (queue->count > queue->maximum) {
        MSG(kMsgError, "Command queue exceeds configured maximum! %d > %d\n", queue->count,
            queue->maximum);
    }
    Lock lock(queue->mutex);
    ds_dll_el* node = ds_dll_enq(queue->tail, nullptr, command);
    if (node == nullptr) {
        MSG(kMsgError, "Failed to insert into cmdq\n");
        return -1;
    }
    queue->tail = node;
    if (queue->count++ == 0) kron_signal_set(&queue->signal, kWake);
    return 0;
}

ds_cmd* ds_cmdq_deq(ds_cmdq* queue) {
    if (queue == nullptr || queue->head == nullptr) return nullptr;
    Lock lock(queue->mutex);
    void* command = nullptr;
    if (ds_dll_el* node = ds_dll_deq(queue->head, &queue->tail, &command)) {
        --queue->count;
        ds_dll_free(node);
    }
    return static_cast<ds_cmd*>(command);
}

int ds_cmdq_flush(ds_cmdq* queue) {
    if (queue == nullptr || queue->head == nullptr) return -1;
    Lock lock(queue->mutex);
    while (ds_cmd* command = ds_cmdq_deq(queue)) discard(command);
    return 0;
}

int ds_cmdthrd_deinit(ds_cmdq* queue) {
    if (queue == nullptr || queue->head == nullptr) return -1;
    queue->running = false;
    kron_signal_set(&queue->signal, kWake);
    return 0;
}

int ds_cmdq_join_thread(ds_cmdq* queue) {
    if (queue == nullptr || queue->thread == nullptr) {
        MSG(kMsgError, "Command thread not initialized\n");
        return -1;
    }
    kron_signal_wait(&queue->signal, kEnded, 0);
    return 0;
}

int ds_cmdq_deinit(ds_cmdq* queue) {
    if (ds_cmdthrd_deinit(queue) != 0) return -1;
    if (queue->thread != nullptr) ds_cmdq_join_thread(queue);
    ds_cmdq_flush(queue);
    kron_pimutex_destroy(&queue->mutex);
    kron_signal_destroy(&queue->signal);
    ds_dll_free(queue->head);
    *queue = {};
    return 0;
}

int ds_cond_timedwait(kron_signal_t* signal, kron_mutex_t* mutex, std::uint64_t timeout_counts) {
    std::uint32_t bits = 0;
    kron_pimutex_unlock(mutex);
    const int result =
        kron_signal_wait_timed(signal, kCondition, kSignalClear, &bits, timeout_counts);
    kron_pimutex_lock(mutex);
    return result;
}

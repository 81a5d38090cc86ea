#include "m2m/m2mb/os/tasks.h"

#include <cstddef>

struct M2MB_OS_TASK_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {
        os::tag("T_AT"),
        {os::Width::kWord, os::Width::kWord, os::Width::kWord, os::Width::kWord, os::Width::kHalf,
         os::Width::kHalf, os::Width::kHalf, os::Width::kFlag}};
};

static_assert(M2MB_OS_TASK_COMPLETED == std::uint32_t(kernel::ThreadState::kReturned));
static_assert(M2MB_OS_TASK_WAITING == std::uint32_t(kernel::ThreadState::kWaiting));

namespace {

constexpr std::uint32_t kSmallestStack = 1024;

std::uint32_t usable(std::uint32_t stack_size) { return (stack_size - 1) & ~3u; }

// From the heap: the stack, and the record beside it.
M2MB_OS_RESULT_E take_memory(std::uint32_t stack_size, M2MB_OS_TASK_T** task) {
    if (stack_size < kSmallestStack) stack_size = kSmallestStack;
    void* stack = m2mb_os_malloc(usable(stack_size));
    if (stack == nullptr) return M2MB_OS_NO_MEMORY;
    *task = static_cast<M2MB_OS_TASK_T*>(m2mb_os_calloc(sizeof(M2MB_OS_TASK_T)));
    if (*task == nullptr) {
        m2mb_os_free(stack);
        return M2MB_OS_NO_MEMORY;
    }
    (*task)->stack = stack;
    (*task)->stack_size = usable(stack_size);
    (*task)->owns_memory = true;
    return M2MB_OS_SUCCESS;
}

// From the caller's area: the record lies above the stack.
M2MB_OS_RESULT_E divide_area(std::uintptr_t area, std::uint32_t size, M2MB_OS_TASK_T** task) {
    if (size < kSmallestStack) return M2MB_OS_TOO_SMALL;
    const std::uintptr_t start = (area + 3) & ~std::uintptr_t{3};
    const std::uint32_t stack_size =
        usable(size) - sizeof(M2MB_OS_TASK_T) - (start != area ? 4 : 0);
    *task = reinterpret_cast<M2MB_OS_TASK_T*>(start + stack_size);
    std::memset(static_cast<void*>(*task), 0, sizeof(M2MB_OS_TASK_T));
    (*task)->stack = reinterpret_cast<void*>(start);
    (*task)->stack_size = stack_size;
    return M2MB_OS_SUCCESS;
}

void return_memory(M2MB_OS_TASK_T* task) {
    task->tag = 0;
    if (!task->owns_memory) return;
    m2mb_os_free(task->stack);
    m2mb_os_free(task);
}

void run(std::uint32_t input) {
    auto* task = reinterpret_cast<M2MB_OS_TASK_T*>(input);
    task->entry(task->argument);
}

kernel::Status start_thread(M2MB_OS_TASK_T* task, const M2MB_OS_TASK_ATTR_T& attr) {
    kernel::ThreadSetup setup;
    setup.name = task->label;
    setup.entry = run;
    setup.input = reinterpret_cast<std::uint32_t>(task);
    setup.stack = task->stack;
    setup.stack_size = task->stack_size;
    setup.priority = attr.value(M2MB_OS_TASK_SEL_CMD_PRIORITY);
    setup.threshold = attr.has(M2MB_OS_TASK_SEL_CMD_THRESHOLD)
                          ? attr.value(M2MB_OS_TASK_SEL_CMD_THRESHOLD)
                          : setup.priority;
    setup.time_slice = attr.value(M2MB_OS_TASK_SEL_CMD_TIME_SLICE);
    setup.auto_start = false;  // it must not run before it is a task
    const kernel::Status status = kernel::thread_create(&task->thread, setup, sizeof task->thread);
    if (status == kernel::kSuccess) {
        task->thread.creator_word = reinterpret_cast<std::uint32_t>(task);
        task->tag = M2MB_OS_TASK_T::kTag;
    }
    return status;
}

}  // namespace

namespace os {

M2MB_OS_TASK_T* task_of(kernel::Thread* thread) {
    if (thread == nullptr) return nullptr;
    // The control block may lie in a module's memory, so its word only confirms what is known.
    const auto record = reinterpret_cast<std::uintptr_t>(thread) - offsetof(M2MB_OS_TASK_T, thread);
    if (thread->creator_word != record) return nullptr;
    auto* task = reinterpret_cast<M2MB_OS_TASK_T*>(record);
    return task->tag == M2MB_OS_TASK_T::kTag ? task : nullptr;
}

}  // namespace os

M2MB_OS_RESULT_E m2mb_os_taskSetAttrItem(M2MB_OS_TASK_ATTR_T** attr, std::uint32_t count, ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_taskCreate(M2MB_OS_TASK_T** out, M2MB_OS_TASK_ATTR_T** attr,
                                    void (*entry)(void* argument), void* argument) {
    if (out == nullptr || entry == nullptr) return M2MB_OS_NULL_ARGUMENT;
    if (const auto wrong = os::check_attributes(attr)) return wrong;

    const M2MB_OS_TASK_ATTR_T& given = **attr;
    const std::uint32_t area = given.value(M2MB_OS_TASK_SEL_CMD_STACK);
    const std::uint32_t size = given.value(M2MB_OS_TASK_SEL_CMD_STACK_SIZE);
    M2MB_OS_TASK_T* task = nullptr;
    const M2MB_OS_RESULT_E taken =
        area != 0 ? divide_area(area, size, &task) : take_memory(size, &task);
    if (taken != M2MB_OS_SUCCESS) return taken;

    task->entry = entry;
    task->argument = argument;
    task->label = given.label();
    task->auto_start = given.value(M2MB_OS_TASK_SEL_CMD_AUTO_START) != 0;
    const kernel::Status status = start_thread(task, given);
    if (status != kernel::kSuccess) {
        return_memory(task);
        return os::result(status);
    }
    os::consume(attr);
    *out = task;
    if (task->auto_start) kernel::thread_resume(&task->thread);
    return M2MB_OS_SUCCESS;
}

M2MB_OS_TASK_T* m2mb_os_taskSelf() { return os::task_of(kernel::current()); }

M2MB_OS_RESULT_E m2mb_os_taskSuspend(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    return os::result(kernel::thread_suspend(&task->thread));
}

M2MB_OS_RESULT_E m2mb_os_taskResume(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    return os::result(kernel::thread_resume(&task->thread));
}

M2MB_OS_RESULT_E m2mb_os_taskTerminate(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    return os::result(kernel::thread_terminate(&task->thread));
}

M2MB_OS_RESULT_E m2mb_os_taskRestart(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    kernel::thread_reset(&task->thread);
    return os::result(kernel::thread_resume(&task->thread));
}

M2MB_OS_RESULT_E m2mb_os_taskDelete(M2MB_OS_TASK_T* task) {
    if (const auto wrong = os::check(task)) return wrong;
    const kernel::Status status = kernel::thread_delete(&task->thread);
    if (status != kernel::kSuccess) return os::result(status);
    return_memory(task);
    return M2MB_OS_SUCCESS;
}

void m2mb_os_taskYield() { kernel::thread_relinquish(); }

M2MB_OS_RESULT_E m2mb_os_taskGetItem(M2MB_OS_TASK_T* task, std::uint32_t selector, void* out,
                                     std::uint32_t length) {
    if (const auto wrong = os::check(task, out)) return wrong;
    kernel::ThreadInfo info;
    const kernel::Status status = kernel::thread_info(&task->thread, &info);
    if (status != kernel::kSuccess) return os::result(status);
    switch (selector) {
        case M2MB_OS_TASK_SEL_CMD_NAME:
            return os::give_text(out, length, info.name);
        case M2MB_OS_TASK_SEL_CMD_USER_DATA:
            return os::give_text(out, length, task->label);
        case M2MB_OS_TASK_SEL_CMD_STACK:
            return os::give(out, task->stack);
        case M2MB_OS_TASK_SEL_CMD_STACK_SIZE:
            return os::give(out, task->stack_size);
        case M2MB_OS_TASK_SEL_CMD_PRIORITY:
            return os::give(out, info.priority);
        case M2MB_OS_TASK_SEL_CMD_THRESHOLD:
            return os::give(out, info.threshold);
        case M2MB_OS_TASK_SEL_CMD_TIME_SLICE:
            return os::give(out, info.time_slice);
        case M2MB_OS_TASK_SEL_CMD_AUTO_START:
            return task->auto_start ? os::give(out, 1) : M2MB_OS_SUCCESS;
        case M2MB_OS_TASK_SEL_CMD_STATE:
            if (info.state == kernel::ThreadState::kSleeping)
                info.state = kernel::ThreadState::kWaiting;
            return os::give(out, info.state);
        case M2MB_OS_TASK_SEL_CMD_RUN_COUNT:
            return os::give(out, info.run_count);
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_taskSetItem(M2MB_OS_TASK_T* task, std::uint32_t selector,
                                     M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(task)) return wrong;
    switch (selector) {
        case M2MB_OS_TASK_SEL_CMD_USER_DATA:
            task->label = value.address<const char>();
            return M2MB_OS_SUCCESS;
        case M2MB_OS_TASK_SEL_CMD_PRIORITY:
            return os::result(kernel::thread_priority_change(&task->thread, value.word, nullptr));
        case M2MB_OS_TASK_SEL_CMD_THRESHOLD:
            return os::result(kernel::thread_threshold_change(&task->thread, value.word, nullptr));
        case M2MB_OS_TASK_SEL_CMD_TIME_SLICE:
            return os::result(kernel::thread_slice_change(&task->thread, value.word, nullptr));
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_taskSetErrno(std::uint32_t result, std::uint32_t error) {
    M2MB_OS_TASK_T* self = m2mb_os_taskSelf();
    if (self == nullptr) return M2MB_OS_INVALID;
    self->result = result;
    self->error = error;
    return M2MB_OS_SUCCESS;
}

M2MB_OS_RESULT_E m2mb_os_taskGetErrno(std::uint32_t* result, std::uint32_t* error) {
    if (result == nullptr || error == nullptr) return M2MB_OS_NULL_ARGUMENT;
    const M2MB_OS_TASK_T* self = m2mb_os_taskSelf();
    *result = self != nullptr ? self->result : 0;
    *error = self != nullptr ? self->error : 0;
    return self != nullptr ? M2MB_OS_SUCCESS : M2MB_OS_INVALID;
}

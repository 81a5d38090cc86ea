#include "m2m/m2mb/os/queues.h"

#include "m2m/m2mb/os/tasks.h"

struct M2MB_OS_Q_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {
        os::tag("Q_AT"),
        {os::Width::kWord, os::Width::kWord, os::Width::kByte, os::Width::kWord, os::Width::kWord}};
};

namespace {

// The messages' memory: the caller's area, or from the heap.
M2MB_OS_RESULT_E find_area(M2MB_OS_Q_T& queue, const M2MB_OS_Q_ATTR_T& given) {
    const std::uint32_t area = given.value(M2MB_OS_Q_SEL_CMD_AREA);
    const std::uint32_t start = (area + 3) & ~3u;
    queue.size = given.value(M2MB_OS_Q_SEL_CMD_SIZE);
    if (start != area) queue.size = queue.size < 4 ? 0 : queue.size - 4;
    queue.area = reinterpret_cast<void*>(start);
    if (queue.size < queue.message_words * 4) return M2MB_OS_TOO_SMALL;
    if (area != 0) return M2MB_OS_SUCCESS;

    if (queue.size > UINT32_MAX - 4) return M2MB_OS_NO_MEMORY;
    queue.area = m2mb_os_malloc(queue.size + 4);
    queue.owns_area = queue.area != nullptr;
    return queue.owns_area ? M2MB_OS_SUCCESS : M2MB_OS_NO_MEMORY;
}

}  // namespace

M2MB_OS_RESULT_E m2mb_os_q_setAttrItem(M2MB_OS_Q_ATTR_T** attr, std::uint32_t count, ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_q_init(M2MB_OS_Q_T** out, M2MB_OS_Q_ATTR_T** attr) {
    return os::make(out, attr, [](M2MB_OS_Q_T& made, const M2MB_OS_Q_ATTR_T& given) {
        made.message_words = given.value(M2MB_OS_Q_SEL_CMD_MSG_WORDS);
        const M2MB_OS_RESULT_E found = find_area(made, given);
        if (found != M2MB_OS_SUCCESS) return static_cast<kernel::Status>(found);
        const kernel::Status status = kernel::queue_create(
            &made.queue, made.label, made.message_words, made.area, made.size, sizeof made.queue);
        if (status != kernel::kSuccess && made.owns_area) m2mb_os_free(made.area);
        return status;
    });
}

M2MB_OS_RESULT_E m2mb_os_q_deinit(M2MB_OS_Q_T* queue) {
    if (const auto wrong = os::check(queue)) return wrong;
    const kernel::Status status = kernel::queue_delete(&queue->queue);
    if (status == kernel::kSuccess && queue->owns_area) m2mb_os_free(queue->area);
    return os::discard(queue, status);
}

M2MB_OS_RESULT_E m2mb_os_q_tx(M2MB_OS_Q_T* queue, const void* message, std::uint32_t timeout,
                              std::uint32_t to_front) {
    if (const auto wrong = os::check(queue)) return wrong;
    return os::result(to_front != 0 ? kernel::queue_send_front(&queue->queue, message, timeout)
                                    : kernel::queue_send(&queue->queue, message, timeout));
}

M2MB_OS_RESULT_E m2mb_os_q_rx(M2MB_OS_Q_T* queue, void* message, std::uint32_t timeout) {
    if (const auto wrong = os::check(queue)) return wrong;
    return os::result(kernel::queue_receive(&queue->queue, message, timeout));
}

M2MB_OS_RESULT_E m2mb_os_q_prioritize(M2MB_OS_Q_T* queue) {
    if (const auto wrong = os::check(queue)) return wrong;
    return os::result(kernel::queue_prioritise(&queue->queue));
}

M2MB_OS_RESULT_E m2mb_os_q_clear(M2MB_OS_Q_T* queue) {
    if (const auto wrong = os::check(queue)) return wrong;
    return os::result(kernel::queue_flush(&queue->queue));
}

M2MB_OS_RESULT_E m2mb_os_q_getItem(M2MB_OS_Q_T* queue, std::uint32_t selector, void* out,
                                   std::uint32_t length) {
    if (const auto wrong = os::check(queue, out)) return wrong;
    kernel::ObjectInfo info;
    const kernel::Status status = kernel::queue_info(&queue->queue, &info);
    if (status != kernel::kSuccess) return os::result(status);
    switch (selector) {
        case M2MB_OS_Q_SEL_CMD_NAME:
            return os::give_text(out, length, queue->label != nullptr ? queue->label : info.name);
        case M2MB_OS_Q_SEL_CMD_USER_DATA:
            return os::give_text(out, length, queue->label);
        case M2MB_OS_Q_SEL_CMD_MSG_WORDS:
            return os::give(out, queue->message_words);
        case M2MB_OS_Q_SEL_CMD_AREA:
            return os::give(out, queue->area);
        case M2MB_OS_Q_SEL_CMD_SIZE:
            return os::give(out, queue->size);
        case M2MB_OS_Q_SEL_CMD_WAITERS:
            return os::give(out, info.waiters);
        case M2MB_OS_Q_SEL_CMD_FIRST_WAITER:
            return os::give(out, os::task_of(info.first_waiter));
        case M2MB_OS_Q_SEL_CMD_QUEUED:
            return os::give(out, info.value);
        case M2MB_OS_Q_SEL_CMD_FREE:
            return os::give(out, info.total - info.value);
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_q_setItem(M2MB_OS_Q_T* queue, std::uint32_t selector,
                                   M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(queue)) return wrong;
    if (selector != M2MB_OS_Q_SEL_CMD_USER_DATA) return M2MB_OS_INVALID;
    queue->label = value.address<const char>();
    return M2MB_OS_SUCCESS;
}

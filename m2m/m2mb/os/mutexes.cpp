/*
 * Wraps the kernel's mutex in a handle that the module layer can check. Attributes are collected
 * first, and the init turns them into a heap record with the kernel's object inside. Each later
 * call checks the tag of that record, passes the work to the kernel and translates its status. The
 * label is kept beside the kernel's object, so it can be changed afterwards without the kernel.
 */
#include "m2m/m2mb/os/tasks.h"

struct M2MB_OS_MTX_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {
        os::tag("M_AT"), {os::Width::kWord, os::Width::kWord, os::Width::kFlag}};
};

struct M2MB_OS_MTX_T {
    static constexpr std::uint32_t kTag = os::tag("MTX_");

    std::uint32_t tag;
    // Lies within the record, so the record must not be freed before the kernel has deleted the
    // mutex.
    kernel::Mutex mutex;
    // Just the pointer is kept, so the text must live as long as the mutex or until another label
    // is set.
    const char* label;
    bool inherit;
};

M2MB_OS_RESULT_E m2mb_os_mtx_setAttrItem(M2MB_OS_MTX_ATTR_T** attr, std::uint32_t count, ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_mtx_init(M2MB_OS_MTX_T** out, M2MB_OS_MTX_ATTR_T** attr) {
    // os::make has set the label before it calls this and sets the tag after it. If the kernel
    // refuses, the record is freed and out is not written.
    return os::make(out, attr, [](M2MB_OS_MTX_T& made, const M2MB_OS_MTX_ATTR_T& given) {
        made.inherit = given.value(M2MB_OS_MTX_SEL_CMD_INHERIT) != 0;
        return kernel::mutex_create(&made.mutex, made.label, made.inherit, sizeof made.mutex);
    });
}

M2MB_OS_RESULT_E m2mb_os_mtx_deinit(M2MB_OS_MTX_T* mutex) {
    if (const auto wrong = os::check(mutex)) return wrong;
    // The kernel's deletion comes first. If it fails, the record keeps its tag and memory, and the
    // handle stays valid.
    return os::discard(mutex, kernel::mutex_delete(&mutex->mutex));
}

M2MB_OS_RESULT_E m2mb_os_mtx_lock(M2MB_OS_MTX_T* mutex, std::uint32_t timeout) {
    if (const auto wrong = os::check(mutex)) return wrong;
    return os::result(kernel::mutex_get(&mutex->mutex, timeout));
}

M2MB_OS_RESULT_E m2mb_os_mtx_unlock(M2MB_OS_MTX_T* mutex) {
    if (const auto wrong = os::check(mutex)) return wrong;
    return os::result(kernel::mutex_put(&mutex->mutex));
}

M2MB_OS_RESULT_E m2mb_os_mtx_prioritize(M2MB_OS_MTX_T* mutex) {
    if (const auto wrong = os::check(mutex)) return wrong;
    return os::result(kernel::mutex_prioritise(&mutex->mutex));
}

M2MB_OS_RESULT_E m2mb_os_mtx_getItem(M2MB_OS_MTX_T* mutex, std::uint32_t selector, void* out,
                                     std::uint32_t length) {
    if (const auto wrong = os::check(mutex, out)) return wrong;
    kernel::ObjectInfo info;
    // Asked for every selector, so a failure here also hides the label. Owner and waiters are
    // those of this moment and may have changed when the caller reads them.
    const kernel::Status status = kernel::mutex_info(&mutex->mutex, &info);
    if (status != kernel::kSuccess) return os::result(status);
    switch (selector) {
        case M2MB_OS_MTX_SEL_CMD_NAME:
            // Without a label the name known to the kernel is given, whereas USER_DATA answers
            // with the null label itself.
            return os::give_text(out, length, mutex->label != nullptr ? mutex->label : info.name);
        case M2MB_OS_MTX_SEL_CMD_USER_DATA:
            // A length of 0 stores the pointer to the text. Otherwise the text is copied, without
            // a final zero if it fills the length: "abc" with a length of 3 has none.
            return os::give_text(out, length, mutex->label);
        case M2MB_OS_MTX_SEL_CMD_INHERIT:
            // Widened because os::give takes values of exactly four bytes.
            return os::give(out, std::uint32_t{mutex->inherit});
        case M2MB_OS_MTX_SEL_CMD_COUNT:
            return os::give(out, info.value);
        case M2MB_OS_MTX_SEL_CMD_WAITERS:
            return os::give(out, info.waiters);
        case M2MB_OS_MTX_SEL_CMD_FIRST_WAITER:
            return os::give(out, os::task_of(info.first_waiter));
        case M2MB_OS_MTX_SEL_CMD_OWNER:
            return os::give(out, os::task_of(info.owner));
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_mtx_setItem(M2MB_OS_MTX_T* mutex, std::uint32_t selector,
                                     M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(mutex)) return wrong;
    if (selector != M2MB_OS_MTX_SEL_CMD_USER_DATA) return M2MB_OS_INVALID;
    // This also changes what NAME returns. The kernel is not told and keeps the name from the
    // creation.
    mutex->label = value.address<const char>();
    return M2MB_OS_SUCCESS;
}

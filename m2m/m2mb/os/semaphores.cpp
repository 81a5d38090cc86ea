#include "m2m/m2mb/os/tasks.h"

struct M2MB_OS_SEM_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {
        os::tag("S_AT"),
        {os::Width::kWord, os::Width::kWord, os::Width::kTwoBits, os::Width::kWord,
         os::Width::kFlag, os::Width::kWord}};
};

struct M2MB_OS_SEM_T {
    static constexpr std::uint32_t kTag = os::tag("SEMA");

    std::uint32_t tag;
    kernel::Semaphore semaphore;
    const char* label;
    std::uint32_t ceiling;
    std::uint32_t type;
    bool prioritise;
};

namespace {

constexpr std::uint32_t kBinary = 1;
constexpr std::uint32_t kWithCeiling = 2;

}  // namespace

M2MB_OS_RESULT_E m2mb_os_sem_setAttrItem(M2MB_OS_SEM_ATTR_T** attr, std::uint32_t count, ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_sem_init(M2MB_OS_SEM_T** out, M2MB_OS_SEM_ATTR_T** attr) {
    return os::make(out, attr, [](M2MB_OS_SEM_T& made, const M2MB_OS_SEM_ATTR_T& given) {
        made.ceiling = given.value(M2MB_OS_SEM_SEL_CMD_CEILING);
        made.type = given.value(M2MB_OS_SEM_SEL_CMD_TYPE);
        made.prioritise = given.value(M2MB_OS_SEM_SEL_CMD_PRIORITISE) != 0;
        return kernel::semaphore_create(&made.semaphore, made.label,
                                        given.value(M2MB_OS_SEM_SEL_CMD_COUNT),
                                        sizeof made.semaphore);
    });
}

M2MB_OS_RESULT_E m2mb_os_sem_deinit(M2MB_OS_SEM_T* semaphore) {
    if (const auto wrong = os::check(semaphore)) return wrong;
    return os::discard(semaphore, kernel::semaphore_delete(&semaphore->semaphore));
}

M2MB_OS_RESULT_E m2mb_os_sem_get(M2MB_OS_SEM_T* semaphore, std::uint32_t timeout) {
    if (const auto wrong = os::check(semaphore)) return wrong;
    return os::result(kernel::semaphore_get(&semaphore->semaphore, timeout));
}

M2MB_OS_RESULT_E m2mb_os_sem_put(M2MB_OS_SEM_T* semaphore) {
    if (const auto wrong = os::check(semaphore)) return wrong;
    kernel::Semaphore* own = &semaphore->semaphore;
    if (semaphore->prioritise) kernel::semaphore_prioritise(own);
    if (semaphore->type == kBinary) return os::result(kernel::semaphore_put_below(own, 1));
    if (semaphore->type == kWithCeiling) {
        return os::result(kernel::semaphore_put_below(own, semaphore->ceiling));
    }
    return os::result(kernel::semaphore_put(own));
}

M2MB_OS_RESULT_E m2mb_os_sem_prioritize(M2MB_OS_SEM_T* semaphore) {
    if (const auto wrong = os::check(semaphore)) return wrong;
    return os::result(kernel::semaphore_prioritise(&semaphore->semaphore));
}

M2MB_OS_RESULT_E m2mb_os_sem_getItem(M2MB_OS_SEM_T* semaphore, std::uint32_t selector, void* out,
                                     std::uint32_t length) {
    if (const auto wrong = os::check(semaphore, out)) return wrong;
    kernel::ObjectInfo info;
    const kernel::Status status = kernel::semaphore_info(&semaphore->semaphore, &info);
    if (status != kernel::kSuccess) return os::result(status);
    switch (selector) {
        case M2MB_OS_SEM_SEL_CMD_NAME:
            return os::give_text(out, length,
                                 semaphore->label != nullptr ? semaphore->label : info.name);
        case M2MB_OS_SEM_SEL_CMD_USER_DATA:
            return os::give_text(out, length, semaphore->label);
        case M2MB_OS_SEM_SEL_CMD_TYPE:
            return os::give(out, semaphore->type);
        case M2MB_OS_SEM_SEL_CMD_CEILING:
            return os::give(out, semaphore->ceiling);
        case M2MB_OS_SEM_SEL_CMD_PRIORITISE:
            return os::give(out, std::uint32_t{semaphore->prioritise});
        case M2MB_OS_SEM_SEL_CMD_COUNT:
            return os::give(out, info.value);
        case M2MB_OS_SEM_SEL_CMD_WAITERS:
            return os::give(out, info.waiters);
        case M2MB_OS_SEM_SEL_CMD_FIRST_WAITER:
            return os::give(out, os::task_of(info.first_waiter));
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_sem_setItem(M2MB_OS_SEM_T* semaphore, std::uint32_t selector,
                                     M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(semaphore)) return wrong;
    switch (selector) {
        case M2MB_OS_SEM_SEL_CMD_USER_DATA:
            semaphore->label = value.address<const char>();
            return M2MB_OS_SUCCESS;
        case M2MB_OS_SEM_SEL_CMD_CEILING:
            semaphore->ceiling = value.word;
            return M2MB_OS_SUCCESS;
        case M2MB_OS_SEM_SEL_CMD_PRIORITISE:
            semaphore->prioritise = value.word != 0;
            return M2MB_OS_SUCCESS;
        default:
            return M2MB_OS_INVALID;
    }
}

#include "m2m/m2mb/os/tasks.h"

struct M2MB_OS_EV_ATTR_T : os::Attributes {
    static constexpr os::AttributeKind kKind = {os::tag("EVAT"),
                                                {os::Width::kWord, os::Width::kWord}};
};

struct M2MB_OS_EV_T {
    static constexpr std::uint32_t kTag = os::tag("EVE_");

    std::uint32_t tag;
    kernel::EventFlags flags;
    const char* label;
};

M2MB_OS_RESULT_E m2mb_os_ev_setAttrItem(M2MB_OS_EV_ATTR_T** attr, std::uint32_t count, ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

M2MB_OS_RESULT_E m2mb_os_ev_init(M2MB_OS_EV_T** out, M2MB_OS_EV_ATTR_T** attr) {
    return os::make(out, attr, [](M2MB_OS_EV_T& made, const M2MB_OS_EV_ATTR_T&) {
        return kernel::flags_create(&made.flags, made.label, sizeof made.flags);
    });
}

M2MB_OS_RESULT_E m2mb_os_ev_deinit(M2MB_OS_EV_T* events) {
    if (const auto wrong = os::check(events)) return wrong;
    return os::discard(events, kernel::flags_delete(&events->flags));
}

M2MB_OS_RESULT_E m2mb_os_ev_set(M2MB_OS_EV_T* events, std::uint32_t flags, std::uint32_t option) {
    if (const auto wrong = os::check(events)) return wrong;
    // The kernel clears by a mask of what stays.
    const bool clear = option == M2MB_OS_EV_CLEAR;
    return os::result(kernel::flags_set(&events->flags, clear ? ~flags : flags,
                                        static_cast<kernel::SetOption>(option)));
}

M2MB_OS_RESULT_E m2mb_os_ev_get(M2MB_OS_EV_T* events, std::uint32_t wanted, std::uint32_t option,
                                std::uint32_t* actual, std::uint32_t timeout) {
    if (const auto wrong = os::check(events)) return wrong;
    return os::result(kernel::flags_get(&events->flags, wanted,
                                        static_cast<kernel::GetOption>(option), actual, timeout));
}

M2MB_OS_RESULT_E m2mb_os_ev_getItem(M2MB_OS_EV_T* events, std::uint32_t selector, void* out,
                                    std::uint32_t length) {
    if (const auto wrong = os::check(events, out)) return wrong;
    kernel::ObjectInfo info;
    const kernel::Status status = kernel::flags_info(&events->flags, &info);
    if (status != kernel::kSuccess) return os::result(status);
    switch (selector) {
        case M2MB_OS_EV_SEL_CMD_NAME:
            return os::give_text(out, length, events->label != nullptr ? events->label : info.name);
        case M2MB_OS_EV_SEL_CMD_USER_DATA:
            return os::give_text(out, length, events->label);
        case M2MB_OS_EV_SEL_CMD_WAITERS:
            return os::give(out, info.waiters);
        case M2MB_OS_EV_SEL_CMD_FIRST_WAITER:
            return os::give(out, os::task_of(info.first_waiter));
        case M2MB_OS_EV_SEL_CMD_FLAGS:
            return os::give(out, info.value);
        default:
            return M2MB_OS_INVALID;
    }
}

M2MB_OS_RESULT_E m2mb_os_ev_setItem(M2MB_OS_EV_T* events, std::uint32_t selector,
                                    M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(events)) return wrong;
    if (selector != M2MB_OS_EV_SEL_CMD_USER_DATA) return M2MB_OS_INVALID;
    events->label = value.address<const char>();
    return M2MB_OS_SUCCESS;
}

// What is the same in the firmware and in customer modules.
#include "m2m/m2mb/os/hw_tmr_common.h"
#include "m2m/m2mb/os/attributes.h"
#include "m2m/m2mb/os/hw_tmr.h"

namespace {

// Fields that no item sets stay zero. So a timer without a period item is refused by
// m2mb_hwTmr_init with ZERO_PERIOD, and without the other items it neither repeats nor starts by
// itself.
M2MB_HWTMR_RESULT create(M2MB_HWTMR_ATTR_T** attr) {
    *attr = static_cast<M2MB_HWTMR_ATTR_T*>(m2mb_os_calloc(sizeof(M2MB_HWTMR_ATTR_T)));
    if (*attr == nullptr) return M2MB_HWTMR_NO_MEMORY;
    (*attr)->tag = kHwTmrAttrTag;
    return M2MB_HWTMR_SUCCESS;
}

// Periods are stored as given, even 0 or less than the shortest one. They are judged when the
// timer is made.
M2MB_HWTMR_RESULT set(M2MB_HWTMR_ATTR_T& attr, std::uint32_t selector, M2MB_OS_VALUE value) {
    switch (selector) {
        case M2MB_HWTMR_SEL_CMD_CALLBACK:
            attr.callback = value.function<M2MB_HWTMR_CALLBACK>();
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_ARGUMENT:
            attr.argument = value.address<void>();
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_TICKS:
            // With ticks of 10.185 ms, 100 ticks become about 1,018,500 microseconds.
            hw_tmr_store_period(attr, hw_tmr_period_of_ticks(value.word));
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_PERIOD:
            // One word reaches to 4,294,967,295 microseconds, about 71 minutes;
            // m2mb_hwTmr_setAttrPeriod takes longer ones. Storing a word also clears the mark of a
            // long period set before.
            hw_tmr_store_period(attr, value.word);
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_AUTO_RESTART:
            attr.auto_restart = value.word != 0;
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_AUTO_START:
            attr.auto_start = value.word != 0;
            return M2MB_HWTMR_SUCCESS;
        default:
            return M2MB_HWTMR_INVALID;
    }
}

// The caller's pointer becomes null, so a later init or item without a new CREATE_ATTR is answered
// with NULL_ARGUMENT instead of reaching freed memory.
void discard(M2MB_HWTMR_ATTR_T** attr) {
    (*attr)->tag = 0;
    m2mb_os_free(*attr);
    *attr = nullptr;
}

}  // namespace

// All selectors come first, then one value for each in the same order. CREATE_ATTR and DEL_ATTR
// take a value too, which is ignored, so callers pass nullptr to keep the others in step.
M2MB_HWTMR_RESULT m2mb_hwTmr_setAttrItem(M2MB_HWTMR_ATTR_T** attr, std::uint32_t count, ...) {
    if (attr == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    std::va_list items;
    va_start(items, count);
    const M2MB_HWTMR_RESULT result = os::for_each_item(
        count, items, [&](std::uint32_t selector, std::uint32_t value, bool first, bool last) {
            if (selector == M2MB_HWTMR_SEL_CMD_CREATE_ATTR) {
                return first ? create(attr) : M2MB_HWTMR_NULL_ARGUMENT;
            }
            // A call need not begin with CREATE_ATTR: it may go on with attributes made by an
            // earlier one.
            if (*attr == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
            if ((*attr)->tag != kHwTmrAttrTag) return M2MB_HWTMR_INVALID;
            if (selector != M2MB_HWTMR_SEL_CMD_DEL_ATTR) return set(**attr, selector, value);
            // Items after the deletion would have no object to go to.
            if (!last) return M2MB_HWTMR_NULL_ARGUMENT;
            discard(attr);
            return M2MB_HWTMR_SUCCESS;
        });
    va_end(items);
    return result;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_setAttrPeriod(M2MB_HWTMR_ATTR_T* attr, std::uint64_t period) {
    if (attr == nullptr || attr->tag != kHwTmrAttrTag) return M2MB_HWTMR_BAD_OBJECT;
    // A period of 2^32 + 5 is stored as 5 in the lower word and 1 in the upper one, and is marked
    // as long.
    hw_tmr_store_period(*attr, period);
    return M2MB_HWTMR_SUCCESS;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_init(M2MB_HWTMR_T** out, M2MB_HWTMR_ATTR_T** attr) {
    if (out == nullptr || attr == nullptr || *attr == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    if ((*attr)->tag != kHwTmrAttrTag) return M2MB_HWTMR_INVALID;
    M2MB_HWTMR_T* timer = nullptr;
    // A missing period is found before hw_tmr_make, so no timer of the service is taken for it.
    const M2MB_HWTMR_RESULT made =
        hw_tmr_load_period(**attr) == 0 ? M2MB_HWTMR_ZERO_PERIOD : hw_tmr_make(**attr, &timer);
    // Runs whether or not a timer was made, so the caller's attributes are gone from here on. What
    // is needed later, such as auto_start, is read from the timer.
    m2mb_hwTmr_setAttrItem(attr, 1, M2MB_HWTMR_SEL_CMD_DEL_ATTR, nullptr);
    // The caller's out is left as it was on this path.
    if (made != M2MB_HWTMR_SUCCESS) return made;

    *out = timer;  // its callback may run before the start returns
    if (timer->auto_start == 0) return M2MB_HWTMR_SUCCESS;
    const M2MB_HWTMR_RESULT started = m2mb_hwTmr_start(timer);
    if (started != M2MB_HWTMR_SUCCESS) {
        // A timer that was to start and could not is not kept. As out was already filled in, it
        // has to be set back to null.
        m2mb_hwTmr_deinit(timer);
        *out = nullptr;
    }
    return started;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_setItem(M2MB_HWTMR_T* timer, std::uint32_t selector,
                                     M2MB_OS_VALUE value) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    const bool running = timer->state == M2MB_HWTMR_RUNNING;
    switch (selector) {
        case M2MB_HWTMR_SEL_CMD_CALLBACK:
            // An expiry reads callback and argument one after the other, so a change of either
            // during a run could pair a new one with an old one.
            if (running) return M2MB_HWTMR_CALLBACK_FIXED;
            timer->callback = value.function<M2MB_HWTMR_CALLBACK>();
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_ARGUMENT:
            if (running) return M2MB_HWTMR_ARGUMENT_FIXED;
            timer->argument = value.address<void>();
            return M2MB_HWTMR_SUCCESS;
        default:
            // Also where AUTO_START and STATE end up, and they are refused: the first matters only
            // in m2mb_hwTmr_init, the second follows from starts, stops and expiries.
            return hw_tmr_set(*timer, selector, value.word);
    }
}

M2MB_HWTMR_RESULT m2mb_hwTmr_getItem(M2MB_HWTMR_T* timer, std::uint32_t selector,
                                     std::uint32_t* out) {
    // Checked before the timer, so a null out gives NULL_ARGUMENT even for a deleted one.
    if (out == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    switch (selector) {
        case M2MB_HWTMR_SEL_CMD_CALLBACK:
            *out = M2MB_OS_VALUE(timer->callback).word;
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_ARGUMENT:
            *out = M2MB_OS_VALUE(timer->argument).word;
            return M2MB_HWTMR_SUCCESS;
        // The period is cut to whole milliseconds before it is converted: 10,185 microseconds
        // count as 10 ms. The answer can therefore differ from the ticks that were set.
        case M2MB_HWTMR_SEL_CMD_TICKS:
            *out = m2mb_os_ms2ticks(hw_tmr_load_period(*timer) / 1000);
            return M2MB_HWTMR_SUCCESS;
        // The lower word alone, as out has 32 bits: a period of 2^32 + 5 reads as 5.
        case M2MB_HWTMR_SEL_CMD_PERIOD:
            *out = timer->period;
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_AUTO_RESTART:
            *out = timer->auto_restart;
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_AUTO_START:
            *out = timer->auto_start;
            return M2MB_HWTMR_SUCCESS;
        case M2MB_HWTMR_SEL_CMD_STATE:
            *out = timer->state;
            return M2MB_HWTMR_SUCCESS;
        default:
            return M2MB_HWTMR_INVALID;
    }
}

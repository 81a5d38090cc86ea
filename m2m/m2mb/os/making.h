// Objects of the module layer in one step. Null: there is no memory. Names must live as long as
// their objects.
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/os.h"

namespace m2mb {

// With a count of 0.
inline M2MB_OS_SEM_T* make_semaphore(const char* name) {
    // Must start as null. If the attributes cannot be made it stays so, and the test after the
    // init then knows that there is nothing to delete.
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    // The nullptr is the value that belongs to CREATE_ATTR; the name would be taken for it
    // otherwise.
    m2mb_os_sem_setAttrItem(&attr, 2, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, M2MB_OS_SEM_SEL_CMD_NAME,
                            nullptr, name);
    M2MB_OS_SEM_T* made = nullptr;
    // A successful init uses the attributes up and sets attr to null. After a failed one they may
    // still be there, and nobody but this function knows of them, so they are deleted here.
    if (m2mb_os_sem_init(&made, &attr) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_DEL_ATTR, nullptr);
    }
    return made;
}

inline M2MB_OS_EV_T* make_events(const char* name) {
    M2MB_OS_EV_ATTR_T* attr = nullptr;
    m2mb_os_ev_setAttrItem(&attr, 2, M2MB_OS_EV_SEL_CMD_CREATE_ATTR, M2MB_OS_EV_SEL_CMD_NAME,
                           nullptr, name);
    // Stays null when the init fails, which is how the caller learns of it.
    M2MB_OS_EV_T* made = nullptr;
    if (m2mb_os_ev_init(&made, &attr) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_ev_setAttrItem(&attr, 1, M2MB_OS_EV_SEL_CMD_DEL_ATTR, nullptr);
    }
    return made;
}

inline M2MB_OS_Q_T* make_queue(const char* name, std::uint32_t message_words, std::uint32_t bytes) {
    M2MB_OS_Q_ATTR_T* attr = nullptr;
    // The count, the selectors and the values must agree in number and order; the compiler cannot
    // check this. The message size goes in as words, the size of the queue as bytes.
    m2mb_os_q_setAttrItem(&attr, 4, M2MB_OS_Q_SEL_CMD_CREATE_ATTR, M2MB_OS_Q_SEL_CMD_NAME,
                          M2MB_OS_Q_SEL_CMD_MSG_WORDS, M2MB_OS_Q_SEL_CMD_SIZE, nullptr, name,
                          message_words, bytes);
    M2MB_OS_Q_T* made = nullptr;
    if (m2mb_os_q_init(&made, &attr) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_q_setAttrItem(&attr, 1, M2MB_OS_Q_SEL_CMD_DEL_ATTR, nullptr);
    }
    return made;
}

// One shot; it is not started.
inline M2MB_OS_TMR_T* make_timer(const char* name, std::uint32_t ms, M2MB_OS_TMR_CALLBACK callback,
                                 void* argument) {
    M2MB_OS_TMR_ATTR_T* attr = nullptr;
    // The time is passed in ticks, hence the conversion. No item asks for a start or a repetition,
    // so the caller starts the timer itself. The argument goes in as a bare pointer, and what it
    // points to must last as long as the callback may run.
    m2mb_os_tmr_setAttrItem(&attr, 5, M2MB_OS_TMR_SEL_CMD_CREATE_ATTR, M2MB_OS_TMR_SEL_CMD_NAME,
                            M2MB_OS_TMR_SEL_CMD_CALLBACK, M2MB_OS_TMR_SEL_CMD_ARGUMENT,
                            M2MB_OS_TMR_SEL_CMD_TIME, nullptr, name, callback, argument,
                            m2mb_os_ms2ticks(ms));
    M2MB_OS_TMR_T* made = nullptr;
    if (m2mb_os_tmr_init(&made, &attr) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_tmr_setAttrItem(&attr, 1, M2MB_OS_TMR_SEL_CMD_DEL_ATTR, nullptr);
    }
    return made;
}

// It starts at once. Its preemption threshold is its priority.
inline M2MB_OS_TASK_T* make_task(const char* name, std::uint32_t priority, std::uint32_t stack_size,
                                 void (*entry)(void* argument), void* argument) {
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    // The priority is given twice, the second time as the threshold. The 1 at the end is the
    // automatic start.
    m2mb_os_taskSetAttrItem(&attr, 6, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR, M2MB_OS_TASK_SEL_CMD_NAME,
                            M2MB_OS_TASK_SEL_CMD_STACK_SIZE, M2MB_OS_TASK_SEL_CMD_PRIORITY,
                            M2MB_OS_TASK_SEL_CMD_THRESHOLD, M2MB_OS_TASK_SEL_CMD_AUTO_START,
                            nullptr, name, stack_size, priority, priority, 1);
    M2MB_OS_TASK_T* made = nullptr;
    // The new task may run before this returns, so its entry must not rely on the handle that the
    // caller is about to store. What argument points to must be ready before the call.
    if (m2mb_os_taskCreate(&made, &attr, entry, argument) != M2MB_OS_SUCCESS && attr != nullptr) {
        m2mb_os_taskSetAttrItem(&attr, 1, M2MB_OS_TASK_SEL_CMD_DEL_ATTR, nullptr);
    }
    return made;
}

}  // namespace m2mb

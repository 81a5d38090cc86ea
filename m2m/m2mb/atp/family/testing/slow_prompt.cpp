// AT#TEXT shows a prompt, and each piece of text takes four seconds, before it looks at the
// parameters. "q" ends it. AT#HANDED does the same in a task, when the callback has looked at the
// parameters; after an "f" it forgets the release. AT#POOLED has three such tasks, and AT#ANEW one
// that begins anew for each host. AT#RENEW takes the name #POOLED back and registers it again.
// AT#WHOLE reads all at once, and answers when a "q" has come.
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/sdk/library/module.h"

namespace {

// Nothing puts "never", so getting it with a timeout is a sleep, and 400 ticks are the four
// seconds. The other two are put once for each command to be served by a task.
M2MB_OS_SEM_T *never, *handed, *pooled;
M2MB_ATP_T* parser;

void on_event(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data, void*) {
    const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
    if (event == M2MB_ATP_COMMAND) {
        m2mb_atp_change_input_mode(parser, instance, M2MB_ATP_INPUT_PROMPT);
        return;
    }
    // The read starts at text[1] and takes at most 62 bytes, which leaves room for both brackets:
    // x gives size 1 and sends 3 bytes.
    char text[64];
    const int size = m2mb_atp_rx(parser, instance, text + 1, sizeof text - 2);
    if (size <= 0) return;
    text[0] = '<';
    text[size + 1] = '>';
    m2mb_atp_tx(parser, instance, text, size + 2);
    m2mb_os_sem_get(never, 400);
    M2MB_ATP_PARAM_T* input;
    m2mb_atp_get_input_data(parser, instance, &input);
    if (text[1] != 'q') return;
    m2mb_atp_msgout(parser, instance, "over");
    m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
}

void take_whole(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data, void*) {
    // Kept between events, as the text may come in several. A read that brings nothing leaves it
    // alone, so each new command must clear it, or an old q could end it early.
    static char last;
    const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
    if (event == M2MB_ATP_COMMAND) {
        last = '\0';
        m2mb_atp_change_input_mode(parser, instance, M2MB_ATP_INPUT_PROMPT);
        return;
    }
    while (m2mb_atp_rx(parser, instance, &last, 1) > 0) {
    }
    if (last != 'q') return;
    m2mb_atp_msgout(parser, instance, "whole");
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}

void hand_on(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void* data, void* tasks) {
    M2MB_ATP_PARAM_T* input;
    // Data events are ignored because the task polls for its text. The semaphore from the
    // registration decides which tasks serve: AT#HANDED wakes one, while AT#HANDED=1 has another
    // type and is released right here.
    if (event != M2MB_ATP_COMMAND) return;
    m2mb_atp_get_input_data(parser, *static_cast<const std::uint16_t*>(data), &input);
    if (input->type == M2MB_ATP_EXECUTE) {
        m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(tasks));
    } else {
        m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
    }
}

void serve(void*) {
    m2mb_atp_change_input_mode(parser, 0, M2MB_ATP_INPUT_PROMPT);
    char text = '\0';
    for (int count = 0; count >= 0 && text != 'q';) {
        count = m2mb_atp_rx(parser, 0, &text, 1);
        if (count > 0) m2mb_atp_tx(parser, 0, &text, 1);
        // Nothing read costs one tick. A byte costs four seconds, and so does the negative count
        // of a host that has gone, so the release that follows the loop comes late on purpose of
        // the count test.
        m2mb_os_sem_get(never, count != 0 ? 400 : 1);
    }
    if (text != 'f') m2mb_atp_release(parser, 0, M2MB_ATP_OK, 0);
}

// One put occupies one task until serve returns. The three tasks on pooled can be busy for three
// hosts at once; the single one on handed takes them in turn.
void serve_all(void* work) {
    auto* const next = static_cast<M2MB_OS_SEM_T*>(work);
    while (m2mb_os_sem_get(next, M2MB_OS_WAIT_FOREVER) == M2MB_OS_SUCCESS) serve(nullptr);
}

void begin_anew(M2MB_ATP_T*, std::uint32_t event, std::uint32_t, const void*, void*) {
    static M2MB_OS_TASK_T* task;
    if (event != M2MB_ATP_COMMAND) return;
    if (task == nullptr) {
        task = m2mb::make_task("anew", 220, 4096, serve, nullptr);
    } else {
        // The task may still sleep for an earlier host. It is cut off before its release and runs
        // serve from the top for the new one.
        m2mb_os_taskTerminate(task);
        m2mb_os_taskRestart(task);
    }
}

constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;

void renew(M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void* data, void*) {
    // #POOLED may be running at another port just now. The new registration gets the same
    // semaphore, so the same tasks serve it, even while one is busy with the old command.
    m2mb_atp_deregister(parser, "#POOLED");
    m2mb_atp_register(parser, "#POOLED", kAlways, hand_on, pooled);
    m2mb_atp_release(parser, *static_cast<const std::uint16_t*>(data), M2MB_ATP_OK, 0);
}

}  // namespace

void module_main() {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, nullptr);
    m2mb_os_sem_init(&never, &attr);
    handed = m2mb::make_semaphore("handed");
    pooled = m2mb::make_semaphore("pooled");
    // The semaphores must exist before a task waits on them, and parser must be set before a task
    // or a registration uses it.
    m2mb_atp_init(&parser, nullptr, nullptr);
    m2mb::make_task("server", 220, 4096, serve_all, handed);
    for (int i = 0; i < 3; ++i) m2mb::make_task("pool", 220, 4096, serve_all, pooled);
    m2mb_atp_register(parser, "#TEXT", kAlways, on_event, nullptr);
    m2mb_atp_register(parser, "#WHOLE", kAlways, take_whole, nullptr);
    m2mb_atp_register(parser, "#HANDED", kAlways, hand_on, handed);
    m2mb_atp_register(parser, "#POOLED", kAlways, hand_on, pooled);
    m2mb_atp_register(parser, "#ANEW", kAlways, begin_anew, nullptr);
    m2mb_atp_register(parser, "#RENEW", kAlways, renew, nullptr);
}

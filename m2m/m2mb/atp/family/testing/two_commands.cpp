// A command that ends at once, one that asks and ends twice, one that never does, three that crash,
// and two that leave something to the modem: the whole command, or another one when it has ended.
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/sdk/library/module.h"

namespace {

void crash() { *reinterpret_cast<volatile std::uint32_t*>(module_main) = 0; }

M2MB_OS_TASK_T* server;
M2MB_OS_SEM_T* never;

void serve(void*) {
    M2MB_ATP_PARAM_T* input;
    m2mb_atp_get_input_data(nullptr, 0, &input);
    crash();
}

void make_server() {
    M2MB_OS_TASK_ATTR_T* attr = nullptr;
    m2mb_os_taskSetAttrItem(&attr, 2, M2MB_OS_TASK_SEL_CMD_CREATE_ATTR,
                            M2MB_OS_TASK_SEL_CMD_PRIORITY, nullptr, 220);
    m2mb_os_taskCreate(&server, &attr, serve, nullptr);
}

// The callback takes the command, and a new task each time does the work.
void hand_on(M2MB_ATP_T* handle, std::uint32_t, std::uint32_t, const void* instance, void*) {
    M2MB_ATP_PARAM_T* input;
    m2mb_atp_get_input_data(handle, *static_cast<const std::uint16_t*>(instance), &input);
    const auto work = [](void* parameters) {
        if (parameters == nullptr) crash();
        m2mb_atp_release(nullptr, 0, M2MB_ATP_OK, 0);
    };
    void* const parameters = input->count != 0 ? input : nullptr;
    m2mb::make_task("work", 220, 4096, work, parameters);
}

}  // namespace

void module_main() {
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;
    never = m2mb::make_semaphore("never");
    M2MB_ATP_T* parser = nullptr;
    m2mb_atp_init(&parser, nullptr, nullptr);
    m2mb_atp_deinit(parser);
    // What is closed once more may be somebody else's memory by now. Then there is no command.
    void* const taken = m2mb_os_malloc(4);
    m2mb_atp_deinit(parser);
    if (m2mb_os_malloc(4) == taken) return;
    m2mb_atp_init(&parser, nullptr, nullptr);
    m2mb_atp_register(
        parser, "#DONE", kAlways,
        [](M2MB_ATP_T* handle, std::uint32_t, std::uint32_t, const void* instance, void*) {
            m2mb_atp_release(handle, *static_cast<const std::uint16_t*>(instance), M2MB_ATP_OK, 0);
        },
        nullptr);
    m2mb_atp_register(
        parser, "#TWICE", kAlways,
        [](M2MB_ATP_T* handle, std::uint32_t, std::uint32_t, const void* instance, void*) {
            const std::uint16_t own = *static_cast<const std::uint16_t*>(instance);
            m2mb_atp_release(handle, own, M2MB_ATP_OK, 0);
            m2mb_os_sem_get(never, 50);
            M2MB_ATP_PARAM_T* input;
            if (m2mb_atp_get_input_data(handle, own, &input) == 1) {
                m2mb_atp_msgout(handle, own, input->text);
            }
            m2mb_atp_release(handle, own, M2MB_ATP_ERROR, 0);
        },
        nullptr);
    m2mb_atp_register(
        parser, "#STUCK", kAlways,
        [](M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void*, void*) {}, nullptr);
    m2mb_atp_register(
        parser, "#CRASH", kAlways,
        [](M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void*, void*) { crash(); }, nullptr);
    m2mb_atp_register(
        parser, "#PASS", kAlways,
        [](M2MB_ATP_T* handle, std::uint32_t, std::uint32_t, const void* instance, void*) {
            m2mb_atp_forward_parser(handle, *static_cast<const std::uint16_t*>(instance), "+CSQ");
        },
        nullptr);
    m2mb_atp_register(
        parser, "#LATER", kAlways,
        [](M2MB_ATP_T* handle, std::uint32_t, std::uint32_t, const void* instance, void*) {
            const std::uint16_t own = *static_cast<const std::uint16_t*>(instance);
            m2mb_atp_release(handle, own, M2MB_ATP_OK, 0);
            m2mb_os_sem_get(never, 50);
            m2mb_atp_forward_parser(handle, own, "+CSQ");
        },
        nullptr);
    m2mb_atp_register(parser, "#HAND", kAlways, hand_on, nullptr);
    make_server();
    m2mb_atp_register(
        parser, "#TASK", kAlways,
        [](M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void*, void*) {
            m2mb_os_taskResume(server);
        },
        nullptr);
}

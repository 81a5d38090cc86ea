// AT#TEXT shows a prompt, and each piece of text takes four seconds. "q" ends it.
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/module.h"

namespace {

M2MB_OS_SEM_T* never;

void on_event(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data, void*) {
    const std::uint16_t instance = *static_cast<const std::uint16_t*>(data);
    if (event == M2MB_ATP_COMMAND) {
        m2mb_atp_change_input_mode(parser, instance, M2MB_ATP_INPUT_PROMPT);
        return;
    }
    char text[64];
    const int size = m2mb_atp_rx(parser, instance, text + 1, sizeof text - 2);
    if (size <= 0) return;
    text[0] = '<';
    text[size + 1] = '>';
    m2mb_atp_tx(parser, instance, text, size + 2);
    m2mb_os_sem_get(never, 400);
    if (text[1] != 'q') return;
    m2mb_atp_msgout(parser, instance, "over");
    m2mb_atp_release(parser, instance, M2MB_ATP_ERROR, 0);
}

}  // namespace

void module_main() {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, nullptr);
    m2mb_os_sem_init(&never, &attr);
    M2MB_ATP_T* parser = nullptr;
    m2mb_atp_init(&parser, nullptr, nullptr);
    m2mb_atp_register(parser, "#TEXT", M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM, on_event,
                      nullptr);
}

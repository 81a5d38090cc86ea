// Commands that ask for data, that never end, and that belong to somebody else.
#include <cstring>

#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

// Registers AT commands with a parser and traces what the calls return. module_main opens the
// parser, tries good and doubtful registrations, then lends the same parser to use_parameters,
// while sleep_in_callback opens an AT session of its own. The callbacks run later, when a command
// comes in, so what they point to has to outlive module_main. The line #READY is broadcast last,
// when the commands are in place.
TRACE_SOURCE("commands", TC_M2M_USER);

namespace {

constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;

// Asks for data and answers with it.
void on_ask(M2MB_ATP_T* parser, std::uint32_t event, std::uint32_t, const void* data, void* user) {
    // The instance is read as 16 bits and widened; the parser calls take the wider number.
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    // The command itself just switches to the prompt. The next event is taken as the data having
    // come, and goes on below.
    if (event == M2MB_ATP_COMMAND) {
        m2mb_atp_change_input_mode(parser, instance, M2MB_ATP_INPUT_PROMPT);
        return;
    }
    char text[50];
    const int waiting = m2mb_atp_rx(parser, instance, nullptr, -1);
    // One byte of the 50 is kept for the terminator, so 60 waiting bytes would be answered as "49
    // of 60".
    const int length = m2mb_atp_rx(parser, instance, text, sizeof text - 1);
    // A negative result would index before the array, so it ends the text at 0, as no data does.
    text[length > 0 ? length : 0] = '\0';
    char answer[100];
    module::print(answer, sizeof answer, "%s %d of %d: %s", static_cast<const char*>(user), length,
                  waiting, text);
    m2mb_atp_msgout(parser, instance, answer);
    m2mb_atp_release(parser, instance, M2MB_ATP_CME_ERROR, 4, "enough");
}

// Returns without the release that on_ask makes, so a command that comes here stays open.
void on_stuck(M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void*, void*) {}

void use_parameters(M2MB_ATP_T* parser) {
    const std::uint16_t fallback = 7;
    std::uint16_t value = 9;
    const int made = m2mb_atp_profile_param_register(parser, "Mine", M2MB_ATP_PARAM_PER_INSTANCE,
                                                     &fallback, sizeof fallback);
    const int set = m2mb_atp_profile_param_set(parser, 1, "Mine", &value, sizeof value);
    // Cleared so that the traced value comes from the get and is not the 9 left over from the set.
    value = 0;
    const int got = m2mb_atp_profile_param_get(parser, 1, "Mine", &value, sizeof value);
    // Offers one byte for a two-byte parameter. The value is traced after this call, so a partial
    // write would show there too.
    const int short_of = m2mb_atp_profile_param_get(parser, 1, "Mine", &value, 1);
    const int restored = m2mb_atp_profile_param_restore(parser, 1, "Mine");
    TRACE(LOG, "parameter: %d, %d, %d, %u, %d, %d, stored %d", made, set, got, value, short_of,
          restored, m2mb_atp_profile_param_store(parser, 1, nullptr, 1));
    std::uint8_t profile = 9;
    const int chosen = m2mb_atp_profile_set_active_profile(parser, 1, 1);
    const int active = m2mb_atp_profile_get_active_profile(parser, 1, &profile);
    std::int32_t echo = 9;
    const int asked = m2mb_atp_at_command_conf(parser, 0, "E?", 1, &echo);
    TRACE(LOG, "profile: %d, %d, %u, echo %d, %d", chosen, active, profile, asked, int(echo));
}

// Sleep is a timer's event, so that it needs another task than this callback's.
void on_at_event(M2MB_ATI_T*, std::uint32_t event, std::uint16_t, void*, void* done) {
    if (event != M2MB_ATI_IDLE) return;
    // The post comes after the sleep, so the semaphore tells that the callback has woken up again.
    m2mb_os_taskSleep(1);
    m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(done));
}

void sleep_in_callback() {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, nullptr);
    M2MB_OS_SEM_T* done = nullptr;
    m2mb_os_sem_init(&done, &attr);
    M2MB_ATI_T* ati = nullptr;
    m2mb_ati_init(&ati, 1, on_at_event, done);
    m2mb_ati_send_cmd(ati, "AT\r", 3);
    // The wait is bounded, so a callback that stays asleep gives another result here instead of a
    // hang.
    TRACE(LOG, "slept: %u", unsigned(m2mb_os_sem_get(done, 100)));
    m2mb_ati_deinit(ati);
}

}  // namespace

void module_main() {
    M2MB_ATP_T* parser = nullptr;
    M2MB_ATP_T* second = nullptr;
    const int opened = m2mb_atp_init(&parser, nullptr, nullptr);
    TRACE(LOG, "parser: %d, again %d", opened, m2mb_atp_init(&second, nullptr, nullptr));
    m2mb_atp_deinit(second);
    // Static, because the callback gets the user text after module_main has returned.
    static char name[] = "#Ask";
    static char user[] = "got";
    const int asks = m2mb_atp_register(parser, name, kAlways, on_ask, user);
    // Turns the name into "xxxx" and leaves its terminator. The next registration, in capitals,
    // then shows whether "#Ask" is still known to the parser.
    std::memset(name, 'x', 4);
    const int again = m2mb_atp_register(parser, "#ASK", kAlways, on_ask, nullptr);
    const int taken = m2mb_atp_register(parser, "E", kAlways, on_ask, nullptr);
    const int none = m2mb_atp_register(parser, "#NONE", kAlways, nullptr, nullptr);
    TRACE(LOG, "register: %d, %d, %d, %d", asks, again, taken, none);
    m2mb_atp_register(parser, "#STUCK", kAlways, on_stuck, nullptr);
    m2mb_atp_register(parser, "#GONE", kAlways, on_stuck, nullptr);
    // Registered in capitals and removed in small letters, so the result also depends on how case
    // is treated.
    const int gone = m2mb_atp_deregister(parser, "#gone");
    const int others = m2mb_atp_deregister(parser, "E");
    TRACE(LOG, "deregister: %d, others' %d", gone, others);
    use_parameters(parser);
    sleep_in_callback();
    TRACE(LOG, "line: %d", m2mb_atp_unsolicited_broadcast(parser, "#READY", 0));
}

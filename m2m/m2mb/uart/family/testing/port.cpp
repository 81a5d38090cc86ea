// Answers on the first UART what it hears there; after "!" it waits for more without a callback.
#include <cstring>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

namespace {

M2MB_OS_SEM_T* last;

void say(int port, const char* text) { m2mb_uart_write(port, text, std::strlen(text)); }

void on_event(int port, std::uint32_t event, std::uint16_t, void* parameter, void* user) {
    static char answer[100];
    char heard[20] = "";
    if (event != M2MB_UART_RECEIVED) return;
    const int length = m2mb_uart_read(port, heard, sizeof heard - 1);
    module::print(answer, sizeof answer, "<%s %u %d %s>", static_cast<const char*>(user),
                  unsigned(*static_cast<std::uint32_t*>(parameter)), length, heard);
    say(port, answer);
    if (heard[0] == '!') m2mb_os_sem_put(last);
}

}  // namespace

void module_main() {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, nullptr);
    m2mb_os_sem_init(&last, &attr);

    const int port = m2mb_uart_open("/dev/tty0", 1);
    static char user[] = "user";
    M2MB_UART_CFG_T wanted{.baud_rate = 9600,
                           .flow_control = 0,
                           .format_1 = 0,
                           .format_2 = 1,
                           .format_3 = 3,
                           .loopback = 0,
                           .write_timeout = 0,
                           .read_timeout = 0,
                           .callback = on_event,
                           .user_data = user};
    const int set =
        m2mb_uart_ioctl(port, M2MB_UART_SET_CFG, reinterpret_cast<std::uint32_t>(&wanted));
    M2MB_UART_CFG_T got{};
    const int asked =
        m2mb_uart_ioctl(port, M2MB_UART_GET_CFG, reinterpret_cast<std::uint32_t>(&got));
    std::uint32_t rate = 0;
    const int rate_asked =
        m2mb_uart_ioctl(port, M2MB_UART_GET_BAUD_RATE, reinterpret_cast<std::uint32_t>(&rate));
    const int power = m2mb_uart_ioctl(port, M2MB_UART_SET_POWER, 0);
    static char text[100];
    module::print(text, sizeof text, "set %d, got %d %d, rate %d %u, power %d\n", set, asked,
                  got.callback == on_event && got.user_data == user, rate_asked, unsigned(rate),
                  power);
    say(port, text);

    m2mb_os_sem_get(last, M2MB_OS_WAIT_FOREVER);
    m2mb_uart_ioctl(port, M2MB_UART_SET_CALLBACK, 0);
    char heard[20];
    m2mb_uart_read(port, heard, sizeof heard);
    say(port, "not reached");
}

// Has the first UART, and sends back what comes there; beside it fast timers, one of which drives a
// pin.
#include "m2m/m2mb/gpio/gpio.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/sdk/library/module.h"

namespace {

// Global because the timer callback is a plain function pointer and can capture nothing.
int pin;

void start(M2MB_HWTMR_CALLBACK callback, std::uint32_t period) {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    // The values follow the five selectors in the same order: null for the creation, then
    // callback, period, and 1 for both automatic options.
    m2mb_hwTmr_setAttrItem(&attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_PERIOD, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
                           M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr, callback, period, 1, 1);
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
}

}  // namespace

void module_main() {
    pin = m2mb_gpio_open("/dev/GPIO1");
    m2mb_gpio_ioctl(pin, M2MB_GPIO_IOCTL_SET_DIR, M2MB_GPIO_OUTPUT);
    start([](M2MB_HWTMR_T*, void*) {}, 100);
    start(
        [](M2MB_HWTMR_T*, void*) {
            static std::uint32_t level;
            // Flips between 1 and 0, so a watcher of the pin sees both levels while the timer
            // runs.
            m2mb_gpio_write(pin, level ^= 1);
        },
        50'000);

    const int port = m2mb_uart_open("/dev/tty0", 1);
    static char text[100];
    // A read of 0 bytes goes round again; a negative result ends the loop.
    for (int count; (count = m2mb_uart_read(port, text, sizeof text)) >= 0;) {
        m2mb_uart_write(port, text, static_cast<std::uint32_t>(count));
    }
}

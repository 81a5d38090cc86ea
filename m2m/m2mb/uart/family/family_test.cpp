/*
 * Tests the UART requests of modules in two ways: through a bare client that sends single
 * requests, and with a whole module image that a simulated host talks to over the line. Both set
 * up the byte ports and the host before they start the UART layers.
 */
#include "m2m/m2mb/uart/family/family.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/uart.h"
#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/uart/family/records.h"
#include "m2m/m2mb/uart/uart.h"
#include "platform/hw/uart/testing.h"
#include "platform/modules/modules.h"

namespace {

// From the bottom up: the driver, the m2mb layer on it, then the requests that use that layer.
void start_uarts() {
    uart_init();
    m2mb_uart_init();
    m2mb_uart_register();
}

// A close in another task has given the memory back, but the handle is still known.
TEST(UartOfModule, OpensWhereAnotherOneWas) {
    testing_m2mb::run({}, [] {
        dsm_init();
        sio::byte_ports_init();
        const testing_uart::Host host(0);
        start_uarts();
        testing_rm::Client client = testing_rm::new_client();
        const auto open = [&](std::uint32_t handle, std::uint32_t context = 0) {
            M2MB_UART_OPEN_T request{};
            request.size = sizeof request;
            request.handle = handle;
            request.context = context;
            request.path = "/dev/tty0";
            return client.ask(M2MB_FAMILY_UART, M2MB_UART_OPEN, request).result;
        };
        EXPECT_EQ(open(1, 0x80000000), -1) << "the serial layer's context";
        std::set<int> known;
        // Each round opens under a fresh handle number and closes the UART directly, so the family
        // is not told. The loop ends when an open returns a value seen before, which means that a
        // new device lies where an old one was; that open must succeed as well.
        for (bool is_new = true; is_new;) {
            const int uart = open(known.size() + 1);
            ASSERT_NE(uart, -1) << known.size();
            is_new = known.insert(uart).second;
            ASSERT_EQ(m2mb_uart_close(uart), 0);
        }
    });
}

TEST(UartOfModule, IsHeardAndGivenBack) {
    testing_m2mb::run({}, [] {
        dsm_init();
        sio::byte_ports_init();
        testing_uart::Host host(0);
        start_uarts();

        testing_m2mb::Module module(PORT_IMAGE);
        // Sends, gives the module 100 ms to answer and returns what the host has received by then.
        // Empty text just collects what the module wrote at its start.
        const auto talk = [&](const char* text) {
            host.send(text);
            testing_kernel::sleep_ms(100);
            return host.received();
        };
        EXPECT_EQ(talk(""), "set 0, got 0 1, rate 0 9600, power -1\n");
        EXPECT_EQ(talk("abc"), "<user 3 3 abc>");
        EXPECT_EQ(talk("!"), "<user 1 1 !>");
        // The module still holds the device, so a second open fails. The same call succeeds below,
        // once stopping the module has released it.
        EXPECT_EQ(m2mb_uart_open("/dev/tty0", 1), -1);
        // It waits for bytes, without limit.
        EXPECT_EQ(modules::stop(module.instance), kernel::kSuccess);
        EXPECT_EQ(host.received(), "");
        EXPECT_NE(m2mb_uart_open("/dev/tty0", 1), -1) << "its device is free";
    });
}

}  // namespace

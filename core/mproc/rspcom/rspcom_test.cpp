/*
 * Runs the link over a simulated debug port, with the test playing the debugger at one end and the
 * client at the other. Each test starts the ports and the link inside the test kernel, sends
 * bytes, sleeps so that the tasks can work, and then compares what came out at either end. The
 * client's callbacks leave their findings in the two globals.
 */
#include "core/mproc/rspcom/rspcom.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/uart.h"
#include "core/kernel/testing.h"
#include "platform/hw/uart/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using testing_kernel::sleep_ms;

constexpr unsigned kDebugPort = 2;

// The callbacks are plain function pointers and can capture nothing, hence globals.
int connections;
std::vector<std::string> packets;

constexpr rspcom_client kClient = {
    .owner = 0,
    .name = "test",
    .connected = [] { ++connections; },
    .received =
        [](rspcom_handle, std::uint32_t, const void* data, std::uint32_t length) {
            // Copied, because the data is valid only during the call.
            packets.emplace_back(static_cast<const char*>(data), length);
        },
};

void run(void (*body)()) {
    testing_kernel::run([body] {
        dsm_init();
        sio::byte_ports_init();
        // The ports need a task of their own, so that bytes move while the test's body sleeps.
        testing_kernel::spawn("ports", 47, [] { sio::serve_byte_ports(); });
        body();
    });
}

void with_debugger(void (*body)(testing_uart::Host& debugger, rspcom_handle client)) {
    // `run` takes a plain function pointer, so its lambda cannot capture `body`; a static variable
    // is reachable without a capture.
    static void (*test)(testing_uart::Host&, rspcom_handle);
    test = body;
    run([] {
        // The debugger is on the line before the link starts; the client must still hear of it,
        // and just once.
        testing_uart::Host debugger(kDebugPort);
        uart_init();
        rspcom_init();
        rspcom_xport_sio_init();
        rspcom_handle client = 0, other;
        ASSERT_EQ(rspcom_register_client(&kClient, &client), 0);
        EXPECT_EQ(rspcom_register_client(&kClient, &other), -1);
        sleep_ms(20);
        EXPECT_EQ(connections, 1);
        test(debugger, client);
    });
}

// What the debugger sends, what it gets back and what the client sees.
TEST(Rspcom, Receives) {
    with_debugger([](testing_uart::Host& debugger, rspcom_handle) {
        const std::string longest(1000, '0');  // 1000 * 0x30: sum 0x80
        // '?' is 0x3f, so "#40" is a wrong sum and "#x3" no number at all. Bytes outside a packet
        // get no answer, and a '$' within one drops what came before it. The last row has a
        // correct sum, 0x80 + 0x30 = 0xb0, but is one character too long; the packet behind it
        // must still get through.
        struct {
            std::string sent, answer;
            std::vector<std::string> packets;
        } cases[] = {
            {"+$?#3f", "+", {"?"}},
            {"$?#3F", "+", {"?"}},
            {"$#00", "+", {""}},
            {"$g#67$m0,4#fd", "++", {"g", "m0,4"}},
            {"$?#40", "-", {}},
            {"$?#x3", "-", {}},
            {"$X0,1:}\x03#9f", "+", {"X0,1:}\x03"}},  // still escaped
            {"$lost$?#3f", "+", {"?"}},
            {"\x03nonsense#12", "", {}},
            {"$" + longest + "#80", "+", {longest}},
            {"$0" + longest + "#b0$?#3f", "-+", {"?"}},
        };
        for (const auto& row : cases) {
            packets.clear();
            debugger.send(row.sent);
            sleep_ms(20);
            EXPECT_EQ(debugger.received(), row.answer) << row.sent;
            EXPECT_EQ(packets, row.packets) << row.sent;
        }
    });
}

TEST(Rspcom, SendsAndRepeatsOnlyWhenRefused) {
    with_debugger([](testing_uart::Host& debugger, rspcom_handle client) {
        // Nothing has been sent yet, so there is nothing to repeat.
        debugger.send("-");
        sleep_ms(20);
        EXPECT_EQ(debugger.received(), "");
        EXPECT_EQ(rspcom_send(client, 0, "OK", 2), 0);
        sleep_ms(20);
        EXPECT_EQ(debugger.received(), "$OK#9a");
        // A minute of silence from the debugger must not cause a repetition: there is no timeout.
        sleep_ms(60'000);
        EXPECT_EQ(debugger.received(), "");
        debugger.send("-");
        sleep_ms(20);
        EXPECT_EQ(debugger.received(), "$OK#9a");
        debugger.send("+");

        // Four of the six characters are escaped, each flipped by 0x20: '#' to 0x03, '$' to 0x04,
        // '}' to ']' and '*' to a line feed. The sum is 0x325, of which 0x25 is sent.
        EXPECT_EQ(rspcom_send(client, 0, "a#$}*b", 6), 0);
        EXPECT_EQ(rspcom_send(client, 0, nullptr, 0), 0);
        sleep_ms(20);
        EXPECT_EQ(debugger.received(), "$a}\x03}\x04}]}\nb#25$#00");

        // The limit counts the data before escaping. At 1000 characters, all escaped, the frame
        // reaches its greatest size: 2 * 1000 + 4 = 2004.
        const std::string all_escaped(1001, '#');
        EXPECT_EQ(rspcom_send(client, 0, all_escaped.data(), 1001), -1);
        EXPECT_EQ(rspcom_send(client, 0, all_escaped.data(), 1000), 0);
        EXPECT_EQ(rspcom_send(client + 1, 0, "OK", 2), -1);
        sleep_ms(20);
        EXPECT_EQ(debugger.received().size(), 2004u);

        debugger.hang_up();
        sleep_ms(100);
        EXPECT_EQ(rspcom_send(client, 0, "OK", 2), -1);
        // A second debugger counts as a new connection and sees nothing of what was sent to the
        // first.
        testing_uart::Host next(kDebugPort);
        sleep_ms(100);
        EXPECT_EQ(connections, 2);
        EXPECT_EQ(next.received(), "");
    });
}

// Registration fails before `rspcom_init` and succeeds after it even without a port; only sending
// then fails.
TEST(Rspcom, WithoutADebugPort) {
    run([] {
        rspcom_handle client;
        EXPECT_EQ(rspcom_register_client(&kClient, &client), -1);
        uart_init();
        rspcom_init();
        rspcom_xport_sio_init();
        EXPECT_EQ(rspcom_register_client(&kClient, &client), 0);
        EXPECT_EQ(rspcom_send(client, 0, "OK", 2), -1);
        EXPECT_EQ(connections, 0);
    });
}

TEST(Rspcom, MutatedPacketsCostNoLaterOne) {
    with_debugger([](testing_uart::Host& debugger, rspcom_handle) {
        testing_mutate::run(
            {"+$g#67$m0,4#fd", "$X0,1:}\x03#9f-"},
            [&](std::string_view input) {
                // Whatever state the mutated input leaves the reader in, the final '$' starts a
                // new packet, so "?" must be the last one delivered.
                debugger.send(std::string(input.substr(0, 2000)) + "##00$?#3f");
                packets.clear();
                sleep_ms(500);
                debugger.received();
                ASSERT_FALSE(packets.empty());
                EXPECT_EQ(packets.back(), "?");
            },
            500);
    });
}

}  // namespace

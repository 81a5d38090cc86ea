#include <gtest/gtest.h>

#include <algorithm>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/uart.h"
#include "core/services/diag/task/testing.h"
#include "core/services/msg/msg.h"
#include "platform/hw/uart/testing.h"

using testing_diag::bytes;
using testing_diag::framed;
using testing_kernel::sleep_ms;

namespace {

const std::string kRanges = bytes("7D 5D 01 00 00 C8 77 7E");

void run(void (*body)(testing_uart::Host& host)) {
    static testing_uart::Host* host;
    testing_diag::run_on(
        [] {
            sio::byte_ports_init();
            testing_kernel::spawn("ports", 47, [] { sio::serve_byte_ports(); });
            host = new testing_uart::Host(1);
            uart_init();
        },
        [body] {
            body(*host);
            delete host;
        });
}

std::string answer(testing_uart::Host& host, const std::string& request) {
    host.send(request);
    sleep_ms(500);
    return host.received();
}

TEST(DiagOverUart, NoRequestIsLostInAFlood) {
    run([](testing_uart::Host& host) {
        const std::string one = answer(host, kRanges);
        ASSERT_EQ(one.size(), 112u);

        // The host reads nothing until the wire takes no more.
        std::size_t sent = 0;
        for (int full = 0; full < 10; sleep_ms(10)) {
            const std::size_t taken = host.send(kRanges.substr(sent % kRanges.size()));
            sent += taken;
            full = taken == 0 ? full + 1 : 0;
        }
        std::string all;
        for (int quiet = 0; quiet < 10; sleep_ms(10)) {
            const std::size_t begun = sent % kRanges.size();
            if (begun != 0) sent += host.send(kRanges.substr(begun));
            const std::string more = host.received();
            all += more;
            quiet = more.empty() ? quiet + 1 : 0;
        }
        EXPECT_GT(all.size(), 100 * one.size());
        std::string expected;
        for (std::size_t i = 0; i < sent / kRanges.size(); ++i) expected += one;
        EXPECT_TRUE(all == expected) << all.size() << " bytes of " << expected.size();
        EXPECT_EQ(answer(host, kRanges), one);
    });
}

TEST(DiagOverUart, MessagesThatFindTheRingFullAreCountedInTheNextOne) {
    run([](testing_uart::Host& host) {
        answer(host, framed(bytes("7D 04 41 00 41 00 00 00 08 00 00 00")));
        constexpr msg_const_rec site{77, 65, kMsgError, "%d", "a.c"};
        for (int i = 0; i < 65536 / 24 + 300; ++i) msg_send(&site);
        sleep_ms(2'000);
        host.received();
        msg_send(&site);
        sleep_ms(500);
        EXPECT_EQ(host.received().substr(0, 4), bytes("79 00 00 FF"));
    });
}

}  // namespace

/*
 * Checks the bytes that reported events put on a test port, and which reports are refused. Each
 * test has its body inside run(), which starts the kernel, timers, clock and port; sent_after()
 * then plays the diagnostic task by draining before and after a sleep. Expected times come from
 * stamp(), taken just before the reports, so the comparisons rely on the clock standing still in
 * between.
 */
#include "core/services/diag/event/event.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/time/time.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/pm/rtc.h"
#include "platform/bytes/bytes.h"
#include "platform/kernel/kernel.h"

namespace {

using testing_diagbuf::Bytes;
using testing_diagbuf::framed;
using testing_diagbuf::port;

// With all events on.
void run(std::function<void()> body) {
    testing_kernel::run([&] {
        testing_timer::start();
        pm_init();
        time_init();
        time_init_conf();
        testing_diagbuf::start();
        event_init();
        const std::uint8_t on[] = {96, 1};
        // Freed instead of committed, so that the answer does not turn up among the sent bytes.
        diagpkt_free(event_report_command(on, sizeof on));
        body();
    });
}

// The first drain starts the gather timer, which a report alone does not; the second sends what
// fell due during the sleep. The exchange empties port.sent for the next call.
Bytes sent_after(std::uint32_t ms) {
    event_drain();
    testing_kernel::sleep_ms(ms);
    event_drain();
    return std::exchange(port.sent, {});
}

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
Bytes stamp() {
    Bytes bytes(8);
    ByteWriter(bytes).le64(time_get_ts());
    return bytes;
}

// The waits of 900 and 200 ms together pass the timer's 1000. Length 43 is 10 + 5 + 6 + 8 + 4 +
// 10: the first and last events have eight time bytes, the others two. The last needs them because
// 900 ms have changed the upper bits. Event 0x127 names three bytes but has a null payload, so
// none are sent.
TEST(Event, ASecondsWorthLeavesAsOnePacket) {
    run([] {
        testing_kernel::sleep_ms(777);
        const Bytes time = stamp();
        EXPECT_EQ(event_report(0x123), 1);
        EXPECT_EQ(event_report_payload(0x124, 1, "a"), 1);
        EXPECT_EQ(event_report_payload(0x125, 2, "ab"), 1);
        EXPECT_EQ(event_report_payload(0x126, 3, "abc"), 1);
        EXPECT_EQ(event_report_payload(0x127, 3, nullptr), 1);
        EXPECT_TRUE(sent_after(900).empty());

        const Bytes late = stamp();
        event_report(0x200);
        EXPECT_EQ(sent_after(200),
                  framed(Bytes{96, 43, 0, 0x23, 0x01} + time +                    //
                         Bytes{0x24, 0xA1, time[1], time[2], 'a'} +               //
                         Bytes{0x25, 0xC1, time[1], time[2], 'a', 'b'} +          //
                         Bytes{0x26, 0xE1, time[1], time[2], 3, 'a', 'b', 'c'} +  //
                         Bytes{0x27, 0x81, time[1], time[2]} + Bytes{0x00, 0x02} + late));
    });
}

// Packet sizes as the host sees them: command, length, events.
std::vector<std::size_t> packet_sizes(const Bytes& sent) {
    std::vector<std::size_t> sizes;
    // A frame is read as one byte, a length of two bytes, that many bytes and a closing one; the
    // loop's step skips the last two parts.
    for (ByteReader in(sent); in.left() != 0; in.skip(sizes.back() + 1)) {
        in.skip(1);
        sizes.push_back(in.le16());
    }
    return sizes;
}

// A packet's first event takes 2 + 8 bytes and the others 2 + 2. With 127 nothing is due yet; one
// more releases packets of 50, 50 and 28 events.
TEST(Event, AHundredAndTwentyEightAreSentAtOnceByFifties) {
    run([] {
        for (int i = 0; i < 127; ++i) event_report(5);
        EXPECT_TRUE(sent_after(0).empty());
        event_report(5);
        EXPECT_EQ(packet_sizes(sent_after(0)),
                  (std::vector<std::size_t>{3 + 10 + 49 * 4, 3 + 10 + 49 * 4, 3 + 10 + 27 * 4}));
    });
}

// The first event takes 2 + 8 + 1 + 255 = 266 bytes and the second, with a short time, 260. That
// makes 526, past the limit of 512, so each packet closes after two.
TEST(Event, LongOnesEndAPacketEarlier) {
    run([] {
        const std::string payload(255, 'x');
        for (int i = 0; i < 4; ++i) event_report_payload(5, 255, payload.data());
        EXPECT_EQ(packet_sizes(sent_after(1100)),
                  (std::vector<std::size_t>{3 + 266 + 260, 3 + 266 + 260}));
    });
}

// Both events have the same stamp, yet the second has its whole time too, because it begins a
// packet.
TEST(Event, AParameterHasAPacketOfItsOwn) {
    run([] {
        const std::uint32_t one = 1, two = 2;
        EXPECT_EQ(event_report_payload_ext(5, 0, nullptr, 1, nullptr), 0);
        EXPECT_EQ(event_report_payload_ext(5, 0, nullptr, 2, &one), 0);
        const Bytes time = stamp();
        event_report_payload_ext(5, 0, nullptr, 1, &one);
        event_report_payload_ext(6, 0, nullptr, 1, &two);
        EXPECT_EQ(sent_after(1100),
                  framed(Bytes{152, 1, 1, 0, 1, 0, 0, 0, 96, 10, 0, 5, 0} + time) +
                      framed(Bytes{152, 1, 1, 0, 2, 0, 0, 0, 96, 10, 0, 6, 0} + time));
    });
}

// The command switches id 5 off and leaves 6 on. 4095 is the last id; 4096 is refused though all
// others were switched on.
TEST(Event, TheHostChoosesThem) {
    run([] {
        const std::uint8_t clear[] = {130, 4, 5, 0, 6, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0};
        diagpkt_free(event_mask_command(clear, sizeof clear));
        EXPECT_EQ(event_report(5), 0);
        EXPECT_EQ(event_report(6), 1);
        EXPECT_EQ(event_report(4095), 1);
        EXPECT_EQ(event_report(4096), 0);

        const std::uint8_t off[] = {96, 0};
        diagpkt_free(event_report_command(off, sizeof off));
        EXPECT_EQ(event_report(6), 0);
        EXPECT_FALSE(event_reporting());
    });
}

// The lock stands in for an interrupt. One event makes 3 + 10 = 13 bytes.
TEST(Event, AnInterruptMayReport) {
    run([] {
        {
            const kernel::InterruptLock masked;
            EXPECT_EQ(event_report(7), 1);
        }
        EXPECT_EQ(packet_sizes(sent_after(1100)), std::vector<std::size_t>{13});
    });
}

}  // namespace

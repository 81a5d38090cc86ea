/*
 * Runs the modem's serial ports against the modem side of the same channels. `run` starts a kernel
 * with the ports registered and the serving task spawned; a test then opens a stream by port
 * number and works the `modem` end of that channel with `read`, `write` or `drive`. The sleeps let
 * the interrupt and the serving task pass a change on before it is checked.
 */
#include "core/buses/smd_sio/smd_sio.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buses/sio/byte_port.h"
#include "core/buses/sio/testing.h"
#include "core/kernel/testing.h"
#include "platform/modem/channels/channels.h"

namespace {

using sio::testing::packet_of;
using sio::testing::QueuedStream;
using sio::testing::text_of;

// Uses `smd_register` and spawns the task itself, since this kernel has no start-up groups for
// `smd_init`.
void run(void (*test)()) {
    testing_kernel::run([test] {
        dsm_init();
        sio::byte_ports_init();
        smd_register();
        testing_kernel::spawn("smdtask", 47, [] { sio::serve_byte_ports(); });
        test();
    });
}

// Makes a single read, so on a channel that keeps packets it returns one packet, not all that is
// waiting.
std::string read(modem::ChannelEnd& end) {
    std::vector<std::uint8_t> buffer(65536);
    const std::size_t count = end.read(buffer);
    return {buffer.begin(), buffer.begin() + count};
}

void write(modem::ChannelEnd& end, std::string_view text) {
    end.write({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    testing_kernel::sleep_ms(10);
}

TEST(SmdSio, JoinsAStreamToTheModem) {
    run([] {
        // The modem's side answers in its interrupt, as another processor would.
        modem::ChannelEnd& end = modem::channel(1025).modem;
        // Set before the stream opens, so the first packet already finds someone to answer it. The
        // callback gets the end as its context because a lambda without captures has no other way
        // to a local.
        end.attach(
            [](void* context) {
                auto& modem_end = *static_cast<modem::ChannelEnd*>(context);
                std::string text = read(modem_end);
                for (char& letter : text) letter = static_cast<char>(std::toupper(letter));
                modem_end.write({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
            },
            &end);
        QueuedStream stream(1025);
        ASSERT_NE(stream.id(), SIO_NO_STREAM_ID);
        sio_transmit(stream.id(), packet_of("hello "));
        sio_transmit(stream.id(), packet_of("modem"));
        testing_kernel::sleep_ms(10);
        // The two packets come back as one text: this channel carries bytes, and `read` joins
        // whatever is queued.
        EXPECT_EQ(stream.read(), "HELLO MODEM");
        EXPECT_EQ(end.unread(), 0U);
    });
}

TEST(SmdSio, CarriesLines) {
    run([] {
        modem::ChannelEnd& end = modem::channel(1045).modem;
        QueuedStream stream(1045);
        // Static so that the callback, a plain function pointer, can count in it.
        static int changes = 0;
        sio_line_callback callback{[](void*) { ++changes; }, nullptr};
        sio_ioctl(stream.id(), kSioCdNotify, &callback);
        end.drive(modem::kCd, true);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(changes, 1);
        std::uint8_t cd = 0;
        EXPECT_EQ(sio_ioctl(stream.id(), kSioCdGet, &cd), 0);
        EXPECT_EQ(cd, 1);

        sio_ioctl(stream.id(), kSioDtrOn, nullptr);
        EXPECT_EQ(end.lines(), modem::kDtr);
        // Bridge 1 leads to the channel opened above, so its modem end sees RTS next to DTR.
        sio_bridge_rts_forward(1, 1);
        EXPECT_EQ(end.lines(), modem::kDtr | modem::kRts);
        sio_bridge_rts_forward(1, 0);
        // One past the last bridge. It must change nothing, which the check below shows by finding
        // DTR alone.
        sio_bridge_rts_forward(5, 1);
        EXPECT_EQ(end.lines(), modem::kDtr);
        std::uint16_t code = 0;
        // `ChannelWire` has no ioctl of its own, so a bit rate cannot be asked for here.
        EXPECT_NE(sio_ioctl(stream.id(), kSioBitRateGet, &code), 0);
        stream.close();
        // The close also takes back DTR, which the stream had left on.
        EXPECT_EQ(end.lines(), 0);
    });
}

TEST(SmdSio, KeepsThePacketsOfTheControlChannel) {
    static std::vector<std::string> packets;
    run([] {
        modem::ChannelEnd& end = modem::channel(kSioModemControl).modem;
        QueuedStream stream(kSioModemControl,
                            [](dsm_item_type* packet) { packets.push_back(text_of(packet)); });
        // Large enough to show that a long packet is neither split nor joined to its neighbour, in
        // both directions.
        const std::string large(3000, 'x');
        sio_transmit(stream.id(), packet_of("one"));
        sio_transmit(stream.id(), packet_of(large));
        EXPECT_EQ(read(end), "one");
        EXPECT_EQ(read(end), large);
        write(end, "two");
        write(end, large);
        EXPECT_EQ(packets, (std::vector<std::string>{"two", large}));
    });
}

TEST(SmdSio, DiagnosticChannelsNeedTheirFarSide) {
    run([] {
        // Nothing is attached at the modem's end of this channel, so the open is refused; the next
        // one opens because its far side attached first.
        EXPECT_EQ(QueuedStream(0x0402).id(), SIO_NO_STREAM_ID);
        modem::channel(0x0602).modem.attach([](void*) {}, nullptr);
        EXPECT_NE(QueuedStream(0x0602).id(), SIO_NO_STREAM_ID);
    });
}

}  // namespace

/*
 * Checks the stream layer against a driver that notes its calls, and the byte ports against a wire
 * held in memory. The stream tests act through `sio_open` and its relatives and look at `calls`,
 * `done_calls` and the returned values. For the port tests, `on_byte_port` sets up a kernel with
 * the serving task, and the test plays the far end by changing `wire` and announcing it. Nothing
 * resets these globals between tests, and a driver stays registered for good, so each test counts
 * on a process of its own.
 */
#include "core/buses/sio/sio.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buses/sio/bit_rates.h"
#include "core/buses/sio/byte_port.h"
#include "core/buses/sio/testing.h"
#include "core/kernel/signals.h"
#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "platform/hw/clock.h"

namespace {

using sio::testing::packet_of;
using sio::testing::QueuedStream;
using sio::testing::text_of;

// ---- Streams on a driver that notes its calls

constexpr sio_port_id kPort = 0x0A01;
std::vector<std::string> calls;

std::string named(const char* call, sio_port_id port) {
    return std::string(call) + " " + std::to_string(port & 0xFF);
}

// The members left out, such as `flush_tx`, `control_close` and `control_ioctl`, are null; tests
// use that to see how the stream layer manages without them. The ports served are 0x0A01 and
// 0x0A02.
const sio_driver_ops kNotingDriver = {
    .open = [](sio_open_type* record) -> int {
        calls.push_back(named("open", record->port_id));
        return record->stream_mode;  // anything but 0 refuses
    },
    .close =
        [](sio_port_id port, sio_done_callback done) {
            calls.push_back(named("close", port));
            if (done != nullptr) done();
        },
    .ioctl = [](sio_port_id port, std::uint32_t command, void*) -> int {
        calls.push_back(named("ioctl", port));
        return command == kSioDtrOn ? 0 : 1;
    },
    .transmit =
        [](sio_port_id port, dsm_item_type* packet) {
            calls.push_back(named("transmit", port) + " " + text_of(packet));
        },
    .control_open = [](sio_open_type* record) -> int {
        calls.push_back(named("control open", record->port_id));
        return 0;
    },
    .port_id = kPort,
    .port_count = 2,
};

class Streams : public testing::Test {
  protected:
    Streams() {
        dsm_init();
        EXPECT_NE(sio_register_driver(&kNotingDriver), 0);
    }
    // A nonzero `answer` travels in `stream_mode` to the driver's `open`, which returns it as its
    // refusal.
    static std::int16_t open(sio_port_id port, std::uint32_t answer = 0) {
        sio_open_type record{.stream_mode = answer, .port_id = port};
        return sio_open(&record);
    }
};

int done_calls = 0;
void count_done() { ++done_calls; }

TEST_F(Streams, ReachTheDriverOfTheirPort) {
    const std::int16_t stream = open(kPort + 1);
    ASSERT_NE(stream, SIO_NO_STREAM_ID);
    EXPECT_EQ(sio_ioctl(stream, kSioDtrOn, nullptr), 0);
    EXPECT_NE(sio_ioctl(stream, 4711, nullptr), 0);
    sio_transmit(stream, packet_of("hello"));
    sio_transmit(stream, nullptr);
    sio_flush_tx(stream, count_done);  // the driver has none: nothing waits
    EXPECT_EQ(done_calls, 1);
    sio_close(stream, count_done);
    EXPECT_EQ(done_calls, 2);
    EXPECT_EQ(calls, (std::vector<std::string>{"open 2", "ioctl 2", "ioctl 2", "transmit 2 hello",
                                               "close 2"}));
}

TEST_F(Streams, AnyRefusalOfADriverIsMinusOne) {
    // 0xFFFFFFFF turns into -1 as an int while the others stay positive; callers must see the same
    // -1 for each.
    for (const std::uint32_t answer : {1U, 2U, 3U, 0xFFFFFFFFU}) {
        sio_open_type record{.stream_mode = answer, .port_id = kPort};
        EXPECT_EQ(sio_open(&record), -1);
        EXPECT_EQ(record.stream_id, -1);
    }
    EXPECT_EQ(open(0x0A03), -1) << "no such port";
    EXPECT_EQ(sio_open(nullptr), -1);
}

TEST_F(Streams, AClosedIdIsRefusedAlsoWhenItsPlaceIsUsedAgain) {
    // In a fresh table both opens take place 0: the first id is 1 << 6 = 64, the second 2 << 6 =
    // 128. A lookup of 64 then finds 128 there and is refused.
    const std::int16_t old = open(kPort);
    sio_close(old, nullptr);
    const std::int16_t next = open(kPort);
    calls.clear();

    // Counted before `packet_of` takes its item, so an equal count afterwards means the item came
    // back.
    const std::uint16_t free_before = dsm_small_pool.free_count;
    sio_transmit(old, packet_of("late"));
    EXPECT_EQ(dsm_small_pool.free_count, free_before) << "the packet is freed";
    EXPECT_NE(sio_ioctl(old, kSioDtrOn, nullptr), 0);
    sio_close(old, count_done);
    EXPECT_EQ(done_calls, 1) << "whoever waits for the close goes on";
    EXPECT_TRUE(calls.empty());

    // Ids stay positive and stay apart over many uses.
    sio_close(next, nullptr);
    // Each round uses up two numbers, since the refused open also takes the place before the
    // driver says no. Over 4000 uses the counter, which runs from 1 to 511, starts over several
    // times.
    for (int i = 0; i < 2000; ++i) {
        const std::int16_t id = open(kPort);
        ASSERT_GT(id, 0);
        sio_close(id, nullptr);
        ASSERT_NE(open(kPort, 1), id);
    }
}

// A port can hold a data and a control stream at once, each with its own place and id. The control
// ioctl must not fall back on the data side's function, which would leave a note in `calls`.
TEST_F(Streams, AControlStreamIsItsOwn) {
    sio_open_type record{.port_id = kPort};
    const std::int16_t control = sio_control_open(&record);
    const std::int16_t data = sio_open(&record);
    EXPECT_NE(control, data);
    calls.clear();
    EXPECT_NE(sio_control_ioctl(control, kSioDtrOn, nullptr), 0) << "the driver has none";
    EXPECT_TRUE(calls.empty());
}

TEST_F(Streams, APortHasOneDriver) {
    // The constructor's driver holds 0x0A01 and 0x0A02. The first three ranges overlap its start,
    // lie inside it and enclose it; the last two only touch it on either side and are accepted.
    for (const auto& [first, count, taken] : {std::tuple{0x0A00, 2, 0},
                                              {0x0A02, 1, 0},
                                              {0x0A00, 0x100, 0},
                                              {0x0A00, 1, 1},
                                              {0x0A03, 5, 1}}) {
        sio_driver_ops driver = kNotingDriver;
        driver.port_id = static_cast<sio_port_id>(first);
        driver.port_count = static_cast<std::uint16_t>(count);
        EXPECT_EQ(sio_register_driver(&driver) != 0, taken != 0) << first;
    }
}

TEST(BitRates, HaveCodes) {
    // 0 means no match in both directions: 123456 has no code, and 40, one past the code of
    // 4000000, has no rate.
    EXPECT_EQ(sio_bit_rate_of(17), 115200U);
    EXPECT_EQ(sio_bit_rate_code(4000000), 39);
    EXPECT_EQ(sio_bit_rate_code(123456), 0);
    EXPECT_EQ(sio_bit_rate_of(40), 0U);
}

// ---- Byte ports, on a wire whose far end is in the test's hands

class TestWire : public sio::Wire {
  public:
    std::string sent, received;
    // Bytes that `write` still accepts. Each write uses it up and only a test refills it, which is
    // how a test stalls the port.
    std::size_t room = 1000;
    std::uint8_t far_lines = 0, near_lines = 0;
    bool packets = false, attached = false;

    bool attach() override { return attached = true; }
    void detach() override { attached = false; }
    std::size_t write(std::span<const std::uint8_t> data) override {
        const std::size_t count = std::min(data.size(), room);
        sent.append(data.begin(), data.begin() + count);
        room -= count;
        return count;
    }
    // Copies without removing: bytes leave `received` only through `drop`, so what the port cannot
    // place stays here.
    std::size_t peek(std::span<std::uint8_t> to) override {
        return received.copy(reinterpret_cast<char*>(to.data()), to.size());
    }
    void drop(std::size_t count) override { received.erase(0, count); }
    bool keeps_packets() const override { return packets; }
    std::uint8_t lines() const override { return far_lines; }
    void drive(sio::Line line, bool on) override {
        near_lines = on ? near_lines | line : near_lines & ~line;
    }
    int ioctl(std::uint32_t command, void*) override { return command == kSioBitRateSet ? 0 : -1; }
} wire;

// Runs the test beside the serving task, which is more urgent: it has done its work at each line.
void on_byte_port(void (*test)(QueuedStream& stream)) {
    // The serving task exists before the stream opens, and being more urgent it lets a test check
    // results straight after a call, without sleeping. The port takes one stream at a time, so a
    // test that wants other parameters or a receive callback closes the given one first.
    testing_kernel::run([test] {
        dsm_init();
        sio::byte_ports_init();
        sio::register_byte_ports(kPort, 1, [](sio_port_id) -> sio::Wire* { return &wire; });
        testing_kernel::spawn("server", 47, [] { sio::serve_byte_ports(); });
        QueuedStream stream(kPort);
        ASSERT_NE(stream.id(), SIO_NO_STREAM_ID);
        test(stream);
    });
}

void far_end_has(const std::string& bytes) {
    wire.received += bytes;
    sio::byte_ports_changed();
}

TEST(BytePort, WaitsForRoomAndLosesNothing) {
    on_byte_port([](QueuedStream& stream) {
        // Exactly the length of the first packet, so "world" and the flush behind it wait. Room
        // for 3 lets out "wor", and the flush is reported only once "ld" has gone too.
        wire.room = 7;
        sio_transmit(stream.id(), packet_of("hello, "));
        sio_transmit(stream.id(), packet_of("world"));
        sio_flush_tx(stream.id(), count_done);
        EXPECT_EQ(wire.sent, "hello, ");
        EXPECT_EQ(done_calls, 0);
        wire.room = 3;
        sio::byte_ports_changed();
        EXPECT_EQ(wire.sent, "hello, wor");
        wire.room = 100;
        sio::byte_ports_changed();
        EXPECT_EQ(wire.sent, "hello, world");
        EXPECT_EQ(done_calls, 1);
    });
}

TEST(BytePort, HoldsBackWhatTheStreamDoesNotTake) {
    on_byte_port([](QueuedStream& stream) {
        sio_ioctl(stream.id(), kSioInboundFlowOff, nullptr);
        // The bytes stay on the wire while flow is off. Turning it on must fetch them without
        // another notice from the far end.
        far_end_has("early");
        EXPECT_EQ(stream.read(), "");
        sio_ioctl(stream.id(), kSioInboundFlowOn, nullptr);
        EXPECT_EQ(stream.read(), "early");

        // Nobody announces the room in a queue over such a pool, so the port looks again by itself.
        stream.close();
        sio_open_param parameters{.rx_pool = &dsm_small_pool};
        QueuedStream steady(kPort, nullptr, &parameters);
        // Nine and a half times the queue's limit, 77824 bytes: 8192 go in at once and 69632 stay
        // on the wire. Nine full reads and one of 4096 empty it, hence the ten rounds, each with a
        // sleep in which the port can look again.
        const std::string much(QueuedStream::kLimit * 19 / 2, 'x');
        far_end_has(much);
        EXPECT_EQ(wire.received.size(), much.size() - QueuedStream::kLimit);
        std::string got;
        for (int i = 0; i < 10; ++i) {
            got += steady.read();
            testing_kernel::sleep_ms(20);
        }
        EXPECT_EQ(got, much);
        steady.close();
    });
}

TEST(BytePort, ASlowReceiverLeavesTheSystemPoolsAlone) {
    // Static because the receive callback is a plain function without a context, so its lambda
    // cannot capture anything.
    static dsm_item_type* held = nullptr;
    on_byte_port([](QueuedStream& stream) {
        stream.close();
        const std::uint16_t large = dsm_large_pool.free_count;
        QueuedStream slow(kPort, [](dsm_item_type* packet) { dsm_append(&held, &packet); });
        const std::string much(200'000, 'y');
        far_end_has(much);
        EXPECT_EQ(dsm_large_pool.free_count, large);
        EXPECT_EQ(wire.received.size(), much.size() - 8192) << "a bridge's queue takes the rest";
        // `held` becomes null before `text_of` frees the items, because that free lets more bytes
        // in, and the callback appends them to `held` while the loop is still running.
        std::string got;
        while (held != nullptr) got += text_of(std::exchange(held, nullptr));
        EXPECT_EQ(got.size(), much.size()) << "freed items let the next bytes in at once";
        slow.close();
    });
}

TEST(BytePort, SleepsWhileAReceiverStaysAway) {
    static dsm_item_type* held = nullptr;
    on_byte_port([](QueuedStream& stream) {
        stream.close();
        QueuedStream away(kPort, [](dsm_item_type* packet) { dsm_append(&held, &packet); });
        far_end_has(std::string(10'000, 'z'));
        const std::uint32_t before = hw::clock_waits();
        testing_kernel::sleep_ms(60'000);
        // 8192 bytes are with the receiver and 1808 wait on the wire. A port that looked every 20
        // ms would wait on the clock 3000 times in this minute.
        EXPECT_LT(hw::clock_waits() - before, 100u);
        // Makes room, so the remaining 1808 bytes arrive in `held` again; the second free returns
        // those.
        dsm_free_packet(&held);
        EXPECT_EQ(wire.received, "") << "it is back";
        dsm_free_packet(&held);
        away.close();
    });
}

TEST(BytePort, ReportsLines) {
    static std::string reports;
    on_byte_port([](QueuedStream& stream) {
        const auto note = [](void* name) { reports += static_cast<const char*>(name); };
        const auto notify = [&](std::uint32_t command, const char* name) {
            sio_line_callback callback{note, const_cast<char*>(name)};
            EXPECT_EQ(sio_ioctl(stream.id(), command, &callback), 0);
        };
        const auto now = [](std::uint8_t lines) {
            wire.far_lines = lines;
            sio::byte_ports_changed();
            return std::exchange(reports, "");
        };
        // DTR comes on before there is a callback. The first notice after registering reports it,
        // although the line has not moved since.
        now(sio::kDtr);
        notify(kSioDtrNotify, "D");
        notify(kSioCdNotify, "C");
        notify(kSioRiNotify, "R");
        EXPECT_EQ(now(sio::kDtr), "D") << "on already when registered";
        EXPECT_EQ(now(sio::kDtr | sio::kCd), "C");
        EXPECT_EQ(now(sio::kRi), "DCR");
        // Neither 0 nor 1, so the 1 checked below must have been written by the ioctl.
        std::uint8_t on = 9;
        EXPECT_EQ(sio_ioctl(stream.id(), kSioRiGet, &on), 0);
        EXPECT_EQ(on, 1);
        EXPECT_EQ(sio_ioctl(stream.id(), kSioDtrGetNow, &on), 0);
        EXPECT_EQ(on, 0);
        sio_ioctl(stream.id(), kSioRiQuiet, nullptr);
        EXPECT_EQ(now(0), "");

        sio_rts_callback rts{[](std::uint32_t state) { reports += state != 0 ? "+" : "-"; }};
        EXPECT_EQ(sio_ioctl(stream.id(), kSioRtsNotify, &rts), 0);
        EXPECT_EQ(now(sio::kRts), "+");
        EXPECT_EQ(now(0), "-");

        sio_ioctl(stream.id(), kSioDtrOn, nullptr);
        sio_ioctl(stream.id(), kSioCdOn, nullptr);
        sio_ioctl(stream.id(), kSioDtrOff, nullptr);
        EXPECT_EQ(wire.near_lines, sio::kCd);
        for (const std::uint32_t command : {kSioDtrNotify, kSioCdGet, kSioRtsNotify}) {
            EXPECT_NE(sio_ioctl(stream.id(), command, nullptr), 0) << command;
        }
    });
}

TEST(BytePort, OpensOnceAndAgainAfterTheClose) {
    on_byte_port([](QueuedStream& stream) {
        // Refused while the first stream is open. The temporary's destructor then closes id -1,
        // which finds no stream.
        EXPECT_EQ(QueuedStream(kPort).id(), SIO_NO_STREAM_ID);
        // Without room the packet is still queued at the close, which has to free it: the pool
        // must be full again, and the next stream must not send it.
        wire.room = 0;
        sio_transmit(stream.id(), packet_of("never sent"));
        stream.close();  // waits for the serving task
        EXPECT_FALSE(wire.attached);
        EXPECT_EQ(sio_port_ioctl(kPort, kSioBitRateSet, nullptr), 0) << "its own, stream or not";
        EXPECT_NE(sio_port_ioctl(kPort, kSioDtrOn, nullptr), 0);
        EXPECT_EQ(dsm_small_pool.free_count, dsm_small_pool.item_count);
        wire.room = 100;
        QueuedStream again(kPort);
        EXPECT_NE(again.id(), SIO_NO_STREAM_ID);
        EXPECT_EQ(wire.sent, "");
        again.close();
    });
}

TEST(BytePort, ACloseIsNotTakenForTheOneBefore) {
    static std::string next_user;
    on_byte_port([](QueuedStream& stream) {
        testing_kernel::spawn("next user", 30, [] {
            // Opens at 10 ms, while the first close is still in its 50 ms callback. The second
            // close has to wait for its own end; going by the first one's notice, it would return
            // with the wire still attached.
            testing_kernel::sleep_ms(10);
            QueuedStream next(kPort);
            next_user = next.id() == SIO_NO_STREAM_ID ? "refused" : "opened";
            next.close();
            next_user += wire.attached ? ", told too early" : ", closed";
        });
        // Called directly in order to pass a callback. The destructor of `stream` later finds the
        // id gone and just destroys the queues.
        sio_close(stream.id(), [] { testing_kernel::sleep_ms(50); });
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(next_user, "opened, closed");
    });
}

TEST(BytePort, ACloseReturnsThoughTheNextUserIsFaster) {
    static kron_signal_t released;
    static bool is_closed = false;
    kron_signal_init(&released);
    on_byte_port([](QueuedStream& stream) {
        testing_kernel::spawn("next user", 60, [] {
            kron_signal_wait(&released, 1, 0);
            QueuedStream(kPort).close();
        });
        // Without room the packet and the flush behind it stay until the close. The flush callback
        // then releases the next user, who may open and close the port before the first user's
        // close has returned.
        wire.room = 0;
        sio_transmit(stream.id(), packet_of("never sent"));
        sio_flush_tx(stream.id(), [] { kron_signal_set(&released, 1); });
        testing_kernel::spawn("user", 90, [&] {
            stream.close();
            is_closed = true;
        });
        EXPECT_TRUE(is_closed);
    });
}

TEST(BytePort, MayBeClosedInItsOwnCallback) {
    static QueuedStream* closing = nullptr;
    on_byte_port([](QueuedStream& stream) {
        stream.close();
        QueuedStream other(kPort, [](dsm_item_type* packet) {
            dsm_free_packet(&packet);
            closing->close();  // and its queues are gone
        });
        closing = &other;
        far_end_has("bye");
        EXPECT_FALSE(wire.attached);
        // No stream is open any more, so the bytes stay on the wire, and the serving task must
        // cope with having lost its stream in the middle of a delivery.
        far_end_has("more");
        EXPECT_EQ(wire.received, "more");
    });
}

}  // namespace

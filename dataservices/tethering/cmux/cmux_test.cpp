/*
 * Plays the host against the real multiplexer and compares its answers octet by octet. A fake sio
 * driver gathers what the module sends, talk() feeds it chunks from the host, and write() sends
 * user data through the serial port of DLCI 1. Signals are served in the test's own task by
 * serve(), so a call returns with the module at rest. Each test runs inside run(), which sets the
 * module up, closes it down and then checks that the memory pools are full again, so a leaked item
 * fails the test too.
 */
#include "dataservices/tethering/cmux/cmux.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <random>
#include <utility>

#include "core/buses/rdm/rdm.h"
#include "core/buses/sio/testing.h"
#include "core/kernel/testing.h"
#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagpkt/diagpkt.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/log/log.h"
#include "core/services/timer/testing.h"
#include "dataservices/tethering/cmux/pools.h"
#include "dataservices/tethering/cmux/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_cmux;
using sio::testing::packet_of;
using sio::testing::text_of;

// The host's port, as a driver.
struct {
    std::int16_t stream;
    // Grows with each transmission until heard() takes and clears it.
    std::string received;
    // What the driver reports for DTR; at 0 the module holds its data back.
    std::uint8_t dtr = 1;
    sio_line_callback dtr_changed;
} host;

// One digit per event in order of arrival: 2 for started and 5 for closed, so "25" is one complete
// life of the multiplexer.
std::string events;
// Optional because it can be opened only once the module's ports are registered, and has to be
// closed before the pools are counted.
std::optional<sio::testing::QueuedStream> port;  // of DLCI 1

void serve() {
    // A handler may set further signals, so this repeats until none is left. Signals that are not
    // enabled are masked out, as they would stay set and keep the loop going.
    while ((kron_signal_get(&ds_mux_signal()) & ds_mux_enabled_signals()) != 0) {
        ds_mux_handle_signals(~0U);
    }
}

std::string heard(std::uint32_t ms = 0) {
    // Time passes in steps of 10 ms with the signals served after each, so timers fire in order.
    // The unsigned ms must be a multiple of 10, or it would step past 0 and wrap around.
    for (serve(); ms != 0; ms -= 10) {
        testing_kernel::sleep_ms(10);
        serve();
    }
    return std::exchange(host.received, "");
}

std::string talk(std::string_view chunk) {
    ds_mux_update_phys_rx_wmk(packet_of(chunk));
    return heard();
}

// Hands over one octet per chunk, so the module has to keep its place in a frame between calls.
std::string talk_slowly(std::string_view octets) {
    std::string answer;
    for (const char octet : octets) answer += talk({&octet, 1});
    return answer;
}

std::string write(std::string_view data) {
    sio_transmit(port->id(), packet_of(data));
    return heard();
}

// For DLCI 1 the address is 1 << 2 | 3, which is 07; 0x73 is UA with the F bit.
std::string ua(int dlci) { return frame(dlci << 2 | 3, 0x73); }
// Data from the module has the C/R bit clear, since it is the responder: DLCI 1 gives 05, where
// the host's own frames carry 07.
std::string sent(int dlci, std::string_view data) { return frame(dlci << 2 | 1, 0xEF, data); }
std::string message(std::string_view octets) { return uih(0, hex(octets)); }
std::string reply(std::string_view octets) { return sent(0, hex(octets)); }

void start(const ds_mux_config& config = {}) {
    ASSERT_EQ(ds_mux_passive_init(&config), kDsMuxOk);
    const auto note = [](int event, std::uint32_t, void*) { events += std::to_string(event); };
    ASSERT_EQ(ds_mux_active_init(host.stream, {note, nullptr}), kDsMuxOk);
}

// DLCI 1, with these values of a PN command.
void connect(int layer = 1, int n1 = 31, int n2 = 3) {
    // In order: DLCI, convergence layer less one in the high four bits with frame type UIH below,
    // priority, T1, N1 with its low octet first, N2 and the window size. Layer 2 is sent as 10,
    // and an N1 of 200 as c8 00.
    const std::string values{1,        char((layer - 1) << 4), 0,        10,
                             char(n1), char(n1 >> 8),          char(n2), 2};
    // PN is answered only while the channel is not connected, hence the DISC first. Its answer
    // depends on what went before and is not checked.
    talk(sabm(0) + disc(1));
    // The command 83 comes back as 81 with the same values, so the module has accepted them
    // unchanged.
    ASSERT_EQ(talk(uih(0, "\x83\x11" + values)), sent(0, "\x81\x11" + values));
    ASSERT_EQ(talk(sabm(1)), ua(1));
}

// With starts false the body has to call the init functions itself, to test them or to prepare
// something beforehand.
void run(const std::function<void()>& body, bool starts = true) {
    testing_kernel::run([&] {
        dsm_init();
        const sio_driver_ops driver{
            .open = [](sio_open_type*) { return 0; },
            .ioctl =
                [](sio_port_id, std::uint32_t command, void* parameter) {
                    // The callback is kept so that a test can report a change of DTR. Other
                    // commands are taken to ask for DTR, with a one-octet parameter.
                    if (command == kSioDtrNotify) {
                        host.dtr_changed = *static_cast<sio_line_callback*>(parameter);
                    } else {
                        *static_cast<std::uint8_t*>(parameter) = host.dtr;
                    }
                    return 0;
                },
            .transmit = [](sio_port_id, dsm_item_type* data) { host.received += text_of(data); },
            .port_id = kSioUart1};
        sio_register_driver(&driver);
        sio_open_type record{.port_id = kSioUart1};
        host.stream = sio_open(&record);
        ds_mux_powerup();
        ds_mux_task_init();
        ds_mux_ext_sio_init(sio_register_driver);
        port.emplace(kSioCmux);
        if (starts) start();
        body();

        // The channels and then the test's stream go before the count, so an item that is still
        // out has been leaked.
        ds_mux_close_down_mux();
        port.reset();
        using namespace ds_mux;
        for (const auto* pool : {&dsm_small_pool, &dsm_large_pool, frame_pool(0), frame_pool(1),
                                 split_pool(), assembly_pool(), waiting_pool()}) {
            EXPECT_EQ(pool->free_count, pool->item_count) << pool->item_size;
        }
    });
}

TEST(DsMux, ChecksItsConfigurationAndItsState) {
    const auto body = [] {
        const struct {
            ds_mux_result (*set)(std::uint32_t, ds_mux_config*);
            std::uint32_t least, most;
        } kRanges[] = {
            {ds_mux_set_oprt_mode, 0, 0}, {ds_mux_set_subset, 0, 2}, {ds_mux_set_port_speed, 1, 6},
            {ds_mux_set_N1, 1, 32768},    {ds_mux_set_T1, 1, 255},   {ds_mux_set_N2, 0, 100},
            {ds_mux_set_T2, 2, 255},      {ds_mux_set_T3, 1, 255},   {ds_mux_set_K, 1, 7}};
        for (const auto& [set, least, most] : kRanges) {
            ds_mux_config config;
            // For a least value of 0 this wraps to 4294967295, which is out of range as well, so
            // the same row format serves both cases.
            EXPECT_EQ(set(least - 1, &config), 3);
            EXPECT_EQ(set(most + 1, &config), 3);
            EXPECT_EQ(config.mask, 0);
            EXPECT_EQ(set(least, &config), 0);
            EXPECT_EQ(set(most, &config), 0);
            EXPECT_EQ(set(most, nullptr), 2);
        }
        // Written past the setter, so its mask bit stays clear and the default has to win below;
        // window size 7 goes through the setter and has to stay.
        ds_mux_config config{.frame_size_N1 = 5};
        ds_mux_set_K(7, &config);
        EXPECT_EQ(ds_mux_active_init(host.stream, {}), 4);
        EXPECT_EQ(ds_mux_passive_init(&config), 0);
        EXPECT_EQ(ds_mux_passive_init(&config), 4);
        EXPECT_EQ(ds_mux_get_cmux_params()->frame_size_N1, 31) << "it was never set";
        EXPECT_EQ(ds_mux_get_cmux_params()->window_size_k, 7);
        // A failed opening keeps the state configured, which is why the next call can succeed
        // without another passive init.
        EXPECT_EQ(ds_mux_active_init(SIO_NO_STREAM_ID, {}), 1);
        EXPECT_EQ(ds_mux_active_init(host.stream, {}), 0);
    };
    run(body, false);
}

TEST(DsMux, ConnectsAndDisconnects) {
    run([] {
        // The steps build on each other and cannot be reordered. SABM for DLCI 1 gets no answer
        // until DLCI 0 is connected, and DISC for a closed channel gets DM, with F set only if P
        // was. The last step disconnects DLCI 0, which ends the multiplexer: its UA is sent, but
        // the SABM behind it in the same chunk is ignored.
        const std::pair<std::string, std::string> kSteps[] = {
            {hex("f9 07 3f 01 de f9"), ""},
            {frame(3, 0x2F), ""},  // without P
            {hex("f9 03 3f 01 1c f9"), hex("f9 03 73 01 d7 f9")},
            {hex("f9 f9 f9 07 3f 01 de f9"), hex("f9 07 73 01 15 f9")},
            {sabm(1), ua(1)},  // by a host that has restarted
            {sabm(4), ""},
            {disc(63), ""},
            {disc(2), frame(0x0B, 0x1F)},
            {frame(0x0B, 0x43), frame(0x0B, 0x0F)},
            {sabm(2) + sabm(3).substr(1), ua(2)},  // one flag for both
            {frame(0x0B, 0x1F) + disc(2), frame(0x0B, 0x1F)},
            {sabm(0) + frame(1, 0x1F) + sabm(1), ua(0) + ua(1)},  // DM to an earlier frame
            {hex("f9 03 53 01 fd f9") + sabm(0), hex("f9 03 73 01 d7 f9")},
        };
        for (const auto& step : kSteps) EXPECT_EQ(talk(step.first), step.second) << &step - kSteps;
        EXPECT_EQ(events, "25");
        start();
        // The close-down command c3 ends it as well: its reply c1 still goes out, while the SABM
        // that follows finds nobody.
        EXPECT_EQ(talk(sabm(0) + message("c3 01") + sabm(1)), ua(0) + reply("c1 01"));
        EXPECT_EQ(events, "2525");
    });
}

TEST(DsMux, AHostThatRepeatsItsSabmKeepsWhatItHasNegotiated) {
    run([] {
        connect(2);
        EXPECT_EQ(talk(sabm(1)), ua(1));
        // The status octet 0b before the data shows that layer 2 has survived the second SABM.
        EXPECT_EQ(write("abc"), sent(1, "\x0b" + std::string("abc")));
        // Three signs that the host has gone on to use the channel: data, a modem status, and a
        // PN. After one of them a further SABM means a restart, and the channel falls back to
        // layer 1, without a status octet.
        for (const std::string& used :
             {uih(1, "\x0d"), msc(1, kReady), message("83 11 01 00 00 0a 1f 00 03 02")}) {
            connect(2);
            talk(used);
            EXPECT_EQ(talk(sabm(1)), ua(1));
            EXPECT_EQ(write("abc"), sent(1, "abc")) << "by a host that has restarted";
        }
    });
}

TEST(DsMux, AHostThatHasRestartedBeginsAnew) {
    run([] {
        connect(1, 200);
        talk(msc(1, kReady));
        std::uint8_t dtr = 0;
        sio_ioctl(port->id(), kSioDtrGet, &dtr);
        EXPECT_EQ(dtr, 1);
        // Only the first 20 octets of a frame that announces 150. After the pause, the SABM must
        // not be swallowed as the rest of its data.
        talk(uih(1, std::string(150, 'x')).substr(0, 20));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(talk(sabm(0)), ua(0));
        sio_ioctl(port->id(), kSioDtrGet, &dtr);
        EXPECT_EQ(dtr, 0) << "the data call ends";
        connect(2, 100);
        // The length octets 00 80 announce 0x80 << 7, or 16384 octets, which never come. Even a
        // SABM that arrives octet by octet has to be found after this.
        talk(hex("f9 07 ef 00 80"));  // noise
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(talk_slowly(sabm(0)), ua(0));
    });
}

TEST(DsMux, AHostMayPauseWithinAFrame) {
    run([] {
        connect(1, 200);
        // The data is itself a complete frame, so a receiver that looks for a new frame after the
        // pause could mistake the inside for one. The 25 octets are chosen to make the FCS equal
        // to the flag.
        const std::string data = uih(2, std::string(25, 'x'));
        const std::string whole = uih(1, data), next = uih(1, "next");
        ASSERT_TRUE(whole.ends_with("\xf9\xf9")) << "the FCS looks like a flag";
        // Cuts at each place within the frame. The rest has to be joined to what came before the
        // pause, and the frame behind it must not be lost.
        for (std::size_t cut = 1; cut < whole.size(); ++cut) {
            talk(whole.substr(0, cut));
            testing_kernel::sleep_ms(100);
            talk(whole.substr(cut) + next);
            EXPECT_EQ(port->read(), data + "next") << cut;
        }
    });
}

TEST(DsMux, CodesFrames) {
    run([] {
        connect(1, 200);
        // Length 3 is sent as 3 << 1 | 1, or 07. The next two cases sit on either side of the
        // one-octet limit: 127 gives ff, while 128 needs the two octets 00 01.
        EXPECT_EQ(write("abc"), hex("f9 05 ef 07 61 62 63 b2 f9"));
        EXPECT_EQ(write(std::string(127, 'x')).substr(0, 5), hex("f9 05 ef ff 78"));
        EXPECT_EQ(write(std::string(128, 'x')).substr(0, 6), hex("f9 05 ef 00 01 78"));

        // Data made of flags shows that the length, not the next flag, ends a frame. At 130 octets
        // the length takes two octets, so one of the cuts falls between them.
        const std::string data(130, '\xf9'), whole = uih(1, data);
        for (std::size_t cut = 1; cut < whole.size(); ++cut) {
            talk(whole.substr(0, cut));
            talk(whole.substr(cut));
            ASSERT_EQ(port->read(), data) << cut;
        }
        for (const char octet : whole) {
            talk({&octet, 1});
            // Single octets must be gathered into shared items; one item for each would exhaust
            // the small pool.
            ASSERT_LE(dsm_small_pool.item_count - dsm_small_pool.free_count, 3) << "a slow host";
        }
        EXPECT_EQ(port->read(), data);

        // A UI frame's FCS covers its information. The rest of a faulty chunk is lost.
        talk(hex("f9 07 03 03 61 8d f9"));
        EXPECT_EQ(port->read(), "a");
        for (const std::string& bad : {frame(7, 0x03, "a"), frame(6, 0xEF, "a"),
                                       frame(7, 0x00, "a"), uih(1, "a").substr(0, 6) + "x"}) {
            talk(bad + uih(1, "lost"));
            talk(uih(1, "next"));
            EXPECT_EQ(port->read(), "next");
        }
    });
}

TEST(DsMux, AnswersMessages) {
    run([] {
        connect();
        // A command with the C/R bit set gets the same type back with that bit clear, e3 to e1.
        // Two messages in one frame get two replies, and the test command 23 returns its content
        // even though that looks like a message. A response such as 21 gets none, but the message
        // after it is still handled. Wrong lengths and unsupported values are met with silence.
        const std::pair<std::string, std::string> kCases[] = {
            {message("e3 07 07 0d 01"), reply("e1 07 07 0d 01")},
            {message("63 01 23 05 e3 05"), reply("61 01") + reply("21 05 e3 05")},
            {frame(3, 0xFF, hex("a3 01")), frame(1, 0xFF, hex("a1 01"))},
            {message("21 01 a3 01"), reply("a1 01")},
            {message("93 03 07 a3 01"), ""},                 // RPN
            {message("83 11 01 00 00 0a 1f 00 03 02"), ""},  // connected
            {message("83 11 02 40 00 0a 1f 00 03 02"), ""},  // layer 5
            {message("83 11 02 02 00 0a 1f 00 03 02"), ""},  // I frames
            {message("83 11 04 00 00 0a 1f 00 03 02"), ""},  // DLCI 4
            {message("83 11 02 00 00"), ""},
            {message("e3 05 13 0d"), ""},
            {message("e3 04 07 0d"), ""},
            {message("e3 05 07"), ""},
            {message("c3 05 07 0d"), ""},  // a disturbed status
            {message("63 05 07 0d"), ""},
            {message("43 05 07 0d"), ""},
            {message("c3 01 07 0d"), ""},  // and more so
            {message("63 01 07 0d"), ""},
            {message("e1 05 ff 0d"), ""},
            {message("a3"), ""},
        };
        for (const auto& row : kCases) EXPECT_EQ(talk(row.first), row.second) << &row - kCases;
    });
}

TEST(DsMux, SendsInEachLayer) {
    run([] {
        const std::string a(30, 'a');
        const struct {
            int layer, n1;
            std::string data, frames;
        } kCases[] = {
            {1, 30, a + "b", sent(1, a) + sent(1, "b")},
            {2, 31, a + "b", sent(1, "\x0b" + a) + sent(1, "\x0b" + std::string("b"))},
            {3, 30, a, sent(1, a)},
            {3, 30, a + "b", ""},
            {4, 31, a, sent(1, "\xc1" + a)},
            {4, 31, a + a + "xyz", sent(1, "\x41" + a) + sent(1, "\x01" + a) + sent(1, "\x81xyz")},
            {1, 0, a, ""},
            {2, 1, a, ""},
            {4, 1, a, ""},
        };
        for (const auto& row : kCases) {
            connect(row.layer, row.n1);
            EXPECT_EQ(write(row.data), row.frames) << &row - kCases;
        }
    });
}

TEST(DsMux, ReceivesInEachLayer) {
    run([] {
        std::uint8_t dtr = 0;
        // Before any SABM there is no record, and the data is read as layer 2: 05 is taken as the
        // status octet, which raises DTR, and the remainder reaches the port.
        talk(uih(1, "\x05no record"));
        EXPECT_EQ(port->read(), "no record");
        sio_ioctl(port->id(), kSioDtrGet, &dtr);
        EXPECT_EQ(dtr, 1);

        connect(4);
        // Fragments without a beginning are dropped, and a new beginning discards an unfinished
        // record. The fragment with 02 and the empty one are ignored without ending the record in
        // progress, so k, l and m still join; n is whole in itself, and o follows a beginning
        // without data.
        for (const char* fragment : {"\x01x", "\x81x", "\x41x", "\x41k", "\x02x", "", "\x01l",
                                     "\x81m", "\x41x", "\xc1n", "\x81x", "\x41", "\x81o"}) {
            talk(uih(1, fragment));
        }
        EXPECT_EQ(port->read(), "klmno");
    });
}

TEST(DsMux, HoldsDataWhileTheHostStopsIt) {
    run([] {
        // With N1 at 1 each octet needs a frame of its own, 2000 in all.
        connect(1, 1);
        const std::pair<std::string, std::string> kWays[] = {{message("63 01"), message("a3 01")},
                                                             {msc(1, kStopped), msc(1, kReady)}};
        const std::string data(2000, 'x');  // more frames than there are items for
        for (const auto& [stop, go_on] : kWays) {
            talk(stop);
            EXPECT_EQ(write(data), "");
            ds_mux_update_phys_rx_wmk(packet_of(go_on));
            // Serves just the signals set at this moment, so held data may still be queued when
            // "later" is written. It has to arrive behind that data.
            ds_mux_handle_signals(kron_signal_get(&ds_mux_signal()));
            Demultiplexer frames;
            frames.take(write("later"));
            EXPECT_EQ(frames.data[1], data + "later");
        }
        // The x written while DTR is 0 is held and leaves together with the second one. Ending on
        // 1 also restores the value that other tests expect of this global.
        for (const int dtr : {0, 1}) {
            host.dtr = dtr;
            host.dtr_changed.function(host.dtr_changed.argument);
            serve();
            EXPECT_EQ(write("x"), dtr == 0 ? "" : sent(1, "x") + sent(1, "x"));
        }
    });
}

TEST(DsMux, RepeatsItsStatusUntilItIsAnswered) {
    run([] {
        connect();
        // 09 is the line bit 08 with the end bit 01; the ring adds 40, which makes 49.
        const std::string flow = reply("e3 05 07 09"), ring = reply("e3 05 07 49");
        sio_ioctl(port->id(), kSioInboundFlowOn, nullptr);
        sio_ioctl(port->id(), kSioRiOn, nullptr);
        // T2 is 30 units of 10 ms by default, so there is no repeat before 300 ms. N2 is 3:
        // repeats follow at 300, 600 and 900 ms, and at 1200 ms the module gives up and sends the
        // status that has been waiting.
        EXPECT_EQ(heard(280), flow);
        EXPECT_EQ(heard(900), flow + flow + flow);
        EXPECT_EQ(heard(100), ring) << "the first is given up";
        EXPECT_EQ(talk(message("e1 05 07 49")), "");
        EXPECT_EQ(heard(1000), "");

        sio_ioctl(port->id(), kSioInboundFlowOff, nullptr);
        connect(1, 31, 255);
        sio_ioctl(port->id(), kSioInboundFlowOn, nullptr);
        // With N2 at 255 the command goes out once and is repeated 255 times. At 300 ms each that
        // takes 76.8 s, so 90 s are enough to see that it also stops.
        EXPECT_EQ(heard(90'000).size(), 256 * ring.size());
    });
}

TEST(DsMux, SavesPower) {
    run([] {
        connect();
        EXPECT_EQ(talk(message("43 01")), reply("41 01"));
        // Held back while the host sleeps; it comes out below with the first real frame.
        EXPECT_EQ(write("x"), "");
        EXPECT_EQ(talk("noise"), "");
        // A chunk that ends in a flag is returned as it came, which is how both sides wake each
        // other. Noise without a flag is not, and a flag with a stray octet behind it is no frame
        // and does not end the sleep.
        EXPECT_EQ(talk("a\xf9"), "a\xf9");
        EXPECT_EQ(talk("\xf9\xf9"), "\xf9\xf9");
        EXPECT_EQ(talk("\xf9\x02"), "") << "no frame";
        EXPECT_EQ(talk("noise"), "") << "the host still sleeps";
        EXPECT_EQ(talk("\xf9"), "\xf9");
        EXPECT_EQ(talk(uih(1, "up")), sent(1, "x"));
        EXPECT_EQ(port->read(), "up");

        talk(message("43 01"));
        // The waking flags and the frame behind them arrive singly, and the frame must not be lost
        // to the waking.
        talk_slowly("\xf9\xf9" + uih(1, "up"));
        EXPECT_EQ(port->read(), "up");
    });
}

TEST(DsMux, AsksABusyMapperTenTimesMore) {
    const auto body = [] {
        // Static because the registered function is a plain pointer, whose lambda cannot capture.
        // It gathers the offset of each port opened, so "01" means the first two ports, once each.
        static std::string opened;
        rdm_register_open_func(kRdmCmux, [](sio_port_id id, std::uint32_t) {
            opened += std::to_string(id - kSioCmux);
        });
        start();
        heard(950);
        rdm_notify(kRdmCmux, 0);
        heard(100);
        EXPECT_EQ(opened, "01");
        rdm_notify(kRdmCmux, 0);
        heard(1000);
        EXPECT_EQ(opened, "01");
        connect();
        talk(uih(1, "still open"));
        EXPECT_EQ(port->read(), "still open");
    };
    run(body, false);
}

// What the host's diagnostic tool gets, when it wants all codes.
std::string record(std::uint16_t code, const std::string& content) {
    // Counts the second length field, the code and eight zero octets, 12 in all, besides the
    // content. It is a single octet, so the content may have at most 243.
    const char length = char(12 + content.size());
    const std::string text = std::string{16, 0, length, 0, length, 0, char(code), char(code >> 8)} +
                             std::string(8, '\0') + content;
    const auto packet = testing_diagbuf::framed({text.begin(), text.end()});
    return {packet.begin(), packet.end()};
}

TEST(DsMux, WritesLogPackets) {
    run([] {
        // Comes before logging is switched on, so the frames of the connection do not appear among
        // the expected packets.
        connect();
        testing_timer::start();
        testing_diagbuf::start();
        diag_heaps_init();
        log_init();
        diagpkt_free(log_mask_command("\x73\x04\0\0\x01\0\0\0", 8));

        const std::string from_host = uih(1, std::string(120, 'a')), to_host = sent(1, "b");
        talk(from_host);
        write("b");
        talk(msc(1, kReady));
        diagbuf_drain(0);
        const std::string head = hex("00 00 01 05 00 00 00"), zero(1, '\0');
        // Codes 5331 and 5332 hold the raw octets from and to the host, 5333 and 5334 the user
        // data in the same directions. The 120 octets received are cut to 100 in both of their
        // packets. The last packet is text, whose signal byte 13 is the 0d of the modem status.
        EXPECT_EQ(testing_diagbuf::sent_text(),
                  record(5331, zero + from_host.substr(0, 100)) +
                      record(5333, head + std::string(100, 'a')) + record(5334, head + "b") +
                      record(5332, zero + to_host) + record(5331, zero + msc(1, kReady)) +
                      record(5332, zero + reply("e1 05 07 0d")) +
                      record(6593, "\x01\x01" + std::string("PCX INTERNAL \0\0\0", 16) +
                                       std::string("MSC REQ RECV\0\0\0\0", 16) +
                                       "Result 0 Signal byte 13" + zero));
    });
}

TEST(DsMux, OutlastsRandomFrames) {
    run([] {
        // The fixed seed gives the same frames in each run, so a failure can be repeated.
        std::mt19937 random(1);
        // Mostly message types, lengths and addresses from the tests above, so that random
        // information often gets past the first checks and into the handlers.
        const std::string octets =
            hex("00 01 02 05 07 0b 0f 11 23 31 41 43 63 81 83 a3 c1 c3 e1 e3");
        for (int i = 0; i < 5000; ++i) {
            // A random frame can close the multiplexer, by DISC on DLCI 0 or by its message, and
            // the loop would then test nothing more.
            if (!ds_mux_phys_is_open()) start();
            std::string information(random() % 12, 0);
            for (char& octet : information) octet = octets[random() % octets.size()];
            constexpr int kControls[] = {0x3F, 0x3F, 0xEF, 0xEF, 0xEF, 0xEF, 0x53, 0x1F, 0x73};
            // DLCI 4 is included although there is no such channel. Four of the nine controls are
            // UIH, so data and messages are the most frequent. No answer is checked: what counts
            // is to get through and to return the items.
            talk(frame(random() % 5 << 2 | 3, kControls[random() % 9], information));
            write("data");
            port->read();
        }
    });
}

TEST(DsMux, OutlastsMutatedBytes) {
    run([] {
        const std::vector samples = {
            sabm(1) + msc(1, kReady) + uih(1, "AT\r") + disc(1),
            message("83 11 01 00 07 0a 1f 00 03 02") + uih(2, std::string(200, 'x')),
            message("23 05 01 02") + message("a3 01") + message("43 01")};
        // State is carried over from one input to the next, so inputs also act in combination.
        // Length is capped at 2000 octets a chunk.
        testing_mutate::run(samples, [](std::string_view input) {
            if (!ds_mux_phys_is_open()) start();
            if (!input.empty()) talk(input.substr(0, 2000));
            write("data");
            port->read();
        });
    });
}

}  // namespace

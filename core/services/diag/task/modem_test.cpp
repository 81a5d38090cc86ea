// The modem's diagnostics on the host's port, and the way into the hardware trace.
#include <gtest/gtest.h>

#include "core/buses/sio/byte_port.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/debugtrace/control/testing.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/log/log.h"
#include "core/services/diag/stm/stm.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/testing.h"
#include "core/services/msg/msg.h"
#include "platform/hw/clock.h"
#include "platform/modem/channels/channels.h"
#include "platform/modem/diag/diag.h"
#include "platform/modem/idl/diag.h"
#include "platform/modem/script/script.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_diag;
using testing_kernel::sleep_ms;

void start_channels() {
    sio::byte_ports_init();
    smd_register();
    testing_kernel::spawn("smdtask", 47, [] { sio::serve_byte_ports(); });
}

void with_modem(std::function<void()> body) {
    run(body, [] {
        modem::diag_start();
        start_channels();
    });
}

// The test is the modem, and reads nothing unless it says so.
modem::ChannelEnd& end_of(std::uint16_t port) { return modem::channel(port).modem; }
std::size_t write(std::uint16_t port, const std::string& data) {
    const std::size_t taken =
        end_of(port).write({reinterpret_cast<const std::uint8_t*>(data.data()), data.size()});
    sleep_ms(10);
    return taken;
}
std::string read(std::uint16_t port) {
    std::string data(16384, '\0');
    data.resize(end_of(port).read({reinterpret_cast<std::uint8_t*>(data.data()), data.size()}));
    return data;
}
const std::string kAnnouncement = bytes(
    "08 00 00 00 06 00 00 00 02 00 00 00 60 00 "
    "01 00 00 00 08 00 00 00 FF 00 F0 00 00 00 FF 00");

void as_modem(std::function<void()> body) {
    run(body, [] {
        for (const std::uint16_t port : {kDiagLinkData, kDiagLinkControl, kDiagLinkCommand}) {
            end_of(port).attach([](void*) {}, nullptr);
            end_of(port).drive(modem::kDtr, true);
        }
        start_channels();
    });
}

std::string link_frame(const std::string& packet) {
    return "\x7E\x01" + std::string{char(packet.size()), char(packet.size() >> 8)} + packet +
           "\x7E";
}

void script(const char* text) {
    std::string fault;
    ASSERT_TRUE(modem::run_script(text, &fault)) << fault;
}

const std::string kLevel8Of65 = framed(bytes("7D 04 41 00 41 00 00 00 08 00 00 00"));

TEST(DiagModem, AnswersItsOwnCommandsInTheHostsFraming) {
    with_modem([] {
        const std::string request = bytes("4B F0 07 00 AA 7E");
        EXPECT_EQ(answer(framed(request)), framed(request));
        EXPECT_EQ(answer(framed(bytes("4B F1 07 00"))), framed(bytes("13 4B F1 07 00")));
        EXPECT_EQ(answer(framed(bytes("4B F0 00 01"))), framed(bytes("13 4B F0 00 01")));
        answer(framed(bytes("4B 12 18 02")));
        EXPECT_EQ(answer(link_frame(request)), link_frame(request));
    });
}

TEST(DiagModem, GetsTheMasksAndSendsWhatTheyAllow) {
    with_modem([] {
        script("debug unwanted");
        answer(kLevel8Of65);
        EXPECT_EQ(host.received.find("unwanted"), std::string::npos);
        EXPECT_EQ(modem::diag_message_mask(65), 8u);
        host.received.clear();
        script("debug from afar");
        sleep_ms(10);
        EXPECT_EQ(host.received.front(), 121);
        EXPECT_NE(host.received.find("from afar"), std::string::npos);

        answer(framed(bytes("81 04 0B 01 0B 01 00 00 01 00 00 00")));
        answer(framed(bytes("73 03 9F FF 9F FF 00 00 01 00 00 00")));
        EXPECT_TRUE(modem::diag_event_is_on(267) && !modem::diag_event_is_on(266));
        EXPECT_TRUE(modem::diag_log_is_on(0xFF9F) && !modem::diag_log_is_on(0xFF9E));
        EXPECT_EQ(diag_set_preset_id(1), 0);
        sleep_ms(10);
        EXPECT_EQ(modem::diag_preset(), 1);
    });
}

TEST(DiagModem, FindsFramesWhereverTheyAreCutAndAmongDamagedOnes) {
    as_modem([] {
        const std::string packet = bytes("79 7E 7D 01"), frame = link_frame(packet);
        for (std::size_t cut = 1; cut < frame.size(); ++cut) {
            host.received.clear();
            write(kDiagLinkData, frame.substr(0, cut));
            write(kDiagLinkData, frame.substr(cut));
            EXPECT_EQ(host.received, framed(packet)) << cut;
        }
        for (const char* damage : {"00 7E", "7E 01 FF FF", "7E 01 00 00 7E", "7E 01 03 00 AA 7E",
                                   "7E 01 00 10 AA 7E", "7E 02 01 00 AA 7E"}) {
            host.received.clear();
            write(kDiagLinkData, bytes(damage) + frame);
            sleep_ms(600);
            EXPECT_EQ(host.received, framed(packet)) << damage;
        }
    });
}

TEST(DiagModem, OutlivesDamagedControlMessagesAndAModemThatGoes) {
    as_modem([] {
        const std::string request = bytes("4B F0 07 00");
        for (const char* damage : {"08 00 00 00 FF FF FF FF", "08 00 00 00 04 00 00 00 FF FF FF FF",
                                   "01 00 00 00 01 00 00 00 FF", "01 00 00 00 00 10 00 00 FF"}) {
            write(kDiagLinkControl, bytes(damage));
            sleep_ms(600);
        }
        EXPECT_EQ(read(kDiagLinkControl), "");
        write(kDiagLinkControl, kAnnouncement.substr(0, 17));
        write(kDiagLinkControl, kAnnouncement.substr(17));
        EXPECT_EQ(hex(read(kDiagLinkControl).substr(0, 41)),
                  "08 00 00 00 06 00 00 00 02 00 00 00 60 00 11 00 00 00 02 00 00 00 5F 1E "
                  "02 00 00 00 0D 02 00 00 01 00 00 81 00 00 00 00 00");
        EXPECT_EQ(answer(framed(request)), "");
        EXPECT_EQ(read(kDiagLinkCommand), link_frame(request));

        end_of(kDiagLinkControl).drive(modem::kDtr, false);
        sleep_ms(10);
        EXPECT_EQ(answer(framed(request)), framed("\x13" + request));
    });
}

TEST(DiagModem, AControlMessageInTwoPiecesOutlivesASlowRequest) {
    as_modem([] {
        static constexpr diagpkt_user_tbl_entry kRows[] = {
            {200, 200, [](const void*, std::uint16_t) -> void* {
                 sleep_ms(700);
                 return nullptr;
             }}};
        static constexpr diagpkt_master_tbl kTable{.count = 1, .table = kRows};
        diagpkt_tbl_reg(&kTable);
        write(kDiagLinkControl, kAnnouncement.substr(0, 17));
        host.send(framed("\xC8"));
        write(kDiagLinkControl, kAnnouncement.substr(17));
        sleep_ms(1'000);
        const std::string request = bytes("4B F0 07 00");
        EXPECT_EQ(answer(framed(request)), "");
        EXPECT_EQ(read(kDiagLinkCommand), link_frame(request));
    });
}

TEST(DiagModem, AModemThatDoesNotReadGetsTheLatestMasksLater) {
    as_modem([] {
        write(kDiagLinkControl, kAnnouncement);
        for (int i = 0; i < 8; ++i) {
            ASSERT_EQ(answer(framed(bytes("73 04 00 00 01 00 00 00"))).front(), 0x73);
        }
        answer(framed(bytes("7D 04 41 00 41 00 00 00 EF BE AD DE")));
        std::string all;
        for (std::string more; !(more = read(kDiagLinkControl)).empty(); sleep_ms(10)) all += more;
        EXPECT_NE(all.find(bytes("EF BE AD DE")), all.npos);
        for (ByteReader in(all); in.left() != 0;)
            ASSERT_TRUE(in.le32() <= 17 && in.skip(in.le32()));
    });
}

TEST(DiagModem, AFloodLeavesBuffersForAnswersAndLosesNothing) {
    as_modem([] {
        const std::string packet = "\x79" + std::string(999, 'f'), frame = link_frame(packet);
        host.reads = false;
        unsigned frames = 0;
        for (; end_of(kDiagLinkData).room() >= frame.size(); ++frames) write(kDiagLinkData, frame);
        const std::size_t before = host.waiting.size();
        answer(framed(bytes("4B F1 07 00")));
        EXPECT_EQ(host.waiting.size(), before + 1);

        host.read_on();
        sleep_ms(500);
        const std::string refusal = framed(bytes("13 4B F1 07 00"));
        host.received.erase(host.received.find(refusal), refusal.size());
        std::string expected;
        for (unsigned i = 0; i < frames; ++i) expected += framed(packet);
        EXPECT_TRUE(host.received == expected) << host.received.size() << ' ' << expected.size();
    });
}

constexpr msg_const_rec kSite{7, 65, 8, "n=%u", "a.c"};

TEST(DiagTrace, TakesMessagesEventsAndLogsInPlaceOfThePort) {
    devices = testing_trace::kDevices;
    run([] {
        testing_trace::start();
        dbgss_control_set_sink(kDbgssSinkRam);
        dbgss_control_set_source(true);
        tracer_set_entity(kTracerEntityDiag, 1);
        tracer_set_output(1);
        answer(kLevel8Of65 + framed(bytes("60 01")) + framed(bytes("73 04 00 00 01 00 00 00")));
        sleep_ms(1500);
        EXPECT_EQ(answer(framed(bytes("4B 12 0D 02 01"))), framed(bytes("4B 12 0D 02 01")));
        EXPECT_EQ(answer(framed(bytes("4B 12 0D 02 07"))), framed(bytes("4B 12 0D 02 01")));

        host.received.clear();
        msg_send_1(&kSite, 5);
        event_report_payload(0x123, 3, "abc");
        log_commit(log_alloc(0x1001, 13));
        hw::Alarm interrupt{.fire = [](void*) { msg_send_1(&kSite, 6); }};
        hw::alarm_set(interrupt, hw::clock_now());
        sleep_ms(1500);
        EXPECT_EQ(host.received, "");
        std::vector<std::string> packets;
        for (const auto& record : testing_trace::in_ram()) {
            EXPECT_EQ(record.number, 13);
            packets.emplace_back(record.payload.begin(), record.payload.end());
        }
        ASSERT_EQ(packets.size(), 4u);
        EXPECT_EQ(hex(packets[0].substr(0, 3)), "79 00 01");
        EXPECT_EQ(hex(packets[0].substr(20)), "05 00 00 00 6E 3D 25 75 00 61 2E 63 00");
        EXPECT_EQ(hex(packets[1].erase(5, 8)), "60 0E 00 23 61 03 61 62 63");
        EXPECT_EQ(hex(packets[2].substr(0, 8)), "10 00 0D 00 0D 00 01 10");
        EXPECT_EQ(packets[3].at(20), 6);

        // Many times what the ring holds, with no host to empty it.
        host.connect(false);
        for (int i = 0; i < 10'000; ++i) {
            msg_send_1(&kSite, i);
            if (i % 1000 == 0) sleep_ms(10);
        }
        // ... from threads that come and go.
        for (int i = 0; i < 200; ++i) {
            testing_kernel::spawn("writer", 47, [] { msg_send_1(&kSite, 7); });
        }
        EXPECT_EQ(testing_trace::in_ram().size(), 10'204u);
        host.connect(true);
        EXPECT_EQ(answer(framed(bytes("4B 12 0D 02 00"))), framed(bytes("4B 12 0D 02 00")));
        msg_send_1(&kSite, 5);
        sleep_ms(500);
        EXPECT_NE(host.received.find("n=%u"), std::string::npos);
    });
}

TEST(DiagTrace, IsNotSupportedWithoutTheHardware) {
    run([] {
        EXPECT_EQ(answer(framed(bytes("4B 12 0D 02 01"))), framed(bytes("4B 12 0D 02 00")));
    });
}

TEST(DiagModem, MutatedBytesOfTheModemStopNoAnswer) {
    as_modem([] {
        const auto take = [](std::string_view input) {
            for (const std::uint16_t port : {kDiagLinkData, kDiagLinkControl, kDiagLinkCommand}) {
                write(port, std::string(input));
                read(port);
            }
            const std::string request = framed(bytes("4B 12 0D 02"));
            EXPECT_NE(answer(request).find(framed(bytes("15 4B 12 0D 02"))), std::string::npos);
        };
        testing_mutate::run({kAnnouncement, link_frame("\x79 text") + link_frame("K")}, take, 150);
    });
}

TEST(Diag, MutatedRequestsAreAnswered) {
    devices = testing_trace::kDevices;
    with_modem([] {
        testing_trace::start();
        std::vector<std::string> samples;
        for (const char* request :
             {"7D 04 41 00 41 00 00 00 08 00 00 00", "7D 03 00 00 10 00", "73 02 00 10 08 10",
              "60 00", "4B 12 61 00 01 04 01 00 41 00 41 00 08 00 00 00",
              "4B 12 08 02 00 00 04 00 01", "4B F0 07 00 AA", "4B 5A 01 01 01",
              "4B 5A 0B 01 01 03 00 00 00", "4B 5A FF 01 0D AA",
              "4B 5A 46 01 04 12 03 01 02 03 04 00 00 00 00 00"}) {
            samples.push_back(bytes(request));
        }
        samples.push_back(bytes("4B 5A 34 01") + "cti0" + std::string(63, '\0'));
        testing_mutate::run(
            samples,
            [](std::string_view input) {
                if (input.empty()) return;
                EXPECT_NE(answer(framed(std::string(input.substr(0, 1000)))), "");
                // It may have been the one that changes the framing.
                host.connect(false);
                host.connect(true);
            },
            500);
    });
}

}  // namespace

#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/serial/obex.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "platform/hw/clock.h"
#include "platform/kernel/kernel.h"

namespace {

using namespace testing_usb;
using namespace std::string_literals;
namespace pc = usb::pc;

std::string heard;  // on any port

void hear(dsm_item_type* packet) {
    for (int byte; (byte = dsm_pull8(&packet)) >= 0;) heard += static_cast<char>(byte);
}

struct User {
    explicit User(sio_port_id port = kSioUsbModem1, std::uint32_t mode = 4) {
        dsm_queue_init(&outgoing, 100'000, &packets);
        record = {.stream_mode = mode, .tx_queue = &outgoing, .port_id = port, .rx_func = hear};
        stream = sio_open(&record);
        EXPECT_NE(stream, SIO_NO_STREAM_ID);
    }
    ~User() {
        sio_close(stream, nullptr);
        EXPECT_EQ(dsm_large_pool.free_count, dsm_large_pool.item_count);
        dsm_queue_destroy(&outgoing);
    }
    void say(std::string_view text) const {
        dsm_item_type* packet = nullptr;
        dsm_pushdown_tail(&packet, text.data(), text.size(), &dsm_large_pool);
        sio_transmit(stream, packet);
    }
    int ioctl(std::uint32_t command, void* parameter = nullptr) const {
        return sio_ioctl(stream, command, parameter);
    }

    dsm_watermark_type outgoing{};
    q_type packets{};
    sio_open_type record;
    std::int16_t stream;
};

std::string numbers(std::size_t size) {
    std::string text;
    for (unsigned n = 0; text.size() < size; ++n) text += std::to_string(n) + ' ';
    return text.substr(0, size);
}

sio_line_callback counting(unsigned& count) {
    return {[](void* it) { ++*static_cast<unsigned*>(it); }, &count};
}

TEST(UsbSerial, TellsWhyAPortDoesNotOpen) {
    sio_open_type record = {.stream_id = 1, .port_id = kSioUsbModem1};
    EXPECT_EQ(hsu_al_ser_open(&record), 3);
    run({.cable = false, .items = {{"device_composition", "\x23"}}}, [&] {
        const User mdm;
        for (const auto& [port, result, line] :
             {std::tuple{0x201, 2, "acm_slot_empty"},
              {0x21B, 2, "csvt_slot_empty"},
              {0x205, 1, "unknown, port_id"},
              {0x202, 1, "DIAG_open_param_null"},
              {0x203, 1, "port_id_not_present_in_comp, port_id 515"}}) {
            record.port_id = port;
            EXPECT_EQ(hsu_al_ser_open(&record), result) << port;
            EXPECT_NE(testing_npa::log_text("usb_dbg_e").find(line), std::string::npos) << line;
        }
        std::uint32_t word = 0;
        for (const std::uint32_t lacking : {2, 5, 17, 33, 35, 37, 79, 80}) {
            EXPECT_NE(mdm.ioctl(lacking, &word), 0) << lacking;
        }
    });
}

TEST(UsbSerial, KeepsDataInOrderUntilAProgramTakesIt) {
    run({.cable = false}, [] {
        const User mdm;
        const std::string text = numbers(9000);
        mdm.say(text.substr(0, 3000));
        pc::plug();
        sleep_ms(100);
        mdm.say(text.substr(3000, 5000));
        pc::reset();  // cancels the writes
        pc::configure(1);
        sleep_ms(10);
        mdm.say(text.substr(8000));
        EXPECT_EQ(Program("MDM").received(), text);

        mdm.say("between two programs");
        sleep_ms(10);
        EXPECT_EQ(Program("MDM").received(), "");
    });
}

TEST(UsbSerial, HangsUpWhenTheCableIsPulledAndWorksWhenItIsBack) {
    run({}, [] {
        const User mdm;
        unsigned changes = 0;
        sio_line_callback callback = counting(changes);
        ASSERT_EQ(mdm.ioctl(kSioDtrNotify, &callback), 0);
        const Program before("MDM");
        EXPECT_EQ(changes, 1u);
        pc::unplug();
        sleep_ms(2000);
        EXPECT_TRUE(before.is_hung_up());
        EXPECT_TRUE(std::filesystem::is_empty(folder));
        EXPECT_EQ(changes, 2u);

        pc::plug();
        sleep_ms(10);
        Program after("MDM");
        after.send("AT\r");
        mdm.say("OK");
        EXPECT_EQ(heard, "AT\r");
        EXPECT_EQ(after.received(), "OK");
    });
}

TEST(UsbSerial, DropsTheBacklogOnASuspendedBus) {
    run({.cable = false}, [] {
        const User mdm;
        mdm.say("old");
        pc::plug();
        timer_sleep(5, 2, true);
        pc::suspend();
        timer_sleep(5, 2, true);
        mdm.say("refused");
        EXPECT_EQ(mdm.outgoing.current, 0u);
        EXPECT_NE(testing_npa::log_text("usb_data").find("ESUSPENDED"), std::string::npos);
        Program program("MDM");
        program.send("AT\r");
        EXPECT_EQ(heard, "");

        pc::resume();
        sleep_ms(10);
        mdm.say("OK");
        EXPECT_EQ(program.received(), "OK");
        EXPECT_EQ(heard, "AT\r");
    });
}

TEST(UsbSerial, FlushesAndClosesThoughNobodyReads) {
    run({}, [] {
        static unsigned done = 0;
        const auto count = [] { ++done; };
        {
            const User mdm;
            sio_flush_tx(mdm.stream, count);
            EXPECT_EQ(done, 1u);
            mdm.say(numbers(9000));
            sio_flush_tx(mdm.stream, count);
            sleep_ms(190);
            EXPECT_EQ(done, 1u);
            sleep_ms(30);
            EXPECT_EQ(done, 2u);

            mdm.say(numbers(9000));
            sio_close(mdm.stream, count);
            sleep_ms(230);
            EXPECT_EQ(done, 3u);
        }
        for (const auto trouble : {pc::suspend, pc::unplug}) {
            const User mdm;
            mdm.say(numbers(9000));
            trouble();
            sleep_ms(50);
        }
        EXPECT_EQ(hsu::serial_pool.free_count, 60);
    });
}

TEST(UsbSerial, DropsWhatMeetsAClose) {
    run({}, [] {
        const User mdm;
        static unsigned done = 0;
        {
            const hsu::GiantLock lock;
            testing_kernel::spawn("sender", 60, [&] { mdm.say("late"); });
            testing_kernel::spawn("flusher", 60, [&] { sio_flush_tx(mdm.stream, [] { ++done; }); });
            testing_kernel::spawn("closer", 50, [&] { sio_close(mdm.stream, nullptr); });
            sleep_ms(10);
        }
        sleep_ms(200);
        EXPECT_EQ(done, 1u);
        EXPECT_EQ(dsm_large_pool.free_count, dsm_large_pool.item_count);
    });
}

std::uint32_t runs_of_the_core() {
    for (kernel::Thread* thread = nullptr; (thread = kernel::thread_next(thread)) != nullptr;) {
        kernel::ThreadInfo info;
        kernel::thread_info(thread, &info);
        if (info.name == "hs_usb_0"s) return info.run_count;
    }
    return 0;
}

TEST(UsbSerial, LeavesTheCoreAsleepWhileAProgramDoesNotRead) {
    run({}, [] {
        const User mdm;
        Program program("MDM");
        const std::string text = numbers(40'000);
        mdm.say(text);
        sleep_ms(100);
        const std::uint32_t before = runs_of_the_core();
        sleep_ms(1000);
        EXPECT_NE(before, 0u);
        EXPECT_EQ(runs_of_the_core(), before);
        std::string received;
        while (received.size() < text.size()) {
            const std::string more = program.received();
            ASSERT_NE(more, "") << received.size();
            received += more;
        }
        EXPECT_EQ(received, text);
    });
}

TEST(UsbSerial, HoldsTheHostBackWhileItsUserTakesNothing) {
    run({}, [] {
        User mdm;
        Program program("MDM");
        mdm.ioctl(kSioInboundFlowOff);
        program.send("one ");
        program.send("two");
        EXPECT_EQ(heard, "");
        mdm.ioctl(kSioInboundFlowOn);
        sleep_ms(10);
        EXPECT_EQ(std::exchange(heard, ""), "one two");

        dsm_watermark_type incoming{};
        q_type packets;
        dsm_queue_init(&incoming, 1'000'000, &packets);
        mdm.record.rx_func = nullptr;
        mdm.record.rx_queue = &incoming;
        ASSERT_EQ(mdm.ioctl(kSioModeChange, &mdm.record), 0);
        const std::string text = numbers(100'000);
        std::size_t sent = 0;
        for (int i = 0; i < 20; ++i) sent += program.send(std::string_view(text).substr(sent));
        {
            const User csvt(0x21B);
            Program("CSVT").send("hello");
            EXPECT_EQ(std::exchange(heard, ""), "hello") << "its neighbour goes on";
        }
        for (int i = 0; i < 100 && heard.size() < text.size(); ++i) {
            while (dsm_item_type* packet = dsm_dequeue(&incoming)) hear(packet);
            sent += program.send(std::string_view(text).substr(sent));
        }
        EXPECT_TRUE(heard == text);
        sio_close(mdm.stream, nullptr);
    });
}

TEST(UsbSerial, TellsTheHostTheLatestSerialState) {
    run({}, [] {
        const User mdm;
        mdm.ioctl(kSioCdOn);
        mdm.ioctl(kSioCdOn);
        mdm.ioctl(kSioDtrOn);
        pc::suspend();
        sleep_ms(10);
        mdm.ioctl(kSioCdOff);
        mdm.ioctl(kSioDtrOff);
        pc::resume();
        sleep_ms(10);
        mdm.ioctl(kSioRiOn);
        EXPECT_EQ(pc::serial_states("MDM"), (std::vector<std::uint16_t>{0, 1, 3, 0, 8}));
    });
}

TEST(UsbSerial, AnswersOrRefusesWhateverThePcAsks) {
    run({}, [] {
        using Bytes = std::vector<std::uint8_t>;
        const auto answer = [] { return sleep_ms(10), pc::last_answer(); };
        pc::get_line_coding("MDM");
        EXPECT_EQ(answer().data, (Bytes{0, 0, 0, 0, 0, 0, 5}));
        pc::set_line_coding("MDM", {1, 2, 3});
        EXPECT_EQ(answer().status, -22);
        pc::send_encapsulated_command("MDM", Bytes(5000, 'A'));
        EXPECT_EQ(answer().status, -95);
        pc::get_encapsulated_response("CSVT");
        EXPECT_EQ(answer().status, -95);
        pc::set_control_lines("NET1", 0xFFFF);
        EXPECT_EQ(answer().status, -22);
        pc::configure(9);
        EXPECT_EQ(answer().status, -22);

        const User mdm;
        Program program("MDM");
        termios mode;
        ::tcgetattr(program.file(), &mode);
        ::cfsetspeed(&mode, B115200);
        ::tcsetattr(program.file(), TCSANOW, &mode);
        program.send("x");
        pc::get_line_coding("MDM");
        EXPECT_EQ(answer().data, (Bytes{0x00, 0xC2, 0x01, 0, 0, 0, 8}));
    });
}

TEST(UsbSerial, SurvivesAPcThatDoesAnythingInAnyOrder) {
    run({}, [] {
        const User mdm;
        const std::function<void()> kSteps[] = {
            pc::plug,
            pc::plug,
            pc::unplug,
            pc::suspend,
            pc::resume,
            pc::reset,
            [] { pc::configure(0); },
            [] { pc::configure(1); },
            [] { pc::set_control_lines("MDM", std::rand()); },
            hsu_al_task_request_remote_wakeup,
            [&] { mdm.outgoing.current < 100 ? mdm.say("text") : void(); },
            [&] { mdm.ioctl(std::rand() % 2 != 0 ? kSioCdOn : kSioCdOff); },
            [&] { sio_flush_tx(mdm.stream, nullptr); },
            [] { timer_sleep(1 + std::rand() % 4000, 1, true); },
            [] { sleep_ms(std::rand() % 10 == 0 ? 1100 : 10); },
        };
        for (int i = 0; i < 3000; ++i) kSteps[std::rand() % std::size(kSteps)]();
        pc::plug();
        sleep_ms(10);
        pc::reset();
        pc::configure(1);
        sleep_ms(300);
        Program program("MDM");
        program.received();
        program.send("AT\r");
        mdm.say("OK");
        EXPECT_EQ(program.received(), "OK");
        EXPECT_EQ(heard, "AT\r");
    });
}

TEST(UsbSerial, SlowsDownAFloodOfShortPacketsAndCapturesIt) {
    run({.items = {{"dun_log_enabled", "\3\0\0\0"s}}}, [] {
        const User mdm;
        Program program("MDM");
        const auto is_throttled = [] {
            return testing_npa::log_text("usb_data").find("DUN throttle, cnt 5") !=
                   std::string::npos;
        };
        mdm.say("not captured");
        for (const std::size_t size : {1, 1, 1, 1, 200, 63}) program.send(numbers(size));
        EXPECT_FALSE(is_throttled());
        program.send("x");
        EXPECT_TRUE(is_throttled());
        program.send("y");
        EXPECT_TRUE(heard.ends_with("xy"));
        const hsu::Capture& fifth = hsu::captures()[4];
        EXPECT_EQ(std::string(reinterpret_cast<char*>(fifth.data), fifth.length), numbers(128));
    });
}

TEST(UsbSerial, KnowsTheEscapeByItsSilences) {
    run({}, [] {
        const User mdm(kSioUsbModem1, kHsuRawDataMode);
        Program program("MDM");
        unsigned escapes = 0;
        sio_line_callback callback = counting(escapes);
        ASSERT_EQ(mdm.ioctl(kHsuEscapeNotify, &callback), 0);
        const std::pair<std::vector<const char*>, unsigned> kCases[] = {
            {{"+++"}, 1},         {{"+", "++"}, 1},  {{"++"}, 0},      {{"++++"}, 0},
            {{"+", "a", "+"}, 0}, {{"a", "+++"}, 0}, {{"+++", "a"}, 0}};
        for (const auto& [chunks, expected] : kCases) {
            sleep_ms(2000);
            for (const char* chunk : chunks) program.send(chunk);
            sleep_ms(850);
            EXPECT_EQ(escapes, 0u);
            sleep_ms(50);
            EXPECT_EQ(std::exchange(escapes, 0), expected) << chunks[0] << chunks.size();
        }
    });
}

TEST(UsbSerial, GathersAChainAndSendsItsRestNext) {
    run({.items = {{"device_composition", "\x20"}}}, [] {
        const User ser3(0x204);
        Program program("SER3");
        const std::string text = numbers(3000);
        dsm_item_type* chain = nullptr;
        dsm_pushdown_tail(&chain, text.data(), text.size(), &dsm_small_pool);
        sio_transmit(ser3.stream, chain);
        EXPECT_EQ(program.received(), text);
        EXPECT_NE(hsu::obex_port(1).statistics().gathered, 0u);
        EXPECT_EQ(hsu::free_gather_buffers(), 1u);

        sio_open_type without_pool = {.port_id = kSioUsbDiag};
        EXPECT_EQ(sio_open(&without_pool), SIO_NO_STREAM_ID);

        pc::suspend();
        sleep_ms(10);
        ser3.say("refused");
        EXPECT_EQ(hsu::obex_port(1).statistics().dropped_sent, 1u);
    });
}

}  // namespace

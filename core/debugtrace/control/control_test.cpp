/*
 * Drives the hardware trace against simulated blocks and checks its answers, register writes,
 * clock and card votes, and the bytes that reach a buffer, a crash dump or a USB port. Apart from
 * the clock test, the tests hand a body to `run`, which brings up the kernel and services and then
 * starts the trace. What must be in place at that start is set before `run` or in its `before`
 * step. Bodies send diagnostic requests as hexadecimal text or call the tracer directly. The USB
 * tests share `usb`, which plays the port and its host.
 */
#include <gtest/gtest.h>

#include "core/buses/sio/sio.h"
#include "core/debugtools/err.h"
#include "core/debugtools/fatal_path.h"
#include "core/debugtrace/control/testing.h"
#include "core/kernel/static_mutex.h"
#include "core/kernel/testing.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/clock/testing.h"
#include "platform/flash/testing.h"
#include "platform/hw/board.h"
#include "platform/hw/clock.h"
#include "platform/hw/registers.h"
#include "platform/testing/host.h"

namespace {

using namespace testing_trace;
using hw::trace::controller;

// Registers the calling thread as the diagnostic task because `ask` has to run there. `before`
// comes after the services are up and ahead of `start`, which is where `plug` adds the USB port.
void run(
    void (*body)(), void (*before)() = [] {}) {
    testing_kernel::run([=] {
        testing_timer::start(kDevices);
        npa_init();
        dsm_init();
        diag_heaps_init();
        osal_register_thread(kron_thread_get_id(), &diag_thread);
        before();
        start();
        body();
    });
}

struct Exchange {
    std::string request, response;  // behind "4b5a"
};
// The exchanges share one state, so an answer can depend on the requests before it. A mismatch
// names its request and the rest still run.
void expect(std::initializer_list<Exchange> exchanges) {
    for (const auto& [request, response] : exchanges) {
        EXPECT_EQ(ask("4b5a" + request), "4b5a" + response) << request;
    }
}

// Events reach the sink only with the source, the events and the output all on. Records written
// for an entity also need that entity turned on, which is left to the test.
void trace_all_to(std::uint8_t sink) {
    ASSERT_EQ(dbgss_control_set_sink(sink), kDbgssDone);
    dbgss_control_set_source(true);
    tracer_set_swevent(kTracerAllEvents, 1);
    tracer_set_output(1);
}

// ---- The tracer

TEST(Tracer, VotesTheClockWhileThereIsSomethingToWrite) {
    run([] {
        // A 05 answer holds flags, the number of entities on and the number of events on, so 0f 01
        // 00 00 is one entity and no event with the output on. An entity without the output leaves
        // the vote at 0; it comes once both are on and goes again with the entity.
        expect({{"0501", "05010c000000"},
                {"060101", "060102"},
                {"060101", "060101"},
                {"060100", "060100"},
                {"0801010d", "080102"}});
        EXPECT_EQ(clock_vote, 0u);
        expect({{"060107", "060100"}, {"0501", "05010f010000"}});
        EXPECT_EQ(clock_vote, 1u);
        expect({{"0801000d", "080100"}});
        EXPECT_EQ(clock_vote, 0u);

        // The devices keep it, whatever the tracer does.
        expect({{"0001", "0001000000"}, {"0801010d", "080100"}, {"060100", "060100"}});
        EXPECT_EQ(clock_vote, 1u);
    });
}

TEST(Tracer, KeepsItsMasks) {
    run([] {
        // Event numbers stay below 0x78, which is 120, so 120 is refused with 83, and so is 0.
        // Once ffffffff has turned on the rest and 9 is off again, the 0a answer gives 0x78 and a
        // mask, lowest bit first: fe lacks event 0, fd lacks event 9, and 13 bytes of ff complete
        // the 120 bits. That leaves 118 events, the 0x76 in the 05 answer. The 05 before it counts
        // the entities in the 07 answer, where 03 38 means 0, 1, 11, 12 and 13; 2 and 3 are
        // therefore refused.
        expect({{"0b010178000000", "0b0183"},
                {"0b010100000000", "0b0183"},
                {"08010102", "080183"},
                {"08010103", "080183"},
                {"0b0101ffffffff", "0b0102"},
                {"0b0101ffffffff", "0b0101"},
                {"0b010009000000", "0b0100"},
                {"080101ff", "080102"},
                {"0501", "05010c057600"},
                {"0701", "07010338" + std::string(60, '0')},
                {"0a01", "0a010078fefd" + std::string(26, 'f') + std::string(34, '0')},
                {"0901", "09010000000077000000004b0000"}});
    });
}

TEST(Tracer, WritesRecordsOnlyWhileEverythingIsOn) {
    run([] {
        trace_all_to(kDbgssSinkRam);
        tracer_set_entity(kTracerEntityUlog, 1);
        EXPECT_TRUE(tracer_swevent_data(3, {1, 0x11223344}));
        expect({{"ff010baabb", "ff0100"}, {"ff010caabb", "ff0101"}, {"ff0102", "ff0101"}});
        tracer_set_swevent(3, 0);
        EXPECT_FALSE(tracer_swevent(3));
        dbgss_control_set_source(false);
        EXPECT_FALSE(tracer_swevent(4));
        dbgss_control_set_source(true);
        tracer_set_output(0);
        EXPECT_FALSE(tracer_swevent(4));
        // A record has six bytes of header, ending in its number and payload length, low byte
        // first: 0300 0800 is number 3 with 8 bytes. Two records are all there is, so the refused
        // writes left nothing behind.
        const auto* ram = reinterpret_cast<const char*>(controller.ram.memory.data());
        EXPECT_EQ(testing_bytes::to_hex({ram, controller.ram.write_at}),
                  "e000030008000100000044332211"
                  "d0020b000200aabb");

        tracer_set_output(1);
        testing_kernel::sleep_ms(10);
        // 0c0101 makes records carry a time, and 300168000000 writes event 0x68, which is 104.
        expect({{"0c0101", "0c0100"}, {"300168000000", "300100"}});
        EXPECT_EQ(in_ram().back().number, 104);
        EXPECT_NE(in_ram().back().time, 0u);
    });
}

TEST(Tracer, TellsWhenAClockChanges) {
    // This body runs under `testing_clock::run`, so it has to start the tracer and the control
    // itself.
    const auto body = [] {
        tracer_start();
        dbgss_control_init();
        trace_all_to(kDbgssSinkRam);
        DalDeviceHandle* clocks;
        ClockNode* crypto;
        DalSys_DeviceAttach(kClockDeviceId, &clocks);
        dal_call(clocks, &ClockInterface::Clock_GetClockId, "gcc_crypto_clk", &crypto);
        dal_call(clocks, &ClockInterface::Clock_SetClockFrequency, crypto, 19'200'000, kClockExact,
                 nullptr);
        dal_call(clocks, &ClockInterface::Clock_EnableClock, crypto);
        const auto records = in_ram();
        ASSERT_GE(records.size(), 2u);
        // Setting the frequency writes event 3 and enabling the clock writes event 2; other
        // records may lie between them. The frequency is the second word of its payload, hence the
        // 4 bytes skipped.
        EXPECT_EQ(records.front().number, 3);
        EXPECT_EQ(ByteReader(records.front().payload.subspan(4)).le32(), 19'200'000u);
        EXPECT_EQ(records.back().number, 2);
    };
    testing_clock::run(body, kDevices);
}

struct PortCase {
    // `failing` and `taken` are masks with one bit for a port; `slots` is how many claims succeed
    // before one is refused.
    int failing, taken, slots;
};
class TracerPorts : public testing::TestWithParam<PortCase> {};
TEST_P(TracerPorts, AreTakenOrAllGivenBack) {
    // Has to precede `run`, because the tracer takes its ports as it starts.
    hw::trace::failing_ports = GetParam().failing;
    run([] {
        EXPECT_EQ(hw::trace::taken_ports, GetParam().taken);
        EXPECT_EQ(tracer_state.has_ports, GetParam().taken != 0);
        int slots = 0;
        while (tracer_port_claim() >= 0) ++slots;
        EXPECT_EQ(slots, GetParam().slots);
    });
}
// Failing 0x14 loses ports 2 and 4, so 0, 1, 3 and 5 stay taken, which is 0x2B, and two claims
// succeed. Without port 0, without port 1, or with 2 to 5 all gone (0x3C), the ports already taken
// are given back.
INSTANTIATE_TEST_SUITE_P(Failing, TracerPorts,
                         testing::Values(PortCase{0x01, 0, 0}, PortCase{0x02, 0, 0},
                                         PortCase{0x3C, 0, 0}, PortCase{0x14, 0x2B, 2}));

class BootRequest : public testing::TestWithParam<std::uint32_t> {};
TEST_P(BootRequest, CountsOnlyWithItsMarker) {
    hw::write32(0x08628728, GetParam());
    run([] {
        // The upper half 71CE is the marker. Below it, 2 turns on events and the output, and 4 the
        // event block. 0x12340007 has both bits but another upper half, so it turns on neither.
        const bool has_events = GetParam() == 0x71CE0002;
        // Skips the eight digits that echo the request, then the status and the event count, and
        // takes 16 bytes of the mask.
        EXPECT_EQ(ask("4b5a0a01").substr(12, 32),
                  has_events ? "00f8030000c07f00c0ff0100ff010000" : std::string(32, '0'));
        EXPECT_EQ(tracer_output_is_on(), has_events);
        EXPECT_EQ(hw::trace::event_block.enabled, GetParam() == 0x71CE0004);
    });
}
INSTANTIATE_TEST_SUITE_P(Words, BootRequest, testing::Values(0x71CE0002, 0x71CE0004, 0x12340007));

// ---- The control

TEST(Control, RefusesEverythingOnAChipWithoutTrace) {
    hw::trace::source.is_fused_off = true;
    run([] {
        expect({{"0001", "0001050505"}, {"010101", "010105"}, {"060101", "060182"}});
        EXPECT_EQ(clock_vote, 0u);
    });
}

TEST(Control, KeepsTheSinkWhenAnotherCannotBeHad) {
    run([] {
        trace_all_to(kDbgssSinkRam);
        tracer_swevent(1);
        // Mode 5 is not in the table of sinks and is refused with 03 before anything changes. 3
        // and 4 need the USB port, which is not plugged in here: the RAM sink is turned off,
        // opening fails, and `change` turns it on again without setting up its buffer. So record 1
        // is still there beside record 2.
        expect({{"010105", "010103"}, {"010103", "010101"}, {"010104", "010101"}});
        tracer_swevent(2);
        expect({{"0001", "0001010100"}});
        EXPECT_EQ(in_ram().size(), 2u);

        expect({{"010106", "010100"}});
        EXPECT_EQ(card_vote, 1u);
        EXPECT_EQ(hw::read32(0x0119E000), 0x181u);
        EXPECT_EQ(hw::read32(0x0119C000), 0x8A5294A5u);
        expect({{"010100", "010100"}});
        EXPECT_EQ(card_vote, 0u);
    });
}

TEST(Control, SetsTheOtherBlocks) {
    run([] {
        // A name takes 64 bytes, here four letters and 60 zeros.
        const std::string cti0 = "63746930" + std::string(120, '0');
        // Addresses and values come low byte first: 08800306 is 0x06038008, 8 bytes into the event
        // block, so the value lands in its register 2. In the 46 requests, 05 as the dataset sets
        // bit 5, the 0x20 checked below, and operation 05 reads back what 06 stored. In the 47
        // request, 07 is the setting and 09 its value.
        expect({{"040101", "040100"},
                {"020101", "020100"},
                {"0001", "0001000001"},
                {"31010880030678563412", "310100"},
                {"31010082030601000000", "310104"},
                {"310100d1930110000000", "310104"},
                {"3401" + cti0 + "010203", "340100"},
                {"3401" + cti0 + "010803", "340106"},
                {"3701" + cti0 + "01",
                 "37010008" + std::string(23, '0') + "8" + std::string(232, '0')},
                {"3601" + std::string(128, '4'), "360106"},
                {"390106", "3901ff"},
                {"460102090501000000", "46010002090500"},
                {"4601061203010203040000000000", "46010006120300"},
                {"4601051203000000", "46010005120301020304"},
                {"4601010100000000", "4601ff01010000"},
                {"4701010407090000000000000000", "47010001040700"}});
        EXPECT_TRUE(*hw::trace::funnel_port("port_apps_etm"));
        EXPECT_EQ(hw::trace::event_block.registers[2], 0x12345678u);
        EXPECT_EQ(hw::trace::monitor("modem_dsb")->datasets, 0x20u);
        EXPECT_EQ(hw::trace::aggregator("modem")->ports, 2u);
        EXPECT_EQ(hw::trace::aggregator("nav")->settings[7], 9u);
    });
}

TEST(Control, RefusesShortAndUnknownRequests) {
    run([] {
        // These stop ahead of or inside a field that they need, such as three bytes of a four-byte
        // number, and come back whole behind 15. A request number without a handler comes back
        // behind 13.
        for (const std::string request : {"0101", "0b0101680000", "3101088003067856", "3601",
                                          "3901", "4601020905010000", "4601041203010203040000"}) {
            const std::string whole = "4b5a" + request;
            EXPECT_EQ(ask(whole), "15" + whole);
        }
        EXPECT_EQ(ask("4b5a4001"), "134b5a4001");
        EXPECT_EQ(ask("4b5a1001"), "134b5a1001");
    });
}

// The words of the dump from that offset of the table on.
std::vector<std::uint32_t> words(const std::string& dump, std::size_t offset, std::size_t count) {
    // Offsets count from the marker, so the checks do not depend on where the area lies in the
    // dump.
    ByteReader in(std::string_view(dump).substr(dump.find("TRACEMAP") + offset));
    std::vector<std::uint32_t> read(count);
    for (std::uint32_t& word : read) word = in.le32();
    return read;
}

class Crash : public testing::TestWithParam<int> {};
TEST_P(Crash, LeavesTheTraceAndItsRegistersInTheDump) {
    const testing_flash::Folder folder;
    const auto crash = [] {
        err_notices.download_cookie = [](std::uint32_t value) {
            hw::write32(hw::kDownloadCookie, value);
        };
        fatal_path::setup.action = fatal_path::Action{1};
        fatal_path::setup.ready = true;
        trace_all_to(GetParam());
        // A record here is 10 bytes, six of header and four of payload. The 10,000 bytes fit in
        // the RAM buffer but run round the 4,096 bytes of the internal one more than twice.
        for (std::uint32_t i = 0; i < 1000; ++i) tracer_swevent_data(104, {i});
        ERR_FATAL("test", 1, 0, 0, 0);
    };
    // The crash ends a child process, so the parent can check only what was left in the flash
    // folder.
    EXPECT_EXIT(run(crash), testing::ExitedWithCode(hw::kResetStatus), "download mode");

    using Words = std::vector<std::uint32_t>;
    const std::string dump = testing_host::read_file(hw::flash_folder() + "/ram_dump");
    // The number of regions, then the id, offset and size of each, as `dbgss_dump_init` added
    // them.
    EXPECT_EQ(words(dump, 8, 10),
              (Words{3, 256, 0x1000, 0x3000, 257, 0x4000, 4096, 240, 0x5000, 20480}));
    EXPECT_EQ(words(dump, 0x1000, 4), (Words{1, 0x42445953, 0x2000, 28}));
    EXPECT_EQ(words(dump, 0x5000, 4), (Words{1, 0x42445953, 0x6000, 16}));
    EXPECT_EQ(words(dump, 0x6000, 1), Words{1});
    if (GetParam() == kDbgssSinkRam) {
        EXPECT_EQ(words(dump, 0x2000, 7), (Words{1, 1, 0x100000, 10'000, 0, 1000, 0}));
        // The RAM buffer starts at 0x16000 and has not wrapped, so the payload of the last record,
        // 999, is the last word of its 10,000 bytes.
        EXPECT_EQ(words(dump, 0x16000 + 10'000 - 4, 1), Words{999});
    } else {
        EXPECT_EQ(words(dump, 0x3000, 4), (Words{1, 0x42445953, 0x4000, 4096}));
        // The internal buffer is saved with its newest bytes last, so 999 ends right before
        // 0x5000.
        EXPECT_EQ(words(dump, 0x5000 - 4, 1), Words{999});
    }
}
// The crash hook returns early for any sink above the RAM buffer, so these two are the ones with
// something to save.
INSTANTIATE_TEST_SUITE_P(Sinks, Crash, testing::Values(0, 1));

// ---- The USB port

struct {
    StaticMutex mutex;  // the whole of USB has one, and calls back with it held
    bool dtr = true;
    // While false, items wait in `held` unfreed, and the room they point to stays lent.
    bool reads = true;
    unsigned opens = 0;
    sio_line_callback line{};
    std::vector<dsm_item_type*> held;
    // One entry for each item, which shows where the buffer's end split a transfer.
    std::vector<std::uint32_t> lengths;
    std::vector<std::uint8_t> bytes;

    // `kSioDtrNotify` calls this with the mutex already held, and the callback asks for DTR
    // through the port again, so the mutex must allow its owner to lock it repeatedly.
    void tell_dtr() {
        const Lock lock(mutex);
        line.function(line.argument);
    }
} usb;

// The item points into the RAM buffer, and freeing it gives that room back to the controller, so
// the bytes are copied first.
void take(dsm_item_type* item) {
    const auto* data = static_cast<const std::uint8_t*>(item->app_ptr);
    usb.bytes.insert(usb.bytes.end(), data, data + item->app_field);
    usb.lengths.push_back(item->app_field);
    dsm_free_packet(&item);
}

void plug() {
    static constexpr sio_driver_ops kPort{
        .open = [](sio_open_type*) { return ++usb.opens, 0; },
        .close = [](sio_port_id, sio_done_callback) {},
        .ioctl =
            [](sio_port_id, std::uint32_t command, void* parameter) {
                const Lock lock(usb.mutex);
                if (command == kSioDtrGet) *static_cast<std::uint8_t*>(parameter) = usb.dtr;
                if (command != kSioDtrNotify) return 0;
                usb.line = *static_cast<sio_line_callback*>(parameter);
                usb.tell_dtr();
                return 0;
            },
        .transmit =
            [](sio_port_id, dsm_item_type* item) {
                const Lock lock(usb.mutex);
                usb.reads ? take(item) : usb.held.push_back(item);
            },
        .port_id = 0x0214};
    sio_register_driver(&kPort);
}

// Records of 8,192 bytes, each filled with its number.
unsigned write_blocks(unsigned first, unsigned count) {
    const tracer_client client{nullptr, kTracerEntityUlog, 0};
    unsigned written = 0;
    for (unsigned i = first; i < first + count; ++i) {
        // Six bytes of header bring the record to 8,192. The filling is one byte, so it repeats
        // after 256 blocks; `expect_blocks` compares modulo 256.
        const std::vector<std::uint8_t> block(8192 - 6, static_cast<std::uint8_t>(i));
        const std::span<const std::uint8_t> pieces[] = {block};
        written += tracer_write_data(client, 0, pieces);
    }
    return written;
}

void expect_blocks(unsigned count) {
    const auto records = hw::trace::read_records(ByteReader(usb.bytes));
    ASSERT_EQ(records.size(), count);
    for (unsigned i = 0; i < count; ++i) ASSERT_EQ(records[i].payload.back(), i % 256);
}

TEST(Streaming, SendsWhatIsNewEachSecondAlsoOverTheBuffersEnd) {
    run(
        [] {
            trace_all_to(kDbgssSinkUsbStreaming);
            tracer_set_entity(kTracerEntityUlog, 1);
            unsigned next = 0;
            // The RAM buffer holds 128 blocks. 100 and 28 end exactly at its end, the next 100
            // start at 0, and the last 50 are split into 28 up to the end and 22 from the start.
            // Each sleep outlasts the one-second drain period.
            for (const unsigned count : {100, 28, 100, 50}) {
                next += write_blocks(next, count);
                testing_kernel::sleep_ms(1020);
            }
            EXPECT_EQ(usb.lengths, (std::vector<std::uint32_t>{100 * 8192, 28 * 8192, 100 * 8192,
                                                               28 * 8192, 22 * 8192}));
            expect_blocks(278);
            // Choosing the running USB sink again is done without reopening the port.
            EXPECT_EQ(dbgss_control_set_sink(kDbgssSinkUsbStreaming), kDbgssDone);
            EXPECT_EQ(usb.opens, 1u);

            usb.dtr = false;
            usb.tell_dtr();
            EXPECT_FALSE(tracer_swevent(1));
        },
        plug);
}

TEST(Streaming, WritesOverNothingThatTheHostHasNotRead) {
    run(
        [] {
            trace_all_to(kDbgssSinkUsbStreaming);
            tracer_set_entity(kTracerEntityUlog, 1);
            usb.reads = false;
            write_blocks(0, 100);
            testing_kernel::sleep_ms(1020);
            // The controller stops at its threshold of 1,024,000 bytes, which is 125 blocks. The
            // 100 held ones still count, so 25 more fit; freeing them all makes room again.
            EXPECT_EQ(write_blocks(100, 100), 25u);
            testing_kernel::sleep_ms(1020);
            for (dsm_item_type* item : usb.held) take(item);
            expect_blocks(125);
            EXPECT_EQ(write_blocks(125, 100), 100u);
        },
        plug);
}

TEST(UsbSinks, LetTheSystemSleepWhileNobodyReads) {
    run(
        [] {
            timer_group_set_deferrable(&timer_default_group, true);  // as sleep does
            usb.reads = false;
            for (const std::uint8_t sink : {kDbgssSinkUsb, kDbgssSinkUsbStreaming}) {
                trace_all_to(sink);
                EXPECT_TRUE(tracer_swevent(1));
                const auto before = hw::clock_waits();
                testing_kernel::sleep_ms(10'000);
                // The drain timer is deferrable, so it may run while the system is awake but must
                // not count as a next deadline.
                EXPECT_LT(hw::clock_waits() - before, 50u) << int{sink};
                EXPECT_EQ(timer_get_ticks_till_next(), kTimerNever) << int{sink};
            }
        },
        plug);
}

TEST(Streaming, TheHostMayGoWhileTheTimerSends) {
    run(
        [] {
            trace_all_to(kDbgssSinkUsbStreaming);
            tracer_swevent(1);
            static bool has_gone = false;
            testing_kernel::spawn("usb", 100, [] {
                // Holds the port's mutex past the timer's one-second tick, so `drain` waits in its
                // transmit while `follow_dtr` takes the stream's mutex. If `drain` transmitted
                // with that one held, neither could go on.
                const Lock lock(usb.mutex);
                testing_kernel::sleep_ms(1020);
                usb.dtr = false;
                usb.tell_dtr();
                has_gone = true;
            });
            testing_kernel::sleep_ms(2000);
            EXPECT_TRUE(has_gone);
            EXPECT_FALSE(tracer_swevent(1));
            EXPECT_EQ(usb.lengths.size(), 1u);
        },
        plug);
}

}  // namespace

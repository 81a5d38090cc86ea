#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "platform/hw/bam/bam.h"
#include "platform/hw/trace/trace.h"

namespace {

using namespace testing_usb;
namespace pc = usb::pc;

constexpr sio_port_id kSer3 = 0x204;
const Start kWithTrace = {.cable = false, .items = {{"device_composition", "\x45"}}};

struct User {
    explicit User(sio_port_id port, std::uint8_t bam_mode = 0) {
        dsm_queue_init(&outgoing, 100'000, &packets);
        sio_open_param parameters = {&dsm_large_pool, bam_mode};
        sio_open_type record = {.tx_queue = &outgoing, .port_id = port, .open_param = &parameters};
        stream = sio_open(&record);
        EXPECT_NE(stream, SIO_NO_STREAM_ID);
    }
    ~User() {
        sio_close(stream, nullptr);
        EXPECT_EQ(dsm_small_pool.free_count, dsm_small_pool.item_count);
        dsm_queue_destroy(&outgoing);
    }
    void say(std::string_view text) const {
        dsm_item_type* packet = nullptr;
        dsm_pushdown_tail(&packet, text.data(), text.size(), &dsm_small_pool);
        packet->app_ptr = packet->data_ptr;  // as the trace port wants it
        packet->app_field = packet->used;
        sio_transmit(stream, packet);
    }
    int dtr() const {
        std::uint8_t on = 9;
        sio_ioctl(stream, kSioDtrGet, &on);
        return on;
    }

    dsm_watermark_type outgoing{};
    q_type packets{};
    std::int16_t stream;
};

int state_after(void (*step)()) {
    step();
    sleep_ms(100);
    return hsu_bam_sm_get_state();
}

unsigned discarded_events() {
    unsigned count = 0;
    constexpr auto kCount = [](void* it, std::uint64_t, const char* line) {
        *static_cast<unsigned*>(it) += std::string_view(line).ends_with("discarded_event");
    };
    ulog_read(hsu::log_handle(hsu::Log::kBam), kCount, &count);
    return count;
}

void be_the_trace_driver() {
    hsu_al_bam_register_trace_connect([](const bam_pipe_config* config, std::uint32_t* index) {
        bam_pipe_handle pipe;
        return hsu_al_bam_peer_init() | hsu_al_bam_peer_pipe_connect(config, &pipe, index);
    });
}

std::size_t trace(std::string_view text) {
    return hw::bam_put(hw::kTraceBam, 0,
                       {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

TEST(UsbSerialClass, OnlySer3FollowsTheFunctionAndDropsWhatNoHostTakes) {
    run({.cable = false, .items = {{"device_composition", "\x20"}}}, [] {
        const User diag(kSioUsbDiag), ser3(kSer3);
        const auto sees_host = [&] {
            std::uint8_t on = 9;
            sio_ioctl(diag.stream, kSioDtrGetNow, &on);
            return on;
        };
        unsigned changes = 0;
        sio_line_callback count = {[](void* it) { ++*static_cast<unsigned*>(it); }, &changes};
        sio_ioctl(ser3.stream, kSioDtrNotify, &count);
        EXPECT_EQ(changes, 1u);
        EXPECT_EQ(diag.dtr(), 1);
        EXPECT_EQ(sees_host(), 0);
        EXPECT_EQ(ser3.dtr(), 0);
        EXPECT_EQ(sio_ioctl(ser3.stream, kSioRiOn, nullptr), 0);
        EXPECT_NE(sio_ioctl(ser3.stream, kSioRtsGet, &changes), 0);
        diag.say("kept");
        ser3.say("dropped");

        state_after(pc::plug);
        EXPECT_EQ(ser3.dtr(), 1);
        EXPECT_EQ(sees_host(), 1);
        ser3.say("sent");
        EXPECT_EQ(Program("DIAG").received(), "kept");
        EXPECT_EQ(Program("SER3").received(), "sent");
        EXPECT_EQ(changes, 2u) << "a program's coming and going is no change";
        state_after(pc::unplug);
        EXPECT_EQ(changes, 3u);
    });
}

TEST(UsbBam, FollowsTheBusAndDiscardsWhatDoesNotFit) {
    run(kWithTrace, [] {
        static std::vector<int> at_ready;
        hsu_bam_sm_set_device_ready_cb(
            [](bool, void*) { at_ready.push_back(hsu_bam_sm_get_state()); }, nullptr);
        EXPECT_EQ(hsu_bam_sm_get_state(), 3);
        EXPECT_EQ(state_after(pc::plug), 1);
        EXPECT_EQ(state_after(pc::suspend), 7);
        const unsigned before = discarded_events();
        EXPECT_EQ(state_after([] { hsu_bam_sm_post_event(0x20003); }), 7);
        EXPECT_EQ(discarded_events(), before + 1);
        EXPECT_EQ(state_after(pc::resume), 1);
        EXPECT_EQ(state_after(pc::unplug), 3);
        EXPECT_EQ(at_ready, (std::vector{5, 3}));
        EXPECT_EQ(state_after([] { hsu_bam_sm_post_event(0x20006); }), 1);
        EXPECT_EQ(state_after([] { hsu_bam_sm_post_event(0x20005); }), 3);
    });
}

TEST(UsbBam, NoEventFromOutsideStopsTheSystem) {
    run(kWithTrace, [] {
        be_the_trace_driver();
        const User port(kHsuTracePort, 1);
        std::uint32_t random = 1;
        for (const auto step : {pc::plug, pc::suspend, pc::resume, pc::unplug}) {
            state_after(step);
            for (int i = 0; i < 1000; ++i) {
                random = random * 1103515245 + 12345;
                hsu_bam_sm_post_event((random >> 8) % 5 << 16 | (random >> 20) % 11);
                if (i % 100 == 0) sleep_ms(20);
            }
        }
        state_after([] { hsu_bam_sm_post_event(0xFFFFFFFF); });
        ASSERT_EQ(state_after(pc::plug), 1);
    });
}

TEST(UsbBam, TheTraceReachesThePcWholeAndAgainAfterEveryInterruption) {
    run(kWithTrace, [] {
        be_the_trace_driver();
        state_after(pc::plug);
        const User port(kHsuTracePort, 1);
        std::string text, received;
        for (unsigned n = 0; text.size() < 0x10000; ++n) text += std::to_string(n) + ' ';
        {
            Program program("DBGSS");
            port.say("not this way");
            std::string_view rest = text;
            for (int i = 0; i < 1000 && received.size() < text.size(); ++i) {
                rest.remove_prefix(trace(rest));
                received += program.received();
            }
            EXPECT_TRUE(received == text);

            state_after(pc::suspend);
            trace("wakes");
            sleep_ms(100);
            EXPECT_TRUE(pc::last_remote_wakeup());
            EXPECT_EQ(program.received(), "wakes");
        }
        const std::pair<void (*)(), void (*)()> kInterruptions[] = {
            {pc::reset, [] { pc::configure(1); }},
            {[] { pc::configure(0); }, [] { pc::configure(1); }},
            {pc::unplug, pc::plug}};
        for (const auto& [leave, come_back] : kInterruptions) {
            state_after(leave);
            EXPECT_EQ(state_after(come_back), 1);
            Program program("DBGSS");
            trace("again");
            EXPECT_EQ(program.received(), "again");
        }
    });
}

TEST(UsbBam, WhatTheTraceBufferHoldsFollowsWhenTheProgramReadsAgain) {
    run(kWithTrace, [] {
        static std::uint8_t buffer[0x4000];
        be_the_trace_driver();
        state_after(pc::plug);
        const User port(kHsuTracePort, 1);
        Program program("DBGSS");
        hw::trace::source.enabled = true;
        hw::trace::controller = {
            .mode = hw::trace::kUsbPipe, .enabled = true, .internal = {}, .ram = {buffer}};
        const std::vector<std::uint8_t> payload(1000);
        const std::span<const std::uint8_t> pieces[] = {payload};
        std::size_t written = 0, received = 0;
        for (; hw::trace::write({}, pieces); sleep_ms(1)) written += 6 + payload.size();
        for (int i = 0; i < 20; ++i) received += program.received().size();
        EXPECT_EQ(received, written);
    });
}

TEST(UsbSerialClass, TheTracePortSendsAllInBothModesInTurn) {
    run(kWithTrace, [] {
        be_the_trace_driver();
        state_after(pc::plug);
        Program program("DBGSS");
        for (int i = 0; i < 3; ++i) {
            {
                const User port(kHsuTracePort, 1);
                trace("hardware");
                EXPECT_EQ(program.received(), "hardware");
            }
            const User port(kHsuTracePort);
            for (const char* text : {"one ", "two ", "three"}) port.say(text);  // before it reads
            EXPECT_EQ(program.received(), "one two three");
        }
    });
}

TEST(UsbSerialClass, TheTracePortInSoftwareModeGivesUpItsWriteAtASuspend) {
    run(kWithTrace, [] {
        state_after(pc::plug);
        const User port(kHsuTracePort);
        port.say("waits for a program");
        state_after(pc::suspend);
        state_after(pc::resume);
        Program program("DBGSS");
        port.say("later");
        EXPECT_EQ(program.received(), "later");
    });
}

}  // namespace

#include "core/memory/heap.h"
#include "core/mproc/bam_dmux/bam_dmux.h"
#include "core/wiredconnectivity/hsusb/start/testing_network.h"
#include "platform/bytes/bytes.h"
#include "platform/bytes/testing.h"
#include "platform/modem/data/usb.h"

namespace {

using namespace testing_usb;
using Frame = std::vector<std::uint8_t>;
using Stack = EchoingStack;
namespace pc = usb::pc;

void settle() { sleep_ms(30); }

std::vector<Frame> frames_at(const Plug& plug) {
    settle();
    std::vector<Frame> frames;
    while (const auto frame = plug.next()) frames.push_back(*frame);
    return frames;
}

std::string device_file() { return testing_host::read_file(folder / "device"); }

void in_local_mode(const std::function<void(NetworkPort&)>& body, Start start = kLocalMode) {
    run(start, [&] {
        Stack::start();
        NetworkPort port;
        ASSERT_TRUE(port.open());
        body(port);
    });
}

TEST(UsbNetwork, AppearsInLocalModeWhenItsPortIsOpenedProperly) {
    run(kLocalMode, [] {
        const std::function<void(sio_open_type&)> kFaults[] = {
            [](auto& it) { it.stream_mode = 1; },    [](auto& it) { it.rx_bitrate = 1; },
            [](auto& it) { it.tx_queue = nullptr; }, [](auto& it) { it.rx_queue = nullptr; },
            [](auto& it) { it.tail_char_used = 1; }, [](auto& it) { it.tx_flow = 1; }};
        for (const auto& spoil : kFaults) {
            NetworkPort port;
            spoil(port.record);
            EXPECT_FALSE(port.open());
        }
        EXPECT_FALSE(std::filesystem::exists(folder / "device"));
        std::uint8_t flag = 0;
        for (const sio_port_id closed : {775, 0x201, 0x205}) {
            EXPECT_EQ(sio_port_ioctl(closed, kSioDtrGet, &flag), -1);
        }

        NetworkPort port;
        ASSERT_TRUE(port.open());
        EXPECT_FALSE(NetworkPort().open());
        EXPECT_NE(device_file().find("product 0x1102\n"), std::string::npos);
        EXPECT_NE(device_file().find("\nmac 02B7E4B3C4D0\n"), std::string::npos);
        char mac[13];
        sio_endpoint endpoint;
        sio_control_ioctl(port.stream, kSioHostMacGet, mac);
        sio_control_ioctl(port.stream, kSioEndpointGet, &endpoint);
        sio_control_ioctl(port.stream, kSioIsEcmGet, &flag);
        EXPECT_STREQ(mac, "02B7E4B3C4D0");
        EXPECT_TRUE(endpoint.type == 5 && endpoint.id == 8 && flag == 1);
    });
}

TEST(UsbNetwork, PassesFramesEachWayAndSurvivesBadOnes) {
    in_local_mode([](NetworkPort&) {
        const Plug plug(folder);
        for (const std::size_t size : {0, 2048, 5000}) plug.send(Frame(size));
        for (int round = 0; round < 20; ++round) {
            std::vector<Frame> sent;
            for (int i = 0; i < 50; ++i) sent.emplace_back(1 + round * 79 + i, i);
            for (const Frame& frame : sent) ASSERT_TRUE(plug.send(frame));
            ASSERT_EQ(frames_at(plug), sent);
        }
        EXPECT_EQ(Stack::released, 1000u);
        EXPECT_EQ(hsu_al_ecm_statistics().empty_frames, 1u);
        EXPECT_EQ(hsu_al_ecm_statistics().dropped, 2u);
    });
}

TEST(UsbNetwork, LeavesTheModemPortsTheirTurnInAFlood) {
    in_local_mode([](NetworkPort&) {
        static unsigned frames_before = 0;
        sio_open_type record = {.port_id = kSioUsbModem1, .rx_func = [](dsm_item_type* packet) {
                                    frames_before = Stack::released;
                                    dsm_free_packet(&packet);
                                }};
        ASSERT_NE(sio_open(&record), SIO_NO_STREAM_ID);
        const Program program("MDM");
        const Plug plug(folder);
        settle();
        ASSERT_EQ(::write(program.file(), "AT\r", 3), 3);
        for (int i = 0; i < 100; ++i) ASSERT_TRUE(plug.send(Frame(60)));
        settle();
        EXPECT_EQ(Stack::released, 100u);
        EXPECT_LE(frames_before, 16u);
    });
}

TEST(UsbNetwork, ReadsAgainWhenTheLastBufferIsBackWhoeverIsAttached) {
    in_local_mode([](NetworkPort& port) {
        Stack::keeps = true;
        {
            const Plug plug(folder);
            for (int i = 0; i < 9; ++i) plug.send(Frame(60, i));
            settle();
            ASSERT_EQ(Stack::kept.size(), 8u);
        }
        Stack::keeps = false;
        const Plug plug(folder);
        plug.send(Frame(60, 0xEE));
        for (; !Stack::kept.empty(); Stack::kept.pop_back()) {
            EXPECT_TRUE(frames_at(plug).empty());
            EXPECT_EQ(*static_cast<std::uint8_t*>(Stack::kept.back()), Stack::kept.size() - 1);
            Stack::receive_done(Stack::kept.back());
        }
        EXPECT_EQ(frames_at(plug), std::vector<Frame>{Frame(60, 0xEE)});

        sio_control_close(port.stream, nullptr);
        ASSERT_TRUE(port.open());
        plug.send(Frame(70));
        EXPECT_EQ(frames_at(plug), std::vector<Frame>{Frame(70)});
    });
}

TEST(UsbNetwork, KeepsFiveFramesForTheHostAndHandsEveryOneBack) {
    in_local_mode([](NetworkPort&) {
        static std::uint8_t bytes[0x4001];
        const auto send = [](std::initializer_list<std::uint32_t> sizes) {
            for (const auto size : sizes) Stack::transmit(bytes, bytes, size);
        };
        send({1, 2, 3, 4, 5, 6});
        EXPECT_EQ(Stack::released, 1u);
        std::optional<Plug> plug(folder);
        EXPECT_EQ(frames_at(*plug),
                  (std::vector<Frame>{Frame(1), Frame(2), Frame(3), Frame(4), Frame(5)}));
        send({0, 0x4000, 0x4001});
        EXPECT_EQ(frames_at(*plug), std::vector<Frame>{Frame(0x4000)});

        pc::suspend();
        settle();
        send({7, 8});
        EXPECT_TRUE(frames_at(*plug).empty());
        pc::resume();
        EXPECT_EQ(frames_at(*plug), (std::vector<Frame>{Frame(7), Frame(8)}));

        for (int i = 0; i < 1000; ++i) send({1514});  // more than the socket takes
        pc::suspend();
        settle();
        plug.reset();
        pc::resume();
        settle();
        EXPECT_EQ(Stack::released, 1011u);
    });
}

TEST(UsbNetwork, TellsItsUserOfTheHostAndTheHostOfTheLink) {
    in_local_mode([](NetworkPort& port) {
        static std::string told;
        sio_line_callback on_dtr = {[](void* stream) {
                                        std::uint8_t on;
                                        sio_ioctl(*static_cast<std::int16_t*>(stream), 12, &on);
                                        told += on != 0 ? '1' : '0';
                                    },
                                    &port.stream};
        sio_filter_callback on_filter = {[](std::uint16_t, void*) { told += 'f'; }, nullptr};
        sio_control_ioctl(port.stream, kSioDtrNotify, &on_dtr);
        sio_control_ioctl(port.stream, kSioPacketFilterNotify, &on_filter);
        {
            const Plug plug(folder);
            settle();
            pc::set_control_lines("NET1", 0);
            settle();
            EXPECT_EQ(pc::last_answer().status, -95);
            std::uint8_t is_connected = 1;
            sio_control_ioctl(port.stream, kSioNetworkConnected, &is_connected);
            EXPECT_EQ(pc::network_notices().is_connected, true);

            pc::suspend();
            settle();
            std::uint32_t rates[] = {1000, 2000};
            sio_control_ioctl(port.stream, kSioNetworkSpeed, rates);
            EXPECT_EQ(pc::network_notices().downstream, 0u);
            pc::resume();
            settle();
            EXPECT_EQ(pc::network_notices().downstream, 2000u);
        }
        settle();
        EXPECT_EQ(told, "01f0");
    });
}

void respond(const NetworkPort& port, const Frame& response) {
    dsm_item_type* packet = nullptr;
    dsm_pushdown_tail(&packet, response.data(), response.size(), &dsm_large_pool);
    sio_control_transmit(port.stream, packet);
}

pc::Answer fetch() {
    settle();
    pc::get_encapsulated_response("NET1");
    settle();
    return pc::last_answer();
}

int command(Frame bytes) {
    pc::send_encapsulated_command("NET1", std::move(bytes));
    settle();
    return pc::last_answer().status;
}

TEST(UsbNetwork, CarriesCommandsAndResponsesInOrder) {
    in_local_mode([](NetworkPort& port) {
        respond(port, {1});
        const Plug plug(folder);
        settle();
        for (const Frame& response : {Frame(8193), Frame(8192, 2), Frame{3}})
            respond(port, response);
        for (const Frame& expected : {Frame{1}, Frame(8192, 2), Frame{3}}) {
            EXPECT_EQ(fetch().data, expected);
        }
        EXPECT_EQ(fetch().status, -22);
        EXPECT_EQ(dsm_large_pool.free_count, dsm_large_pool.item_count);

        EXPECT_EQ(command(Frame(1025)), -22);
        for (const std::uint32_t size : {3, 1024}) {
            EXPECT_EQ(command(Frame(size)), 0);
            dsm_item_type* packet = dsm_dequeue(&port.incoming);
            EXPECT_EQ(dsm_length_packet(packet), size);
            dsm_free_packet(&packet);
        }
        for (int i = 0; i < 300; ++i) pc::send_encapsulated_command("NET1", {1});
        EXPECT_EQ(command({1}), -12);
        EXPECT_GT(dsm_small_pool.free_count, 0u);
    });
}

TEST(UsbNetwork, KeepsAResponseOverTheHostsAbsenceOnlyWhenToldTo) {
    Start start = kLocalMode;
    start.items["ignore_dtr_drop"] = "\x01";
    in_local_mode(
        [](NetworkPort& port) {
            {
                const Plug plug(folder);
                settle();
                respond(port, {1});
                respond(port, {2});
            }
            settle();
            respond(port, {9});
            const Plug plug(folder);
            EXPECT_EQ(fetch().data, Frame{1});
            EXPECT_EQ(fetch().data, Frame{2});
            EXPECT_EQ(fetch().status, -22);
        },
        start);
}

// ---- Modem mode. The PC is 10.0.9.15, and the modem's gateway 10.0.9.2.

Frame hex(const char* digits) {
    const auto bytes = testing_bytes::from_hex(digits);
    return {bytes.begin(), bytes.end()};
}

const Frame kWhoHasTheGateway =
    hex("ffffffffffff0250f300000008060001080006040001"
        "0250f30000000a00090f0000000000000a000902");
const Frame kPing =
    hex("52550a0009020250f30000000800"
        "4500001c00000000400154d10a00090f0a000902"
        "0800f7ff00000000");

std::uint32_t heap_blocks() {
    memheap_stats_type stats;
    memheap_get_stats(&heap::record(), &stats);
    return stats.used_blocks;
}

// How many of them were answered.
std::size_t ping(const Plug& plug, int count) {
    for (int i = 0; i < count; ++i) plug.send(kPing);
    return std::ranges::count(frames_at(plug), 0x00, [](const Frame& frame) {
        return frame.size() >= kPing.size() && frame[12] == 8 && frame[13] == 0 ? frame[34] : 1;
    });
}

TEST(UsbNetwork, ReachesTheModemsNetworkAndLosesNoBuffer) {
    run({}, [] {
        bam_dmux_init();
        modem::UsbNetwork network;
        NetworkPort port;
        ASSERT_TRUE(port.open());
        EXPECT_NE(device_file().find("\nmac 0250f3000000\n"), std::string::npos);
        for (const auto step : {pc::suspend, pc::resume}) {  // the first sleep allocates
            step();
            settle();
        }
        const auto blocks = heap_blocks();

        std::optional<Plug> plug(folder);
        plug->send(kWhoHasTheGateway);
        ASSERT_EQ(frames_at(*plug).size(), 1u);
        std::uint8_t dtr = 0;
        sio_control_ioctl(port.stream, kSioDtrGet, &dtr);
        EXPECT_EQ(dtr, 1);
        for (const std::size_t size : {0, 5, 1536, 3000}) plug->send(Frame(size));
        for (int i = 0; i < 20; ++i) ASSERT_EQ(ping(*plug, 50), 50u);

        pc::suspend();
        for (int i = 0; i < 3; ++i) network.send(Frame(60));
        EXPECT_EQ(ping(*plug, 10), 0u);
        pc::resume();
        EXPECT_EQ(frames_at(*plug).size(), 13u);

        for (int i = 0; i < 20; ++i) plug->send(kPing);
        plug.emplace(folder);
        frames_at(*plug);
        EXPECT_EQ(ping(*plug, 50), 50u);
        EXPECT_EQ(heap_blocks(), blocks);
    });
}

}  // namespace

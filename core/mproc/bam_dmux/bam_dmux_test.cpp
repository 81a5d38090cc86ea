#include "core/mproc/bam_dmux/bam_dmux.h"

#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "core/services/msg/testing.h"
#include "platform/bytes/bytes.h"
#include "platform/modem/mux/mux.h"
#include "platform/modem/mux/pipes.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

struct Frame {
    explicit Frame(std::size_t length, std::uint8_t value = 0) : bytes(8 + length, value) {
        ByteWriter(bytes).le32(0xF4520BAD);
    }
    Bytes bytes;
};

struct User {
    std::vector<std::uint32_t> events;
    std::vector<void*> returned;
    std::vector<Bytes> frames;
    std::deque<void*> kept;  // descriptors
    bool keeps = false;
};
User user;

void on_event(bam_dmux_handle, void* to, std::uint32_t event) {
    static_cast<User*>(to)->events.push_back(event);
}
void on_transmitted(bam_dmux_handle, void* packet) { user.returned.push_back(packet); }
void on_received(bam_dmux_handle channel, void* to, void* descriptor, void* data,
                 std::uint32_t length) {
    auto* bytes = static_cast<std::uint8_t*>(data);
    static_cast<User*>(to)->frames.emplace_back(bytes, bytes + length);
    if (user.keeps) return user.kept.push_back(descriptor);
    EXPECT_EQ(bam_dmux_rx_done(channel, descriptor, 0, data), 0);
}

std::int32_t open(std::uint32_t number, bam_dmux_handle* channel) {
    return bam_dmux_open(number, &user, 0, on_event, on_transmitted, on_received, channel);
}

// Answers each frame by the same frame.
struct Echo : modem::MuxChannel {
    using MuxChannel::MuxChannel;
    void received(std::span<const std::uint8_t> frame) override {
        frames.emplace_back(frame.begin(), frame.end());
        send(frame);
    }
    std::vector<Bytes> frames;
};

template <class Body>
void run(Body body) {
    testing_kernel::run([&] {
        bam_dmux_init();
        body();
    });
}

TEST(BamDmux, FramesTravelBothWays) {
    run([] {
        Echo far(0);
        bam_dmux_handle channel;
        ASSERT_EQ(open(0, &channel), 0);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(user.events, std::vector<std::uint32_t>{kBamDmuxFlowOn});

        Frame shortest(1, 7), longest(8192, 9);
        EXPECT_EQ(bam_dmux_tx(channel, &shortest, shortest.bytes.data(), 1), 0);
        EXPECT_EQ(bam_dmux_tx(channel, nullptr, longest.bytes.data(), 8192), 0);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(user.returned, (std::vector<void*>{&shortest, nullptr}));
        const std::vector<Bytes> expected = {Bytes(1, 7), Bytes(8192, 9)};
        EXPECT_EQ(far.frames, expected);
        EXPECT_EQ(user.frames, expected);
    });
}

TEST(BamDmux, RefusalsLeaveTheFrameAlone) {
    run([] {
        bam_dmux_handle channel, other;
        EXPECT_EQ(open(9, &channel), -1);
        EXPECT_EQ(open(8, nullptr), -1);
        Frame frame(8193);
        const Bytes before = frame.bytes;
        const auto send = [&](std::uint32_t length) {
            return bam_dmux_tx(channel, nullptr, frame.bytes.data(), length);
        };
        {
            kernel::InterruptLock modem_is_slow;
            ASSERT_EQ(open(8, &channel), 0);
            EXPECT_EQ(send(10), kBamDmuxNotOpen);
        }
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(open(8, &other), -2);
        EXPECT_EQ(other, nullptr);
        EXPECT_EQ(send(0), -1);
        EXPECT_EQ(send(8193), kBamDmuxTooLong);
        EXPECT_EQ(bam_dmux_tx(channel, nullptr, nullptr, 10), -1);
        EXPECT_EQ(bam_dmux_tx(nullptr, nullptr, frame.bytes.data(), 10), -1);
        EXPECT_EQ(frame.bytes, before);

        std::string log;
        testing_msg::capture(&log);
        frame.bytes[0] = 0;
        EXPECT_EQ(send(10), -4);
        testing_msg::capture(nullptr);
        EXPECT_NE(log.find("No headroom is reserverd!"), std::string::npos);

        EXPECT_EQ(bam_dmux_rx_done(channel, &frame, 0, nullptr), -1);
        testing_kernel::sleep_ms(10);
        EXPECT_TRUE(user.returned.empty());
    });
}

TEST(BamDmux, FullUntilTheModemHasCaughtUp) {
    run([] {
        bam_dmux_handle channel;
        ASSERT_EQ(open(0, &channel), 0);
        testing_kernel::sleep_ms(10);
        user.events.clear();

        std::deque<Frame> frames;
        std::int32_t result = 0;
        {
            kernel::InterruptLock nothing_moves;
            while (result == 0 && frames.size() < 1000) {
                frames.emplace_back(1500);
                result = bam_dmux_tx(channel, &frames.back(), frames.back().bytes.data(), 1500);
            }
        }
        EXPECT_EQ(result, -3);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(user.events, std::vector<std::uint32_t>{kBamDmuxRoom});
        EXPECT_EQ(user.returned.size(), frames.size() - 1);
        EXPECT_EQ(bam_dmux_tx(channel, nullptr, frames.back().bytes.data(), 1500), 0);
        testing_kernel::sleep_ms(10);
        EXPECT_EQ(user.events.size(), 1u);
    });
}

TEST(BamDmux, ReceiverHoldsBackTheModemNotTheHeap) {
    run([] {
        Echo far(0);
        bam_dmux_handle channel;
        ASSERT_EQ(open(0, &channel), 0);
        testing_kernel::sleep_ms(10);
        user.keeps = true;
        const Bytes frame(1500, 1);
        unsigned sent = 0;
        while (far.send(frame)) ++sent;
        testing_kernel::sleep_ms(10);
        EXPECT_LT(user.frames.size(), 100u);
        EXPECT_GT(sent, user.frames.size());
        while (!user.kept.empty()) {
            void* descriptor = user.kept.front();
            user.kept.pop_front();
            EXPECT_EQ(bam_dmux_rx_done(channel, descriptor, 0, nullptr), 0);
            if (user.kept.empty()) testing_kernel::sleep_ms(10);
            if (user.kept.empty()) {
                EXPECT_EQ(bam_dmux_rx_done(channel, descriptor, 0, nullptr), -1);
            }
        }
        EXPECT_EQ(user.frames.size(), sent);
    });
}

// What the modem's other end relies on.
TEST(BamDmux, PacketsOnTheWire) {
    Bytes packet(8 + 2, 0xAA);
    ByteWriter out(packet);
    const mux::Header header{.channel = 8, .length = 2, .tag = 0x11223344};
    header.write(out);
    EXPECT_EQ(packet, (Bytes{0, 8, 2, 0, 0x44, 0x33, 0x22, 0x11, 0xAA, 0xAA}));

    const Bytes wrong[] = {
        {0, 8, 2, 0, 0, 0, 0, 0, 1},        // cut short
        {0, 8, 2, 0, 0, 0, 0, 0, 1, 2, 3},  // longer than it says
        {0, 9, 0, 0, 0, 0, 0, 0},           // no such channel
        {3, 0, 0, 0, 0, 0, 0, 0},           // no such command
        {0, 0, 0},
    };
    for (const Bytes& bytes : wrong) {
        ByteReader in{std::span(bytes)};
        mux::Header read;
        EXPECT_FALSE(read.read(in));
    }
}

}  // namespace

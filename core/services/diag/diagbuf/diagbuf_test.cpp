#include "core/services/diag/diagbuf/diagbuf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/services/diag/diagbuf/testing.h"
#include "platform/testing/fatal.h"

namespace {

using namespace testing_diagbuf;

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        start();
        body();
    });
}

std::uint8_t* put(const Bytes& bytes) {
    auto* payload =
        static_cast<std::uint8_t*>(diagbuf_alloc(bytes[0], bytes.size(), 0, kDiagbufMessage));
    if (payload != nullptr) std::copy(bytes.begin(), bytes.end(), payload);
    return payload;
}

TEST(Diagbuf, FramesPackets) {
    run([] {
        const struct {
            diagbuf_framing framing;
            Bytes sent;
        } cases[] = {
            {diagbuf_framing::kHdlc, {0x05, 0x7D, 0x5E, 0x7D, 0x5D, 0x01, 0x7F, 0x53, 0x7E}},
            {diagbuf_framing::kLength, {0x7E, 4, 0, 0x05, 0x7E, 0x7D, 0x01, 0x7E}},
            {diagbuf_framing::kVersion, {0x7E, 1, 4, 0, 0x05, 0x7E, 0x7D, 0x01, 0x7E}},
        };
        for (const auto& [framing, expected] : cases) {
            diagbuf_set_framing(framing);
            diagbuf_commit(put({0x05, 0x7E, 0x7D, 0x01}));
            EXPECT_EQ(diagbuf_drain(0), 0);
            EXPECT_EQ(port.sent, expected) << int(framing);
            port.sent.clear();
        }
    });
}

TEST(Diagbuf, WrapsALogPacket) {
    run([] {
        auto* log =
            static_cast<std::uint8_t*>(diagbuf_alloc_ext(16, 10, 0, kDiagbufLog, 1, 0x44332211));
        log[9] = 0x99;
        EXPECT_EQ(diagbuf_get_stream(log), 1);
        diagbuf_shorten(log, 9);
        diagbuf_commit(log);
        auto* freed = diagbuf_alloc_ext(16, 10, 0, kDiagbufLog, 1, 0);
        diagbuf_shorten(freed, 0);
        diagbuf_commit(freed);
        EXPECT_EQ(diagbuf_drain(0), 0);
        EXPECT_EQ(port.sent, framed({152, 1, 1, 0, 0x11, 0x22, 0x33, 0x44,  //
                                     16, 0, 0, 0, 0, 0, 0, 0, 0}));
        EXPECT_EQ(diagbuf_alloc_ext(96, 10, 0, kDiagbufMessage, 1, 0), nullptr);
        EXPECT_EQ(diagbuf_alloc_ext(16, 10, 0, kDiagbufLog, 2, 0), nullptr);
    });
}

TEST(Diagbuf, AnItemThatIsStillBeingFilledHoldsUpTheOthers) {
    run([] {
        auto* first = put({1, 1});
        diagbuf_commit(put({2, 2}));
        EXPECT_EQ(diagbuf_drain(0), 2);
        EXPECT_TRUE(port.sent.empty());
        diagbuf_commit(first);
        EXPECT_EQ(diagbuf_drain(0), 0);
        Bytes expected = framed({1, 1});
        const Bytes second = framed({2, 2});
        expected.insert(expected.end(), second.begin(), second.end());
        EXPECT_EQ(port.sent, expected);
    });
}

// As the port of the service does: the buffers of a host go with it.
class PortWhoseHostChanges final : public diagbuf_port {
  public:
    bool connected() const override { return true; }
    std::uint32_t session() const override { return number_; }
    std::span<std::uint8_t> buffer(diagbuf_lane) override {
        if (std::exchange(number_of_chain_, number_) != number_) chain_.clear();
        chain_.emplace_back(300);
        if (++buffers_ == 1) ++number_;  // while this call lasts
        return chain_.back();
    }
    void send(diagbuf_lane, std::size_t used) override {
        chain_.back().resize(used);
        for (const Bytes& bytes : chain_) sent.insert(sent.end(), bytes.begin(), bytes.end());
        chain_.clear();
    }

    Bytes sent;

  private:
    std::uint32_t number_ = 1, number_of_chain_ = 1;
    unsigned buffers_ = 0;
    std::deque<Bytes> chain_;
};

TEST(Diagbuf, AHostThatComesAmidAPacketGetsItWhole) {
    run([] {
        PortWhoseHostChanges changing;
        diagbuf_set_port(&changing);
        const Bytes packet(500, 7);
        diagbuf_commit(put(packet));
        diagbuf_drain(0);
        diagbuf_commit(put({2}));
        EXPECT_EQ(diagbuf_drain(0), 0);
        Bytes expected = framed(packet);
        const Bytes second = framed({2});
        expected.insert(expected.end(), second.begin(), second.end());
        EXPECT_EQ(changing.sent, expected);
        diagbuf_set_port(&port);
    });
}

TEST(Diagbuf, KeepsRoomAndCountsWhatIsLost) {
    run([] {
        EXPECT_EQ(diagbuf_alloc(1, 6177, 0, kDiagbufLog), nullptr);
        EXPECT_EQ(diagbuf_counts().log_failures, 1u);
        unsigned taken = 0;
        while (void* item = diagbuf_alloc(1, 6176, 0, kDiagbufLog)) {
            diagbuf_commit(item);
            ++taken;
        }
        EXPECT_EQ(taken, 10u);
        EXPECT_EQ(diagbuf_counts().log_allocations, 10u);
        EXPECT_EQ(diagbuf_counts().log_failures, 2u);
        // 3,696 bytes are left, 320 of them for good.
        EXPECT_EQ(diagbuf_alloc(1, 3360, 0, kDiagbufMessage) != nullptr, true);
        EXPECT_EQ(diagbuf_alloc(1, 8, 0, kDiagbufMessage), nullptr);
    });
}

// Whatever is allocated, shortened and committed, in whatever order and through however small
// buffers, arrives whole, once and in order of allocation.
TEST(Diagbuf, AnyTrafficArrivesInOrder) {
    run([] {
        std::mt19937 random(7);
        const auto below = [&](std::size_t n) { return random() % n; };
        struct Item {
            std::uint8_t* payload;
            Bytes bytes;
        };
        std::vector<Item> open;
        std::deque<Bytes> expected;
        std::size_t total = 0;
        port.size = 300;
        const auto check_sent = [&] {
            while (!expected.empty()) {
                if (!expected.front().empty()) {
                    const Bytes frame = framed(expected.front());
                    if (port.sent.size() < frame.size()) break;
                    ASSERT_TRUE(std::equal(frame.begin(), frame.end(), port.sent.begin())) << total;
                    port.sent.erase(port.sent.begin(), port.sent.begin() + frame.size());
                }
                expected.pop_front();
            }
        };

        while (total < 2'000'000) {
            Bytes bytes(1 + below(below(4) == 0 ? 6176 : 60));
            for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
            std::uint8_t* payload = put(bytes);
            if (payload != nullptr) {
                if (below(4) == 0) {
                    bytes.resize(below(bytes.size() + 1));
                    diagbuf_shorten(payload, bytes.size());
                }
                total += bytes.size();
                open.push_back({payload, bytes});
                expected.push_back(bytes);
            }
            while (!open.empty() && (payload == nullptr || below(3) != 0)) {
                const std::size_t which = below(open.size());
                diagbuf_commit(open[which].payload);
                open.erase(open.begin() + which);
            }
            port.room = below(30);
            if (payload == nullptr || below(8) == 0) diagbuf_drain(0);
            ASSERT_NO_FATAL_FAILURE(check_sent());
        }
        for (const Item& item : open) diagbuf_commit(item.payload);
        port.room = 1000;
        EXPECT_EQ(diagbuf_drain(0), 0);
        check_sent();
        EXPECT_EQ(expected.size(), 0u);
        EXPECT_EQ(port.sent.size(), 0u);
    });
}

TEST(Diagbuf, ADamagedItemIsFatal) {
    EXPECT_FATAL(run([] {
                     std::uint8_t* item = put({16, 0, 13, 0, 13, 0, 0x34, 0x12});
                     item[8] = 0;
                     diagbuf_commit(item);
                 }),
                 "diagbuf:.* 16 4660");
}

TEST(Diagbuf, OnlyTheDiagnosticTaskDrains) {
    run([] {
        diagbuf_commit(put({1}));
        int result = -1;
        testing_kernel::spawn("other", 50, [&] { result = diagbuf_drain(0); });
        EXPECT_EQ(result, 2);
        EXPECT_TRUE(port.sent.empty());
    });
}

}  // namespace

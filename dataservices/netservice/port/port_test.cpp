#include "dataservices/netservice/port/port.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"

namespace {

// Buffers of 8 and of 16 bytes make chains of a few letters.
struct Chains : testing::Test {
    void SetUp() override {
        pk_init(8, 8);
        pk_init(16, 8);
    }
    void TearDown() override { EXPECT_EQ(pk_pool(0).free + pk_pool(1).free, 16u); }

    static net_pkt* make(std::string_view text, std::uint32_t headroom = 0) {
        return net::make_packet(headroom,
                                {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    }
    // With a bar between two buffers.
    static std::string text_of(const net_pkt* packet) {
        std::string text;
        std::uint32_t total = 0;
        for (const net_pkt* s = packet; s != nullptr; s = s->next_segment) {
            text.append(s == packet ? "" : "|").append(s->data, s->data + s->length);
            total += s->length;
            EXPECT_TRUE(s->next_segment == nullptr || s->next_segment->prev_segment == s);
        }
        EXPECT_EQ(total, packet->total_length);
        return text;
    }
};

TEST_F(Chains, CopyInFillsEachBufferAndOverwrites) {
    const net::Packet packet(pk_alloc(20));
    EXPECT_EQ(net_pkt_copy_in(packet.get(), 1, "x", 1), -1);
    EXPECT_EQ(net_pkt_copy_in(packet.get(), 0, "abcdefghijklmnopqr", 18), 18);
    EXPECT_EQ(net_pkt_copy_in(packet.get(), 15, "0123456789ABC", 13), 9);
    EXPECT_EQ(text_of(packet.get()), "abcdefghijklmno0|12345678");
    char out[10] = "";
    EXPECT_EQ(net_pkt_copy_out(packet.get(), 14, out, 4), 4);
    EXPECT_STREQ(out, "o012");
    EXPECT_EQ(net_pkt_copy_out(packet.get(), 30, out, 4), 0);

    const net::Packet joined(make("abc"));
    net::append(joined.get(), make("def"));
    EXPECT_EQ(net_pkt_copy_chain(joined.get(), 2, packet.get(), 15, 3), 0);
    EXPECT_EQ(text_of(joined.get()), "ab0|12f");
    EXPECT_EQ(net_pkt_copy_chain(joined.get(), 0, packet.get(), 22, 3), -1);
}

TEST_F(Chains, TrimmingFreesEmptiedBuffers) {
    net_pkt* packet = make("abcdefghijklmnopqrstuvwxyz", 12);
    packet->tag = 7;
    EXPECT_EQ(text_of(packet), "abcd|efghijklmnopqrst|uvwxyz");
    EXPECT_EQ(net_pkt_trim_tail(packet, 27), -1);
    EXPECT_EQ(net_pkt_trim_head(packet, 27), nullptr);
    char out[8] = "";
    EXPECT_EQ(net_pkt_trim_tail(packet, 7, out), 0);
    EXPECT_STREQ(out, "tuvwxyz");
    packet = net_pkt_trim_head(packet, 7, out);
    EXPECT_STREQ(out, "abcdefg");
    EXPECT_EQ(text_of(packet), "hijklmnopqrs");
    EXPECT_EQ(packet->tag, 7u);
    pk_free(net_pkt_trim_head(packet, 12));
}

TEST_F(Chains, HeadersComeTogetherAndInFront) {
    net_pkt* packet = make("abcdefghijklmnopqrst", 14);
    packet->tag = 7;
    packet->foreign_host = 9;
    EXPECT_EQ(net_pkt_pullup(&packet, 6, kKeepHosts), 0);
    EXPECT_EQ(text_of(packet), "abcdef|ghijklmnopqr|st");
    EXPECT_EQ(std::pair(packet->tag, packet->foreign_host), std::pair(0u, 9u));

    packet = net::prepend(packet, 2);
    net_pkt_copy_in(packet, 0, "12", 2);
    bool enough = false;
    EXPECT_EQ(net_pkt_headroom(packet, 6, &enough), 6);
    EXPECT_TRUE(enough);
    EXPECT_EQ(net_pkt_place(packet, 3, "xyz", 3, true), 0);
    EXPECT_EQ(text_of(packet), "xyz12|abcdef|ghijklmnopqr|st");
    EXPECT_EQ(net::flatten(packet), nullptr);

    packet = make("abc");
    EXPECT_EQ(net_pkt_pullup(&packet, 4), -1);
    pk_free(packet);
}

TEST_F(Chains, TheChecksumDoesNotDependOnWhereAChainIsCut) {
    // The example of RFC 1071, four times.
    std::string text;
    for (int i = 0; i < 4; ++i) text.append("\x00\x01\xF2\x03\xF4\xF5\xF6\xF7", 8);
    for (std::uint32_t headroom = 0; headroom < 16; ++headroom) {
        const net::Packet packet(make(text, headroom));
        EXPECT_EQ(net::Checksum().add(packet.get(), 24).sum(), 0xDDF2) << headroom;
        EXPECT_EQ(net::Checksum().add(packet.get()).sum(), 0x77CB) << headroom;
    }
}

TEST(Port, Locks) {
    testing_kernel::run([] {
        EXPECT_EQ(net_resource_lock(4, net::kForever), -1);
        net::create_locks();
        EXPECT_EQ(net_resource_lock(14, net::kForever), -1);
        EXPECT_EQ(net_resource_unlock(14), 14);
        testing_kernel::spawn("holder", 50, [] {
            const net::Locked lock;
            testing_kernel::sleep_ms(100);
        });
        EXPECT_FALSE(net::holds_lock(4));
        EXPECT_EQ(net_resource_lock(4, 0), -2);
        EXPECT_EQ(net_resource_lock(4, net::ticks_of_ms(50)), -2);
        EXPECT_EQ(net_resource_lock(4, net::ticks_of_ms(100)), 0);
        EXPECT_TRUE(net::holds_lock(4));
    });
}

TEST(Port, TheShortestWaitLetsTimePass) {
    testing_kernel::run([] {
        net_sig* signal = net_sig_alloc();
        const std::uint32_t before = net_cticks();
        EXPECT_EQ(net_sig_wait(signal, 1), net::kTimedOut);
        EXPECT_NE(net_cticks(), before);
    });
}

}  // namespace

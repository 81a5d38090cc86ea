/*
 * Checks that reading and writing CoAP messages agree, and how long AnswerMemory keeps answers and
 * how much heap it takes. Most cases turn hex into a byte vector, parse it and compare fields or
 * the status; the round trips write the message again through a buffer of room_for bytes. Two
 * tests damage valid messages and demand that what is still accepted can be handled further. The
 * memory test counts its heap use in a global through its own allocation functions.
 */
#include "platform/coap/coap.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "platform/bytes/testing.h"
#include "platform/coap/answers.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace coap_kit;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

// Gives a fresh writable copy, as parse changes the bytes while joining texts. The vector must
// outlive the message, which points into it.
std::vector<std::uint8_t> bytes_of(std::string_view hex) {
    const std::string bytes = from_hex(hex);
    return {bytes.begin(), bytes.end()};
}

// A length of 0 becomes the empty string, so "" stands for a refusal. This also tests that
// room_for is large enough.
std::string written(const Message& message) {
    std::vector<std::uint8_t> buffer(room_for(message));
    return {buffer.begin(), buffer.begin() + serialise(message, buffer)};
}

// Here 0d 01 is a further piece of the same option: distance 0 and a length of 13 + 1 = 14.
constexpr char kAllOptions[] =
    "52 02 1234 abcd 62 0102 22 7264 01 35 31 33 01 30 11 28 33 613d31 "
    "0d 01 6c6f6e673d313233343536373839 22 2d16 31 71 31 1d 40 ff 6869";

TEST(CoapKit, ReadsAndWritesEveryOption) {
    std::vector<std::uint8_t> bytes = bytes_of(kAllOptions);
    Message message;
    ASSERT_EQ(0, parse(bytes, &message).code);
    // The plus turns the small integer fields into int.
    EXPECT_EQ(std::tuple(kNonConfirmable, 2, 0x1234),
              std::tuple(message.type, +message.code, +message.id));
    EXPECT_EQ("rd/5", message.location_path);
    EXPECT_EQ("3/0", message.uri_path);
    EXPECT_EQ("a=1&long=123456789", message.uri_query);
    EXPECT_EQ("q", message.location_query);
    EXPECT_EQ(258u, message.observe);
    EXPECT_EQ(40, message.content_format);
    EXPECT_EQ(11542, message.accept);
    EXPECT_EQ((Block{1, true, 512}), message.block2);
    EXPECT_EQ((Block{0, false, 16}), message.block1);

    EXPECT_EQ(
        "60450001"
        "43abcdef"
        "2107",
        to_hex(written({.type = kAcknowledgement,
                        .code = kContent,
                        .id = 1,
                        .etag = 0xABCDEF,
                        .observe = 7})));

    // Empty pieces vanish on writing, so this path must give the same bytes as "3/0".
    message.uri_path = "/3//0/";
    EXPECT_EQ(to_hex(from_hex(kAllOptions)), to_hex(written(message)));
}

TEST(CoapKit, RefusesWhatItCannotRead) {
    // Distances add up: d1 16 is option 13 + 22 = 35, a proxy's. After option 4, e0 0100 is 4 +
    // 269 + 256 = 529, odd and so refused, while e0 0101 is 530 and ignored.
    const std::pair<const char*, int> kCases[] = {
        {"40 01 12", kBadRequest},
        {"80 01 1234", kBadRequest},
        {"49 01 1234 010203040506070809", kBadRequest},
        {"42 01 1234 01", kBadRequest},
        {"40 00 1234 00", kBadRequest},
        {"40 01 1234 bd ff", kBadRequest},
        {"40 01 1234 f0", kBadRequest},
        {"40 01 1234 e0 ffff", kBadRequest},
        {"40 01 1234 ff", kBadRequest},
        {"40 01 1234 c3 010203", kBadRequest},
        {"40 01 1234 d1 0a 07", kBadRequest},  // a block of 2048 bytes
        {"40 01 1234 90", kBadOption},
        {"40 01 1234 d1 16 61", kNoProxy},
        {"40 01 1234 31 68 11 00 e0 0100", kBadOption},
        {"40 01 1234 31 68 11 00 e0 0101", 0},  // a host, an entity tag, an elective one
    };
    for (const auto& [hex, code] : kCases) {
        std::vector<std::uint8_t> bytes = bytes_of(hex);
        Message message;
        EXPECT_EQ(code, parse(bytes, &message).code) << hex;
    }
}

TEST(CoapKit, WritesNothingThatDoesNotFit) {
    // One byte above the longest piece; the buffer itself would have room for it.
    const std::string piece(256, 'p');
    EXPECT_EQ("", written({.code = kGet, .uri_path = piece}));
    // One byte short: four of header, one of option head and two of text make seven.
    std::uint8_t buffer[6];
    EXPECT_EQ(0u, serialise({.code = kGet, .uri_path = "rd"}, buffer));
}

TEST(CoapKit, WhatSurvivesDamageCanBeWrittenAgain) {
    // The fixed seed makes each run damage the same bytes.
    std::minstd_rand random(1);
    for (int round = 0; round < 5000; ++round) {
        std::vector<std::uint8_t> bytes = bytes_of(kAllOptions);
        for (int hit = 0; hit < 2; ++hit) bytes[random() % bytes.size()] = random();
        // Cuts off up to seven bytes, so options and payload also end early.
        bytes = {bytes.begin(), bytes.end() - random() % 8};
        Message message;
        if (parse(bytes, &message).code == 0) {
            ASSERT_NE("", written(message));
        }
    }
}

std::size_t g_used;  // by what follows

void* allocate(std::size_t size) {
    // The size is kept in front of the memory handed out, because give_back gets only the pointer
    // and must know how much to subtract.
    auto* const block = static_cast<std::size_t*>(std::malloc(sizeof size + size));
    g_used += * block = size;
    return block + 1;
}
void give_back(void* memory) {
    auto* const block = static_cast<std::size_t*>(memory) - 1;
    g_used -= *block;
    std::free(block);
}

TEST(CoapKit, AnAnswerStaysKnownBehindOthersOfOtherKinds) {
    const auto mark = [](std::uint8_t code, int id) {
        return mark_of(
            std::vector{std::uint8_t{0x40}, code, std::uint8_t(id >> 8), std::uint8_t(id)});
    };
    const auto answer = bytes_of("60 44 1234 0102030405060708");
    {
        AnswerMemory<allocate, give_back> memory;
        // In each round 200 answers of one kind must outlast 10'000 of another.
        for (const auto& [order, other] : {std::pair(kPost, kPut), {kPut, kGet}, {kGet, kDelete}}) {
            for (int id = 0; id < 200; ++id) memory.keep(mark(order, id), answer, 0);
            for (int id = 0; id < 10'000; ++id) memory.keep(mark(other, id), answer, 0);
            for (int id = 0; id < 200; ++id) {
                const auto found = memory.find(mark(order, id), 246);
                ASSERT_TRUE(found && std::ranges::equal(*found, answer)) << id;
            }
        }
        // Kept at 0, an answer is found at 246 and gone at 247.
        EXPECT_FALSE(memory.find(mark(kGet, 0), 247));
        EXPECT_LE(g_used, 3 * 8192u);
        // Keeping one answer at 247 must also release room that the expired ones held.
        memory.keep(mark(kGet, 1), answer, 247);
        EXPECT_LE(g_used, 2 * 8192u + 100) << "the others are over";
    }
    // Outside the inner block, so that the destructor has returned everything.
    EXPECT_EQ(0u, g_used);
}

TEST(CoapKit, MutatedMessagesAreRefusedOrCanBeWrittenAgain) {
    using testing_bytes::from_hex;
    const std::vector samples = {
        from_hex("4402123401020304 b27264 1128 3465703d61 056c743d3630 ff3c2f333e"),
        from_hex("410116334a 60 5133 0130 0131 622d16 610b"),
        from_hex("614116334a 827264 0461626364 d1060e ff61")};
    const auto parse = [](std::string_view input) {
        std::vector<std::uint8_t> bytes(input.begin(), input.end());
        coap_kit::Message message, again;
        if (coap_kit::parse(bytes, &message).code != 0) return;
        std::vector<std::uint8_t> written(coap_kit::room_for(message));
        written.resize(coap_kit::serialise(message, written));
        // A piece of 256 bytes or more can be read but not written, so this is no failure.
        if (written.empty()) return;
        ASSERT_EQ(coap_kit::parse(written, &again).code, 0);
        // Only the payload is compared: ignored options and empty pieces are rightly missing from
        // the second message.
        EXPECT_TRUE(std::ranges::equal(again.payload, message.payload));
    };
    testing_mutate::run(samples, parse, 20'000);
}

}  // namespace

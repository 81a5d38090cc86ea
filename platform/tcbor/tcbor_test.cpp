/*
 * Checks the encoder and the decoder against bytes written in hexadecimal. The helper encode runs
 * some writing calls and gives their output or error as text, and decode lists the items of an
 * input the same way, so most expectations are plain strings. Limits, modes, tags and measuring
 * have tests of their own. The last test feeds mutated samples to the decoder and checks that it
 * comes to an end and that strings stay inside the input.
 */
#include "platform/tcbor/tcbor.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>
#include "platform/bytes/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace tcbor;
using Out = TCBOREncodeContext*;

std::string hex(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t byte : bytes) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

// The bytes in hexadecimal, or "!" and the error.
std::string encode(const std::function<void(Out)>& write, std::size_t capacity = 64) {
    // A capacity below the needed length makes the finish report kBufferTooSmall, which shows as
    // !1.
    std::vector<std::uint8_t> buffer(capacity);
    TCBOREncodeContext out;
    TCBOREncode_Init(&out, buffer.data(), buffer.size());
    write(&out);
    std::span<const std::uint8_t> result;
    const Error error = TCBOREncode_Finish(&out, &result);
    return error == kOk ? hex(result) : "!" + std::to_string(error);
}

// Signed integers stand bare, a container shows only its opening bracket and count, and the rest
// show the number of their type, so a wrong type fails the comparison too. A false is t20=20,
// because its argument is also 20.
std::string show(Type type, const Value& value) {
    switch (type) {
        case kInt64:
            return std::to_string(value.int64);
        case kArray:
            return "[" + std::to_string(value.count);
        case kMap:
            return "{" + std::to_string(value.count);
        case kBytes:
        case kText:
        case kPositiveBignum:
        case kNegativeBignum:
        case kDateText:
            return "t" + std::to_string(type) + "'" + hex(value.string.bytes());
        default:
            return "t" + std::to_string(type) + "=" + std::to_string(value.uint64);
    }
}

// Every item, with a dot for each level of nesting, then the error that ended the list.
std::string decode(const std::string& text, Mode mode = Mode::kNormal) {
    std::vector<std::uint8_t> bytes(text.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = std::stoi(text.substr(2 * i, 2), 0, 16);
    TCBORDecodeContext in;
    TCBORDecode_Init(&in, bytes.data(), bytes.size(), mode);
    std::string items;
    // The end of the input comes as an error too, so a list that was read completely closes with
    // !6.
    for (;;) {
        TCBORItem item;
        if (const Error error = TCBORDecode_GetNext(&in, &item)) {
            return items + "!" + std::to_string(error);
        }
        items += std::string(item.nesting_level, '.');
        if (item.label_type != kNone) items += show(item.label_type, item.label) + ":";
        items += show(item.type, item.value) + " ";
    }
}

TEST(Tcbor, IntegersTakeTheShortestFormAndComeBack) {
    // 23 is the last value that fits in the first byte and 24 the first that needs another.
    // INT64_MIN is the lowest value the decoder takes.
    const std::pair<std::int64_t, const char*> cases[] = {
        {0, "00"},
        {23, "17"},
        {24, "1818"},
        {255, "18ff"},
        {1000, "1903e8"},
        {65536, "1a00010000"},
        {1000000000000, "1b000000e8d4a51000"},
        {-1, "20"},
        {-100, "3863"},
        {-500, "3901f3"},
        {INT64_MIN, "3b7fffffffffffffff"},
    };
    for (const auto& [value, bytes] : cases) {
        EXPECT_EQ(encode([&](Out out) { TCBOREncode_AddInt64(out, {}, value); }), bytes);
        EXPECT_EQ(decode(bytes), std::to_string(value) + " !6");
    }
    EXPECT_EQ(encode([](Out out) {
                  TCBOREncode_AddUInt64(out, {}, 1, Width::kFourBytes);
                  TCBOREncode_AddUInt64(out, {}, 2, Width::kEightBytes);
              }),
              "1a000000011b0000000000000002");
}

void write_nested_map(Out out) {
    TCBOREncode_OpenMap(out);
    // The text label wins over the number, so no 9 appears in the output.
    TCBOREncode_AddInt64(out, {.text = "a", .number = 9}, 1);
    TCBOREncode_OpenArray(out, {.text = "b"});
    TCBOREncode_AddUInt64(out, {.tag = 1}, 2);
    TCBOREncode_AddText(out, {}, "IETF", 4);
    TCBOREncode_Close(out);
    TCBOREncode_OpenMap(out, {.number = 58}, true);
    TCBOREncode_AddBool(out, {.number = -1}, true);
    TCBOREncode_Close(out);
    TCBOREncode_AddBytes(out, {.number = 0}, "\1\2", 2);
    TCBOREncode_Close(out);
}
// a4 counts four pairs. 82 counts two elements, as the tag c1 before 02 is not one. After the
// label 18 3a, which is 58, the head 43 wraps the three bytes a1 20 f5.
constexpr std::string_view kNestedMap = "a4616101616282c1026449455446183a43a120f500420102";

TEST(Tcbor, ContainersGetTheirHeadsWhenTheyClose) {
    constexpr std::size_t kSize = kNestedMap.size() / 2;
    EXPECT_EQ(encode(write_nested_map, kSize), kNestedMap);
    // With 23 bytes everything but the outermost a4 fits, so only the last close fails.
    for (std::size_t capacity = 1; capacity < kSize; ++capacity) {
        EXPECT_EQ(encode(write_nested_map, capacity), "!1") << capacity;
    }

    TCBOREncodeContext measuring;
    // The capacity limits a measuring encoder too, so it gets the largest value.
    TCBOREncode_Init(&measuring, nullptr, UINT32_MAX);
    write_nested_map(&measuring);
    std::uint32_t length = 0;
    EXPECT_EQ(TCBOREncode_FinishGetSize(&measuring, &length), kOk);
    EXPECT_EQ(length, kSize);
}

TEST(Tcbor, TheEncoderKeepsItsFirstError) {
    const auto nest = [](int depth) {
        return [depth](Out out) {
            for (int i = 0; i < depth; ++i) TCBOREncode_OpenArray(out);
            for (int i = 0; i < depth; ++i) TCBOREncode_Close(out);
        };
    };
    const auto fill = [](int count) {
        return [count](Out out) {
            TCBOREncode_OpenArray(out);
            for (int i = 0; i < count; ++i) TCBOREncode_AddInt64(out, {}, 0);
            TCBOREncode_Close(out);
        };
    };
    // Nine arrays of one element around an empty one are the ten levels allowed.
    EXPECT_EQ(encode(nest(10)), "81818181818181818180");
    EXPECT_EQ(encode(nest(11)), "!2");
    // 65534 is fffe, behind the head byte 99. The output takes 65537 bytes, so 70000 keeps a full
    // buffer from getting in before kTooManyItems in the next case.
    EXPECT_EQ(encode(fill(65534), 70000).substr(0, 8), "99fffe00");
    EXPECT_EQ(encode(fill(65535), 70000), "!3");
    EXPECT_EQ(encode([](Out out) { TCBOREncode_Close(out); }), "!4");
    EXPECT_EQ(encode([](Out out) { TCBOREncode_AddBytes(out, {}, "", UINT32_MAX); }), "!7");
    EXPECT_EQ(encode([](Out out) { TCBOREncode_OpenArray(out); }), "!11");

    // With 32-bit pointers the range from this byte passes the end of the address space, so the
    // encoder starts out failed and refuses even one byte.
    std::uint8_t byte = 0;
    TCBOREncodeContext beyond_memory;
    TCBOREncode_Init(&beyond_memory, &byte, UINT32_MAX);
    EXPECT_EQ(TCBOREncode_AddInt64(&beyond_memory, {}, 1), kBufferTooSmall);
}

// The well-formed ones are examples of RFC 7049, Appendix A.
TEST(Tcbor, DecodesItemByItem) {
    // The length in 5b 00000001 00000001 is 2^32 + 1; cut to 32 bits it would be 1 and match the
    // single byte behind it. In c2 c3 41 00 two type-changing tags meet, so it fails although a
    // byte string follows.
    const std::pair<const char*, const char*> cases[] = {
        {"", "!6"},
        {"1bffffffffffffffff", "t3=18446744073709551615 !6"},
        {"c249010000000000000000", "t9'010000000000000000 !6"},
        {"c349010000000000000000", "t10'010000000000000000 !6"},
        {"f4f5f6f7f0f8ff", "t20=20 t21=21 t22=22 t23=23 t13=16 t13=255 !6"},
        {"f93c00", "t13=15360 !6"},
        {"c11a514b67b0", "t12=1363896240 !6"},
        {"c06132", "t11'32 !6"},
        {"d74401020304", "t6'01020304 !6"},
        {"8301820203820405", "[3 .1 .[2 ..2 ..3 .[2 ..4 ..5 !6"},
        {"a26161016162820203", "{2 .t7'61:1 .t7'62:[2 ..2 ..3 !6"},
        {"826161a161626163", "[2 .t7'61 .{1 ..t7'62:t7'63 !6"},
        {"a301a102030480050607", "{3 .1:{1 ..2:3 .4:[0 .5:6 7 !6"},
        {"a101a1020304", "{1 .1:{1 ..2:3 4 !6"},
        {"9f", "!5"},
        {"1c", "!5"},
        {"1a0001", "!6"},
        {"4501020304", "!6"},
        {"5b000000010000000100", "!6"},
        {"a101", "{1 !6"},
        {"9a00010000", "!3"},
        {"3bffffffffffffffff", "!9"},
        {"a18001", "{1 !10"},
        {"c11bffffffffffffffff", "!13"},
        {"f818", "!14"},
        {"c16132", "!15"},
        {"c2c34100", "!15"},
    };
    for (const auto& [bytes, items] : cases) EXPECT_EQ(decode(bytes), items) << bytes;
    // Ten arrays may be open around the 0; an eleventh finds no free level.
    EXPECT_TRUE(decode("8181818181818181818100").ends_with("..........0 !6"));
    EXPECT_TRUE(decode("818181818181818181818100").ends_with("!2"));
}

TEST(Tcbor, ModesChangeHowMapsAreRead) {
    // The first pair comes out before the second label, 2, is refused.
    EXPECT_EQ(decode("a26161010203", Mode::kTextLabelsOnly), "{2 .t7'61:1 !10");
    // Two pairs become four elements, and the 5 stands outside. Below, 8000 is 32768 pairs, which
    // would double to 65536.
    EXPECT_EQ(decode("a20102030405", Mode::kMapsAsArrays), "[4 .1 .2 .3 .4 5 !6");
    EXPECT_EQ(decode("b98000", Mode::kMapsAsArrays), "!3");
}

TEST(Tcbor, StackedTagsBecomeBits) {
    // Tags 55799, 62, 63 and 5 before a 1. They give bits 63, 62 and 5; tag 63 adds nothing, since
    // its bit stands for 55799.
    const std::uint8_t bytes[] = {0xd9, 0xd9, 0xf7, 0xd8, 62, 0xd8, 63, 0xc5, 0x01};
    TCBORDecodeContext in{};
    TCBORItem item;
    // A zeroed context has no magic, so its list is over before it starts.
    EXPECT_EQ(TCBORDecode_GetNext(&in, &item), kEndOfInput);
    TCBORDecode_Init(&in, bytes, sizeof bytes, Mode::kNormal);
    ASSERT_EQ(TCBORDecode_GetNext(&in, &item), kOk);
    EXPECT_EQ(item.tag_bits, 0xC000000000000020);
}

TEST(Tcbor, MutatedInputEndsAndItsStringsLieInsideIt) {
    using testing_bytes::from_hex;
    const std::vector samples = {
        from_hex("a3 01 1901 00 6161 82 43 010203 f5 20 c1 1a 514b67b0"),
        from_hex("84 c2 42 0102 c0 62 6869 fb 3ff199999999999a 81 81 a1 02 3b 7fffffffffffffff")};
    const auto parse = [](std::string_view input) {
        for (const auto mode : {tcbor::Mode::kNormal, tcbor::Mode::kMapsAsArrays}) {
            TCBORDecodeContext in;
            TCBORDecode_Init(&in, input.data(), input.size(), mode);
            std::size_t items = 0;
            for (TCBORItem item; TCBORDecode_GetNext(&in, &item) == tcbor::kOk;) {
                // An item uses up at least one byte, so more items than bytes would mean that the
                // decoder no longer moves on.
                ASSERT_LE(++items, input.size());
                // The types from kBytes to kDateText are those whose value is a string; for the
                // others the union holds a number.
                if (item.type < tcbor::kBytes || item.type > tcbor::kDateText) continue;
                const auto* begin = reinterpret_cast<const char*>(item.value.string.data);
                ASSERT_GE(begin, input.data());
                // The start is checked first, so the difference cannot be negative, and the length
                // is compared with the room left instead of forming a pointer past the end.
                ASSERT_LE(item.value.string.length, input.size() - (begin - input.data()));
            }
        }
    };
    testing_mutate::run(samples, parse, 20'000);
}

}  // namespace

/*
 * Parses datagrams given as hex digits, writes the records again and compares the digits, so that
 * reading and writing check each other. Message ties a record to a scope: a constructor fills it
 * and the destructor releases it. The tests run their bodies in run(), which compares the heap's
 * use before and after, so what a body allocates must be gone when it ends. The last two tests
 * damage good datagrams and ask that each is refused or can be written and read again.
 */
#include "dataservices/iot_app/coap/message.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "platform/bytes/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace coap;
using testing_bytes::from_hex;
using testing_bytes::to_hex;

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        const std::uint32_t before = heap::record().used;
        body();
        EXPECT_EQ(heap::record().used, before);
    });
}

// The default one is a confirmable GET without a token, so its digits start with 40011234.
struct Message : coap_message {
    Message() { coap_message_init(this, kConfirmable, kGet, 0x1234); }
    // The datagram is gone when this returns.
    explicit Message(const std::string& digits) : coap_message{} {
        const std::string bytes = from_hex(digits);
        // Has just the datagram's bytes, so that a memory checker can notice a read beyond them.
        const std::vector<char> exact(bytes.begin(), bytes.end());
        result = coap_message_parse(this, exact.data(), exact.size());
    }
    // Also right after a refused parse, as the record then owns nothing.
    ~Message() { coap_message_release(this); }

    // The buffer gets the estimated size and is then cut to the bytes written. If serialising
    // answers 0, the digits are empty.
    std::string digits() {
        std::vector<std::uint8_t> bytes(coap_message_size_estimate(this));
        bytes.resize(coap_message_serialize(this, bytes.data(), bytes.size()));
        return to_hex(std::string(bytes.begin(), bytes.end()));
    }

    int result = 0;
};

std::string path_of(const coap_option_node* list) {
    // The Ptr lives until the end of the statement, by which time the string has its own copy.
    return heap::Ptr<char>(coap_path_text(list)).get();
}

TEST(Message, RealOnesAreReadAndWrittenAgain) {
    const char* const datagrams[] = {
        // RFC 7252, appendix A
        "40017d34 bb74656d7065726174757265",
        "60457d34 ff32322e332043",
        "41017d3520 bb74656d7065726174757265",
        "61457d3520 ff32322e332043",
        // RFC 7641, appendix A
        "410116334a 60 5b74656d7065726174757265",
        "614516334a 6109 810f ff31382e352043656c",
        "51457b504a 6110 810f ff31392e322043656c",
        // RFC 7959, section 3: the blocks 2:0/1/128, 2:1/0/128 and 1:0/1/128, and its answer
        "604504d2 d10a0b ff61",
        "400104d3 b6737461747573 c113",
        "400304d2 b76f7074696f6e73 d1030b ff61",
        "605f04d2 d10e0b",
        // libcoap's client and server: a separate response, an observation, blocks of 256
        "4101b09001b56173796e634131",
        "6000b090",
        "4145737601ff646f6e65",
        "4101a98301605474696d65",
        "41450efa0161038101ff4465632032362031363a33373a3532",
        "4101a9840161015474696d65",
        "4701409e02000000000002bc6578616d706c655f64617461c114",
        "6745409e020000000000024101d1061c5205dcff61",
    };
    run([&] {
        for (const char* digits : datagrams) {
            Message message(digits);
            EXPECT_EQ(message.result, 0) << digits;
            // Going through from_hex and back drops the spaces between the options.
            EXPECT_EQ(message.digits(), to_hex(from_hex(digits)));
        }
    });
}

TEST(Message, ARealBlockWithOption292SetsNoOtherField) {
    run([] {
        Message put("470332c402000000000003bc6578616d706c655f64617461d1031dd21405dcd4dbe3f45763ff" +
                    to_hex(std::string(512, 'a')));
        ASSERT_EQ(put.result, 0);
        EXPECT_EQ(path_of(put.uri_path), "/example_data");
        // The option's value is 1d: number 1, the more bit, and 5 for a size of 2^(5+4) = 512. The
        // offset is 1 times 512.
        EXPECT_EQ(
            std::tuple(put.block1.number, put.block1.more, put.block1.size, put.block1.offset),
            std::tuple(1u, 1, 512, 512u));
        EXPECT_EQ(put.size1, 1500u);
        EXPECT_EQ(put.payload_length, 512);
        // Byte 1 has bit 3 for option 11, byte 2 option 19 (the token's bit), byte 3 option 27 and
        // byte 7 bit 4 for option 60. Option 292 would need byte 36 of a field that has eight.
        EXPECT_EQ(to_hex({reinterpret_cast<char*>(put.present), 8}), "0008080800000010");
        EXPECT_EQ(to_hex({reinterpret_cast<char*>(&put.etag), 9}), std::string(18, '0'));
    });
}

// The setters run out of order, while the options must come out by rising number.
TEST(Message, EveryOptionHasItsPlaceOnTheWire) {
    run([] {
        Message message;
        coap_set_size1(&message, 0x10000);
        coap_set_size2(&message, 0x1000000);
        coap_set_block1(&message, 3, true, 1024);
        coap_set_block2(&message, 0, false, 16);
        coap_set_location_query(&message, "??a&b");
        for (const int format : {0, 11542, 42}) coap_set_accept(&message, format);
        coap_set_uri_query(&message, "?ep=x&lt=200");
        coap_set_max_age(&message, 256);
        coap_set_content_format(&message, 40);
        coap_set_uri_path(&message, "/old");
        coap_set_uri_path(&message, "/a//b/");
        coap_set_location_path(&message, "/3/0");
        coap_set_observe(&message, 0x1000001);
        coap_set_if_none_match(&message);
        coap_set_etag(&message, "e", 1);
        coap_set_uri_host(&message, "h");
        coap_set_if_match(&message, "m", 1);
        coap_set_token(&message, "123456789", 9);
        // The limits show here: the token lost its ninth byte, 1101 is Observe cut to 24 bits, the
        // third Accept is missing, and "/old" was replaced. Zero values take no bytes, as in 20
        // for Accept 0 and 30 for Block2. 3e is block 3 with more to come and size 1024.
        const std::string digits = to_hex(from_hex(
            "48011234 3132333435363738 116d 2168 1165 10 1101 2133 0130 3161 00 0162 1128 220100 "
            "1465703d78 066c743d323030 20 022d16 3161 0162 30 413e 1401000000 d313010000"));
        EXPECT_EQ(message.digits(), digits);

        Message again(digits);
        EXPECT_EQ(again.digits(), digits);
        EXPECT_EQ(again.location_query.view(), "a&b");
        EXPECT_EQ(again.block1.offset, 3072u);
        const char* value = nullptr;
        EXPECT_EQ(coap_get_query_variable(&again, "l", &value), 0);
        ASSERT_EQ(coap_get_query_variable(&again, "lt", &value), 3);
        EXPECT_EQ(std::string_view(value, 3), "200");

        const std::string far(300, 'p');
        Message proxied;
        coap_set_size1(&proxied, 1);
        coap_set_proxy_uri(&proxied, far);
        // Both extended forms: delta 13 + 0x16 = 35 and length 269 + 0x1f = 300, then delta 13 +
        // 12 = 25, which leads to option 60.
        EXPECT_EQ(proxied.digits(), "40011234de16001f" + to_hex(far) + "d10c01");
    });
}

TEST(Message, ARefusedSetterChangesNothing) {
    run([] {
        Message message;
        coap_set_uri_path(&message, "a");
        // The first segment is good and the second one character too long, so the list "a" must
        // survive a text that is only partly valid.
        EXPECT_EQ(coap_set_uri_path(&message, "b/" + std::string(256, 'c')), 0);
        EXPECT_EQ(coap_set_block1(&message, 0, false, 15), 0);
        EXPECT_EQ(coap_set_block1(&message, 0, false, 2048), 0);
        // One more than the largest number of 20 bits.
        EXPECT_EQ(coap_set_block2(&message, 0x100000, false, 16), 0);
        EXPECT_EQ(message.digits(), "40011234b161");
    });
}

// Odd option numbers are critical and even ones elective in CoAP. So 2049, or a segment of 256
// bytes in option 11, refuses the message, while 2048, or the same segment in option 8, is just
// dropped.
TEST(Message, BadOnesGetTheirCodeAndOddOnesAreRead) {
    // The length byte f3 stands for 13 + 243 = 256, and 512 digits are 256 bytes: one more than a
    // node can hold.
    const std::string long_segment = "f3" + std::string(512, '6');
    const struct {
        std::string digits;
        int result;
        const char* again;
    } cases[] = {
        {"80011234", kBadRequest, nullptr},
        {"42011234 01", kBadRequest, nullptr},
        {"40011234 bdff", kBadRequest, nullptr},
        {"40011234 d0", kBadRequest, nullptr},
        {"40011234 b161 bf", kBadRequest, nullptr},
        {"40011234 e006f4", kBadOption, nullptr},  // 2049
        {"40011234 bd" + long_segment, kBadOption, nullptr},
        {"40011234 d50a0000000001", kBadOption, nullptr},
        {"40011234 d11661", kNoProxy, nullptr},
        {"40011234 e006f3", 0, "40011234"},  // 2048
        {"40011234 8d" + long_segment, 0, "40011234"},
        {"40011234 c50000000001", 0, "40011234"},
        {"4f011234 0102030405060708 b161", 0, "480112340102030405060708b161"},
        {"40011234 f061", 0, "40011234ff61"},
        {"40011234 ff", 0, "40011234"},
    };
    run([&] {
        for (const auto& [digits, result, again] : cases) {
            Message message(digits);
            EXPECT_EQ(message.result, result) << digits;
            // The id is kept on refusal too, as the error response needs it.
            EXPECT_EQ(message.id, 0x1234);
            EXPECT_TRUE(again == nullptr || message.digits() == again) << digits;
        }
    });
}

TEST(Message, NoDamageLeadsOutOfTheDatagram) {
    run([] {
        // The fixed seed gives the same damage in each run.
        std::mt19937 random(1);
        for (int turn = 0; turn < 5000; ++turn) {
            std::string bytes =
                from_hex("42011234 0102 3168 5133 3161 0162 4178 5161 00 0162 ff61");
            for (int i = 0; i < 2; ++i) bytes[random() % bytes.size()] = random();
            // At least the four bytes of the header stay; the rest may be cut anywhere or not at
            // all.
            Message message(to_hex(bytes.substr(0, 4 + random() % bytes.size())));
            EXPECT_TRUE(message.result != 0 || Message(message.digits()).result == 0);
        }
    });
}

TEST(Message, MutatedOnesAreRefusedOrCanBeWrittenAgain) {
    run([] {
        // Between them the samples carry each option that the record has a field for, and a token
        // and a payload.
        const std::vector samples = {
            from_hex("4402123401020304 b27264 1128 3465703d61 056c743d3630 ff3c2f333e"),
            from_hex("6745409e020000000000024101d1061c5205dcff61"),
            from_hex(
                "40011234 1101 2161 1102 10 1109 121633 1161 6128 3128 3171 710b 8175 d10c10")};
        testing_mutate::run(samples, [](std::string_view input) {
            Message message(to_hex(input));
            if (message.result != 0) return;
            const std::string written = message.digits();
            // Without any bytes written there is nothing to read again.
            if (!written.empty()) {
                EXPECT_EQ(Message(written).result, 0);
            }
        });
    });
}

}  // namespace

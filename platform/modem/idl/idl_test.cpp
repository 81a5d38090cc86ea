#include "platform/modem/idl/idl.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "platform/modem/idl/at_parser.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/rtc.h"
#include "platform/modem/idl/service.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// One of everything that an element can hold.
// clang-format off
PCX_GROUP(one_cell,
    u16(id),
    i16(power))
PCX_GROUP(frequency,
    u16(number),
    list(cells, one_cell, 2),
    text(name, 3),
    reserved(4))
PCX_MESSAGE(all_kinds,
    required(0x01, u8(small)),
    optional(0x10, f64(exact)),
    optional(0x11, bytes(data, 300)),
    optional(0x12, list(frequencies, frequency, 3)),
    optional(0x13, list(names, pcx_text<5>, 2)),
    optional(0x14, array(address, std::uint8_t, 4)),
    optional(0x15, list(numbers, std::uint32_t, 300)),
    optional(0x16, text(text, 5)))
PCX_GROUP(data_piece,
    u32(length),
    counted(data, length, 4))
PCX_MESSAGE(piece_resp,
    result(),
    required(0x01, group(piece, data_piece)))
// clang-format on

static_assert(offsetof(all_kinds, exact) == 8 && offsetof(all_kinds, data_count) == 20);
static_assert(sizeof(frequency) == 2 + 2 + 4 + 8 + 4 + 4);

constexpr pcx_idl::Message kMessages[] = {
    pcx_idl::request<1, all_kinds>(),
    pcx_idl::response<1, piece_resp>(),
};
PCX_SERVICE(kTestService, test_service_object, 99, 1, 0, 6, kMessages)

template <class Structure>
Bytes encoded(pcx_service_object service, std::uint32_t kind, std::uint32_t id,
              const Structure& structure) {
    Bytes bytes(pcx_idl_message_most(service, kind, id));
    std::uint32_t length = 0;
    EXPECT_EQ(kPcxOk, pcx_idl_message_encode(service, kind, id, &structure, sizeof structure,
                                             bytes.data(), bytes.size(), &length));
    bytes.resize(length);
    return bytes;
}

template <class Structure>
std::int32_t decode(pcx_service_object service, std::uint32_t kind, std::uint32_t id,
                    const Bytes& bytes, Structure& structure) {
    return pcx_idl_message_decode(service, kind, id, bytes.data(), bytes.size(), &structure,
                                  sizeof structure);
}

const pcx_service_object kService = test_service_object(1, 0, 6);
const pcx_service_object kDms = pcx_dms_get_service_object(1, 70, 6);

TEST(Idl, EnterPsmOnTheWire) {
    dms_enter_psm_req request{};
    request.duration_s_present = 1;
    request.duration_s = 600;
    request.ready_present = 1;
    request.ready = 1;
    EXPECT_EQ((Bytes{0x10, 4, 0, 0x58, 2, 0, 0, 0x11, 1, 0, 1}),
              encoded(kDms, kPcxRequest, 97, request));
}

TEST(Idl, SoftwareVersionsFromTheWire) {
    const Bytes wire{0x02, 8, 0, 0,   0,   0, 0, 0, 0, 0,   0,     // result
                     0x01, 2, 0, 'a', 'b',                         // first text
                     0x77, 1, 0, 9,                                // not known
                     0x11, 8, 0, 1,   9,   0, 0, 0, 2, 'm', '1'};  // images
    dms_software_versions_resp response;
    ASSERT_EQ(kPcxOk, decode(kDms, kPcxResponse, 81, wire, response));
    EXPECT_STREQ("ab", response.first);
    EXPECT_EQ(0, response.second_present);
    ASSERT_EQ(1, response.images_present);
    ASSERT_EQ(1u, response.images_count);
    EXPECT_EQ(9u, response.images[0].type);
    EXPECT_STREQ("m1", response.images[0].version);
}

TEST(Idl, EveryKindOfElement) {
    all_kinds all{};
    all.small = 7;
    all.exact_present = 1;
    all.exact = 1.0;
    all.data_present = 1;
    all.data_count = 2;
    all.data[0] = 0xD0;
    all.data[1] = 0xD1;
    all.frequencies_present = 1;
    all.frequencies_count = 2;
    all.frequencies[0].number = 0x0102;
    all.frequencies[0].cells_count = 1;
    all.frequencies[0].cells[0] = {0x0304, -2};
    std::strcpy(all.frequencies[0].name, "abc");
    all.names_present = 1;
    all.names_count = 2;
    std::strcpy(all.names[1], "n");
    all.address_present = 1;
    std::memcpy(all.address, "\x0A\x00\x00\x01", 4);
    all.numbers_present = 1;
    all.numbers_count = 1;
    all.numbers[0] = 5;
    all.text_present = 1;
    std::strcpy(all.text, "hello");

    const Bytes wire{0x01, 1,   0,   7,                                        //
                     0x10, 8,   0,   0,    0,    0,   0,   0,  0, 0xF0, 0x3F,  //
                     0x11, 2,   0,   0xD0, 0xD1,                               //
                     0x12, 16,  0,   2,    2,    1,   1,   4,  3, 0xFE, 0xFF,
                     3,    'a', 'b', 'c',  0,    0,   0,   0,      //
                     0x13, 4,   0,   2,    0,    1,   'n',         //
                     0x14, 4,   0,   10,   0,    0,   1,           //
                     0x15, 6,   0,   1,    0,    5,   0,   0,  0,  //
                     0x16, 5,   0,   'h',  'e',  'l', 'l', 'o'};
    EXPECT_EQ(wire, encoded(kService, kPcxRequest, 1, all));

    all_kinds back;
    ASSERT_EQ(kPcxOk, decode(kService, kPcxRequest, 1, wire, back));
    EXPECT_EQ(wire, encoded(kService, kPcxRequest, 1, back));
    EXPECT_EQ(-2, back.frequencies[0].cells[0].power);
}

TEST(Idl, BytesCountedByAnEarlierField) {
    piece_resp response{};
    response.piece.length = 3;
    std::memcpy(response.piece.data, "xyz", 3);
    const Bytes wire{2, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 7, 0, 3, 0, 0, 0, 'x', 'y', 'z'};
    EXPECT_EQ(wire, encoded(kService, kPcxResponse, 1, response));
    EXPECT_EQ(kPcxOk, decode(kService, kPcxResponse, 1, wire, response));
    EXPECT_EQ(0, std::memcmp(response.piece.data, "xyz", 4));
}

TEST(Idl, FailureLeavesOutWhatIsRequired) {
    piece_resp response{};
    response.result = 1;
    response.error = kPcxErrorNotSupported;
    const Bytes wire{2, 8, 0, 1, 0, 0, 0, 94, 0, 0, 0};
    EXPECT_EQ(wire, encoded(kService, kPcxResponse, 1, response));
    EXPECT_EQ(kPcxOk, decode(kService, kPcxResponse, 1, wire, response));
    EXPECT_EQ(94u, response.error);
}

TEST(Idl, RefusesWhatDoesNotFit) {
    const struct {
        const char* why;
        Bytes wire;
    } kCases[] = {
        {"required element missing", {0x16, 1, 0, 'x'}},
        {"element cut short", {0x01, 1, 0}},
        {"length cut short", {0x01, 1}},
        {"number too long", {0x01, 2, 0, 7, 7}},
        {"number too short", {0x01, 0, 0}},
        {"element twice", {0x01, 1, 0, 7, 0x01, 1, 0, 7}},
        {"text too long", {0x01, 1, 0, 7, 0x16, 6, 0, '1', '2', '3', '4', '5', '6'}},
        {"count beyond the list", {0x01, 1, 0, 7, 0x13, 4, 0, 3, 0, 0, 0}},
        {"count beyond the element", {0x01, 1, 0, 7, 0x13, 2, 0, 2, 0}},
        {"inner count beyond its list",
         {0x01, 1, 0, 7, 0x12, 16, 0, 1, 2, 1, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
        {"bytes behind the list", {0x01, 1, 0, 7, 0x13, 2, 0, 0, 0}},
    };
    for (const auto& c : kCases) {
        all_kinds all;
        EXPECT_EQ(kPcxNotCoded, decode(kService, kPcxRequest, 1, c.wire, all)) << c.why;
    }
}

TEST(Idl, RefusesToSendWhatDoesNotFit) {
    all_kinds all{};
    Bytes buffer(4000);
    std::uint32_t length = 0;
    const auto encode = [&](std::uint32_t size, std::uint32_t room) {
        return pcx_idl_message_encode(kService, kPcxRequest, 1, &all, size, buffer.data(), room,
                                      &length);
    };
    EXPECT_EQ(kPcxBadArgument, encode(sizeof all - 1, buffer.size()));
    EXPECT_EQ(kPcxNotCoded, encode(sizeof all, 3));
    EXPECT_EQ(kPcxOk, encode(sizeof all, 4));

    all.text_present = 1;
    std::memset(all.text, 'x', sizeof all.text);
    EXPECT_EQ(kPcxNotCoded, encode(sizeof all, buffer.size()));
    all.text_present = 0;
    all.names_present = 1;
    all.names_count = 3;
    EXPECT_EQ(kPcxNotCoded, encode(sizeof all, buffer.size()));
}

TEST(Idl, GetterKnowsItsVersionOnly) {
    EXPECT_EQ(nullptr, pcx_dms_get_service_object(1, 69, 6));
    ASSERT_NE(nullptr, kDms);
    std::uint32_t size = 0;
    EXPECT_EQ(kPcxOk, pcx_idl_get_message_c_struct_len(kDms, kPcxResponse, 96, &size));
    EXPECT_EQ(56u, size);
    EXPECT_EQ(kPcxBadArgument, pcx_idl_get_message_c_struct_len(kDms, kPcxIndication, 96, &size));
}

TEST(Idl, HeaderCountsWhatFollows) {
    const struct {
        Bytes wire;
        bool good;
    } kCases[] = {
        {{2, 1, 2, 3, 4, 1, 0, 9}, true},  {{2, 1, 2, 3, 4, 2, 0, 9}, false},
        {{2, 1, 2, 3, 4, 0, 0, 9}, false}, {{3, 1, 2, 3, 4, 1, 0, 9}, false},
        {{2, 1, 2, 3, 4, 0}, false},
    };
    for (const auto& c : kCases) {
        ByteReader in{std::span<const std::uint8_t>(c.wire)};
        pcx_header header;
        EXPECT_EQ(c.good, header.read(in));
        EXPECT_EQ(0x0201, header.transaction);
        EXPECT_EQ(0x0403, header.message);
    }
}

// ---- The services that the firmware offers

TEST(OfferedServices, AtParserCommand) {
    const auto service = pcx_at_parser_get_service_object(1, 1, 6);
    at_parser_command_req request{};
    request.command = -2;
    request.param = -1;
    request.param2 = 0x0102;
    request.size = 3;
    request.text[0] = 'a';
    request.array1_count = 2;
    request.array1[1] = 9;
    EXPECT_EQ((Bytes{0x01, 4,    0, 0xFE, 0xFF, 0xFF, 0xFF, 0x02, 1,   0,    0xFF, 0x03, 2, 0,    2,
                     1,    0x04, 2, 0,    0,    0,    0x05, 2,    0,   0,    0,    0x06, 2, 0,    0,
                     0,    0x07, 2, 0,    0,    0,    0x08, 4,    0,   3,    0,    0,    0, 0x09, 4,
                     0,    0,    0, 0,    0,    0x0A, 1,    0,    'a', 0x0B, 2,    0,    0, 9}),
              encoded(service, kPcxRequest, 0x20, request));

    at_parser_command_resp response{};
    response.command = 7;
    response.data[0] = 5;
    Bytes expected{0x02, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x01, 4, 0, 7, 0, 0, 0, 0x03, 100, 0, 5};
    expected.resize(21 + 100);
    EXPECT_EQ(expected, encoded(service, kPcxResponse, 0x20, response));
}

TEST(OfferedServices, Alarm) {
    const auto service = pcx_rtc_get_service_object(1, 0, 6);
    EXPECT_EQ((Bytes{0x01, 4, 0, 60, 0, 0, 0}),
              encoded(service, kPcxRequest, 0x20, rtc_set_alarm_req{60}));
    EXPECT_EQ((Bytes{0x02, 8, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF}),
              encoded(service, kPcxResponse, 0x20, pcx_result_resp{0, 0xFFFFFFFF}));
    EXPECT_EQ((Bytes{0x01, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0}),
              encoded(service, kPcxIndication, 2, rtc_alarm_ind{{0, 0, 3}}));
}

}  // namespace

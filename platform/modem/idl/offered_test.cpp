// The services that the firmware offers, on the wire.
#include <gtest/gtest.h>

#include <vector>

#include "platform/modem/idl/at_parser.h"
#include "platform/modem/idl/rtc.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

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

#include <cmath>
#include <optional>
#include <vector>

#include "dataservices/iot_app/coap/message.h"
#include "dataservices/iot_app/lwm2m/support/support.h"
#include "dataservices/iot_app/lwm2m/values/json.h"
#include "dataservices/iot_app/lwm2m/values/testing.h"
#include "dataservices/iot_app/lwm2m/values/tlv.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace std::string_literals;
using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_values::run;
using testing_values::show;

lwm2m_uri path_of(std::string_view text) {
    lwm2m_uri path;
    EXPECT_NE(uri_from_text(text.data(), text.size(), &path), 0) << text;
    return path;
}

template <typename Value>
lwm2m_value made(void (*set)(Value, lwm2m_value*), std::type_identity_t<Value> value,
                 std::uint16_t id = 0) {
    lwm2m_value record{};
    record.id = id;
    set(value, &record);
    return record;
}
lwm2m_value text(const char* value, std::uint16_t id = 0) {
    return made(value_set_string, value, id);
}
lwm2m_value opaque(std::string_view digits, std::uint16_t id = 0) {
    const std::string bytes = from_hex(digits);
    lwm2m_value record = text("", id);
    value_set_opaque(bytes.data(), bytes.size(), &record);
    return record;
}

// These two free the records.
std::string serialized(std::vector<lwm2m_value> records, std::uint16_t format,
                       std::string_view target = "/1/0/0") {
    lwm2m_uri path = path_of(target);
    std::uint8_t* bytes;
    const int length = value_serialize(&path, records.size(), records.data(), &format, &bytes);
    const std::string payload(bytes, bytes + length);
    lwm2m_free(bytes);
    for (lwm2m_value& record : records) value_clear(&record);
    return format == LWM2M_CONTENT_TLV ? to_hex(payload) : payload;
}
template <typename Value>
std::optional<Value> read(int (*get)(const lwm2m_value*, Value*), lwm2m_value record) {
    Value value;
    const bool is_read = get(&record, &value) == 1;
    value_clear(&record);
    return is_read ? std::optional(value) : std::nullopt;
}

std::string parsed(const std::string& payload, std::uint16_t format, std::string_view target) {
    const lwm2m_uri path = path_of(target);
    lwm2m_value* records;
    const int count = value_parse(&path, payload.data(), payload.size(), format, &records);
    const std::string shown = show(count, records);
    value_array_free(count, records);
    return shown;
}

TEST(Values, AreReadFromTextsAndFromBytes) {
    run([] {
        EXPECT_EQ(read(value_get_int, opaque("fffe")), -2);
        EXPECT_EQ(read(value_get_int, opaque("8000000000000000")), INT64_MIN);
        EXPECT_EQ(read(value_get_int, text("-9223372036854775807")), -INT64_MAX);
        EXPECT_FALSE(read(value_get_int, opaque("010203")));
        for (const char* wrong : {"9223372036854775808", "+1", "1 ", "--1", ""}) {
            EXPECT_FALSE(read(value_get_int, text(wrong))) << wrong;
        }
        EXPECT_EQ(read(value_get_float, opaque("41ac0000")), 21.5);
        EXPECT_EQ(read(value_get_float, opaque("c004000000000000")), -2.5);
        EXPECT_EQ(read(value_get_float, text("-21.3")), -21.3);
        for (const std::string& wrong : {"1."s, "1e3"s, "1.2.3"s, "nan"s, std::string(310, '9')}) {
            EXPECT_FALSE(read(value_get_float, text(wrong.c_str()))) << wrong;
        }
        EXPECT_EQ(read(value_get_bool, text("TRUE")), true);
        EXPECT_EQ(read(value_get_bool, text("fa")), false);
        EXPECT_EQ(read(value_get_bool, opaque("31")), true);
        for (const char* wrong : {"yes", "t", "truer", ""}) {
            EXPECT_FALSE(read(value_get_bool, text(wrong))) << wrong;
        }
        EXPECT_EQ(read(value_get_objlink, text("3:1")), 0x30001u);
        for (const char* wrong : {"65535:65535", "70000:1", "3", "3:", "-1:0"}) {
            EXPECT_FALSE(read(value_get_objlink, text(wrong))) << wrong;
        }
    });
}

TEST(Values, OneResourceIsWrittenAsTextOrBytesAndSeveralAsTlv) {
    run([] {
        const std::pair<lwm2m_value, std::string> cases[] = {
            {opaque("010203"), "AQID"},
            {opaque(std::string(100, 'f')), std::string(66, '/') + "8="},
            {made(value_set_bool, true), "1"},
            {made(value_set_objlink, 0xFFFF0001), "65535:1"},
            {made(value_set_int, INT64_MIN), "-9223372036854775808"},
            {made(value_set_float, 1.05), "1.05"},
            {made(value_set_float, -0.5), "-0.5"},
            {made(value_set_float, 3.0), "3"},
            {made(value_set_float, std::nextafter(1.0, 0.0)), "0.9999999"},
            {made(value_set_float, 0x1p63), ""},
            {made(value_set_float, NAN), ""},
        };
        for (const auto& [record, expected] : cases) {
            EXPECT_EQ(serialized({record}, LWM2M_CONTENT_TEXT), expected);
        }
        EXPECT_EQ(serialized({opaque("6162")}, LWM2M_CONTENT_OPAQUE), "ab");
        EXPECT_EQ(serialized({made(value_set_int, 1)}, LWM2M_CONTENT_OPAQUE), "");
        EXPECT_EQ(serialized({text("a"), text("b", 1)}, LWM2M_CONTENT_TEXT), "c10061c10162");
        EXPECT_EQ(serialized({text("a")}, LWM2M_CONTENT_TEXT, "/1/0"), "c10061");

        EXPECT_EQ(parsed("ab", LWM2M_CONTENT_TEXT, "/1/0/7"), "7='ab'");
        EXPECT_EQ(parsed("ab", LWM2M_CONTENT_OPAQUE, "/1/0/7"), "7=0x6162");
        EXPECT_EQ(parsed("ab", LWM2M_CONTENT_TEXT, "/1/0"), "");
        EXPECT_EQ(parsed("{}", 11543, "/1/0/7"), "");
    });
}

TEST(Utils, TextsKeepToTheirBuffers) {
    char buffer[4] = "xxx";
    EXPECT_EQ(utils_formatInt(-5, buffer, 2), 2);
    EXPECT_STREQ(buffer, "-5x");
    EXPECT_EQ(utils_formatInt(-50, buffer, 2), 0);
    EXPECT_EQ(utils_formatFloat(buffer, 3, 1.25), 0);
    EXPECT_EQ(utils_formatIntTerminated(buffer, 4, 1000), -1);
    EXPECT_EQ(utils_copyString(buffer, 4, "four"), -1);
    EXPECT_EQ(utils_base64Encode("abc", 3, buffer, 4), 4u);
    utils_decimalText(buffer, 100);
    EXPECT_STREQ(buffer, "100");
    EXPECT_EQ(utils_bindingToFlags("UQT", 3), 21);
    EXPECT_EQ(utils_bindingToFlags("UX", 2), 0);
    EXPECT_TRUE(utils_checkAltPath("/a-1_~.%"));
    EXPECT_FALSE(utils_checkAltPath("/a/b"));
}

TEST(Tlv, AServersResourcesGoThereAndBack) {
    run([] {
        const std::string bytes = from_hex(serialized(
            {made(value_set_int, 101), made(value_set_int, 86400, 1), made(value_set_bool, true, 6),
             text("UQ", 7), made(value_set_objlink, ~0u, 10)},
            LWM2M_CONTENT_TLV));
        EXPECT_EQ(bytes, from_hex("c10065 c40100015180 c10601 c2075551 c40affffffff"));

        lwm2m_value* records;
        ASSERT_EQ(tlv_decode(bytes.data(), bytes.size(), &records), 5);
        EXPECT_EQ(show(5, records), "0=0x65 1=0x00015180 6=0x01 7=0x5551 10=0xffffffff");
        EXPECT_EQ(read(value_get_int, records[0]), 101);
        EXPECT_EQ(read(value_get_int, records[1]), 86400);
        EXPECT_EQ(read(value_get_bool, records[2]), true);
        EXPECT_EQ(read(value_get_objlink, records[4]), ~0u);
        value_clear(&records[3]);
        lwm2m_free(records);
    });
}

TEST(Tlv, NumbersAndHeadersAreAsShortAsTheyCanBe) {
    run([] {
        const std::pair<lwm2m_value, std::string> cases[] = {
            {made(value_set_int, 127), "c1007f"},
            {made(value_set_int, 128), "c2000080"},
            {made(value_set_int, -32768), "c2008000"},
            {made(value_set_int, 32768), "c40000008000"},
            {made(value_set_int, 2147483648), "c800080000000080000000"},
            {made(value_set_float, 0.1), "c4003dcccccd"},
            {made(value_set_float, 1e39), "c8000848078287f49c4a1d"},
            {text("1234567"), "c70031323334353637"},
            {opaque(std::string(600, '0'), 300), "f0012c012c" + std::string(600, '0')},
            {lwm2m_value{}, ""},
            {lwm2m_value{LWM2M_TYPE_MULTIPLE_RESOURCE, 0, {}, 0, 0, 0, 0, 0}, ""},
        };
        for (const auto& [record, expected] : cases) {
            EXPECT_EQ(serialized({record}, LWM2M_CONTENT_TLV), expected);
        }
        EXPECT_EQ(serialized({text("a", 2)}, LWM2M_CONTENT_TLV, "/1/0/0/2"), "410261");
        std::uint8_t header[5];
        ASSERT_EQ(tlv_write_header(header, false, LWM2M_TYPE_OPAQUE, 1, 65536), 5u);
        EXPECT_EQ(std::string(header, header + 5), from_hex("d801010000"));
    });
}

// The examples of OMA LwM2M 1.0: of the Device object, and two instances of Access Control.
TEST(Tlv, TheStandardsExamplesAreReadAndWrittenAgain) {
    const std::pair<const char*, const char*> cases[] = {
        {"c303312e30 8606410001410105 88070842000ed842011388 c10964 c40d5182428f c11055",
         "3=0x312e30 6[0=0x01 1=0x05] 7[0=0x0ed8 1=0x1388] 9=0x64 13=0x5182428f 16=0x55"},
        {"08000e c10001 c10100 8302417f07 c1037f 080212 c10003 c10100 8702417f0761013601 c1037f",
         "0(0=0x01 1=0x00 2[127=0x07] 3=0x7f) 2(0=0x03 1=0x00 2[127=0x07 310=0x01] 3=0x7f)"},
    };
    run([&] {
        for (const auto& [digits, shown] : cases) {
            const std::string bytes = from_hex(digits);
            lwm2m_value* records;
            const int count = tlv_decode(bytes.data(), bytes.size(), &records);
            EXPECT_EQ(show(count, records), shown);
            EXPECT_EQ(serialized({records, records + count}, LWM2M_CONTENT_TLV), to_hex(bytes));
            lwm2m_free(records);
        }
    });
}

TEST(Tlv, WhatIsCutShortEndsTheWalkAndABadContainerFailsIt) {
    const std::pair<const char*, const char*> cases[] = {
        {"c10001 c201ff", "0=0x01"},          {"c10001 c1", "0=0x01"},
        {"c000 d801ffffff", "0=0x"},          {"c10001 0001", ""},
        {"c10001 0700 8501 8302 410001", ""},
    };
    run([&] {
        for (const auto& [digits, shown] : cases) {
            EXPECT_EQ(parsed(from_hex(digits), LWM2M_CONTENT_TLV, "/1"), shown) << digits;
        }
    });
}

TEST(Uri, SegmentsOfARequest) {
    const struct {
        const char* alternate;
        std::vector<std::string> segments;
        std::optional<lwm2m_uri> path;
    } cases[] = {
        {nullptr, {"3", "0", "1"}, {{0x07, 3, 0, 1, 0}}},
        {nullptr, {"3", "0", "1", "2", ""}, {{0x0F, 3, 0, 1, 2}}},
        {nullptr, {}, {{0x10, 0, 0, 0, 0}}},
        {nullptr, {"rd"}, {{0x20, 0, 0, 0, 0}}},
        {nullptr, {"rd", "7"}, {{0x21, 7, 0, 0, 0}}},
        {"/abc", {"bs"}, {{0x40, 0, 0, 0, 0}}},
        {"/abc", {"abc", "3", "0"}, {{0x03, 3, 0, 0, 0}}},
        {"/abc", {"abc"}, {{0x10, 0, 0, 0, 0}}},
        {"/abc", {"3", "0"}, {}},
        {nullptr, {"3", "65535"}, {}},
        {nullptr, {"4294967299"}, {}},
        {nullptr, {"3", "", "1"}, {}},
        {nullptr, {"3", "0", "1", "2", "5"}, {}},
        {nullptr, {"3x"}, {}},
        {nullptr, {"bs", "1"}, {}},
        {nullptr, {"rd", "7", "1"}, {}},
    };
    run([&] {
        for (const auto& [alternate, segments, expected] : cases) {
            coap_option_node nodes[5], *first = nullptr;
            for (std::size_t i = segments.size(); i-- != 0; first = &nodes[i]) {
                nodes[i] = {first, true, std::uint8_t(segments[i].size()), segments[i].data()};
            }
            const heap::Ptr<lwm2m_uri> path(uri_decode(alternate, first));
            EXPECT_EQ(path ? std::optional(*path) : std::nullopt, expected)
                << testing::PrintToString(segments);
        }
    });
}

TEST(Uri, Texts) {
    lwm2m_uri path;
    EXPECT_EQ(uri_from_text(" /3/0/1", 7, &path), 7);
    EXPECT_EQ(path, (lwm2m_uri{0x07, 3, 0, 1, 0}));
    for (const std::string wrong : {"/3/0/1/2/5", "/", "3", "/3/65535", "/65536", "/3//1", "/3x"}) {
        EXPECT_EQ(uri_from_text(wrong.data(), wrong.size(), &path), 0) << wrong;
    }
    path = path_of("/5/0/");
    char buffer[6] = "";
    int depth = 0;
    EXPECT_EQ(uri_to_text(&path, buffer, 4, &depth), -1);
    EXPECT_EQ(uri_to_text(&path, buffer, 5, &depth), 5);
    EXPECT_STREQ(buffer, "/5/0/");
    EXPECT_EQ(depth, 2);
    EXPECT_EQ(uri_to_text(nullptr, buffer, 5, &depth), 1);
}

std::string decoded(const std::string& document) {
    const std::vector<char> exact(document.begin(), document.end());
    lwm2m_value* records = nullptr;
    const int count = json_decode(exact.data(), exact.size(), &records);
    const std::string shown = count < 0 ? "error" : show(count, records);
    value_array_free(count, records);
    return shown;
}

TEST(Json, DocumentsBecomeTrees) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"bn":"/0/0/","e":[{"n":"0","sv":"a,\"b"},{"n":"1","bv":true},{"n":"2","bv":f}]})",
         R"(0{0(0='a,\"b' 1=true 2=false)})"},
        {R"({"bn":"/3/0/","e":[{"n":"7/0","v":-7},{"n":"7/1","v":2.50}]})", "3{0(7[0=-7 1=2.5f])}"},
        {"{ \"e\" : [\n{ \"n\" : \"/1/0/1\", \"t\":5, \"ov\":\"3:1\" } ,"
         R"({"n":"2/0/","sv":""}, {"n":"1/1/1","v":1} ], "bt":9, "bn":"/" } trailing)",
         "1{0(1=3:1) 1(1=1)} 2{0(0='')}"},
        {R"({"bn":"/3/0/9","e":[{"sv":"old"},{"v":100}]})", "3{0(9=100)}"},
        {R"({"bn":"/3/0/7","e":[{"n":"1","v":100}]})", "3{0(7[1=100])}"},
        {R"({"bn":"/3/0"})", ""},
    };
    run([&] {
        for (const auto& [document, tree] : cases) EXPECT_EQ(decoded(document), tree);
    });
}

TEST(Json, AnyFaultFailsTheWholeDocument) {
    run([] {
        for (const std::string entry :
             {R"("n":"1","v":"12")", R"("n":"1","v":1.5e3)", R"("n":"1","ov":"65536:0")",
              R"("n":"1","ov":"3")", R"("n":"1/2/3/4/5","v":1)", R"("n":"1/2/3","v":1)", R"("v":1)",
              R"("n":"1")", R"("n":"1","v":1,"bv":true)", R"("n":"1","n":"2","v":1)",
              R"("n":"1","x":1,"v":1)", R"("n":"65536","v":1)", R"("n":"/","v":1)",
              R"("n":1,"v":1)", R"("n":"1","sv":a)", R"("n":"1","v":1 2)", R"("n":"1","v":1,)"}) {
            EXPECT_EQ(decoded(R"({"bn":"/3/0","e":[{"n":"0","sv":"a"},{)" + entry + "}]}"), "error")
                << entry;
        }
        const std::string entries = R"("e":[{"n":"0","sv":"a"}])";
        for (const std::string& more : {entries, R"("bn":"/1/0")"s, R"("x":1)"s}) {
            EXPECT_EQ(decoded(R"({"bn":"/3/0",)" + entries + "," + more + "}"), "error") << more;
        }
        const std::string whole = R"({"bn":"/3/0",)" + entries + "}";
        for (std::size_t cut = 0; cut < whole.size(); ++cut) {
            EXPECT_EQ(decoded(whole.substr(0, cut)), "error") << cut;
        }
    });
}

TEST(Values, MutatedPayloadsAndPathsLeaveNothingBehind) {
    run([] {
        const std::vector<std::string> samples = {
            from_hex("c303312e30 8606410001410105 88070842000ed842011388 c40d5182428f"),
            from_hex("08000e c10001 c10100 8302417f07 c1037f"),
            R"({"bn":"/0/0/","e":[{"n":"0","sv":"a,\"b"},{"n":"1","bv":true}]})",
            R"({"e":[{"n":"/1/0/7/1","t":5,"ov":"3:1"},{"n":"2/0/1","v":-2.5}],"bt":9})",
            "/3303/0/5700/1",
            "-21.3"};
        testing_mutate::run(samples, [](std::string_view input) {
            for (const std::uint16_t format :
                 {std::uint16_t{0}, std::uint16_t{LWM2M_CONTENT_TLV}}) {
                parsed(std::string(input), format, "/3/0/7");
            }
            for (const auto decode : {tlv_decode, json_decode}) {
                lwm2m_value* records = nullptr;
                const int count = decode(input.data(), input.size(), &records);
                if (count > 0) show(count, records), value_array_free(count, records);
            }
            lwm2m_uri path;
            uri_from_text(input.data(), input.size(), &path);
            read(value_get_int, text(std::string(input).c_str()));
            read(value_get_float, text(std::string(input).c_str()));
        });
    });
}

}  // namespace

#include "core/systemdrivers/properties/properties.h"

#include <gtest/gtest.h>

#include <string_view>

#include "core/systemdrivers/properties/generator/blob.h"
#include "core/systemdrivers/properties/lookup.h"
#include "platform/hw/board.h"

namespace {

// A blob as it stands in the image, byte by byte: one device with one property of each kind.
constexpr std::uint8_t kBlob[] = {
    // clang-format off
    0xA4, 0, 0, 0,   0x20, 0, 0, 0,   0x30, 0, 0, 0,   0x38, 0, 0, 0,   0x38, 0, 0, 0,  // sections
    1, 0, 0, 0,   0x50, 0, 0, 0x02,   0x50, 0, 0, 0,                                    // device
    'a', 0, 'b', 0, 'c', 0, 'd', 0, 'e', 0, 'f', 0, 'g', 0, 0, 0,                       // names
    'x', 0, 't', 'e', 'x', 't', 0, 0,                                                   // texts
    3, 7, 8, 9,   2, 0, 0, 0,   0x44, 0x33, 0x22, 0x11,   0x88, 0x77, 0x66, 0x55,       // sequences
    0, 0, 0, 0,   0, 0, 0, 0,
    // 0x50: the device's records
    0, 0, 0, 0x02,           0x78, 0x56, 0x34, 0x12,  // a: number
    2, 0, 0x80, 0x08,        2, 0xAA, 0xBB, 0,        // b: inline bytes, name flagged
    4, 0, 0, 0x08,           3, 1, 2, 3, 0, 0, 0, 0,  // c: inline bytes, padded
    6, 0, 0, 0x11,           2, 0, 0, 0,              // d: text
    8, 0, 0, 0x12,           1, 0, 0, 0,              // e: structure
    10, 0, 0, 0x14,          4, 0, 0, 0,              // f: words
    12, 0, 0, 0x18,          0, 0, 0, 0,              // g: bytes
    0xEE, 0, 0, 0x02,        5, 0, 0, 0,              // by number 0xEE
    0, 0xFF, 0, 0xFF,
    0, 0, 0, 0,  0, 0, 0, 0,  0, 0, 0, 0,
    // clang-format on
};

struct Pair {
    std::uint32_t first, second;
};
constexpr Pair kPair = {1, 2};
constexpr DalPropStruct kStructures[] = {{}, {sizeof kPair, &kPair}};
constexpr DALPROP_PropsInfo kInfo = {kBlob, kStructures, 0, nullptr};

TEST(Properties, ReadsEveryKindOfRecord) {
    const std::uint32_t block = dal_property_block(kInfo, 0x02000050);
    ASSERT_EQ(block, 0x50u);
    EXPECT_EQ(dal_property_block(kInfo, 0x02000051), 0u);

    const DalPropHandle device = {&kInfo, block};
    const auto read = [&](const char* name) {
        DalPropVar value{};
        EXPECT_EQ(dal_property_value(device, 0, name, 0, &value), 0) << name;
        return value;
    };
    const auto expect = [](const DalPropVar& value, std::uint32_t type, std::uint32_t size) {
        EXPECT_EQ(static_cast<std::uint32_t>(value.type), type);
        EXPECT_EQ(value.size, size);
    };

    expect(read("a"), 0x02, 4);
    EXPECT_EQ(read("a").number, 0x12345678u);
    expect(read("b"), 0x11, 3);
    EXPECT_EQ(read("b").bytes[1], 0xBB);
    expect(read("c"), 0x11, 4);
    EXPECT_EQ(read("c").bytes[2], 3);
    expect(read("d"), 0x10, 4);
    EXPECT_STREQ(read("d").text, "text");
    expect(read("e"), 0x12, 8);
    EXPECT_EQ(read("e").structure, &kPair);
    expect(read("f"), 0x12, 3);
    EXPECT_EQ(read("f").words[1], 0x55667788u);
    expect(read("g"), 0x11, 4);
    EXPECT_EQ(read("g").bytes[0], 7);

    DalPropVar value{};
    EXPECT_EQ(dal_property_value(device, 0, nullptr, 0xEE, &value), 0);
    EXPECT_EQ(value.number, 5u);
    EXPECT_EQ(dal_property_value(device, 0, nullptr, 0xEF, &value), -1);
    EXPECT_EQ(dal_property_value(device, 0, "h", 0, &value), -1);
    EXPECT_EQ(dal_property_value({}, 0, "a", 0, &value), -1);
}

TEST(Properties, UnknownRecordEndsTheSearch) {
    static constexpr std::uint8_t blob[] = {
        0x2C, 0,   0, 0,   0x18, 0, 0, 0, 0x18, 0, 0, 0, 0x18, 0, 0, 0, 0x18, 0, 0,    0, 0,   0, 0,
        0,    'a', 0, 'b', 0,    0, 0, 0, 0x33, 2, 0, 0, 0x02, 1, 0, 0, 0,    0, 0xFF, 0, 0xFF};
    const DALPROP_PropsInfo info = {blob, nullptr, 0, nullptr};
    static std::string reasons;
    dal_property_debug = [](const char* reason) { reasons += std::string(reason) + "\n"; };

    DalPropVar value{};
    EXPECT_EQ(dal_property_value({&info, 28}, 0, "b", 0, &value), -1);
    EXPECT_NE(reasons.find("Unknown prop value- pPropVar:0x"), std::string::npos);
    EXPECT_NE(reasons.find("SkipProp error- pszName:b pDALPropsDir:0x"), std::string::npos);
    EXPECT_EQ(dal_property_value({&info, 28}, 0, "a", 0, &value), -1);
    EXPECT_NE(reasons.find("Unknown type- pPropVar:0x"), std::string::npos);
}

TEST(Properties, LastRecordOfTheChipCounts) {
    static constexpr DALPROP_PropsInfo first{}, second{}, third{};
    constexpr DalPropChip chips[] = {
        {0x2013, &first, {}}, {0x2014, &second, {}}, {0x2013, &third, {}}, {}};
    EXPECT_EQ(dal_props_of(chips, 0x2013), &third);
    EXPECT_EQ(dal_props_of(chips, 0x2014), &second);
    EXPECT_EQ(dal_props_of(chips, 0x2015), nullptr);
}

devices::Device parsed(const char* text) {
    std::string fault;
    devices::Device device = devices::parse(text, fault);
    EXPECT_EQ(fault, "");
    return device;
}

TEST(DeviceFiles, AreFoundAgainInTheBlob) {
    const devices::Directory directory = devices::build({
        parsed("device 0x2000001\nlevel = 5 # five\n"),
        parsed("# A lamp.\ndevice \"lamp\"\n"
               "level = 0x20\n"
               "title = \"a # in a text\"\n"
               "pins[1] = words 1, 0xFFFFFFFF\n"
               "none = words\n"
               "key = bytes 1, 255\n"
               "version 0x0200\n"
               "level = 33\n"
               "version 0x0300\n"
               "level = 34\n"
               "extra = 1\n"),
    });
    ASSERT_EQ(directory.named.size(), 1u);
    const DALPROP_PropsInfo info = {directory.blob.data(), nullptr, 0, nullptr};
    const DalPropHandle lamp = {&info, directory.named[0].block};

    DalPropVar value{};
    const auto number = [&](std::uint32_t version, const char* name) {
        return dal_property_value(lamp, version, name, 0, &value) == 0 ? value.number : 0;
    };
    EXPECT_EQ(number(0x0100, "level"), 0x20u);
    EXPECT_EQ(number(0x0200, "level"), 33u);
    EXPECT_EQ(number(0x0300, "level"), 34u);
    EXPECT_EQ(number(0x0300, "extra"), 1u);
    EXPECT_EQ(number(0x0200, "extra"), 0u);

    ASSERT_EQ(dal_property_value(lamp, 0x0300, "title", 0, &value), 0);  // behind the variant's end
    EXPECT_STREQ(value.text, "a # in a text");
    ASSERT_EQ(dal_property_value(lamp, 0x0100, "pins[1]", 0, &value), 0);
    EXPECT_EQ(value.size, 3u);
    EXPECT_EQ(value.words[1], 0xFFFFFFFFu);
    ASSERT_EQ(dal_property_value(lamp, 0x0100, "none", 0, &value), 0);
    EXPECT_EQ(value.size, 1u);
    ASSERT_EQ(dal_property_value(lamp, 0x0100, "key", 0, &value), 0);
    EXPECT_EQ(value.bytes[1], 255);

    const DalPropHandle numbered = {&info, dal_property_block(info, 0x2000001)};
    ASSERT_EQ(dal_property_value(numbered, 0, "level", 0, &value), 0);
    EXPECT_EQ(value.number, 5u);
}

TEST(DeviceFiles, FaultsNameTheirLine) {
    constexpr struct {
        const char* text;
        const char* fault;
    } kCases[] = {
        {"", "1: no device"},
        {"level = 1\n", "1: the device comes first"},
        {"device 1\n\nlevel = 1\nlevel = 2\n", "4: the property is there twice"},
        {"device 1\nlevel = 0x100000000\n", "2: no such value"},
        {"device 1\nlevel = \"open\n", "2: no such value"},
        {"device 1\nkey = bytes 1, 256\n", "2: no such value"},
        {"device 1\nkey = words 1,, 2\n", "2: no such value"},
        {"device 1\nlevel 1\n", "2: neither a device, a version nor NAME = VALUE"},
        {"device 1\ndevice 2\n", "2: a file describes one device"},
        {"device lamp\n", "1: a device has a number or a quoted name"},
        {"device 1\nversion 0x10000\n", "2: a version is a 16-bit number"},
    };
    for (const auto& test : kCases) {
        std::string fault;
        devices::parse(test.text, fault);
        EXPECT_EQ(fault, test.fault) << test.text;
    }
}

// Two names with one hash: "Ez" and "FY".
TEST(DeviceFiles, NamesWithOneHashGetTheirLists) {
    ASSERT_EQ(dal_name_hash("Ez"), dal_name_hash("FY"));
    const std::string source = devices::source_of(devices::build(
        {parsed("device \"Ez\"\n"), parsed("device \"b\"\n"), parsed("device \"FY\"\n")}));
    EXPECT_NE(source.find("[] = {0, 2, };"), std::string::npos);
    EXPECT_NE(source.find("{\"FY\", 0x"), std::string::npos);
}

TEST(Properties, TheImageHasItsGlobalOnes) {
    DalPropHandle handle;
    ASSERT_EQ(DalSys_GetPropertyHandle(0, &handle), 0);
    EXPECT_EQ(dal_property_number(handle, "GlbCtxtHWMutexNumber", 0), 9u);
    EXPECT_EQ(dal_property_number(handle, "absent", 7), 7u);

    EXPECT_EQ(DalSys_GetPropertyHandle(0x1234, &handle), -1);
    EXPECT_EQ(handle.info, nullptr);
    EXPECT_EQ(DalSys_GetPropertyHandleByName("nobody", &handle), -1);
    EXPECT_EQ(DalSys_GetPropInfo(1), nullptr);
}

}  // namespace

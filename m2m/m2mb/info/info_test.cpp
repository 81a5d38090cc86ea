#include "m2m/m2mb/info/info.h"

#include <gtest/gtest.h>

#include "core/storage/flash/flash_device.h"
#include "m2m/m2mb/info/ico.h"
#include "m2m/m2mb/info/identity.h"
#include "m2m/m2mb/info/sw_hash.h"
#include "m2m/m2mb/info/testing.h"
#include "m2m/m2mb/testing/testing.h"

namespace {

using testing_info::install;
using testing_info::record;
using testing_m2mb::script;

constexpr char kFails[] = "(fails)";
constexpr char kImei[] = "490154203237518";
constexpr char kDerived[] = "810641ad364f659403c9b823d99c480a";

M2MB_INFO_T* handle;

void run(const std::function<void()>& body) {
    testing_m2mb::run({.modem = true, .device = &flash_driver}, [&] {
        ASSERT_EQ(m2mb_info_init(&handle), 1);
        body();
    });
}

std::string item(std::uint32_t id) {
    const char* text = nullptr;
    return m2mb_info_get(handle, id, &text) == 1 ? text : kFails;
}

std::string masked(std::string_view imei, const char* check = "\x5A\xA5") {
    std::string digits, mask;
    for (const char digit : imei) {
        mask += static_cast<char>(0x80 + mask.size());
        digits += static_cast<char>(digit ^ mask.back());
    }
    return digits + mask + check;
}

TEST(Info, ItemsOfTheModemAndTheSim) {
    constexpr struct {
        const char* script;
        std::uint32_t item;
        const char* text;
    } kCases[] = {
        {"", 0, kImei},
        {"", 4, "NX510"},
        {"set svn 42", 8, "42"},
        {"", 9, "undefined"},
        {"", 10, ""},
        {"", 12, "89882110000001234567"},
        {"set iccid 898821100000012345", 12, "898821100000012345"},
        {"set iccid 8988211000000123456", 12, "8988211000000123456"},
        {"set imsi 226062800000008", 7, "226062800000008"},
        {"set imsi 22606280000001", 7, "22606280000001"},
        {"set msisdn 4912345", 6, "4912345"},
        {"fail dms 36 16", 6, ""},
        {"fail dms 36 3", 6, kFails},
        {"fail dms 34 93", 4, kFails},
        {"lose dms 37", 0, kFails},
        {"", 14, kFails},
        {"sim out", 7, kFails},
        {"", 12, kFails},
        {"", 10, kFails},
    };
    run([&] {
        for (const auto& one : kCases) {
            script(one.script);
            EXPECT_EQ(item(one.item), one.text) << one.script << ", item " << one.item;
        }
        EXPECT_EQ("NX510\n" + item(1) + "\r", item(2));
        EXPECT_NE(item(3), kFails);
        EXPECT_NE(item(5), kFails);
        script("set model " + std::string(256, 'x'));
        EXPECT_EQ(item(1), kFails) << "the line feed does not fit into the version text";
    });
}

TEST(Info, OnlyTheSimServiceMayBeMissing) {
    run([] {
        script("down uim");
        ASSERT_EQ(m2mb_info_init(&handle), 1);
        EXPECT_EQ(item(7), kFails);
        EXPECT_EQ(item(0), kImei);
        script("up uim");
        testing_kernel::sleep_ms(20);
        EXPECT_NE(item(7), kFails);
        script("down m2m");
        EXPECT_EQ(m2mb_info_init(&handle), 0);
        EXPECT_EQ(handle, nullptr);
    });
}

TEST(Info, AHandleIsClosedWhileAnItemIsAskedFor) {
    run([] {
        script("late dms 34 500");
        std::string model;
        testing_kernel::spawn("asker", 100, [&] { model = item(4); });
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(m2mb_info_deinit(handle), 1);
        EXPECT_EQ(m2mb_info_deinit(handle), 0);
        testing_kernel::sleep_ms(1000);
        EXPECT_EQ(model, kFails);
    });
}

TEST(FactoryRecord, TheVariantIsKnownBeforeTheModuleLayerHasItsHeap) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        testing_dal::start({{nullptr, &register_mapping_driver}, {nullptr, &flash_driver}});
        install(record(2, 0x24));
        EXPECT_EQ(ico_get_hw_variant(), 0x24);
    });
}

TEST(FactoryRecord, AMissingOneFailsAndIsLookedForAgain) {
    run([] {
        EXPECT_EQ(item(11), kFails);
        EXPECT_EQ(item(13), kFails);
        install(record(2).replace(0, 2, "\xFE\xDC"));
        EXPECT_EQ(item(11), kFails);
        EXPECT_EQ(item(13), kFails);
        EXPECT_EQ(_m2mb_info_getDerivedId(), nullptr);
        EXPECT_EQ(ico_get_hw_variant(), 255);

        install(record(2, 0x24));
        EXPECT_EQ(item(13), kImei);
        EXPECT_EQ(item(11), kDerived + std::string(",0"));
        EXPECT_STREQ(_m2mb_info_getDerivedId(), kDerived);
        EXPECT_EQ(ico_get_hw_variant_field(0), 4);
        EXPECT_EQ(ico_get_hw_variant_field(1), 2);

        std::uint32_t length = 0;
        void* buffer = ico_item_alloc(12, &length);
        EXPECT_EQ(ico_item_get(12, buffer, length), 3);
        EXPECT_EQ(ico_item_get(3, buffer, length), 1);
        EXPECT_EQ(ico_item_get(9, buffer, 2), 0);
        ico_item_free(buffer);
    });
}

TEST(FactoryRecord, Version3HoldsTheImei) {
    run([] {
        install(record(3).replace(99, 32, masked("99015420999999/")));
        char imei[16];
        ASSERT_EQ(_m2mb_info_getImeiText(imei), 1);
        EXPECT_STREQ(imei, "990154209999990");
        script("set imei 111111111111111");
        EXPECT_EQ(item(11), kDerived + std::string(",0")) << "digits 3 to 8 are the same";
    });
}

TEST(FactoryRecord, Version4HoldsTheTerminalId) {
    run([] {
        const std::string stored = "\xA1\xB2\xC3\xD4\xE5\xF6\x07\x18";
        install(record(4).replace(99, 40, stored + masked("123456789012345")));
        EXPECT_EQ(item(11), "a1b2c3d4e5f607181122334455667788,1");
        EXPECT_STREQ(_m2mb_info_getDerivedId(), "a1b2c3d4e5f607181122334455667788");
        EXPECT_EQ(item(13), "123456789012345");
    });
}

TEST(FactoryRecord, Version4WithEmptyItemsFallsBack) {
    run([] {
        install(record(4).replace(107, 32, masked("123456789012345", "\xA5\x5A")));
        EXPECT_EQ(item(13), kImei);
        EXPECT_EQ(item(11), kDerived + std::string(",0"));
    });
}

TEST(SwHash, DigestsInPieces) {
    const std::tuple<std::uint32_t, std::uint32_t, std::string> cases[] = {
        {1, 20, "\xA9\x99\x3E\x36\x47\x06\x81\x6A"},
        {2, 32, "\xBA\x78\x16\xBF\x8F\x01\xCF\xEA"},
    };
    testing_m2mb::run({}, [&] {
        sw_hash_context* context = nullptr;
        char text[] = "abc", digest[32];
        const sw_hash_descriptor pieces[] = {{text, 1}, {text + 1, 2}};
        for (const auto& [algorithm, length, beginning] : cases) {
            ASSERT_EQ(sw_hash_init(&context, algorithm), 0);
            EXPECT_EQ(sw_hash_update(context, pieces, 2), 16);
            for (const auto& piece : pieces) EXPECT_EQ(sw_hash_update(context, &piece, 1), 0);
            sw_hash_descriptor output{digest, 0};
            EXPECT_EQ(sw_hash_final(context, &output), 0);
            EXPECT_EQ(output.length, length);
            EXPECT_EQ(std::string(digest, 8), beginning);
        }
        EXPECT_EQ(sw_hash_init(&context, 3), 16);
        EXPECT_EQ(sw_hash_init(nullptr, 1), 15);
    });
}

}  // namespace

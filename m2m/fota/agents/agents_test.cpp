#include "m2m/fota/agents/agents.h"

#include "m2m/fota/agents/xkcf.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/stored_package.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/testing.h"

namespace {

using namespace testing_fota;
using namespace std::string_literals;
using fota::kKcfStore;

upd_pkg_image_header stored(const fota::PackageImage& image) {
    fill(fota::kPackageArea, fota::Package{.images = {image}}.bytes());
    return *fota::read_image_header(0);
}

TEST(FotaAgents, RawPadsItsLastBlockAndRefusesTheUpdatesOwnPartitions) {
    run([] {
        const std::string bytes = noise(kBlock + kBlock / 2, 1);
        fill(kQdsp, noise(3 * kBlock, 2));
        upd_pkg_image_header image = stored(fota::raw_image(kQdsp, bytes));
        EXPECT_EQ(0, fota_agent_start_raw(&image));
        EXPECT_TRUE(content(kQdsp, 3 * kBlock) == bytes + std::string(kBlock / 2, '\xFF') +
                                                      noise(3 * kBlock, 2).substr(2 * kBlock));
        for (const int id : {0, 2, 3, 4, 9, 19}) {
            image.partition = id;
            EXPECT_EQ(-3, fota_agent_start_raw(&image)) << id;
        }
        image.partition = kQdsp;
        image.payload_offset = -1;
        EXPECT_EQ(-5, fota_agent_start_raw(&image));
        image.payload_length = 0;
        EXPECT_EQ(-2, fota_agent_start_raw(&image));
    });
}

TEST(FotaAgents, PackedTakesOnlyChunksThatFit) {
    const std::string magic = "CompressorX\0...."s, end(8, '\0'), xyz = "\x14xyz\x11\0\0"s;
    const std::string chunk = "\3\0\0\0\7\0\0\0"s + xyz;
    const std::pair<std::string, int> kCases[] = {
        {"Compr", -2},
        {"CompressorY\0...."s + chunk + end, -3},
        {magic + chunk, -4},
        {magic + "\3\0\0\0\xFF\xFF\xFF\xFF"s + xyz + end, -7},
        {magic + "\2\0\0\0\7\0\0\0"s + xyz + end, -8},
        {magic + "\4\0\0\0\7\0\0\0"s + xyz + end, -8},
        {fota::packed_image(kQdsp, "x", kBlock + 1).payload, -8},
        {magic + chunk + chunk + end, -9},
        {fota::packed_image(kQdsp, std::string(5 * kBlock, 'x'), kBlock).payload, -9},
        {magic + chunk + end, 0},
    };
    run([&] {
        for (const auto& [payload, result] : kCases) {
            const upd_pkg_image_header image = stored(fota::raw_image(kQdsp, payload));
            EXPECT_EQ(result, fota_agent_start_type1(&image)) << &payload - &kCases[0].first;
        }
        EXPECT_EQ("xyz" + std::string(kBlock - 3, '\xFF'), content(kQdsp, kBlock));
    });
}

constexpr std::uint32_t profile_at(int number) { return 1032 + 30720 * number; }

std::string full_store() {
    std::string store(0x40200, 'd');
    store.replace(0, 7, "\xDC\xFE\4\0\1\0\0"s);
    store.replace(992, 11, "\xEF\xBE\xAD\xDE\1\0\0\0\3\3\0"s);
    store.replace(1024, 8, "\xEF\xBE\xCC\xBA\5\0\0\0"s);
    for (int i = 0; i < 5; ++i) store.replace(profile_at(i), 8, "\xEF\xBE\xC5\xC5\1\0\0\0"s);
    return store.replace(0x40000, 8, "\xEF\xBE\xF5\xCE\0\0\0\0"s);
}

std::uint32_t profiles() {
    std::uint32_t count = 99;
    EXPECT_EQ(0, xkcf_profile_count(&count));
    return count;
}

TEST(Xkcf, ErasesProfilesFromOneOn) {
    run([] {
        std::string store = full_store();
        fill(kKcfStore, store);
        EXPECT_EQ(1, xkcf_store_valid());
        const auto erase_from = [](int first, std::uint16_t phase = 0xFFFF) {
            m2mb_fota_agent_phase_set(phase);
            return xkcf_erase_agent(first);
        };
        upd_pkg_image_header keeping = fota::profile_eraser(0).header;
        keeping.keep_kcf = 1;
        EXPECT_EQ(0, fota_agent_special_cases(&keeping));
        EXPECT_EQ(0, erase_from(5));
        EXPECT_EQ(-6, erase_from(6));
        EXPECT_EQ(-6, erase_from(-1));
        EXPECT_EQ(-8, erase_from(0, 0x77));
        EXPECT_EQ(0, erase_from(0, 0x1000));
        EXPECT_EQ(5u, profiles());

        EXPECT_EQ(0, erase_from(2));
        for (int i = 2; i < 5; ++i) {
            store.replace(profile_at(i), 30720, std::string(30720, '\0').replace(8, 4, "dddd"));
        }
        EXPECT_TRUE(content(kKcfStore, store.size()) == store);
        EXPECT_EQ(2u, profiles());
        EXPECT_EQ("\xFF", content(fota::kAgentBackup, 1, (86 - 65) * kBlock));

        fill(kKcfStore, "damaged");
        EXPECT_EQ(0, xkcf_store_valid());
        EXPECT_EQ(0, erase_from(4));
        EXPECT_EQ("\xDC\xFE\5aged", content(kKcfStore, 7));
        EXPECT_EQ("\xEF\xBE\xCC\xBA\1\0\0\0"s, content(kKcfStore, 8, 1024));
    });
}

TEST(Xkcf, CustomisesAProfileAndAsksForItsRestore) {
    run([] {
        fill(kKcfStore, full_store());
        upd_pkg_image_header image = stored(fota::raw_image(3, "new"));
        EXPECT_EQ(0, xkcf_cust_agent(&image));
        EXPECT_EQ("\xEF\xBE\xC5\xC5\3\0\0\0ddddnew\xFF"s, content(kKcfStore, 16, profile_at(3)));
        EXPECT_EQ("\3\4", content(kKcfStore, 2, 1000));
        m2mb_fota_agent_phase_set(0xFFFF);
        image.payload_length = 30709;
        EXPECT_EQ(-6, xkcf_cust_agent(&image));
    });
}

TEST(Xkcf, ItemsFollowTheirRulesAndTheHeadersVersion) {
    std::string store = full_store();
    auto* const header = reinterpret_cast<std::uint8_t*>(store.data());
    std::uint8_t* item;
    EXPECT_EQ(4, xkcf_item_locate(header, XKCF_HEADER, 9, &item));
    EXPECT_EQ(0, xkcf_item_locate(header, XKCF_HEADER, 12, &item));
    EXPECT_EQ(header + 107, item);
    EXPECT_EQ(2, xkcf_item_locate(header, XKCF_PROFILES, 8448, &item));
    EXPECT_NE(0, xkcf_item_set(header + 992, XKCF_FACTORY_LIST, 4099, 5));
    header[1028] = header[0] = 0;
    EXPECT_EQ(6, xkcf_item_locate(header + 1024, XKCF_PROFILES, 8448, &item));
    EXPECT_EQ(2, xkcf_item_set(header, XKCF_HEADER, 4, 1));
    EXPECT_EQ(0, xkcf_item_set(header, XKCF_HEADER, 0, 0xFEDC));
    EXPECT_EQ(0, xkcf_item_set(header, XKCF_HEADER, 4, 1));
}

TEST(Xkcf, ReadsTheOperatorsItems) {
    run(
        [] {
            char buffer[24];
            std::uint32_t count, size;
            EXPECT_EQ(-4, XKCF_ico_oe_items_read(buffer, sizeof buffer, &count, &size));
            fill(kKcfStore, "\xEF\xBE\xA5\xA5\4\0\0\0........item"s, 0x100000);
            EXPECT_EQ(0, XKCF_ico_oe_items_read(buffer, sizeof buffer, &count, &size));
            EXPECT_EQ(std::tuple(4u, 512u, "item"s),
                      std::tuple(count, size, std::string(buffer + 16, 4)));
            EXPECT_EQ(-3, XKCF_ico_oe_items_read(buffer, 1 << 20, &count, &size));
        },
        "ico 280\n");
}

}  // namespace

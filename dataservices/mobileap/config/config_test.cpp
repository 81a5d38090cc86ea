#include "dataservices/mobileap/config/config.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"
#include "core/storage/efs/efs.h"
#include "platform/flash/testing.h"

namespace {

constexpr char kFile[] = "/datatx/mobap_config";
const std::string kSeven =
    "Tech=Lte\nProfile=1\nGateway_IP=192.168.225.1\nSubnet=255.255.255.0\n"
    "DHCP_Start=192.168.225.20\nDHCP_End=192.168.225.60\nDHCP_Lease=43200\n";

std::string stored() {
    std::string text(2000, 0);
    const int file = efs_open(kFile, kEfsRead);
    text.resize(efs_read(file, text.data(), text.size()));
    efs_close(file);
    return text;
}

int read(const std::string& text) {
    efs_put(kFile, text.data(), text.size(), kEfsCreate | kEfsDirectories, 0600);
    return mobap_read_config_file();
}

TEST(MobapConfig, WritesNineLines) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        EXPECT_EQ(mobap_read_config_file(), -1);
        ASSERT_EQ(mobap_write_default_config(), 0);
        EXPECT_EQ(stored(), kSeven + "Autoconnect=0\nRoaming=0\n");
        EXPECT_EQ(mobap_config.dhcp_end.address, net::ipv4(192, 168, 225, 60));
        mobap_config.autoconnect = 1;
        ASSERT_EQ(mobap_write_config_file(), 0);
        EXPECT_EQ(stored(), kSeven + "Autoconnect=1\nRoaming=0\n");

        EXPECT_EQ(read(""), -1);
        ASSERT_EQ(mobap_write_default_config(), 0);
        EXPECT_EQ(stored(), kSeven + "Autoconnect=0\nRoaming=0\n");
    });
}

TEST(MobapConfig, ReadsWhatAnEditorLeaves) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        ASSERT_EQ(read("Autoconnect=1\r\n\r\nremark\nTech=a=b\r\nAutoconnect=0\r\nProfile=12x"), 0);
        EXPECT_EQ(mobap_config.autoconnect, 0);
        EXPECT_STREQ(mobap_config.tech, "a=b");
        ASSERT_EQ(read("Tech=" + std::string(300, 't') + "\nGateway_IP=none\n"), 0);
        EXPECT_EQ(mobap_config.tech, std::string(127, 't'));
        EXPECT_EQ(mobap_config.profile, 12);
        EXPECT_EQ(mobap_config.gateway.address, 0u);
        EXPECT_EQ(read("Gateway_IP=" + std::string(33, '1')), -1);

        mobap_cfg_list* lines = mobap_cfg_read_lines(kFile);
        std::int32_t number = -5, back = 0;
        EXPECT_EQ(mobap_cfg_set(lines, "New", kMobapNumber, &number), 0);
        EXPECT_EQ(mobap_cfg_get(lines, "New", kMobapNumber, &back), 1);
        EXPECT_EQ(back, -5);
        mobap_cfg_free(lines);
    });
}

char letter(const void* data) { return *static_cast<const char*>(data); }

std::string both_ways(ds_ordered_list* list) {
    std::string text;
    for (auto* one = ds_list_first(list); one; one = ds_list_next(list, one))
        text += letter(one->data);
    for (auto* one = ds_list_last(list); one; one = ds_list_prev(list, one))
        text += letter(one->data);
    return text;
}

TEST(OrderedList, KeepsItsOrderAndReleasesOnlyWhatItShould) {
    testing_kernel::run([] {
        static std::string released;
        char letters[] = "caebd";
        ds_ordered_list* list = ds_list_create(
            nullptr,
            [](const void* fresh, const void* data) { return letter(data) > letter(fresh); },
            [](void* data) { released += letter(data); },
            kDsListAllocated | kDsListLocked | kDsListCondition);
        for (int i = 0; i < 5; ++i) ASSERT_EQ(ds_list_insert(list, &letters[i], nullptr, 0), 0);
        EXPECT_EQ(both_ways(list), "abcdeedcba");
        ds_list_remove(list, &letters[2], nullptr);
        EXPECT_EQ(ds_list_pop_front(list), &letters[1]);
        ds_list_for_each_remove(
            list, [](const ds_list_element* one) { return letter(one->data) == 'c'; });
        EXPECT_EQ(both_ways(list), "bddb");

        ds_list_lock(list);
        EXPECT_FALSE(ds_list_wait(list, 50));
        testing_kernel::spawn("other", 200, [=] {
            ds_list_pop_front(list);
            ds_list_signal(list);
        });
        EXPECT_TRUE(ds_list_wait(list, 0));
        ds_list_unlock(list);
        ds_list_destroy(list, nullptr);
        EXPECT_EQ(released, "ed");
        EXPECT_EQ(ds_list_insert(nullptr, letters, nullptr, 0), 5);
    });
}

}  // namespace

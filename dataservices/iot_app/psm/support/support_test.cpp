#include "dataservices/iot_app/psm/support/support.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/psm/support/os.h"
#include "platform/flash/testing.h"

namespace {

using namespace std::string_literals;

TEST(PsmSettings, AreReadAsTheyStand) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        const std::string longest(127, 'k');
        const std::string text = "NO VALUE\nA=1\r\nB=2\nA=3\nC = 5\n\xFF\0=\x01\nK= -12abc=\n"s +
                                 longest + "more=" + std::string(200, '9') + "\nLAST=7";
        ASSERT_EQ(efs_put("/f", text.data(), text.size(), kEfsCreate, 0666), 0);
        const psm::Settings settings("/f");
        const std::pair<std::string, int> kCases[] = {
            {"A", 3},    {"B", 2},         {"a", -1},
            {"C", -1},   {"C ", 5},        {"K", -12},
            {"LAST", 7}, {"NO VALUE", -1}, {longest, INT32_MAX},
        };
        for (const auto& [key, value] : kCases)
            EXPECT_EQ(settings.number(key.c_str(), -1), value) << key;

        cfg_list* list = psm_cfg_read_file("/f");
        char value[128];
        EXPECT_TRUE(psm_cfg_get_value(list, "K", kPsmCfgText, value));
        EXPECT_STREQ(value, " -12abc=");
        EXPECT_TRUE(psm_cfg_get_value(list, longest.c_str(), kPsmCfgText, value));
        EXPECT_EQ(value, std::string(127, '9'));
        psm_cfg_free(list);
        EXPECT_EQ(psm::Settings("/none").number("A", 9), 9);
    });
}

TEST(CfgList, KeepsItsOrder) {
    testing_kernel::run([] {
        static std::string released;
        static constexpr auto letter = [](const cfg_list_node* node) {
            return *static_cast<const char*>(node->element);
        };
        cfg_list list;
        cfg_list_create(
            &list, [](auto* fresh, auto* listed) { return letter(fresh) < letter(listed); },
            [](cfg_list_node* node) { released += letter(node); },
            kCfgListLocks | kCfgListHasSignal);
        char letters[] = "cadb";
        for (int i = 0; i < 4; ++i) EXPECT_EQ(cfg_list_insert(&list, letters + i, nullptr, 0), 0);
        EXPECT_EQ(cfg_list_insert(&list, nullptr, nullptr, 0), 5);
        cfg_list_remove_node(&list, list.tail, false, nullptr);
        EXPECT_EQ(letter(list.tail), 'c');

        cfg_sync_lock(&list.sync);
        EXPECT_NE(cfg_sync_wait(&list.sync, 100), 0);
        psm_os_cond_signal(&list.sync.signal);
        EXPECT_EQ(cfg_sync_wait(&list.sync, 100), 0);
        cfg_sync_unlock(&list.sync);

        cfg_list_destroy(&list, nullptr);
        EXPECT_EQ(released, "abc");
    });
}

}  // namespace

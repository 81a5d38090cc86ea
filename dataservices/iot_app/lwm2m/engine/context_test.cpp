#include <gtest/gtest.h>

#include <array>

#include "core/kernel/testing.h"
#include "core/storage/efs/testing.h"
#include "dataservices/iot_app/lwm2m/engine/engine.h"
#include "platform/flash/testing.h"

namespace {

using namespace lwm2m_client;

TEST(EngineLock, IsGivenUpWholeForAWaitAndComesBackWhole) {
    testing_kernel::run([] {
        static int turns = 0;
        const auto another_thread_tries = [] {
            testing_kernel::spawn("other", 50, [] {
                const EngineLock lock;
                ++turns;
            });
            testing_kernel::sleep_ms(20);
        };
        {
            const EngineLock outer;
            {
                const EngineLock inner;
                another_thread_tries();
                EXPECT_EQ(turns, 0);
                const EngineUnlock waiting;
                EXPECT_EQ(turns, 1);
            }
            another_thread_tries();
            EXPECT_EQ(turns, 1);
        }
        EXPECT_EQ(turns, 2);
    });
}

// Like the client's own tasks, which rest with it behind each message to an application.
TEST(EngineLock, ComesToAnApplicationWhileMoreUrgentTasksWantItAgainAtOnce) {
    testing_kernel::run([] {
        for (const auto& priorities : {std::array{50, 51, 180}, std::array{50, 50, 50}}) {
            int turns = 0, turns_before = 0;
            for (const int priority : priorities) {
                testing_kernel::spawn("urgent", priority, [&] {
                    for (int i = 0; i < 10; ++i) {
                        const EngineLock lock;
                        ++turns;
                        testing_kernel::sleep_ms(100);
                    }
                });
            }
            testing_kernel::spawn("application", 220, [&] {
                const EngineLock lock;
                turns_before = turns;
            });
            testing_kernel::sleep_ms(4000);
            EXPECT_EQ(turns, 30);
            EXPECT_LE(turns_before, 4) << "the last one's priority is " << priorities[2];
        }
    });
}

TEST(ResourceInstances, TextsAreCutAndHeldOnce) {
    testing_kernel::run([] {
        const std::string longer(70, 'x');
        lwm2m_resinst_str* list = nullptr;
        EXPECT_EQ(lwm2m_resinst_list_set_str(&list, 1, "a"), 1);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(lwm2m_resinst_list_add_str(&list, longer.c_str()), 1);
        EXPECT_EQ(lwm2m_idlist_count(list), 2);
        EXPECT_EQ(lwm2m_resinst_list_find(list, 0)->value, longer.substr(0, 63));
        EXPECT_EQ(lwm2m_resinst_list_remove_str(&list, "a"), 1);
        EXPECT_EQ(lwm2m_resinst_list_remove(&list, 1), 0);
        lwm2m_idlist_free(list);
    });
}

TEST(Files, ThePurgeKeepsWhatIsNotTheClientsToForget) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        const std::pair<std::string, const char*> files[] = {
            {"version_pr", "(none)"}, {"registed_ext_obj_pr", "(none)"}, {"conn_mon_obj_pr", "x"},
            {"m2m_bststus", "x"},     {"application_obj_pr", "x"},
        };
        for (const auto& [name, _] : files) {
            const std::string path = "/datatx/lwm2m/" + name;
            ASSERT_EQ(efs_put(path.c_str(), "x", 1, kEfsCreate | kEfsDirectories, 0644), 0);
        }
        lwm2m_remove_persistence_files();
        for (const auto& [name, left] : files) {
            EXPECT_EQ(testing_efs::content("/datatx/lwm2m/" + name), left) << name;
        }
    });
}

}  // namespace

#include "m2m/m2mb/atp/profiles.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "core/storage/efs/testing.h"
#include "m2m/m2mb/os/os.h"
#include "platform/flash/testing.h"

namespace {

using testing_flash::Folder;

constexpr std::uint32_t kPerInstance = M2MB_ATP_PARAM_PER_INSTANCE;

// One life of the module on the folder.
void life(const Folder& folder, std::function<void()> body) {
    const int status = folder.start([&] {
        testing_kernel::run([&] {
            m2mb_os_init();
            EXPECT_EQ(m2mb_init_profiles(), 0);
            body();
        });
    });
    EXPECT_EQ(status, 0);
}

int add(const char* name, std::uint8_t value, std::uint32_t flags = kPerInstance) {
    return m2mb_atp_profile_param_register(nullptr, name, flags, &value, 1);
}

int set(std::uint32_t instance, const char* name, std::uint8_t value) {
    return m2mb_atp_profile_param_set(nullptr, instance, name, &value, 1);
}

int get(std::uint32_t instance, const char* name) {
    std::uint8_t value;
    return m2mb_atp_profile_param_get(nullptr, instance, name, &value, 1) == 1 ? value : -1;
}

std::string file(const std::string& name) {
    return testing_efs::content("/nv/item_files/brant/" + name);
}

int put(const std::string& name, const std::string& content) {
    const std::string path = "/nv/item_files/brant/" + name;
    return efs_put(path.c_str(), content.data(), content.size(), kEfsCreate, 0660);
}

TEST(Profiles, WriteOnlyWhatChanges) {
    const Folder folder;
    life(folder, [] {
        static unsigned writes;
        add("Eset", 1);
        set(0, "Eset", 0);
        flash::watch_writes([](std::size_t) { ++writes; });
        EXPECT_EQ(set(0, "Eset", 0), 1);
        EXPECT_EQ(writes, 0u);
        EXPECT_EQ(set(0, "Eset", 1), 1);
        EXPECT_GT(writes, 0u);
    });
}

TEST(Profiles, KeepWhatTheHostSetLast) {
    const Folder folder;
    life(folder, [] {
        EXPECT_EQ(add("Eset", 1), 1);
        EXPECT_EQ(add("nKset", 0), 1);
        EXPECT_EQ(add("other", 7), 1);
        EXPECT_EQ(file("profile/Eset_01"), "\x81\x01\x01");
        EXPECT_EQ(set(1, "nKset", 3), 1);
        EXPECT_EQ(set(1, "other", 8), 1);
        EXPECT_EQ(file("profile/current/nKset_1"), std::string("\x81\0\x03", 3));
        EXPECT_EQ(get(0, "nKset"), 0);
        EXPECT_EQ(get(1, "nKset"), 3);
        EXPECT_EQ(put("profile/nKset_00", ""), 0);  // as a host clears it
    });
    life(folder, [] {
        EXPECT_EQ(file("profile/current/other_1"), "(none)");
        EXPECT_EQ(get(1, "nKset"), 3);  // also before its owner registers it
        EXPECT_EQ(add("nKset", 0), 1);
        EXPECT_EQ(add("other", 7), 1);
        EXPECT_EQ(file("profile/nKset_00"), std::string("\x81\0\0", 3));
        EXPECT_EQ(get(1, "nKset"), 3);
        EXPECT_EQ(get(1, "other"), 7);
    });
    life(folder, [] { EXPECT_EQ(get(1, "nKset"), 3); });
}

TEST(Profiles, StartFromTheActiveOne) {
    const Folder folder;
    life(folder, [] {
        EXPECT_EQ(add("my_par", 1), 1);
        EXPECT_EQ(set(2, "my_par", 5), 1);
        EXPECT_EQ(m2mb_atp_profile_param_store(nullptr, 2, "my_par", 1), 1);
        std::uint8_t active = 0;
        EXPECT_EQ(m2mb_atp_profile_get_active_profile(nullptr, 2, &active), 1);
        EXPECT_EQ(active, 0x80);
        EXPECT_EQ(m2mb_atp_profile_set_active_profile(nullptr, 2, 1), 1);
    });
    life(folder, [] {
        EXPECT_EQ(get(2, "my_par"), 5);
        EXPECT_EQ(get(1, "my_par"), 1);
        m2mb_atp_profile_set_active_profile(nullptr, 2, 0x81);  // base parameters only
    });
    life(folder, [] { EXPECT_EQ(get(2, "my_par"), 1); });
}

TEST(Profiles, KeepPlacesForTheFirmware) {
    const Folder folder;
    life(folder, [] {
        int count = 0;
        while (count < 100 && m2mb_atp_profile_has_place(("own_" + std::to_string(count)).c_str()))
            EXPECT_EQ(add(("own_" + std::to_string(count++)).c_str(), 1), 1);
        EXPECT_LE(count, 64);
        EXPECT_TRUE(m2mb_atp_profile_has_place("own_0")) << "it has one";
        EXPECT_EQ(add("firmware", 1), 1);
    });
}

TEST(Profiles, AreRefusedWhenTheyMakeNoSense) {
    const Folder folder;
    life(folder, [] {
        EXPECT_EQ(add("../../x", 1), -1);
        EXPECT_EQ(add("seventeen letters", 1), -1);
        EXPECT_EQ(m2mb_atp_profile_param_register(nullptr, "x", 0, "", 0), -1);
        EXPECT_EQ(set(5, "x", 1), -1);
        EXPECT_EQ(set(0, "x", 1), 0);
        const std::string large(129, 'l');
        EXPECT_EQ(m2mb_atp_profile_param_register(nullptr, "large", 0, large.data(), 129), 0);

        // All instances share it.
        EXPECT_EQ(add("shared", 1, 0), 1);
        EXPECT_EQ(set(2, "shared", 9), 1);
        EXPECT_EQ(get(4, "shared"), 9);
        std::uint16_t wide;
        EXPECT_EQ(m2mb_atp_profile_param_get(nullptr, 0, "shared", &wide, 2), 0);
        EXPECT_EQ(m2mb_atp_profile_param_restore(nullptr, 4, nullptr), 1);
        EXPECT_EQ(get(4, "shared"), 1);
        EXPECT_EQ(get(2, "shared"), 1);
        // Of another size it is another parameter.
        EXPECT_EQ(m2mb_atp_profile_param_register(nullptr, "shared", 0, "ab", 2), 1);
        EXPECT_EQ(get(2, "shared"), -1);
        EXPECT_EQ(file("profile/shared_20"), std::string("\0abab", 5));

        for (const char* name : {"a_50", "a_03", "a_0", "a00", "_00", "eighteen_letters_x_00"}) {
            EXPECT_EQ(put(std::string("profile/") + name, "\x01xy"), 0);
        }
        for (const std::size_t size : {0, 2, 4, 259, 1000}) {
            const std::string name = "profile/bad" + std::to_string(size) + "_00";
            EXPECT_EQ(put(name, std::string(size, 'x')), 0);
        }
        EXPECT_EQ(put("profile/current/nKset_0", "x"), 0);
        EXPECT_EQ(put("active/active_profile_0", "\x05"), 0);
        EXPECT_EQ(put("profile/good_00", "\x01xy"), 0);
    });
    life(folder, [] {
        EXPECT_EQ(get(0, "good"), 'x');
        for (const char* name : {"a", "a_0", "bad0", "bad2", "bad4", "eighteen_letters"}) {
            EXPECT_EQ(get(0, name), -1) << name;
        }
        EXPECT_EQ(get(0, "nKset"), -1);
    });
}

std::vector<std::string> applied;

TEST(Profiles, FollowTheModemsCommands) {
    const Folder folder;
    life(folder, [] {
        m2mb_atp_profile_setters(
            {[](std::uint32_t instance, bool on) {
                 applied.push_back("E" + std::to_string(instance) + std::to_string(on));
                 return 1;
             },
             [](std::uint32_t instance, bool on) {
                 applied.push_back("K" + std::to_string(instance) + std::to_string(on));
                 return 1;
             }});
        add("Eset", 1);
        add("nKset", 0);
        add("other", 7);
        const auto change = [](std::uint8_t echo, std::uint8_t flow, std::uint8_t other) {
            set(0, "Eset", echo);
            set(0, "nKset", flow);
            set(0, "other", other);
        };
        const auto values = [] {
            const std::vector<int> now = {get(0, "Eset"), get(0, "nKset"), get(0, "other")};
            return now;
        };
        change(0, 3, 8);
        EXPECT_EQ(m2mb_atp_profile_param_store(nullptr, 0, nullptr, 1), 1);
        change(1, 0, 9);

        EXPECT_EQ(_extatp_profile_cb(0, 0, 1, 0), 1);  // the others get their defaults
        EXPECT_EQ(values(), (std::vector<int>{0, 3, 7}));
        EXPECT_EQ(applied, (std::vector<std::string>{"E00", "K01"}));
        EXPECT_EQ(_extatp_profile_cb(0, 0, 1, 1), 1);
        EXPECT_EQ(values(), (std::vector<int>{0, 3, 8}));

        EXPECT_EQ(_extatp_profile_cb(1, 0, 0, 0), 1);  // base parameters only
        EXPECT_EQ(values(), (std::vector<int>{1, 0, 8}));
        EXPECT_EQ(file("profile/Eset_01"), "\x81\x01\x01");
        EXPECT_EQ(file("profile/other_01"), "\x01\x07\x08");
        m2mb_atp_profile_set_active_profile(nullptr, 0, 1);
        EXPECT_EQ(_extatp_profile_cb(1, 0, 0, 1), 1);
        EXPECT_EQ(values(), (std::vector<int>{1, 0, 7}));
        EXPECT_EQ(file("profile/other_01"), "\x01\x07\x07");
        EXPECT_EQ(file("active/active_profile_0"), "\x80");

        EXPECT_EQ(_extatp_profile_cb(1, 5, 0, 1), 0);
        EXPECT_EQ(_extatp_profile_cb(0, 0, 2, 1), 0);
        EXPECT_EQ(_extatp_profile_cb(0, -1, 0, 1), 0);
    });
}

}  // namespace

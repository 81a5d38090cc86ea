// Modules that start with the system.
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "core/kernel/module/module.h"
#include "core/kernel/testing.h"
#include "dataservices/iot_app/iot_app.h"
#include "platform/flash/files.h"
#include "platform/flash/testing.h"

namespace {

std::set<std::uint32_t> callers;

void store(const std::string& name, const std::vector<char>& data) {
    EXPECT_EQ(flash::replace(flash::Path(name), data.data(), data.size(),
                             {.missing = true, .directories = true}),
              fs_error::kNone);
}

TEST(ModuleStartUp, RunsTheFirstTenOfTheList) {
    const testing_flash::Folder folder;
    modules::set_request_hook(
        [](std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) -> std::int32_t {
            const kron_module caller = kron_current_module();
            EXPECT_NE(caller.memory, 0u);
            callers.insert(caller.id);
            return 0;
        });
    testing_kernel::run([] {
        std::ifstream in(PROBE_IMAGE, std::ios::binary);
        const std::vector<char> good{std::istreambuf_iterator<char>(in), {}};
        std::vector<char> bad = good;
        bad.back() ^= 1;
        // A bare object, for which nobody vouches, leaves its slot free as well.
        const std::vector<char> bare(good.begin() + 164, good.end());
        std::string list = "bare.bin;bad.bin";
        store("/datatx/bare.bin", bare);
        store("/datatx/bad.bin", bad);
        for (char letter = 'a'; letter < 'a' + 12; ++letter) {
            store(std::string("/datatx/") + letter, good);
            list = list + ';' + letter;
        }
        store("/datatx/oem_app_path.ini", {list.begin(), list.end()});
        store("/core/boot.bin", good);

        kron_txm_module_manager();
        EXPECT_EQ(boot_module_load(), 0);
        oem_app_load();
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(callers.size(), 11u);
    });
}

}  // namespace

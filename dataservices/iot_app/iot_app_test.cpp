#include "dataservices/iot_app/iot_app.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>
#include <string>
#include <vector>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/testing.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/testing.h"
#include "dataservices/iot_app/log/log.h"
#include "platform/flash/testing.h"

namespace {

std::vector<std::string> lines;

void capture_messages() {
    msg::outlets.print = [](const msg::Call& call, std::va_list arguments) -> std::uint64_t {
        const auto* site = static_cast<const msg_const_rec*>(call.site);
        EXPECT_EQ(site->ss_id, 65);
        EXPECT_STREQ(site->fmt, "%s");
        lines.push_back(va_arg(arguments, const char*));
        return 0;
    };
}

TEST(IotApp, RoutesRequests) {
    testing_kernel::run([] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        EXPECT_EQ(register_dxi_version_handler_txm(), 0);
        EXPECT_EQ(dxi_module_request_hook(0x40000, 0, 1, 2), -1) << "nobody serves it yet";
        dxi_set_module_api([](std::uint32_t kind, std::uint32_t receiver, std::uint32_t record) {
            return static_cast<std::int32_t>(kind * 100 + receiver * 10 + record);
        });
        EXPECT_EQ(dxi_module_request_hook(0x40000, 1, 2, 3), 123);
        EXPECT_EQ(dxi_module_request_hook(0x40001, 1, 2, kDxiNoWords), -1);
        EXPECT_EQ(dxi_module_request_hook(65585 - 0x10000, 1, 2, kDxiNoWords), 29);

        const std::uint8_t kFirst[26] = {1, 0, 3, 0, 0, '1', '.', '3', '.', '0'};
        std::uint8_t entry[26];
        const auto out = reinterpret_cast<std::uint32_t>(entry);
        const auto version = [&](std::uint32_t id, std::uint32_t index, std::uint32_t to) {
            return dxi_module_request_hook(id - 0x10000, index, to, kDxiNoWords);
        };
        EXPECT_EQ(version(66383, 0, out), 0);
        EXPECT_EQ(std::memcmp(entry, kFirst, sizeof entry), 0);
        EXPECT_EQ(version(66383, 0x104, out), 0);
        EXPECT_STREQ(reinterpret_cast<char*>(entry + 5), "1.2.0");
        EXPECT_EQ(version(66383, 5, out), -1);
        EXPECT_EQ(version(66383, 0, 0), -1);
        EXPECT_EQ(version(66385, 0, out), -1);
    });
}

TEST(IotApp, CutsLongLines) {
    capture_messages();
    iotapp_log_msg("file", 1, 8, "%s", std::string(600, 'x').c_str());
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0], std::string(511, 'x'));
}

TEST(IotApp, GoesOnAfterModulesThatFail) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        capture_messages();
        oem_app_load();
        EXPECT_TRUE(lines.empty()) << "no list";

        const std::string start = "oem_app_load : Module ";
        const std::string list = "bad.bin;gone.bin\n;";
        testing_efs::put("/datatx/oem_app_path.ini", list);
        efs_put("/datatx/bad.bin", "no module", 9, kEfsCreate, 0600);
        oem_app_load();
        const std::vector<std::string> expected{
            start + "name list " + list + ";\n",
            start + "name bad.bin\n",
            start + "path /datatx/bad.bin\n",
            start + "name bad.bin failed file load and index 0\n",
            start + "name gone.bin\n\n",
            start + "path /datatx/gone.bin\n\n",
            start + "name gone.bin\n failed to open file\n",
            start + "name \n",
            start + "path /datatx/\n",
            start + "name  failed to open file\n",
            "oem_app_load : Done !!!\n",
        };
        EXPECT_EQ(lines, expected);

        lines.clear();
        efs_put("/datatx/oem_app_path.ini", "\0a.bin", 6, kEfsCreate, 0600);
        oem_app_load();
        EXPECT_EQ(lines, (std::vector<std::string>(2, start + "name list \n")));
        EXPECT_NE(boot_module_load(), 0) << "there is none";
    });
}

}  // namespace

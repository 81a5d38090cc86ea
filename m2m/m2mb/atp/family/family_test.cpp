#include <fstream>
#include <iterator>
#include <vector>

#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/rm/rm.h"
#include "platform/flash/files.h"
#include "platform/modules/modules.h"

namespace {

// The parser is more urgent than the module: the second command runs before the release of the
// first one has returned.
TEST(CommandsOfModule, EndWithACrashOrWithItAlsoLaterInALine) {
    testing_atp::run([](M2MB_ATP_T*) {
        modules::set_request_hook(dxi_module_request_hook);
        m2mb_atp_register_family();
        m2mb_rm_start();
        std::ifstream in(TWO_COMMANDS_IMAGE, std::ios::binary);
        const std::vector<char> image{std::istreambuf_iterator<char>(in), {}};
        ASSERT_EQ(
            flash::replace(flash::Path("/two.bin"), image.data(), image.size(), {.missing = true}),
            fs_error::kNone);
        static modules::Instance module;
        ASSERT_EQ(modules::load(module, "two", "/two.bin"), kernel::kSuccess);
        ASSERT_EQ(modules::start(module), kernel::kSuccess);
        testing_kernel::sleep_ms(100);
        for (const char* line : {"AT#CRASH\r", "AT#CRASH\r", "AT#TASK\r", "AT#TASK\r"}) {
            EXPECT_TRUE(testing_atp::host.talk(line).ends_with("\r\nERROR\r\n")) << line;
        }
        EXPECT_EQ(testing_atp::host.talk("AT#DONE;#STUCK\r"), "AT#DONE;#STUCK\r")
            << "only the echo";
        EXPECT_EQ(modules::unload(module), kernel::kSuccess);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(testing_atp::host.received(), "\r\nERROR\r\n");
    });
}

}  // namespace

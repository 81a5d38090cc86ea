#include <optional>
#include <vector>

#include "m2m/m2mb/atp/family/family.h"
#include "m2m/m2mb/atp/testing.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/testing/testing.h"
#include "platform/modules/modules.h"

namespace {

// The parser is more urgent than the module: the second command runs before the release of the
// first one has returned.
TEST(CommandsOfModule, EndWithACrashOrWithItAlsoLaterInALine) {
    testing_atp::run([](M2MB_ATP_T*) {
        m2mb_atp_register_family();
        std::optional<testing_m2mb::Module> module(TWO_COMMANDS_IMAGE);
        testing_kernel::sleep_ms(100);
        for (const char* line : {"AT#CRASH\r", "AT#CRASH\r", "AT#TASK\r", "AT#TASK\r"}) {
            EXPECT_TRUE(testing_atp::host.talk(line).ends_with("\r\nERROR\r\n")) << line;
        }
        EXPECT_EQ(testing_atp::host.talk("AT#DONE;#STUCK\r"), "AT#DONE;#STUCK\r")
            << "only the echo";
        module.reset();
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(testing_atp::host.received(), "\r\nERROR\r\n");
    });
}

}  // namespace

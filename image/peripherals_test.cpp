// Pins, buses, the identity and the modem's configuration in the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

using testing_image::Module;

constexpr char kOk[] = "\r\nOK\r\n";

std::string line(const std::string& text) { return "\r\n" + text + "\r\n" + kOk; }

void stop_echo(Module& module) { ASSERT_EQ(module.talk("ATE0\r", 11), "ATE0\r\r\nOK\r\n"); }

TEST(Peripherals, TheSampleUsesThem) {
    const testing_image::Folder folder;
    testing_image::install(folder, {PERIPHERALS_IMAGE});
    Module module(folder, {"set imsi 226062800000008\nwire 4 6\nwatch 4\n"});
    stop_echo(module);
    ASSERT_TRUE(module.knows("AT#INFO=9"));

    const std::pair<std::string, std::string> exchanges[] = {
        {"#INFO=0", R"(#INFO: 1,"490154203237518")"},
        {"#INFO=4", R"(#INFO: 1,"NX510")"},
        {"#INFO=7", R"(#INFO: 1,"226062800000008")"},
        {"#INFO=9", R"(#INFO: 1,"undefined")"},
        {"#INFO=12", R"(#INFO: 1,"89882110000001234567")"},
        {"#SPILOOP=1,960000", "#SPILOOP: 4096,1,0"},
        {"#I2CECHO=80,16", "#I2CECHO: 2,2,DEAD"},
        {"#I2CECHO=81,16", "#I2CECHO: -1,-1,0000"},
        {"#SPILOOP=1,959999", "#SPILOOP: -1,0,1"},
        {"#PINOPEN=1,1", "#PINOPEN: 0"},
        {"#PINOPEN=1,1", "#PINOPEN: -1"},
        {"#PINOPEN=0,1", "#PINOPEN: -1"},
        {"#PINOPEN=11,1", "#PINOPEN: -1"},
        {"#PINOPEN=2,0", "#PINOPEN: 0"},
        {"#PINWATCH=2,0", "#PINWATCH: 0,0,0"},
    };
    for (const auto& [typed, answer] : exchanges) EXPECT_EQ(module.ask("AT" + typed), line(answer));

    const auto three_edges_give = [&](const std::string& answer) {
        for (const char level : std::string("101010")) {
            EXPECT_EQ(module.ask(std::string("AT#PINWRITE=1,") + level), line("#PINWRITE: 0"));
        }
        return module.ask("AT#PINWATCH=2,1") == line(answer);
    };
    EXPECT_TRUE(three_edges_give("#PINWATCH: 0,3,0"));
    EXPECT_TRUE(three_edges_give("#PINWATCH: 0,3,3"));
    EXPECT_TRUE(module.logs("pin 4: high"));
}

TEST(Peripherals, IdentityAndChoicesOutliveARestart) {
    const testing_image::Folder folder;
    std::string terminal_id;
    {
        Module module(folder);
        stop_echo(module);
        ASSERT_TRUE(module.knows("AT#MBNMCFGTEST=?"));
        terminal_id = module.ask("AT#TID");
        EXPECT_EQ(terminal_id.find_first_not_of("0123456789abcdef", 8), 40u);
        EXPECT_EQ(terminal_id, line("#TID: " + terminal_id.substr(8, 32) + ",0"));
        EXPECT_EQ(module.ask("AT#MBNMCFG=1,1"), kOk);
        EXPECT_EQ(module.ask("AT#M2MBACKUP=1"), kOk);
        EXPECT_EQ(module.ask("AT#M2MBACKUP?"), line("#M2MBACKUP: 0"));
    }
    Module module(folder);
    ASSERT_TRUE(module.knows("AT#MBNMCFGTEST=?"));
    module.ask("ATE0");
    EXPECT_EQ(module.ask("AT#TID"), terminal_id);
    EXPECT_EQ(module.ask("AT#M2MBACKUP?"), line("#M2MBACKUP: 1"));
    EXPECT_NE(module.ask("AT#MBNMCFG?").find("#MBNMCFG: 1,1,0,Test network"), std::string::npos);
}

}  // namespace

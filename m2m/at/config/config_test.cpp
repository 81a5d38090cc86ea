#include "m2m/at/config/config.h"

#include <gtest/gtest.h>

#include "m2m/m2mb/atp/testing.h"

namespace {

using testing_atp::host;

constexpr char kRefused[] = "+CME ERROR: 4|";

struct Exchange {
    const char *typed, *lines;  // each line ends in '|'
    const char* script = "";    // before it is typed
    std::uint32_t ms = 500;
};

std::string lines_of(std::string text) {
    std::erase(text, '\r');
    std::string lines;
    for (const char character : text) {
        if (character != '\n') lines += character;
        if (character == '\n' && !lines.empty() && lines.back() != '|') lines += '|';
    }
    return lines.starts_with("AT") ? lines.substr(lines.find('|') + 1) : lines;  // the echo
}

void expect(std::initializer_list<Exchange> exchanges) {
    testing_atp::run([&](M2MB_ATP_T* parser) {
        app_init_atm2m(parser);
        host.talk("AT+CMEE=1\r");
        for (const Exchange& one : exchanges) {
            testing_atp::script(one.script);
            EXPECT_EQ(lines_of(host.talk(one.typed + std::string("\r"), one.ms)), one.lines)
                << one.typed << " after " << one.script;
        }
    });
}

TEST(ConfigCommands, ChooseAPackage) {
    expect({
        {"AT#MBNMCFG=?", "#MBNMCFG: (0,1),(0,1)|OK|"},
        {"AT#MBNMCFGLIST",
         "#MBNMCFGLIST: 0,1,0,Generic,0x02010100,67656E65726963|"
         "#MBNMCFGLIST: 1,0,0,Test network,0x02010200,746573742D6E6574776F726B|OK|"},
        {"AT#MBNMCFG=1,0", kRefused},
        {"AT#MBNMCFG=2,1", kRefused},
        {"AT#MBNMCFG=1,2", kRefused},
        {"AT#MBNMCFG=1", kRefused},
        {"AT#MBNMCFG=,1", kRefused},
        {"AT#MBNMCFG=18446744073709551617,1", kRefused},
        {"AT#MBNMCFG", kRefused},
        {"AT#MBNMCFG=1,1", kRefused, "fail pdc 43 3"},
        {"AT#MBNMCFG=1,1", "OK|"},
        {"AT#MBNMCFG?", "#MBNMCFG: 0,0,0,Generic|#MBNMCFG: 1,0,1,Test network|OK|"},
        {"AT#MBNMCFG=0,1", "OK|"},
        {"AT#MBNMCFG?", "#MBNMCFG: 0,0,1,Generic|#MBNMCFG: 1,0,0,Test network|OK|"},
        {"AT#MBNMCFG=0,0", "OK|"},
        {"AT#MBNMCFG?", "#MBNMCFG: 0,0,0,Generic|#MBNMCFG: 1,0,0,Test network|OK|"},
    });
}

TEST(ConfigCommands, ListsOfOtherLengths) {
    expect({
        {"AT#MBNMCFG=?", "#MBNMCFG: (0-2),(0,1)|OK|", "set packages 3"},
        {"AT#MBNMCFG?",
         "#MBNMCFG: 0,0,0,Laboratory|#MBNMCFG: 1,1,0,Generic|#MBNMCFG: 2,0,0,Test network|OK|"},
        {"AT#MBNMCFG=?", "#MBNMCFG: (0),(0,1)|OK|", "set packages 1"},
        {"AT#MBNMCFG=?", kRefused, "set packages 0"},
        {"AT#MBNMCFGLIST", kRefused},
        {"AT#MBNMCFGTEST=6", "OK|"},
        {"AT#MBNMCFGTEST=5,0", kRefused},
    });
}

TEST(ConfigCommands, SingleRequests) {
    expect({
        {"AT#MBNMCFGTEST=10", kRefused},
        {"AT#MBNMCFGTEST=0", "OK|"},
        {"AT#MBNMCFGTEST=1", "OK|"},
        {"AT#MBNMCFGTEST=2", kRefused},
        {"AT#MBNMCFGTEST=3", "OK|"},
        {"AT#MBNMCFGTEST=12", "OK|"},
        {"AT#MBNMCFGTEST=12", kRefused, "fail pdc 42 3"},
        {"AT#MBNMCFGTEST=6", "#MBNMCFGLIST: 0,0,0,,0x00000000,67656E65726963|OK|",
         "set packages 1"},
        {"AT#MBNMCFGTEST=261", "OK|"},
        {"AT#MBNMCFGTEST=10", "#MBNMCFGLIST: 0,1,0,Generic,0x02010100,67656E65726963|OK|"},
        {"AT#MBNMCFGTEST=10", kRefused, "fail pdc 40 3"},
        {"AT#MBNMCFGTEST=13", "OK|"},
        {"AT#MBNMCFGTEST=13", kRefused},
        {"AT#MBNMCFGTEST=5,0", "OK|"},
        {"AT#MBNMCFGTEST=0", kRefused, "lose pdc 0", 31'000},
    });
}

TEST(ConfigCommands, BackupAndTerminalId) {
    expect({
        {"AT#M2MBACKUP=?", "#M2MBACKUP: (0,1)|OK|"},
        {"AT#M2MBACKUP=1", "OK|"},
        {"AT#M2MBACKUP?", "#M2MBACKUP: 0|OK|"},
        {"AT#M2MBACKUP=", "OK|"},
        {"AT#M2MBACKUP=2", kRefused},
        {"AT#M2MBACKUP=01", kRefused},
        {"AT#M2MBACKUP=1,1", kRefused},
        {"AT#M2MBACKUP", kRefused},
        {"AT#TID=?", "OK|"},
        {"AT#TID?", kRefused},
        {"AT#TID", kRefused},  // there is no factory record
    });
}

}  // namespace

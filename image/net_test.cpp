// The IP stack in the running image.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

TEST(Net, TheSamplePings) {
    const testing_image::Folder folder;
    testing_image::install(folder, {ONLINE_IMAGE});
    testing_image::Module module(folder);
    // The echo is still on for this command: five characters of it, then a line end, OK and
    // another line end make 11. Later answers come without an echo and can be compared whole.
    ASSERT_EQ(module.talk("ATE0\r", 11), "ATE0\r\r\nOK\r\n");
    const auto ping = [&](const std::string& parameters) {
        return module.ask("AT#NETPING=" + parameters);
    };
    ASSERT_TRUE(module.knows(R"(AT#NETPING="127.1")"));

    // A failed ping is still an answered command: it reports a negative result and ends with OK.
    // Only a name that gives no address, below, ends with ERROR.
    const std::pair<std::string, std::string> exchanges[] = {
        {R"("127.0.0.1")", R"(0,"Ping Reply",64)"},
        {R"("::1",3000)", R"(0,"Ping Reply",255)"},
        {R"("224.0.0.1")", R"(-20021,"",0)"},
        {R"("10.0.2.2")", R"(-1,"Request timeout",0)"},
    };
    for (const auto& [parameters, answer] : exchanges) {
        EXPECT_EQ(ping(parameters), "\r\n#NETPING: " + answer + "\r\n\r\nOK\r\n");
    }
    EXPECT_EQ(ping(R"("nowhere")"), "\r\nERROR\r\n");
}

TEST(Net, TheFirstPortCanBeTheStacksConsole) {
    const testing_image::Folder folder;
    // Written before the module starts, since the choice of the console is made during the start.
    testing_image::put(folder, "datatx/vcon_config", "1");
    testing_image::Module module(folder);
    const std::string greeting = "NICHESTACKINIT done\r\n";
    EXPECT_EQ(module.talk("", greeting.size()), greeting);
    EXPECT_TRUE(testing_host::eventually([&] { return !module.file("clac.txt").empty(); }))
        << "the start goes on";
}

}  // namespace

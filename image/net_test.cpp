// The IP stack in the running image.
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "image/testing/module.h"

namespace {

namespace fs = std::filesystem;

void write(const testing_image::Folder& folder, const char* path, const char* text) {
    const fs::path file = folder.path / "flash/files" / path;
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text;
}

bool eventually(const std::function<bool()>& holds) {
    const auto end = testing_image::Clock::now() + testing_image::kLongest;
    while (!holds()) {
        if (testing_image::Clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

TEST(Net, TheSamplePings) {
    const testing_image::Folder folder;
    write(folder, "mod/appcfg.ini", "[m2m]\nrun=1\n[exe]\nname=online.bin\nrun=1\n");
    fs::copy_file(ONLINE_IMAGE, folder.path / "flash/files/mod/online.bin");
    testing_image::Module module(folder);
    ASSERT_EQ(module.talk("ATE0\r", 11), "ATE0\r\r\nOK\r\n");
    const auto ping = [&](const std::string& parameters) {
        std::string answer = module.talk("AT#NETPING=" + parameters + "\r", 1);
        eventually([&] {
            if (answer.ends_with("OK\r\n") || answer.ends_with("ERROR\r\n")) return true;
            answer += module.talk("", 1);
            return false;
        });
        return answer;
    };
    ASSERT_TRUE(eventually([&] { return ping(R"("127.1")").ends_with("OK\r\n"); }));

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
    write(folder, "datatx/vcon_config", "1");
    testing_image::Module module(folder);
    const std::string greeting = "NICHESTACKINIT done\r\n";
    EXPECT_EQ(module.talk("", greeting.size()), greeting);
    EXPECT_TRUE(eventually([&] { return !module.file("clac.txt").empty(); }))
        << "the start goes on";
}

}  // namespace

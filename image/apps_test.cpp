// A host installs an application over the AT port, and starts and stops it.
#include <gtest/gtest.h>

#include <string>

#include "image/testing/module.h"

namespace {

using testing_image::Folder;
using testing_image::Line;
using testing_image::Module;

bool is_ok(const std::string& answer) { return answer.ends_with("\r\nOK\r\n"); }

void write_image(Line& line, const std::string& name, const char* source) {
    const std::string image = testing_host::read_file(source);
    const std::string command =
        "AT#M2MWRITE=\"" + name + "\"," + std::to_string(image.size()) + ",1\r";
    line.talk_until(command, [](const std::string& text) { return text.ends_with(">>>"); });
    EXPECT_EQ("\r\nOK\r\n", line.talk(image, 6));
}

TEST(Applications, AreInstalledStartedStoppedAndDeleted) {
    const Folder folder;
    Module module(folder);
    ASSERT_TRUE(module.knows("AT#M2MRAM"));
    write_image(module.line(), "app.bin", HELLO_IMAGE);
    EXPECT_TRUE(is_ok(module.ask("AT+M2M=1")));
    ASSERT_TRUE(module.logs("module app.bin: started"));
    ASSERT_TRUE(module.knows("AT#HELLO=1"));
    EXPECT_FALSE(is_ok(module.ask("AT#M2MRUN=4,\"app.bin\"")));

    const char* const kStopAndStart[][2] = {
        {"3,\"app.bin\"", "4,\"app.bin\""}, {"3", "4"}, {"3", "5,\"app.bin\""}};
    for (const auto& [stop, start] : kStopAndStart) {
        EXPECT_TRUE(is_ok(module.ask(std::string("AT#M2MRUN=") + stop)));
        EXPECT_FALSE(is_ok(module.ask("AT#HELLO=1")));
        EXPECT_TRUE(is_ok(module.ask(std::string("AT#M2MRUN=") + start)));
        EXPECT_TRUE(module.knows("AT#HELLO=1"));
    }

    write_image(module.line(), "other.bin", HOLDER_IMAGE);
    EXPECT_TRUE(is_ok(module.ask("AT#M2MRUN=5,\"other.bin\"")));
    EXPECT_TRUE(module.logs("module other.bin: started"));
    EXPECT_FALSE(is_ok(module.ask("AT#HELLO=1")));

    EXPECT_TRUE(is_ok(module.ask("AT#M2MDEL=\"app.bin\"")));
    EXPECT_EQ(std::string::npos, module.file("mod/appcfg.ini").find("app.bin"));
}

TEST(Applications, ComeOverUsbToo) {
    const Folder folder;
    Module module(folder, {.options = {"--usb", folder.path / "usb"}});
    ASSERT_TRUE(module.knows("AT#M2MRAM"));
    Line mdm(folder.path / "usb/MDM");
    write_image(mdm, "app.bin", HELLO_IMAGE);
    EXPECT_TRUE(module.file("mod/app.bin") == testing_host::read_file(HELLO_IMAGE));
    EXPECT_EQ("AT#M2MRUN=0\r\r\nOK\r\n", mdm.ask("AT#M2MRUN=0"));
}

}  // namespace

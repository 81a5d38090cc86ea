// The whole module, with a host's program at its first serial port.
#include <gtest/gtest.h>

#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>

#include "image/testing/module.h"

namespace {

using testing_image::Module;

struct Exchange {
    std::string_view typed, received;
};
void talk(Module& module, std::initializer_list<Exchange> exchanges) {
    for (const auto& [typed, received] : exchanges) {
        ASSERT_EQ(received, module.talk(typed, received.size())) << typed;
    }
}

TEST(Image, AnswersAtCommands) {
    const testing_image::Folder folder;
    {
        Module module(folder);
        talk(module,
             {
                 {"AT\r", "AT\r\r\nOK\r\n"},
                 {"ATE0\r", "ATE0\r\r\nOK\r\n"},
                 {"AT\r", "\r\nOK\r\n"},
                 {"AT+IFC?;+IFC=?\r", "\r\n+IFC: 0,0\r\n\r\n+IFC: (0,2),(0,2)\r\n\r\nOK\r\n"},
                 {"A/", "\r\n+IFC: 0,0\r\n\r\n+IFC: (0,2),(0,2)\r\n\r\nOK\r\n"},
                 {"AT+IFC=1,1\r", "\r\nERROR\r\n"},
                 {"AT+CMEE=2\r", "\r\nOK\r\n"},
                 {"AT+IFC=1,1\r", "\r\n+CME ERROR: operation not supported\r\n"},
                 {"AT+CMEE=1\r", "\r\nOK\r\n"},
                 {"AT+IFC=1,1\r", "\r\n+CME ERROR: 4\r\n"},
                 {"AT+IFC?x\r", "\r\nERROR\r\n"},
                 {"AT+CSQ;+IFC?\r", "\r\n+CSQ: 24,99\r\n\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
                 {"AT+CMGF=1\r", "\r\nOK\r\n"},
                 {"AT+CMGS=\"123\"\r", "\r\n> "},
                 {"AT&K3\x1A", "\r\n+CMGS: 1\r\n\r\nOK\r\n"},
                 {"A/", "\r\n> "},
                 {"\x1B", "\r\nOK\r\n"},
                 {"AT+IFC?\r", "\r\n+IFC: 0,0\r\n\r\nOK\r\n"},
                 {"AT&K3\r", "\r\nOK\r\n"},
             });
        EXPECT_TRUE(module.file("clac.txt").ends_with("+IFC\r\n&K\r\nE\r\n"));
    }
    {
        Module restarted(folder);
        talk(restarted, {{"AT+IFC?\r", "\r\n+IFC: 2,2\r\n\r\nOK\r\n"}});
    }
}

TEST(Image, StartsTheCustomerModulesOfItsList) {
    const testing_image::Folder folder;
    testing_image::install(folder, {HELLO_IMAGE});
    Module module(folder);
    EXPECT_TRUE(module.knows("AT#HELLO=1,2"));
}

TEST(Image, SaysWhyItDoesNotStart) {
    const testing_image::Folder folder;
    const Module running(folder);
    const std::string flash = " --flash " + (folder.path / "flash").string();
    const std::string file = " --flash " + (folder.path / "flash/files.log").string();
    const struct {
        std::string options, why;
    } cases[] = {
        {flash, "another module runs with this flash folder"},
        {file, "Not a directory"},
        {" --uart2", "--uart2: its value is missing"},
        {" --uart2 nowhere", "--uart2: wrong value nowhere"},
        {" --uart3 pty", "--uart3: unknown option"},
    };
    for (const auto& [options, why] : cases) {
        std::FILE* start = ::popen((APPIMAGE + options + " 2>&1 </dev/null").c_str(), "r");
        ASSERT_NE(nullptr, start);
        std::string said;
        for (int byte; (byte = std::fgetc(start)) != EOF;) said += static_cast<char>(byte);
        EXPECT_NE(0, ::pclose(start)) << options;
        EXPECT_NE(said.npos, said.find(why)) << options << ": " << said;
    }
}

}  // namespace

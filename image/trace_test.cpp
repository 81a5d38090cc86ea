#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "image/testing/diag.h"
#include "image/testing/module.h"
#include "platform/bytes/testing.h"
#include "platform/hw/trace/records.h"

namespace {

using testing_bytes::from_hex;
using testing_image::ask_diag;
using testing_image::diag_frame;
using testing_image::Folder;
using testing_image::Line;
using testing_image::Module;

constexpr char kScript[] = "debugagent/agent_cfg_def.txt";
constexpr char kLog[] = "debugagent/agent_log.txt";

void expect(Line& line, std::initializer_list<std::pair<const char*, const char*>> exchanges) {
    for (const auto& [request, response] : exchanges) {
        EXPECT_EQ(ask_diag(line, from_hex(request)), diag_frame(from_hex(response))) << request;
    }
}

// The modem announces its commands a moment after the port has opened.
void wait_for_the_modem(Line& line) {
    const std::string request = from_hex("4B F0 07 00 AA");
    EXPECT_TRUE(
        testing_host::eventually([&] { return ask_diag(line, request) == diag_frame(request); }));
}

TEST(Trace, IsControlledOverTheDiagnosticPortWhichAlsoLeadsToTheModem) {
    const Folder folder;
    testing_image::put(folder, "nv/item_files/rdm_map", "0 2\n");
    std::string steps;
    for (int second = 1; second < 60; ++second) {
        steps += "at " + std::to_string(second) + " debug from afar\n";
    }
    Module module(folder, {steps, {"--uart2", "pty:" + (folder.path / "diag").string()}});
    ASSERT_TRUE(module.knows("AT"));
    Line line(folder.path / "diag");
    wait_for_the_modem(line);
    expect(line, {{"4B 5A 00 01", "4B 5A 00 01 00 00 00"},
                  {"4B 5A 01 01 05", "4B 5A 01 01 03"},
                  {"4B 5A 0B 01 01 78 00 00 00", "4B 5A 0B 01 83"},
                  {"4B 5A 0B 01 01 FF FF FF FF", "4B 5A 0B 01 02"},
                  {"4B 5A 0B 01 01 FF FF FF FF", "4B 5A 0B 01 01"},
                  {"4B 5A 39 01 02", "4B 5A 39 01 00"},
                  {"4B 5A 01 01 06", "4B 5A 01 01 00"},
                  {"4B F1 07 00", "13 4B F1 07 00"}});
    const auto has_message = [](const std::string& text) {
        return text.find("from afar") != text.npos;
    };
    EXPECT_TRUE(has_message(
        line.talk_until(diag_frame(from_hex("7D 04 41 00 41 00 00 00 08 00 00 00")), has_message)));

    EXPECT_TRUE(module.file(kScript).starts_with("# "));
    EXPECT_TRUE(module.file(kLog).ends_with("Config done.\n"));
}

TEST(Trace, AScriptSetsItUpAndAFaultInItStopsNoStart) {
    const Folder folder;
    testing_image::put(folder, kScript, "sink set ddr\netm modem enable\nsink set tpiuB\n");
    Module module(folder, {.options = {"--usb", folder.path / "usb"}});
    ASSERT_TRUE(module.knows("AT"));
    const std::string log = module.file(kLog);
    EXPECT_NE(log.find("DA: sink set to DDR\n"), log.npos) << log;
    EXPECT_NE(log.find("DA: SS2 ETM enabled\n"), log.npos) << log;
    EXPECT_TRUE(log.ends_with("reader 0, parser 4\n")) << log;

    // This composition has no trace port.
    Line line(folder.path / "usb/DIAG");
    expect(line, {{"4B 5A 01 01 03", "4B 5A 01 01 01"},
                  {"4B 5A 01 01 04", "4B 5A 01 01 01"},
                  {"4B 5A 00 01", "4B 5A 00 01 01 00 00"}});
}

TEST(Trace, DiagnosticsAnswerDatagramsOfEverySize) {
    const Folder folder;
    Module module(folder, {.options = {"--diag-udp", "0"}});
    ASSERT_TRUE(module.knows("AT"));
    const std::string log = module.log(), before_port = "service 4097: 127.0.0.1:";
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(std::stoi(log.substr(log.find(before_port) + before_port.size())));
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    Line line(socket);

    for (const std::size_t size : {0, 1, 2048, 16'001, 65'507}) {
        ASSERT_EQ(::send(socket, std::string(size, 'x').data(), size, 0), ssize_t(size));
    }
    line.send("\x7E");
    wait_for_the_modem(line);
    expect(line, {{"4B 5A 00 01", "4B 5A 00 01 00 00 00"}});
}

TEST(Trace, BothUsbSinksBringEveryRecordInOrder) {
    const Folder folder;
    testing_image::put(folder, "nv/item_files/hsusb/device_composition", "\x45");
    testing_image::put(folder, kScript,
                       "stm enable\nswt apps set event 104 enable\nswt apps enable");
    Module module(folder, {.options = {"--usb", folder.path / "usb"}});
    ASSERT_TRUE(module.knows("AT"));
    Line diag(folder.path / "usb/DIAG"), trace(folder.path / "usb/DBGSS");
    for (const char* sink : {"4B 5A 01 01 03", "4B 5A 01 01 04", "4B 5A 01 01 03"}) {
        expect(diag, {{sink, "4B 5A 01 01 00"},
                      {"4B 5A FE 01 68 10 27 00 00", "4B 5A FE 01 00 68 10 27 00 00"}});
        const std::string bytes = trace.talk("", 100'000);
        const auto records = hw::trace::read_records(ByteReader(bytes));
        ASSERT_EQ(records.size(), 10'000u) << sink;
        for (std::uint32_t i = 0; i < 10'000; ++i) {
            ASSERT_EQ(ByteReader(records[i].payload).le32(), i);
        }
    }
}

}  // namespace

// The multiplexer on the running image.
#include <gtest/gtest.h>

#include "dataservices/tethering/cmux/testing.h"
#include "image/testing/module.h"
#include "image/testing/multiplexer_daemon.h"

namespace {

using namespace testing_cmux;

// Leaves channel 1 in data mode.
void multiplex_and_hang_up(testing_image::Line line) {
    // The expected text opens with the echo of the command. After this OK the port carries frames,
    // so what follows is sent and compared as bytes.
    ASSERT_EQ("AT+CMUX=0\r\r\nOK\r\n", line.ask("AT+CMUX=0"));
    const std::string answer = line.talk_until(
        sabm(0) + sabm(1) + msc(1, kReady) + uih(1, "ATD*99#\r"),
        [](const std::string& text) { return text.find("CONNECT") != std::string::npos; });
    // Both opened channels must be acknowledged first, in order. Between the f9 flags, the address
    // is the channel shifted left by two, plus 3: channel 0 gives 03 and channel 1 gives 07.
    EXPECT_TRUE(answer.starts_with(hex("f9 03 73 01 d7 f9 f9 07 73 01 15 f9")));
}

TEST(ImageCmux, LeavesAPlainPortWhenItsHostHangsUp) {
    const testing_image::Folder folder;
    testing_image::Module module(folder, {.options = {"--usb", folder.path / "usb"}});
    ASSERT_TRUE(module.knows("AT+CMUX=?"));
    { const testing_image::Line closed = std::move(module.line()); }
    // The module's own line has been moved into a local that is gone by now, so nothing else holds
    // the port open.
    for (const char* name : {"usb/MDM", "port"}) {
        // The helper takes the line by value, so the port closes when it returns, with the
        // multiplexer still on.
        multiplex_and_hang_up(testing_image::Line(folder.path / name));
        ::sleep(1);  // a terminal that is opened again at once was never seen closed
        EXPECT_EQ("AT\r\r\nOK\r\n", testing_image::Line(folder.path / name).ask("AT")) << name;
    }
}

TEST(ImageCmux, ServesAHostsMultiplexer) {
    const testing_image::Folder folder;
    testing_image::Module module(folder);
    ASSERT_TRUE(module.knows("AT+CMUX=?"));
    const testing_image::MultiplexerDaemon daemon(folder);
    std::vector<testing_image::Line> lines;
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(lines.emplace_back(daemon.open_channel()).ask("AT").ends_with("OK\r\n"));
    }
    // There is no signal: the daemon has switched the radio off.
    for (auto& line : lines) line.send("AT+CSQ\r");
    // Both commands are sent before either answer is read, so the two channels are in use
    // together.
    for (auto& line : lines) {
        const std::string answer =
            line.talk_until("", [](const std::string& text) { return text.ends_with("OK\r\n"); });
        EXPECT_TRUE(answer.ends_with("\r\n+CSQ: 99,99\r\n\r\nOK\r\n")) << answer;
    }
}

}  // namespace

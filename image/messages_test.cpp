// Short messages and the remote SIM in the running image, through their samples.
#include <gtest/gtest.h>

#include "image/testing/module.h"

namespace {

using testing_image::Module;

// The sample's log below tells how it is read: a message to 123 with length 1.
constexpr char kPdu[] = "000100038121F300000178";

// Types the command, if any, and gives the line of its event.
std::string event(Module& module, const std::string& command, const std::string& start) {
    // While `start` has not come, the inner search gives npos, the outer one then finds no line
    // end either, and the wait goes on. Once it has come, the wait lasts until its line is
    // complete.
    const std::string all = module.line().talk_until(
        command.empty() ? "" : command + '\r',
        [&](const auto& text) { return text.find("\r\n", text.find(start)) != text.npos; });
    // Without the event this is the end of the text, so the result is an empty string and `substr`
    // does not throw.
    const std::size_t first = std::min(all.find(start), all.size());
    return all.substr(first, all.find('\r', first) - first);
}

TEST(Messages, AreSentWhileThereIsANetwork) {
    const testing_image::Folder folder;
    testing_image::install(folder, {MESSAGES_IMAGE});
    Module module(folder);
    ASSERT_TRUE(module.knows("AT#SMSSTORE=1"));
    const std::string send = std::string("AT#SMSSEND=\"") + kPdu + '"';
    EXPECT_EQ(event(module, send, "#SMS:"), "#SMS: 1,0,1");
    // The last number has gone up by one since the first message.
    EXPECT_EQ(event(module, send, "#SMS:"), "#SMS: 1,0,2");
    EXPECT_TRUE(module.logs("message sent to 123, length 1"));
    // Turns the radio off. The event then carries a failure and no message number.
    ASSERT_TRUE(module.ask("AT+CFUN=4").ends_with("OK\r\n"));
    EXPECT_EQ(event(module, send, "#SMS:"), "#SMS: 1,1");
}

TEST(Messages, AStoredOneOutlastsARestart) {
    const testing_image::Folder folder;
    testing_image::install(folder, {MESSAGES_IMAGE});
    {
        // The block ends the first module before the second one starts on the same folder.
        Module module(folder);
        ASSERT_TRUE(module.knows("AT#SMSSTORE=2"));
        EXPECT_EQ(event(module, std::string("AT#SMSWRITE=\"") + kPdu + '"', "#SMS:"),
                  "#SMS: 2,0,0");
    }
    Module module(folder);
    ASSERT_TRUE(module.knows("AT#SMSSTORE=2"));
    EXPECT_NE(module.ask("AT+CMGL=4").find(kPdu), std::string::npos);
    // The order matters: the message is listed, read, tagged and sent from the store while it is
    // there, and the last read fails because the step before has deleted it.
    const std::pair<const char*, std::string> kSteps[] = {
        {"AT#SMSLIST=3", "#SMS: 11,0,2,\"00\""},
        {"AT#SMSREAD=0", std::string("#SMS: 5,0,0,3,\"") + kPdu + '"'},
        {"AT#SMSTAG=0,2", "#SMS: 7,0"},
        {"AT#SMSSENDSTORED=0", "#SMS: 3,0,1"},
        {"AT#SMSDELETE=0", "#SMS: 6,0"},
        {"AT#SMSREAD=0", "#SMS: 5,1"},
    };
    for (const auto& [command, line] : kSteps) EXPECT_EQ(event(module, command, "#SMS:"), line);
}

TEST(Card, AnswersTheModemsCommandsAndItsCryptoRequests) {
    const testing_image::Folder folder;
    testing_image::install(folder, {CARD_IMAGE});
    testing_image::put(folder, "sect_data", "abcd");
    // Command 14 for four bytes, every second: it fails until the sample runs.
    std::string script;
    // One request a second from 1 to 59, so that some arrive after the sample has begun to answer.
    for (int second = 1; second < 60; ++second) {
        script += "at " + std::to_string(second) +
                  " request at_parser 0x20 0104000e000000020100000302000000040200000005020000000602"
                  "000000070200000008040004000000090400000000000a00000b010000\n";
    }
    Module module(folder, {script});
    ASSERT_TRUE(module.knows("AT#CARD=0"));
    // Waits for the event numbered 3, which carries a command from the modem to the card; the log
    // then shows the sample's answer to the first one.
    EXPECT_EQ(event(module, "AT#CARD=1", "#CARD: 3"), "#CARD: 3,\"00A4000C023F00\"");
    EXPECT_TRUE(module.logs("APDU 1 answered, length 2, status 9000"));
    EXPECT_TRUE(module.logs("02080000000000000000000104000e00000003640003636261"));
}

}  // namespace

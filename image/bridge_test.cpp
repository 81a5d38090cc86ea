// The serial bridge and the forwarded commands on the running image.
#include <gtest/gtest.h>

#include "dataservices/tethering/cmux/testing.h"
#include "image/testing/module.h"
#include "image/testing/multiplexer_daemon.h"

namespace {

using namespace testing_cmux;
using testing_image::Folder;
using testing_image::Line;
using testing_image::Module;

const std::string kOk = "\r\nOK\r\n", kConnect = "\r\nCONNECT\r\n";

// Makes a condition for talk_until that holds as soon as the part stands anywhere in the text. The
// part is captured by value, since the condition outlives the argument.
auto has(std::string part) {
    return [=](const std::string& text) { return text.find(part) != std::string::npos; };
}

struct Bridged {
    // Runs inside the initialiser of module, so that the map is in the folder before the image
    // starts. For that, folder has to stay declared ahead of module.
    static const Folder& with_map(const Folder& folder) {
        testing_image::put(folder, "nv/item_files/rdm_map", "8 1\n8 4\n");
        return folder;
    }
    Bridged() { EXPECT_TRUE(module.knows("AT+CMUX=?")); }

    Folder folder;
    Module module{with_map(folder), {.options = {"--usb", folder.path / "usb"}}};
};

// Consecutive numbers show lost or swapped parts. The byte between them, 0xF9, is also the flag of
// the multiplexer's basic frames, so a receiver that merely looks for flags would cut the data in
// the wrong places.
std::string megabyte() {
    std::string data;
    for (int i = 0; data.size() < 1'000'000; ++i) data += std::to_string(i) + "\xf9";
    return data;
}

TEST(ImageBridge, SetsTheRateRestartsAndSwitchesOff) {
    const Folder folder;
    Module module(folder);
    ASSERT_TRUE(module.knows("AT+IPR=?"));
    EXPECT_EQ(module.ask("AT+IPR=9600"), "AT+IPR=9600\r" + kOk);
    EXPECT_EQ(module.ask("AT+IPR?"), "AT+IPR?\r\n\r\n \r+IPR:9600 \n \r" + kOk);

    EXPECT_EQ(module.ask("at+cfun=1,1"), "at+cfun=1,1\r" + kOk);
    ASSERT_TRUE(module.logs("power-on reason 0x01"));
    // Opens the port anew after the restart, and repeats the question until the bridge answers
    // again.
    Line line(folder.path / "port");
    ASSERT_TRUE(testing_host::eventually([&] { return line.ask("AT+IPR?").ends_with(kOk); }));
    line.send("AT$DVPWRDN\r");
    EXPECT_EQ(module.program().end(), 0);
}

TEST(ImageBridge, HandsACommandToACustomerModule) {
    const Folder folder;
    testing_image::install(folder, {FORWARDED_IMAGE});
    Module module(folder);
    ASSERT_TRUE(module.knows("AT+FWD=?"));
    // The forwarded command's last line comes behind the OK, so the reading goes on until that
    // line instead of ending at the OK.
    EXPECT_EQ(module.line().talk_until("AT+FWD=1,,\"a,b\"\r", has("6\n\r")),
              "AT+FWD=1,,\"a,b\"\r\n\r+FWD: <1> <> <\"a,b\">" + kOk + "\n\r+FWD:port 6\n\r");
}

TEST(ImageBridge, RefusesCommandsForTheModemOnAnInstanceWithoutABridge) {
    Bridged bridged;
    Line csvt(bridged.folder.path / "usb/CSVT");
    EXPECT_EQ(csvt.ask("AT+CSQ"), "AT+CSQ\r\r\nERROR\r\n");
}

TEST(ImageBridge, ReturnsDataOnBothBridgedPorts) {
    Bridged bridged;
    Line mdm(bridged.folder.path / "usb/MDM");
    const std::string data = megabyte();
    for (Line* line : {&bridged.module.line(), &mdm}) {
        ASSERT_EQ(line->talk("ATD*99#\r", kConnect.size()), kConnect);
        // The port has to stop taking data before the megabyte is through. Then the rest is sent,
        // and the whole megabyte must come back, with what had been waiting in between.
        const std::size_t taken = line->fill(data);
        EXPECT_LT(taken, data.size());
        EXPECT_TRUE(line->talk(data.substr(taken), data.size()) == data);
    }
}

TEST(ImageBridge, ReturnsDataOnAChannel) {
    Bridged bridged;
    Line& line = bridged.module.line();
    ASSERT_EQ(line.ask("AT+CMUX=0"), kOk);
    Demultiplexer channels;
    // Channel 0 is the control channel and is opened before channel 1, which then dials.
    channels.take(line.talk_until(sabm(0) + sabm(1) + uih(1, "ATD*99#\r"), has("CONNECT")));
    // The USB port still answers commands while channel 1 carries data.
    EXPECT_EQ(Line(bridged.folder.path / "usb/MDM").ask("AT"), kOk);

    const std::string data = megabyte();
    std::string frames;
    // Cuts the data into frames of 31 bytes, the default size of the basic option; the last one
    // may be shorter.
    for (std::size_t i = 0; i < data.size(); i += 31) frames += uih(1, data.substr(i, 31));
    std::size_t sorted = 0;
    line.talk_until(frames.substr(line.fill(frames)), [&](const std::string& text) {
        // The text holds all that has come so far, so just its new end goes to the demultiplexer.
        // If it grows from 100 to 250 bytes, sorted changes from 100 to 250 and the bytes from 100
        // on are taken.
        channels.take(std::string_view(text).substr(std::exchange(sorted, text.size())));
        return channels.data[1].size() >= kConnect.size() + data.size();
    });
    EXPECT_TRUE(channels.data[1] == kConnect + data);
}

TEST(ImageBridge, ServesAHostsMultiplexer) {
    Bridged bridged;
    testing_image::MultiplexerDaemon daemon(bridged.folder);
    std::vector<Line> lines;
    for (int i = 0; i < 3; ++i) lines.push_back(daemon.open_channel());
    // All three commands are under way before the first answer is read, so an answer on the wrong
    // channel would be noticed.
    for (Line& line : lines) line.send("AT+CMUX?\r");
    for (Line& line : lines) {
        const std::string answer = line.talk_until("", has(kOk));
        EXPECT_TRUE(answer.ends_with(",127,10,3,30,10,2\r\n" + kOk)) << answer;
    }
}

}  // namespace

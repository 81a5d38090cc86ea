// A host as an application of the platform's LwM2M client, as docs/lwm2m-applications.md tells it.
#include <gtest/gtest.h>

#include <optional>
#include <regex>

#include "dataservices/iot_app/coap/testing/testing.h"
#include "image/testing/lwm2m.h"
#include "image/testing/module.h"

namespace {

using namespace testing_host;
using testing_image::put;

// Runs the module against a scripted server. A test types AT commands on the module's line and
// checks both ends: what the module prints, through `reads`, and what the server receives, through
// `peer`.
class Lwm2mHost : public testing::Test {
  protected:
    Lwm2mHost() {
        testing_image::install_client(folder, peer.port(), 200, "",
                                      "STARTUP_MODE=1;BOOT_UP_SLEEP_TIME=1;");
        module.emplace(folder);
    }

    // Types the command, and takes what has come up to the pattern. Its first group.
    std::string reads(const std::string& pattern, const std::string& command = "") {
        const std::regex wanted(pattern);
        // The search covers the kept text and the new one together, so an event that came up
        // during an earlier command is still found.
        heard += module->line().talk_until(
            command.empty() ? "" : command + '\r',
            [&](const std::string& more) { return std::regex_search(heard + more, wanted); });
        std::smatch found;
        EXPECT_TRUE(std::regex_search(heard, found, wanted)) << pattern << " in " << heard;
        // Copied before `heard` changes, because the match points into it. It is empty if the
        // pattern has no group or nothing matched.
        const std::string group = found.str(1);
        // Only the match is cut out. What stood before and after it stays for later calls, so
        // events may be read in another order than they came, and an old OK is not taken for the
        // next answer.
        if (!found.empty()) heard = found.prefix().str() + found.suffix().str();
        return group;
    }
    std::string ask(const std::string& command) { return reads("\n(OK|ERROR)\r\n", command); }
    void does(const std::string& command) { EXPECT_EQ(ask(command), "OK") << command; }

    std::string start() {
        // Repeated because a module that has just started may not accept the command yet.
        EXPECT_TRUE(eventually([&] { return ask("AT+M2MINIT") == "OK"; }));
        does("AT+M2MEVENT=1,1");
        does("AT+M2MSTART");
        const std::string line = peer.next_line("device POST /rd?");
        reads(R"(\+M2MEVENT:"Registration Completed")");
        // The list of objects begins at the first angle bracket, after the parameters of the
        // registration.
        return line.substr(line.find('<'));
    }

    // The members are destroyed in reverse order: the module ends before its server and its folder
    // go.
    const Folder folder;
    testing_coap::Peer peer;
    std::optional<testing_image::Module> module;
    std::string heard;
};

TEST_F(Lwm2mHost, ServesAnObjectOfItsOwn) {
    ASSERT_TRUE(module->knows("AT+M2MINIT=?"));
    EXPECT_EQ(ask("AT+M2MSTART?"), "ERROR");
    EXPECT_EQ(start(), R"(</>;rt="oma.lwm2m",</1/0>,</2>,</3/0>,</4/0>,</5/0>,</6/0>,</7/0>,</9>,)"
                       "</10/0>,</11>,</15>");
    does("AT+M2MCREATEOBJ=3303,0");
    reads(R"(\+M2MCREATEOBJ: 0\n)");
    EXPECT_TRUE(peer.next_line("device POST /rd/5a").ends_with(",</3303/0>"));
    // Instance 0 of object 3 is already in the list above, so it cannot be created again.
    EXPECT_EQ(ask("AT+M2MCREATEOBJ=3,0"), "ERROR");

    does("AT+M2MREQ=1,1");
    // Only sent, not awaited: the server gets its answer after the host has supplied the value
    // under the request's number.
    peer.say("get /3303/0/5700");
    std::string id = reads(R"(\+M2MREQ:"Read", (\d+),"/3303/0/5700")");
    does("AT+M2MSETMSGDATA=" + id + R"(,"/3303/0/5700",7,21.5)");
    // 69 is the CoAP code 2.05 in one byte: 2 * 32 + 5.
    does("AT+M2MSENDMSG=" + id + ",69");
    EXPECT_EQ(peer.next_line("answer"), "answer 2.05 21.5");
    reads(R"(\+M2MEVENT:"Ack Message", \d+)");

    peer.say("observe /3303/0/5700");
    id = reads(R"(\+M2MREQ:"Observe", (\d+),)");
    // All three values go out under the number of the one observe request. The first is its
    // answer, the later ones are notifications.
    for (const std::string number : {"1", "2", "3"}) {
        does("AT+M2MSETMSGDATA=" + id + R"(,"/3303/0/5700",6,)" + number);
        does("AT+M2MSENDMSG=" + id + ",69," + number);
        EXPECT_EQ(peer.next_line(),
                  (number == "1" ? "answer 2.05 " : "notify /3303/0/5700 ") + number);
    }
    EXPECT_EQ(ask(R"(AT+M2MGET="/3/0/0)"), "ERROR");
    does(R"(AT+M2MGET="/3/0/0")");
    reads(R"(\+M2MGET:"/3/0/0",4,"Brant")");
    does("AT+M2MSETLIFETIME=300");
    EXPECT_TRUE(peer.next_line("device").starts_with("device POST /rd/5a?lt=300"));
}

TEST_F(Lwm2mHost, FollowsWhatTheServerHasCreated) {
    start();
    EXPECT_EQ(peer.ask("post /15 11542 0x080309c10050c10102c10400"), "answer 2.01");
    EXPECT_EQ(peer.ask("post /9 11542 0x08010fc10041c10131c10700c10900c10c00"), "answer 2.01");
    // The client leaves the server, yet the instances created above are in the list of the next
    // start, and also in that of a new process on the same folder.
    does("AT+M2MSTOP=1");
    EXPECT_EQ(peer.next_line("device DELETE"), "device DELETE /rd/5a");
    reads(R"(\+M2MEVENT:"Client Reset")");
    EXPECT_TRUE(start().ends_with("</9/1>,</10/0>,</11>,</15/3>"));
    module.emplace(folder);
    EXPECT_TRUE(start().ends_with("</9/1>,</10/0>,</11>,</15/3>"));

    does(R"(AT+M2MSUBSCRIBE="/15/3/5",1)");
    EXPECT_EQ(peer.ask("post /15/3/5"), "answer 2.04");
    reads(R"(\+M2MOBJCHANGES:"/15/3/5",8,1)");

    does(R"(AT+M2MSUBSCRIBE="/9/1/2",1)");
    // 514 characters in all. The awaited event carries the two that remain after 512, "xy", as
    // 0x7879.
    EXPECT_EQ(peer.ask("put /9/1/2 42 " + std::string(513, 'x') + "y"), "answer 2.04");
    reads(R"(\+M2MOBJCHANGES:"/9/1/2",5,"0x7879"\n)");
    does(R"(AT+M2MSET="/9/1/7",6,3,0)");
    EXPECT_EQ(peer.ask("get /9/1/7"), "answer 2.05 3");
}

}  // namespace

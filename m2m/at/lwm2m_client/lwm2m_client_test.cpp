// The commands with the daemon and the running client. The test is the modem's parser.
#include "m2m/at/lwm2m_client/lwm2m_client.h"

#include <cstring>

#include "dataservices/iot_app/lwm2m/client/testing.h"
#include "dataservices/iot_app/lwm2m/service/service.h"
#include "m2m/at/lwm2m_client/host.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/at.h"

namespace {

using namespace testing_client;

// Plays the modem's side of the AT service: it sends commands to the daemon as indications and
// gathers what comes back in two texts, one for the answers to commands and one for the lines that
// arrive unasked. Taking either text empties it, so an expectation covers what has come since the
// last one was taken.
class Host : public modem::Service {
  public:
    Host() : Service(kAtService) {
        on(kAtAnswer, [this](const at_answer_req& in) {
            answer_.append(in.answer.text, in.answer.text + in.answer.text_count);
            // A part with an odd number completes an answer, and the word for its result is added
            // then. The wait for a command's end looks for that word, so a long answer in several
            // parts is not taken too early.
            if (in.answer.part % 2 == 1) answer_ += in.answer.success ? "OK" : "ERROR";
        });
        on(kAtSendLine, [this](const at_line_req& in) {
            lines_.append(in.line.text, in.line.text + in.line.text_count);
        });
        on(kAtRegister,
           [this](modem::Client& client, const at_register_req& in, at_register_resp&) {
               // The number of names is kept for the test of the groups. The client gets command
               // indications from here on because it has registered.
               groups.push_back(in.names_count);
               client.want(kAtCommand);
           });
    }

    // Without its "AT+M2M". A comma behind a backslash stays in its parameter.
    std::string ask(std::string line) {
        at_command_ind out{};
        // The name ends at the first = or ?, or at the end of the line. What is left chooses the
        // operation: nothing in START, ? in REQ?, =? in EVENT=?, and parameters in REQ=1.
        const std::size_t end = std::min(line.find_first_of("=?"), line.size());
        ("+M2M" + line.substr(0, end)).copy(out.command.name, sizeof out.command.name - 1);
        line.erase(0, end);
        out.command.handle = 7;
        out.command.operation = line.empty()   ? kAtNameOnly
                                : line == "?"  ? kAtRead
                                : line == "=?" ? kAtTest
                                               : kAtSet;
        out.extended_present = out.command.operation == kAtSet;
        // Starts behind the equals sign and puts a zero byte for each comma, so 3303,0 becomes two
        // separate texts. A backslash is dropped and the character behind it is taken as it is,
        // which lets a comma stand inside a quoted id map line.
        for (std::size_t i = 1; out.extended_present && i < line.size(); ++i)
            out.extended[out.extended_count++] = line[i] == '\\'  ? line[++i]
                                                 : line[i] == ',' ? 0
                                                                  : line[i];
        indicate(kAtCommand, out);
        // A missing answer is reported here but does not stop the test; the text gathered so far
        // is then returned and compared.
        EXPECT_TRUE(
            within(10, [&] { return answer_.ends_with("OK") || answer_.ends_with("ERROR"); }));
        return plain(answer_);
    }
    void does(std::initializer_list<std::string> lines) {
        // The command is named in the report, and those behind it are still sent after a failure.
        for (const std::string& line : lines) EXPECT_TRUE(ask(line).ends_with("OK")) << line;
    }
    // The wait lets lines that are still on their way arrive before the text is taken. Called for
    // its effect alone, it throws away what earlier steps have caused.
    std::string heard() { return sleep_s(1), plain(lines_); }

    // The message id of the request that the server then sends, and what the host reads behind it.
    std::pair<std::string, std::string> gets(Manager& server, const std::string& request) {
        // Old lines must go first, because the id is taken from the first line in the text.
        heard();
        // The request is acknowledged at once without a result, since the host has yet to give
        // one; the answer follows as a message of its own.
        EXPECT_EQ(server.ask(request), "ack") << request;
        const std::string lines = heard();
        // The id stands between the first comma with a space and the next comma. From +M2MREQ:1,
        // 12,"/3303/0/1" come the id 12 and the line +M2MREQ:1,"/3303/0/1", so expected lines need
        // not know the number. A line that ends with its id is covered by the limit to the text's
        // size.
        const std::size_t id = lines.find(", ") + 2,
                          end = std::min(lines.find(',', id), lines.size());
        return {lines.substr(id, end - id), lines.substr(0, id - 2) + lines.substr(end)};
    }

    std::vector<int> groups;  // how many names each registration had

  private:
    static std::string plain(std::string& text) {
        // Line ends are removed so that expectations can be written as one text, in which several
        // lines stand directly behind each other.
        std::erase_if(text, [](char it) { return it == '\r' || it == '\n'; });
        return std::exchange(text, "");
    }

    std::string answer_, lines_;
};

// Runs a test body with the daemon, the client and one server in place. The command table and the
// handlers for posted events are set before the daemon is spawned, because it registers the
// commands from them when it starts.
void run_host(const std::function<void(Host&, Manager&)>& body) {
    lwm2m_service_connect();
    at_handler_built_in = lwm2m_at_commands();
    atfwd_handler_table = {at_handler_start, at_handler_dispatch, lwm2m_at_event_urc,
                           lwm2m_at_req_urc, lwm2m_at_objchanges_urc};
    testing_client::run([&] {
        m2mb_trace_init();
        m2mb_trace_enable(TC_LWM2M);
        // The AT service that is already there goes down before this host comes up, so that the
        // daemon finds the host in its place.
        modem::find_service(pcx_idl_service_id(kAtService))->down();
        // Allocated and not deleted, so that the daemon's thread can still reach it when the body
        // has ended.
        static auto& host = *new Host;
        host.up();
        testing_kernel::spawn("atfwd_daemon", 148, atfwd_daemon);
        Manager server;
        start({.config = "STARTUP_MODE=1;ACK_TIMEOUT=3000;", .lifetime = 86400});
        // The commands need a client that is running, so the body waits for it; without one the
        // test ends here.
        ASSERT_TRUE(within(20, lwm2m_client::is_ready));
        body(host, server);
    });
}

// Brings the host to the state from which most tests start: an application that gets requests,
// registered at the server, with instance 0 of one object. The new instance makes the client
// update its registration, and that message is taken here so that the next one a test reads is its
// own. A host with an id map passes INIT=1 and its own object id.
void begin(Host& host, Manager& server, const char* init = "INIT", const char* object = "3303") {
    host.does({init, "REQ=1", "START"});
    ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
    host.does({std::string("CREATEOBJ=") + object + ",0"});
    ASSERT_EQ(server.next(), "POST /rd/5a");
}

// An answer that comes apart from its request is acknowledged with an empty message. Left out, the
// client would send the same answer again, and a later step would read the repetition.
std::string acknowledged(Manager& server) {
    const std::string answer = server.next();
    server.answer(coap::kEmpty);
    return answer;
}

// The further table has 25 names, which must be registered as 20 and 5 behind the first group of
// the built-in table. Its row 0 repeats the name +M2MINIT but has a read handler alone. INIT? must
// therefore be answered from this table, while plain INIT still reaches the built-in one; X24?
// proves that the last row of the second group is found.
TEST(HostCommands, FurtherTablesAreRegisteredInGroupsAndSearchedInTurn) {
    // Static, because the list keeps pointers to the names and rows after the table is added.
    static char names[25][20] = {"+M2MINIT"};
    static at_handler_cmd rows[25];
    for (int i = 0; i < 25; ++i) {
        if (i != 0) std::snprintf(names[i], sizeof names[i], "+M2MX%d", i);
        rows[i].name = names[i];
        rows[i].read = [](const char* name, const at_handler_params&) {
            return at_handler_ok(name, name);
        };
    }
    static at_handler_cmd_list table{nullptr, 25, rows};
    at_handler_cmd_list* node = &table;
    ASSERT_TRUE(cmd_list_extend(&node));
    run_host([](Host& host, Manager&) {
        EXPECT_EQ(std::vector(host.groups.begin() + 1, host.groups.begin() + 3),
                  (std::vector{20, 5}));
        EXPECT_EQ(host.ask("X24?") + host.ask("INIT?") + host.ask("INIT"), "+M2MX24OK+M2MINITOKOK");
    });
}

// Each case gives a server's request, the lines the host must read, the values it sets, the code
// it sends and what the server then receives. The code is a CoAP code as one number, the class
// times 32 plus the detail: 69 is 2.05, 68 is 2.04, 65 is 2.01 and 128 is 4.00. A get of a single
// resource may be answered as text, bytes or TLV according to the format asked for, and a get with
// format 40 is answered with links and attributes.
TEST(HostCommands, AnswerInTheShapeOfTheRequest) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const struct {
            const char *request, *line;
            std::vector<const char*> data;
            const char *code, *answer;
        } kCases[] = {
            {"get /3303/0/1",
             R"(+M2MREQ:1,"/3303/0/1")",
             {R"("/3303/0/1",4,"ab",1)", R"("/3303/0/1",4,"c",0)"},
             "69",
             "2.05 abc"},
            {"get /3303/0/1 42",
             R"(+M2MREQ:1,"/3303/0/1")",
             {R"("/3303/0/1",5,"0x00fF")"},
             "69",
             "2.05 0x00ff"},
            {"get /3303/0/1 42",
             R"(+M2MREQ:1,"/3303/0/1")",
             {R"("/3303/0/1",4,"on")"},
             "69",
             "2.05 0xc2016f6e"},
            {"get /3303/0/1 110",
             R"(+M2MREQ:1,"/3303/0/1")",
             {R"("/3303/0/1",6,5)"},
             "69",
             "2.05 0xc10105"},
            {"get /3303/0",
             R"(+M2MREQ:1,"/3303/0")",
             {R"("/3303/0/1",6,-2)", R"("/3303/0/2/5",8,1)"},
             "69",
             "2.05 0xc101fe8302410501"},
            {"get /3303",
             R"(+M2MREQ:1,"/3303")",
             {R"("/3303/0/1",9,[3:0])"},
             "69",
             "2.05 0x0600c40100030000"},
            {"get /3303/0 40",
             R"(+M2MREQ:5,"/3303/0")",
             {R"("/3303/0",10,"pmin=5")", R"("/3303/0/1")", R"("/3303/0/2",10,"dim=2;st=0.5")"},
             "69",
             "2.05 </3303/0>;pmin=5,</3303/0/1>,</3303/0/2>;dim=2;st=0.5"},
            {"put /3303/0/1 0 on",
             R"(+M2MREQ:2,"/3303/0/1"+M2MREQ:"/3303/0/1",4,"on")",
             {},
             "68",
             "2.04"},
            {"put /3303/0/1 0 0x220d4f4b",
             R"(+M2MREQ:2,"/3303/0/1"+M2MREQ:"/3303/0/1",5,"0x220d4f4b")",
             {},
             "128",
             "4.00"},
            {"put /3303/0/1?pmin=3&gt=1.5&pmax",
             R"(+M2MREQ:4,"/3303/0/1",pmin=3;pmax=;gt=1.5;)",
             {},
             "68",
             "2.04"},
            {"post /3303 11542 0x0304c10107",
             R"(+M2MREQ:12,"/3303"+M2MREQ:"/3303/4/1",5,"0x07")",
             {},
             "65",
             "2.01 /3303/4"},
        };
        // The TLV answers can be read byte by byte. In 0xc101fe8302410501, c1 01 fe is resource 1
        // with the one byte -2, 83 02 is resource 2 with three bytes of instances, and 41 05 01 is
        // its instance 5 with the value 1. In the create, 03 04 opens instance 4 with three bytes,
        // which are c1 01 07, resource 1 with the value 7.
        for (const auto& row : kCases) {
            const auto [id, line] = host.gets(server, row.request);
            EXPECT_EQ(line, row.line);
            for (const char* data : row.data) host.does({"SETMSGDATA=" + id + "," + data});
            // A parameter too many is refused and must not use the request up, since the correct
            // command comes next.
            EXPECT_EQ(host.ask("SENDMSG=" + id + "," + row.code + ",1"), "ERROR");
            host.does({"SENDMSG=" + id + "," + row.code});
            EXPECT_EQ(acknowledged(server), row.answer) << row.request;
            // The request is gone once it has been answered, so a second answer, here 4.04, finds
            // nothing under its id.
            EXPECT_EQ(host.ask("SENDMSG=" + id + ",132"), "ERROR");
        }
    });
}

TEST(HostCommands, AServerHearsThatTheHostCannotReadItsWrite) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        // The client answers both writes itself. Format 110 for a write ends in 4.15, an
        // unsupported format. The TLV byte c1 announces an id and one byte of value, and neither
        // follows, which ends in 4.00. The host must not hear of either request.
        EXPECT_EQ(server.ask("put /3303/0/1 110 []"), "ack");
        EXPECT_EQ(server.next(), "4.15");
        EXPECT_EQ(server.ask("put /3303/0 11542 0xc1"), "ack");
        EXPECT_EQ(server.next(), "4.00");
        EXPECT_EQ(host.heard(), "");
    });
}

// Both count their messages from 1.
TEST(HostCommands, AnObservationOutlivesAnotherServersRequest) {
    run_host([](Host& host, Manager& one) {
        Manager two;
        provision({.config = "STARTUP_MODE=1;ACK_TIMEOUT=3000;",
                   .uri = one.uri(),
                   .lifetime = 86400,
                   .documents = second_server(two.uri())});
        begin(host, one);
        while (!two.next(5).empty()) continue;
        // Each of the two servers numbers its own messages, so their numbers meet. The id that the
        // host reads must still tell the requests apart, or a value meant for one server would go
        // to the other.
        const std::string observation = host.gets(one, "observe /3303/0/1").first;
        EXPECT_NE(host.gets(two, "get /3303/0/2").first, observation);
        EXPECT_NE(host.gets(two, "observe /3303/0/1").first, observation);  // with the same token
        host.does({"SETMSGDATA=" + observation + R"(,"/3303/0/1",6,5)",
                   "SENDMSG=" + observation + ",69"});
        // The number behind # is the notification's place in its observation, and 5 is the value.
        EXPECT_EQ(acknowledged(one), "2.05 #1 5");
        host.heard();
        one.reset();
        // A reset in place of an acknowledgement ends the observation. The host reads this as a
        // line of kind 9 with the known id and no path.
        EXPECT_EQ(host.heard(), "+M2MREQ:9, " + observation);
    });
}

// Both with the first request's token (RFC 7641, 3.3.1 and 3.6).
TEST(HostCommands, AnObservationKeepsItsIdWhenTheServerRenewsOrEndsIt) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const auto [id, line] = host.gets(server, "observe /3303/0/1");
        const std::string value = "SETMSGDATA=" + id + R"(,"/3303/0/1",6,5)",
                          send = "SENDMSG=" + id;
        host.does({value, send + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #1 5");
        // Renewing gives the same id and the same line as the first time, and the numbering goes
        // on with 2 instead of starting again.
        EXPECT_EQ(host.gets(server, "observe /3303/0/1"), std::pair(id, line));
        host.does({value, send + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #2 5");
        EXPECT_EQ(host.gets(server, "cancel /3303/0/1").first, id);
        // Once the server has cancelled, a value for the id is refused, but the request to cancel
        // still waits for its answer. That goes out as a bare 2.05, without a number or a value.
        EXPECT_EQ(host.ask(value), "ERROR");
        host.does({send + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05");
    });
}

TEST(HostCommands, RequestsThatTheHostLeavesUnansweredPushOutOnlyEachOther) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const std::string observation = host.gets(server, "observe /3303/0/1").first;
        const std::string read = host.gets(server, "get /3303/0/2").first;
        // Sends one request for each resource from the first number up to, but not including, the
        // last. Every request has a token of its own, such as o10 or g10, so that none is taken
        // for a renewal of an earlier one.
        const auto ask = [&](const std::string& request, int from, int end) {
            for (int i = from; i < end; ++i) {
                const std::string token = request[0] + std::to_string(i);
                const auto name = [&](coap_message& it) {
                    coap_set_token(&it, token.data(), token.size());
                };
                ASSERT_EQ(server.ask(request + " /3303/0/" + std::to_string(i), name), "ack");
            }
            host.heard();
        };
        const std::string value = "SETMSGDATA=" + read + R"(,"/3303/0/2",6,5)";
        // These are 64 further observations. They must push out neither the first observation nor
        // the read that waits beside it.
        ask("observe", 10, 74);
        // With the read from above, 255 more make 256 that wait, and the oldest can still be given
        // a value. The next request is one too many and pushes out that oldest read, while the
        // observation stays and can be answered at the end.
        ask("get", 10, 265);
        EXPECT_EQ(host.ask(value), "OK") << "256 wait";
        ask("get", 265, 266);
        EXPECT_EQ(host.ask(value), "ERROR");
        host.does({"SETMSGDATA=" + observation + R"(,"/3303/0/1",6,5)",
                   "SENDMSG=" + observation + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #1 5");
    });
}

// The host has brought its object back, and its value was refused for want of a network.
TEST(HostCommands, AnObservationThatGoesOnLeavesItsValueToTheNextTry) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const std::string id = host.gets(server, "observe /3303/0/1").first;
        script("net none");
        sleep_s(3);
        host.does(
            {"DELETEOBJ=3303,0", "CREATEOBJ=3303,0", "SETMSGDATA=" + id + R"(,"/3303/0/1",6,5)"});
        // Sending fails without a network, and the value that was set has to survive that.
        EXPECT_EQ(host.ask("SENDMSG=" + id + ",69"), "ERROR");
        script("net home");
        ASSERT_EQ(server.next(), "POST /rd/5a");
        // The host is told with a line of kind 8 that its observation goes on, under the id it
        // already knows.
        EXPECT_EQ(host.heard(), "+M2MREQ:8, " + id + R"(,"/3303/0/1")");
        // No value is set again here: the one from the failed try is what the server must get.
        host.does({"SENDMSG=" + id + ",69"});
        // Just the value is compared, since the number may depend on the tries before it.
        EXPECT_TRUE(acknowledged(server).ends_with(" 5"));
    });
}

// As a host does that finds no network, and tries again each second.
TEST(HostCommands, AValueThatIsSetAgainTakesTheEarlierOnesPlace) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const std::string id = host.gets(server, "observe /3303/0/1").first;
        // None of these is sent before the next one is set. If they were kept side by side, the
        // answer would hold the same resource many times or the host would be refused at some
        // point.
        for (int value = 1; value <= 600; ++value)
            host.does({"SETMSGDATA=" + id + R"(,"/3303/0/1",6,)" + std::to_string(value)});
        host.does({"SENDMSG=" + id + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #1 600");
    });
}

// As one that could not be sent: the network has gone.
TEST(HostCommands, AValueThatWaitsHoldsNoOtherAnswerUp) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const std::string id = host.gets(server, "observe /3303/0/1").first;
        // This value stays unsent while another request is answered in full.
        host.does({"SETMSGDATA=" + id + R"(,"/3303/0/1",6,5)"});
        const std::string execution = host.gets(server, "post /3303/0/4").first;
        host.does({"SENDMSG=" + execution + ",68"});
        EXPECT_EQ(acknowledged(server), "2.04");
        // The value has been kept for its own id, and goes out as the first notification.
        host.does({"SENDMSG=" + id + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #1 5");
    });
}

// The instance 0 has been there before, and one create stays unanswered.
TEST(HostCommands, EachCreateIsAnsweredWithTheInstanceThatWasMadeForIt) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        // Has the server ask for a new instance and returns the id that the host reads. Each call
        // uses another one-letter token, so that each counts as a new request. The default payload
        // is resource 1 with the value 7 and names no instance, which leaves the number to the
        // host.
        const auto wants = [&](const char* token, const char* what = "0xc10107") {
            host.heard();
            const auto name = [=](coap_message& it) { coap_set_token(&it, token, 1); };
            EXPECT_EQ(server.ask(std::string("post /3303 11542 ") + what, name), "ack");
            const std::string line = host.heard();
            return line.substr(line.find(", ") + 2, line.find(",\"/") - line.find(", ") - 2);
        };
        // Making an instance also causes registration updates, which reach the server between the
        // answers. They are acknowledged and passed over until the 2.01 arrives.
        const auto answer = [&](const std::string& id) {
            host.does({"SENDMSG=" + id + ",65"});
            std::string told;
            while (!(told = acknowledged(server)).starts_with("2.01")) continue;
            return told;
        };
        const std::string early = wants("0");  // while the host is still making its own
        host.does({"CREATEOBJ=3303,10,11", "CREATEOBJ=3303,12"});
        // The host makes 10 and 11 with one command for itself, and then 12 alone for the server.
        // A request asks for one instance, so 12 is the one that belongs to it.
        EXPECT_EQ(answer(early), "2.01 /3303/12");

        // This request stays without an answer to the end, and must not take an instance away from
        // those behind it.
        wants("a");
        const std::string second = wants("b"), third = wants("c");
        host.does({"CREATEOBJ=3303,1"});
        EXPECT_EQ(answer(second), "2.01 /3303/1");
        host.does({"CREATEOBJ=3303,2"});
        const std::string fourth = wants("d");
        host.does({"CREATEOBJ=3303,3"});
        // Instance 3 already exists as well, but the earlier request gets the earlier instance: 2
        // goes to the third one and 3 to the fourth.
        EXPECT_EQ(answer(third), "2.01 /3303/2");
        EXPECT_EQ(answer(fourth), "2.01 /3303/3");
        host.does({"CREATEOBJ=3303,4"});  // that nobody has asked for
        const std::string fifth = wants("e");
        host.does({"CREATEOBJ=3303,5"});
        // Instance 4 was made before this request came, so it cannot be the answer to it, although
        // no other answer has named it.
        EXPECT_EQ(answer(fifth), "2.01 /3303/5");

        // The host chooses a number before it reads that another create asks for that.
        const std::string sixth = wants("f");
        wants("g", "0x0306c10107");
        host.does({"CREATEOBJ=3303,6"});
        // The request g names instance 6, but 6 is all that has been made since f came, so f is
        // answered with it.
        EXPECT_EQ(answer(sixth), "2.01 /3303/6");
        const std::string seventh = wants("h");
        wants("i", "0x0307c10107");
        host.does({"CREATEOBJ=3303,7", "CREATEOBJ=3303,8"});
        // Here there is a choice: i has named instance 7, so it is left for i, and h gets 8.
        EXPECT_EQ(answer(seventh), "2.01 /3303/8");

        // The host restarts, and has forgotten all but the first one.
        host.does({"INIT", "REQ=1", "CREATEOBJ=3303,0"});
        const std::string eighth = wants("j");
        host.does({"CREATEOBJ=3303,1"});
        // Instance 1 was there before the restart too, but for the restarted host this is a new
        // one and belongs to the request that came just before it.
        EXPECT_EQ(answer(eighth), "2.01 /3303/1");
    });
}

// It begins as after the module's start, while the module has gone on.
TEST(HostCommands, AHostThatHasRestartedHearsWhoObservesItsObject) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const std::string id = host.gets(server, "observe /3303/0/1").first;
        const std::string value = "SETMSGDATA=" + id + R"(,"/3303/0/1",6,)";
        host.does({value + "5", "SENDMSG=" + id + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #1 5");
        host.heard();
        host.does({"INIT", "REQ=1"});
        // The instance still exists in the client, and the create succeeds all the same: after
        // INIT the host is bringing back what it had.
        EXPECT_EQ(host.ask("CREATEOBJ=3303,0"), "+M2MCREATEOBJ: 0OK");
        EXPECT_EQ(host.heard(), "+M2MREQ:8, " + id + R"(,"/3303/0/1")");
        host.does({value + "6", "SENDMSG=" + id + ",69"});
        // The numbering goes on with 2 because INIT without DEINIT leaves the client's record of
        // the observation in place.
        EXPECT_EQ(acknowledged(server), "2.05 #2 6");

        // Behind DEINIT the number is unknown. The server takes one that is less than 2^23 higher.
        host.does({"DEINIT", "INIT", "REQ=1", "CREATEOBJ=3303,0"});
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(host.heard(), "+M2MREQ:8, " + id + R"(,"/3303/0/1")");
        host.does({value + "7", "SENDMSG=" + id + ",69"});
        // The answer reads 2.05 #N 7, so the number starts at the sixth character, counted from 0,
        // and the conversion stops at the space. Its exact value is not fixed; it must be above
        // the 2 that the server has seen and within the range that counts as newer.
        const int number = std::stoi(acknowledged(server).substr(6));
        EXPECT_GT(number, 2);
        EXPECT_LT(number, 1 << 23);

        // One that a server wants must be new.
        EXPECT_EQ(server.ask("post /3303 11542 0x0300c10107"), "ack");
        host.heard();
        // The host has brought instance 0 back already, so this create would have to make a new
        // one, and that number is taken. The refusal also brings no line about observers.
        EXPECT_EQ(host.ask("CREATEOBJ=3303,0"), "ERROR");
        EXPECT_EQ(host.heard(), "");

        // It restarts once more, and knows nothing of what that server wants. Meanwhile the server
        // wants another one.
        host.does({"INIT"});
        EXPECT_EQ(server.ask("post /3303 11542 0x0300c10108"), "ack");
        host.heard();
        // Both requests name instance 0, yet the first create after INIT counts as bringing it
        // back, so it succeeds and the observer is told again.
        host.does({"CREATEOBJ=3303,0"});
        EXPECT_EQ(host.heard(), "+M2MREQ:8, " + id + R"(,"/3303/0/1")");
    });
}

// Its value would be refused until then, and it may have only this one.
TEST(HostCommands, AHostThatRestartsWhileTheClientSleepsHearsOfObserversWhenItIsAwake) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        const std::string id = host.gets(server, "observe /3303/0/1").first;
        const std::string value = "SETMSGDATA=" + id + R"(,"/3303/0/1",6,)";
        host.does({value + "5", "SENDMSG=" + id + ",69"});
        EXPECT_EQ(acknowledged(server), "2.05 #1 5");
        // Events are switched on so that the test can see the client go to sleep, which the line
        // of kind 11 shows below.
        host.does({"EVENT=1"});
        // Long enough without any traffic for that event to come, and far below the lifetime of
        // 86400 seconds, so the registration is still valid.
        sleep_s(3100);
        EXPECT_TRUE(host.heard().ends_with("+M2MEVENT:11"));

        host.does({"INIT", "REQ=1", "CREATEOBJ=3303,0"});
        // The new instance wakes the client for a registration update. The line about the observer
        // is the last one the host reads, behind what it is told about waking.
        ASSERT_EQ(server.next(), "POST /rd/5a");
        const std::string lines = host.heard();
        EXPECT_TRUE(lines.ends_with("+M2MREQ:8, " + id + R"(,"/3303/0/1")")) << lines;
        host.does({value + "6", "SENDMSG=" + id + ",69"});
        // The notification is sent at the first try and carries on the numbering from before the
        // sleep.
        EXPECT_EQ(acknowledged(server), "2.05 #2 6");
    });
}

TEST(HostCommands, AHundredAnswersLeaveTheHeapAsItWas) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        std::uint32_t used = 0;
        for (int turn = 0; turn <= 100; ++turn) {
            // The two waits make 260 seconds, more than the four minutes. At the end the answers
            // of turns 99 and 100 are still kept, just as those of turns 0 and 1 are when the
            // first figure is taken, so both figures include two kept answers.
            if (turn >= 99) sleep_s(130);  // four minutes long each answer is kept, for repetitions
            const std::string id = host.gets(server, "get /3303/0/1").first;
            host.does({"SETMSGDATA=" + id + R"(,"/3303/0/1",7,21.5)", "SENDMSG=" + id + ",69"});
            ASSERT_EQ(acknowledged(server), "2.05 21.5");
            // Turn 0 is left out, since the first request may allocate things that then stay.
            if (turn == 1) used = heap::record().used;
        }
        EXPECT_EQ(heap::record().used, used);
    });
}

TEST(HostCommands, TheHostUsesItsOwnIds) {
    run_host([](Host& host, Manager& server) {
        // The first number behind the text counts the pieces of the line still to come, and the
        // second tells that more lines follow. The first two commands therefore make one line, and
        // the third ends the file. The backslash keeps the comma inside the quoted text.
        host.does({R"(IDMAPCFG="30000-3303:",1,1)", R"(IDMAPCFG="1-5700\,2-0x1645",0,1)",
                   R"(IDMAPCFG="30000-3304",0)"});
        EXPECT_EQ(content(lwm2m_at::kIdMapFile), "30000-3303:1-5700,2-0x1645\n30000-3304\n");
        begin(host, server, "INIT=1", "30000");
        // Both lines give a server id for 30000, and the first one wins: the server sees 3303 and
        // not 3304.
        EXPECT_TRUE(server.last.payload.ends_with("</3303/0>"));
        host.does({"INIT=1"});  // it has restarted
        // 3303 is known as a server id alone, so the host's use of it is a conflict.
        EXPECT_EQ(host.ask("CREATEOBJ=3303,1"), "ERROR");
        // The bytes e1 1645 07 are a resource with a two-byte id, 0x1645 or 5701, and the value 7.
        // The map turns 5701 into the host's 2 and the object into 30000.
        EXPECT_EQ(host.gets(server, "post /3303/0 11542 0xe1164507").second,
                  R"(+M2MREQ:3,"/30000/0"+M2MREQ:"/30000/0/2",5,"0x07")");
        const std::string id = host.gets(server, "get /3303/0").first;
        host.does({"SETMSGDATA=" + id + R"(,"/30000/0/1",8,1)", "SENDMSG=" + id + ",69"});
        // The same way back: the host's resource 1 becomes 5700, which is 0x1644.
        EXPECT_EQ(acknowledged(server), "2.05 0xe1164401");

        // Resource 1 is an id of the host's side, so the client answers 4.04 itself and the host
        // hears nothing.
        server.ask("get /3303/0/1");
        EXPECT_EQ(server.next(), "4.04");
        EXPECT_EQ(host.heard(), "");

        host.does({"DEINIT"});
        // Each text follows a good line, so one bad line must make the whole map fail. They are in
        // turn an object of the client's own, a resource that is not a number, an id above 65535,
        // a pair without its second half, a last line without its end, bytes that are no text, and
        // a line longer than 4096 characters.
        for (const std::string& file : std::initializer_list<std::string>{
                 "3-300:1-1\n", "30000-30001:1-2,x-3\n", "30000-65536\n", "30000\n", "30000-30001",
                 std::string("\0\xFF\n", 3), std::string(9000, '1')}) {
            put(lwm2m_at::kIdMapFile, "20000-20001\n" + file);
            EXPECT_EQ(host.ask("INIT=1"), "ERROR") << file;
        }
        // An empty first line and ends of two characters are accepted, and INIT works again after
        // the failures.
        put(lwm2m_at::kIdMapFile, "\r\n30000-30001\r\n");
        host.does({"INIT=1"});
    });
}

TEST(HostCommands, TheHostGivesTheAccounts) {
    run_host([](Host& host, Manager& server) {
        const std::string uri = server.uri();
        // The account file is emptied, so that the accounts can come from the host's commands
        // alone.
        put("/datatx/bootstrap.ini", "");
        host.does({"INIT", R"(SET="/0/0/1",8,0,0)", R"(SET="/9/0/7",6,0,0)"});
        // No server address has been given yet, so there is nothing to start with.
        EXPECT_EQ(host.ask("START"), "ERROR");
        // The address comes in two pieces, split after 9 characters, with one piece still to come
        // behind the first. Server 7 is named by both its security instance and its server
        // instance, which ties the address to the lifetime of 555 and the periods 4 and 9 that are
        // read back below.
        host.does({R"(SET="/0/0/0",4,")" + uri.substr(0, 9) + "\",1,1",
                   R"(SET="/0/0/0",4,")" + uri.substr(9) + "\",0,1", R"(SET="/0/0/1",8,0,0,1)",
                   R"(SET="/0/0/2",6,3,0,1)", R"(SET="/0/0/5",5,"0x5ec7e7",0,1)",
                   R"(SET="/0/0/10",6,7,0)", R"(SET="/1/0/0",6,7,0,1)", R"(SET="/1/0/1",6,555,0,1)",
                   R"(SET="/1/0/2",6,4,0,1)", R"(SET="/1/0/3",6,9,0,1)", R"(SET="/1/0/6",8,0,0,1)",
                   R"(SET="/1/0/7",4,"U",0)", "START"});
        EXPECT_TRUE(server.next(30).ends_with("lt=555"));
        // The parameters are traced, so the path of the key shows up, but the key itself must not.
        EXPECT_TRUE(has_logged(R"(prsd param0("/0/0/5"))"));
        EXPECT_FALSE(has_logged("5ec7e7"));
        EXPECT_EQ(host.ask("GETDEFATTR=7"), "+M2MGETDEFATTR: 4, 9OK");
        // The server is found by its address even when a path follows it.
        EXPECT_EQ(host.ask("GETLIFETIME=\"" + uri + "/x\""), "+M2MGETLIFETIME: 555OK");

        host.does(
            {R"(SET="/15/0/0",4,"P",0,1)", R"(SET="/15/0/1",6,1,0,1)", R"(SET="/15/0/4",8,1,0)"});
        EXPECT_EQ(host.ask("CREATEOBJ=15,0"), "+M2MCREATEOBJ: 0OK");
        EXPECT_EQ(host.ask(R"(GET="/15/0/4")"), R"(+M2MGET:"/15/0/4",8,1OK)");
        EXPECT_EQ(host.ask("CREATEOBJ=3303,1,2"), "+M2MCREATEOBJ: 1, 2OK");
        // Of the two ids, instance 2 exists and 0 does not. The command succeeds and names the one
        // it has deleted.
        EXPECT_EQ(host.ask("DELETEOBJ=3303,0,2"), "+M2MDELETEOBJ: 2OK");
    });
}

TEST(HostCommands, TheHostGivesTheBootstrapServer) {
    run_host([](Host& host, Manager& server) {
        Manager bootstrap;
        put("/datatx/bootstrap.ini", "");
        // Resource 1 set to 1 makes this account a bootstrap server, and resource 11 has the
        // client wait 20 seconds before it turns there. The wait below is longer for that reason.
        host.does({"INIT", R"(SET="/0/0/0",4,")" + bootstrap.uri() + "\",0,1",
                   R"(SET="/0/0/1",8,1,0,1)", R"(SET="/0/0/2",6,3,0,1)",
                   R"(SET="/0/0/10",6,100,0,1)", R"(SET="/0/0/11",6,20,0)", "START"});
        host.heard();
        host.does({"CREATEOBJ=3303,0"});
        ASSERT_TRUE(bootstrap.next(100).starts_with("POST /bs?"));
        lead_to(server.uri(), bootstrap);
        EXPECT_TRUE(server.next(30).ends_with("&lt=1000"));
        // The object was made before any server was known, and must still be part of the first
        // registration.
        EXPECT_TRUE(server.last.payload.ends_with(",</3303/0>"));
    });
}

TEST(HostCommands, TheHostCanBeginAnewWhenTheClientHasForgottenIt) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        // Removes the application behind the host's back, so that the commands hold a handle the
        // client no longer knows.
        ASSERT_EQ(dxi_Net_LWM2M_DeRegister_App(lwm2m_at::host.handle), 0);
        ASSERT_EQ(server.next(), "POST /rd/5a");
        EXPECT_EQ(host.ask("CREATEOBJ=3303,0"), "ERROR");
        // DEINIT has to succeed although the application is already gone; otherwise the host could
        // not get out of this state.
        host.does({"DEINIT", "INIT", "CREATEOBJ=3303,0"});
    });
}

TEST(HostCommands, TheHostHearsAlsoAfterARestartThatItsInstanceIsDeleted) {
    run_host([](Host& host, Manager& server) {
        begin(host, server);
        host.does({R"(SET="/15/0/0",4,"P",0,1)", R"(SET="/15/0/1",6,1,0,1)",
                   R"(SET="/15/0/4",8,1,0)", "CREATEOBJ=15,0"});
        ASSERT_EQ(server.next(), "POST /rd/5a");
        host.does({"STOP=0"});
        // The client is restarting, so INIT is tried again until it works.
        ASSERT_TRUE(within(30, [&] { return host.ask("INIT") == "OK"; }));
        host.does({"START", "REQ=1"});
        ASSERT_TRUE(server.next(30).starts_with("POST /rd"));
        // The instance was kept over the restart, unlike the ones of the host's own objects, so it
        // cannot be made a second time.
        EXPECT_EQ(host.ask("CREATEOBJ=15,0"), "ERROR");  // it is still there
        host.heard();
        EXPECT_EQ(server.ask("delete /15/0"), "2.02");
        // The host has not made this instance since the restart, and is still told of its deletion
        // with the path.
        EXPECT_TRUE(host.heard().ends_with("\"/15/0\""));
    });
}

TEST(HostCommands, WhatIsWrongEndsInErrorAndTheNextWorks) {
    run_host([](Host& host, Manager& server) {
        // There is no application before INIT.
        EXPECT_EQ(host.ask("START"), "ERROR");
        begin(host, server);
        const std::string id = host.gets(server, "get /3303/0").first;
        // With its quotes this text has 513 characters.
        const std::string data = "SETMSGDATA=" + id + ",", text = '"' + std::string(511, 'x') + '"';
        // Most of these break one rule each: 65536 and 4294967296 are one above what 16 and 32
        // bits hold, "/3//0" has an empty step, 0x123 has half a byte, and 2 is no boolean. As
        // every value for the request is refused, its SENDMSG has nothing to send and fails as
        // well.
        for (const std::string& line :
             std::initializer_list<std::string>{"START?",
                                                "START",
                                                "INIT=0",
                                                "INIT=1,1",
                                                "EVENT=2",
                                                "EVENT=",
                                                "EVENT=,1",
                                                "EVENT=1,,1",
                                                "REQ=1,1,1",
                                                "CREATEOBJ=3,0",
                                                "CREATEOBJ=3303",
                                                "CREATEOBJ=3303,-1",
                                                "CREATEOBJ=65536,0",
                                                "CREATEOBJ=9,0",
                                                "CREATEOBJ=20,1,2,3,4,5,6,7,8,9,10,11,12",
                                                "DELETEOBJ=3303,9",
                                                "GETDEFATTR=0",
                                                "GETDEFATTR=5",
                                                "SETLIFETIME=-1",
                                                "SETLIFETIME=4294967296",
                                                R"(SETLIFETIME=5,"coap://other")",
                                                "GET=/3/0/0",
                                                R"(GET="/3/0/0)",
                                                R"(GET="")",
                                                R"(GET="/3//0")",
                                                R"(GET="/3/0/0/0")",
                                                R"(GET="/3/0/0/0/0")",
                                                R"(GET="/3303/0")",
                                                R"(SET="/3/0/0",6,1,0)",
                                                R"(SET="/3/0",4,"a",0)",
                                                R"(SET="/3/0/0",4,"a")",
                                                R"(SET="/3/0/0",3,"a",0)",
                                                R"(SET="/9/0/7",6,1,1)",
                                                R"(SET="/3/0/0",4,)" + text + ",0",
                                                R"(SUBSCRIBE="/5/0/0",1)",
                                                R"(SUBSCRIBE="/9/0/2",2)",
                                                data + R"("/3303/1/1",6,1)",
                                                data + R"("/3303/0/1",5,"0x123")",
                                                data + R"("/3303/0/1",7,nan)",
                                                data + R"("/3303/0/1",8,2)",
                                                data + R"("/3303/0/1",9,[1])",
                                                data + R"("/3303/0/1",6)",
                                                data + R"("/3303/0/1",10,"pmin=1")",
                                                R"(SETMSGDATA=999,"/3303/0/1",6,1)",
                                                "SENDMSG=" + id + ",69",
                                                "SENDMSG=" + id + ",67",
                                                R"(IDMAPCFG="1-2",1)",
                                                "IDMAPCFG=\"" + std::string(129, '1') + "\",0",
                                                "STOP=3"}) {
            EXPECT_EQ(host.ask(line), "ERROR") << line;
        }
        // After a piece with 2 still to come, the next must say 1. Saying 0 is refused and drops
        // the text begun so far, so the same command then works as a complete text.
        for (const std::string& piece :
             {std::string(R"(SET="/3/0/0",4,"a",)"), data + R"("/3303/0/1",4,"a",)"}) {
            host.does({piece + "2"});
            EXPECT_EQ(host.ask(piece + "0"), "ERROR");
            host.does({piece + "0"});
        }
        // A single letter shows that nothing of the dropped text was kept.
        EXPECT_EQ(host.ask(R"(GET="/3/0/0")"), R"(+M2MGET:"/3/0/0",4,"a"OK)");
        // The refused commands have changed no setting: REQ still has the 1 from the start, and
        // the test form lists the values each parameter may have.
        EXPECT_EQ(host.ask("REQ?") + host.ask("EVENT=?"),
                  "+M2MREQ: 1, 0OK+M2MEVENT: (0,1), (0,1)OK");
    });
}

}  // namespace

/*
 * Sends requests to an agent and compares its answers as text, the code first and then the
 * payload, as in `205 200`. Tests with stored accounts or defaults of their own put them in place
 * before they construct the agent. Steps within a test share that agent, so an expectation often
 * rests on what earlier lines wrote, and lines can't be moved freely. `agent.port` says which
 * server is speaking and stays until it is set again.
 */
#include <set>

#include "m2m/lwm2m/core/testing_objects.h"

namespace {

using namespace lwm2m;
using namespace testing_lwm2m;
using namespace std::string_literals;
using State = Lwm2mRegistrationState;

// Dereferences without a check, so account 101 must exist.
Server& server_of(const Agent& agent) { return *Lwm2mServer_Find(agent.core(), 101); }

// The returned length cuts off the `?` filling, so a wrong length shows up in the comparison.
std::string registration(const Agent& agent, std::size_t size = 200) {
    std::string text(size, '?');
    text.resize(Lwm2mCore_GetObjectLinks(agent.core(), nullptr, text.data(), size, true));
    return text;
}

TEST(Request, ReadsInTheAcceptedFormatOrOneThatCanCarryTheValue) {
    with_agent([](Agent& agent) {
        // 300 needs two bytes, 0x012C. It comes back in the `/3/0/6` case as `42 01 01 2C`: a
        // resource instance with length 2, id 1 and the value.
        g_device.sources[1] = 300;
        // The payload of `/1/1` leaves out the ids 4 and 8, which other tests execute with a POST.
        // `C4 03 00 01 51 80` is resource 3 in four bytes, 86400. The `s` suffix matters, because
        // a plain literal would end at its first zero byte.
        const struct {
            const char* path;
            int accepted, format;
            std::string payload;
        } kCases[] = {
            {"/1/1/1", kPlainText, kPlainText, "200"},
            {"/1/1/1-0", kNoFormat, kPlainText, "200"},
            {"/1/1/1", kOctetStream, kPlainText, "200"},
            {"/1/1/1", kOldTlv, kOldTlv, "\xC2\x01\x00\xC8"s},
            {"/3/0/6", kPlainText, kTlv, "\x88\x06\x0A\x41\x00\x00\x42\x01\x01\x2C\x41\x02\x00"s},
            {"/1/1", kOctetStream, kTlv,
             "\xC1\x00\x65\xC2\x01\x00\xC8\xC1\x02\x00\xC4\x03\x00\x01\x51\x80"
             "\xC4\x05\x00\x01\x51\x80\xC1\x06\x01\xC1\x07U"s},
        };
        for (const auto& [path, accepted, format, payload] : kCases) {
            const Answer answer = agent.ask(Method::kGet, path, accepted);
            EXPECT_EQ(205, answer.code) << path;
            EXPECT_EQ(format, answer.format) << path;
            EXPECT_EQ(payload, answer.payload) << path;
        }
        TarnStaticClient_SetDefaultFormat(kTlv);
        EXPECT_EQ(kTlv, agent.ask(Method::kGet, "/1/1/1").format);
    });
}

TEST(Request, RefusesWithTheCodeOfTheFaultAndChangesNothing) {
    with_agent([](Agent& agent) {
        using enum Method;
        std::string four;
        for (int id = 0; id < 4; ++id) four += tlv_element(id, "\1");
        const std::string too_many = tlv_multiple(6, four);
        // Some cases sit just past a limit that another test meets: the lifetime 11 is refused and
        // 12 taken, nine characters for `/3/0/14` are refused and eight taken. 4294967896 is 2^32
        // + 600, so a value cut to 32 bits would pass as 600.
        const struct {
            Method method;
            const char* uri;
            int format;
            std::string payload;
            int code;
        } kCases[] = {
            {kGet, "/", kTlv, "", 400},
            {kGet, "/0/1", kTlv, "", 404},
            {kGet, "/0/1/5", kTlv, "", 404},
            {kGet, "/1/1/8", kTlv, "", 404},
            {kGet, "/3/1", kTlv, "", 404},
            {kGet, "/9000", kTlv, "", 404},
            {kGet, "/0", kLinkFormat, "", 401},
            {kObserve, "/0/1/5", kTlv, "", 404},
            {kObserve, "/3/0/99", kTlv, "", 404},
            {kObserve, "/3/0/9", kLinkFormat, "", 405},
            {kPut, "/3", kTlv, tlv_resource(9, 1), 400},
            {kPut, "/77/0/0", kPlainText, "1", 404},
            {kPut, "/0/1/0", kPlainText, "coap://evil", 401},
            {kPut, "/1/1/0", kPlainText, "7", 405},
            {kPut, "/1/1/1", kPlainText, "11", 400},
            {kPut, "/1/1/1", kPlainText, "4294967896", 400},
            {kPut, "/1/1/1", kPlainText, "soon", 400},
            {kPut, "/1/1/1", 50, "600", 400},
            {kPut, "/1/1/7", kPlainText, "UUUUUUU", 400},
            {kPut, "/1/2/1", kPlainText, "600", 404},
            {kPut, "/3/0/14", kPlainText, "123456789", 400},
            {kPut, "/3/0/6", kTlv, too_many, 405},
            {kPut, "/3/0/9", kTlv, tlv_multiple(9, tlv_element(1, "\1")), 405},
            {kPut, "/3/1", kTlv, tlv_resource(9, 1), 405},
            {kPut, "/3/0/9/1", kPlainText, "5", 400},
            {kPut, "/3/000000/9", kPlainText, "5", 400},
            {kPost, "/3", kTlv, tlv_instance(1, ""), 405},
            {kPost, "/3", kTlv, tlv_instance(0, ""), 400},
            {kPost, "/0", kTlv, tlv_instance(5, ""), 401},
            {kPost, "/9000", kTlv, tlv_instance(65535, ""), 400},
            {kPost, "/9000/0", kTlv, tlv_resource(kCount, 1), 404},
            {kPost, "/1/2/8", kNoFormat, "", 404},
            {kDelete, "/", kNoFormat, "", 401},
            {kDelete, "/3/0", kNoFormat, "", 405},
            {kDelete, "/3/0/9", kNoFormat, "", 405},
            {kDelete, "/9000", kNoFormat, "", 405},
            {kDelete, "/1/1", kNoFormat, "", 405},
            {kDelete, "/9000/0", kNoFormat, "", 404},
            {kDelete, "/9000/-1", kNoFormat, "", 400},
            {static_cast<Method>(9), "/3/0", kNoFormat, "", 405},
        };
        const auto all = [&] {
            return registration(agent) + agent.get("/1", kTlv) + agent.get("/3", kTlv);
        };
        const std::string before = all();
        for (const auto& [method, uri, format, payload, code] : kCases) {
            // `text()` has to equal the bare code, so a refusal with a payload fails too. The
            // cases share one agent, and one that did change something would spoil the comparison
            // after the loop.
            EXPECT_EQ(std::to_string(code), agent.ask(method, uri, format, payload).text())
                << int(method) << ' ' << uri;
        }
        EXPECT_EQ(before, all());
        EXPECT_EQ("(none)", agent.file("CUR/object_list"));
    });
}

TEST(Request, StrangersAreRefusedAndServersThatAreAwayGetNoAnswer) {
    with_agent([](Agent& agent) {
        register_session({.brant_lwm2m_sm_exists = answers<true>});
        Primitive code;
        void* record;
        // No account has port 9, so the sender is a stranger and gets 401. The known server, in
        // the three states below, gets `kNoResponse`, -2, instead.
        agent.port = 9;
        EXPECT_EQ("401", agent.write("/1/1/1", "600"));
        agent.port = kServerPort;
        for (const State state : {State::kNotRegistered, State::kSuspend, State::kSuspended}) {
            server_of(agent).state = state;
            EXPECT_EQ("-2", agent.write("/1/1/1", "600"));
        }
        // Neither the refused nor the unanswered requests have queued a primitive; the answered
        // read below does.
        EXPECT_EQ(-1, brant_lwm2m_primitive_get(kAgentAtt, &code, &record));

        agent.count_as_registered();
        EXPECT_EQ("205 200", agent.get("/1/1/1"));
        ASSERT_EQ(0, brant_lwm2m_primitive_get(kAgentAtt, &code, &record));
        EXPECT_EQ(kResetToutInd, code);
    });
}

TEST(Request, TheServerObjectKeepsItsLimitsAndSchedulesUpdates) {
    with_agent([](Agent& agent) {
        Server& server = server_of(agent);
        // A maximum of 60 refuses 100 as minimum. -1 lifts the maximum, so 100 is then accepted,
        // and a maximum of 99 would fall below it.
        EXPECT_EQ("204", agent.write("/1/1/3", "60"));
        EXPECT_EQ("400", agent.write("/1/1/2", "100"));
        EXPECT_EQ("204", agent.write("/1/1/3", "-1"));
        EXPECT_EQ("204", agent.write("/1/1/2", "100"));
        EXPECT_EQ("400", agent.write("/1/1/3", "99"));
        // Both values come in one POST and must be judged as a pair. From 10 and 60 to 100 and 600
        // the maximum has to go first, as 100 is above 60; from there to 1 and 20 the minimum has
        // to, as 20 is below 100. No fixed order of single writes gets through.
        for (const auto& [minimum, maximum] : {std::pair{10, 60}, {100, 600}, {1, 20}}) {
            EXPECT_EQ("204",
                      agent.post("/1/1", tlv_resource(2, minimum) + tlv_resource(3, maximum)));
            EXPECT_EQ("205 " + std::to_string(minimum), agent.get("/1/1/2"));
        }
        // 30 above 25 is refused and the maximum stays 20. With 0 the same minimum passes, since 0
        // sets no maximum. None of these writes asks for a registration update.
        EXPECT_EQ("400", agent.post("/1/1", tlv_resource(2, 30) + tlv_resource(3, 25)));
        EXPECT_EQ("205 20", agent.get("/1/1/3"));
        EXPECT_EQ("204", agent.post("/1/1", tlv_resource(2, 30) + tlv_resource(3, 0))) << "none";
        EXPECT_FALSE(server.is_update_required);

        EXPECT_EQ("204", agent.write("/1/1/1", "12"));
        // Cleared by hand so that the flag seen next comes from the POST to `/1/1/8`.
        // `update_content` isn't cleared, and the new binding adds its bit to the lifetime's.
        server.is_update_required = false;
        EXPECT_EQ("204", agent.post("/1/1/8"));
        EXPECT_TRUE(server.is_update_required);
        EXPECT_EQ(kUpdateLifetime, server.update_content);
        EXPECT_EQ("204", agent.write("/1/1/7", "UQ"));
        EXPECT_EQ(kUpdateLifetime | kUpdateBinding, server.update_content);
        EXPECT_EQ("400", agent.write("/1/1/7", "UDP"));
        EXPECT_EQ("205 UQ", agent.get("/1/1/7"));

        // Static, so that the lambda can reach it without a capture.
        static int event;
        register_session({.brant_lwm2m_send_srv_info = [](const Server*, ServerEvent told) {
            return event = told, 0;
        }});
        EXPECT_EQ("204", agent.post("/1/1/4"));
        EXPECT_EQ(State::kSuspend, server.state);
        EXPECT_EQ(7, event);
    });
}

TEST(Request, AnEmptyPutIsAValueAndAFullTextHasNoTerminator) {
    with_agent([](Agent& agent) {
        g_device.sources[0] = -1;
        // Eight characters come back whole, with no place lost to a terminator. The empty write
        // must then replace them and not count as a missing payload.
        EXPECT_EQ("204", agent.write("/3/0/14", "12345678"));
        EXPECT_EQ("205 12345678", agent.get("/3/0/14"));
        EXPECT_EQ("204", agent.write("/3/0/14", "", kNoFormat));
        EXPECT_EQ("205", agent.get("/3/0/14"));
    });
}

TEST(Request, AttributesAreCheckedMergedAndDiscovered) {
    with_agent([](Agent& agent) {
        // Each step builds on the ones before, so a refused step repeats the previous link.
        // `lt=1&st=1` fails beside `gt=3`, where 1 + 2*1 is not below 3. `pmin=5` from `/3`
        // reaches the resource until the nearer `/3/0` sets 7, while `pmax=0` still comes from
        // `/3`. An empty `gt=` removes the value.
        const struct {
            const char *uri, *code, *link;
        } kSteps[] = {
            {"/3/0/9?gt=2.5", "204", "</3/0/9>;gt=2.5"},
            {"/3/0/9?gt=3.0", "204", "</3/0/9>;gt=3"},
            {"/3/0/9?pmin=20&pmax=10", "400", "</3/0/9>;gt=3"},
            {"/3/0/9?pmin=90000", "400", "</3/0/9>;gt=3"},
            {"/3/0/9?lt=1&st=1", "400", "</3/0/9>;gt=3"},
            {"/3/0/9?pmin=1&size=2", "400", "</3/0/9>;gt=3"},
            {"/3/0/9?st=nan", "400", "</3/0/9>;gt=3"},
            {"/3/0/9?&", "400", "</3/0/9>;gt=3"},
            {"/3/0/8?pmin=1", "404", "</3/0/9>;gt=3"},
            {"/1/1/8?pmin=1", "405", "</3/0/9>;gt=3"},
            {"/3?pmin=5&pmax=0", "204", "</3/0/9>;pmin=5;pmax=0;gt=3"},
            {"/3/0?pmin=7", "204", "</3/0/9>;pmin=7;pmax=0;gt=3"},
            {"/3/0/9?gt=&lt=-100", "204", "</3/0/9>;pmin=7;pmax=0;lt=-100"},
        };
        for (const auto& [uri, code, link] : kSteps) {
            EXPECT_EQ(code, agent.write(uri)) << uri;
            EXPECT_EQ("205 "s + link, agent.discover("/3/0/9")) << uri;
        }
        // Here attributes appear at the level they were written to: 5 at `/3`, 7 at `/3/0`, and
        // just `lt` at the resource. Asked for alone, the resource showed the merged set.
        EXPECT_EQ("205 </3>;pmin=5;pmax=0,</3/0>", agent.discover("/3"));
        EXPECT_EQ(
            "205 </3/0>;pmin=7,</3/0/6>;dim=3,</3/0/9>;lt=-100,</3/0/10>,</3/0/12>,</3/0/13>,"
            "</3/0/14>",
            agent.discover("/3/0"));
    });
}

TEST(Request, OnlyOneAgentServesDiscovery) {
    run([] {
        provision(kAgentTmo);
        const Agent agent({.id = kAgentTmo, .define = define_objects});
        const Answer answer = agent.ask(Method::kGet, "/3/0/9", kLinkFormat);
        EXPECT_EQ(405, answer.code);
        EXPECT_EQ(kLinkFormat, answer.format);
    });
}

TEST(Request, CreatesUpToTheLimitAndDeletes) {
    with_agent([](Agent& agent) {
        EXPECT_EQ("</1/1>,</2>,</3/0>,</9000>", registration(agent));
        // This payload names its id, 1. The bare resources below leave the choice to the agent,
        // which takes the lowest free id: 0, then 2.
        EXPECT_EQ("201 /9000/1", agent.post("/9000", tlv_instance(1, tlv_resource(kSerial, "s"))));
        EXPECT_EQ(kUpdateObjects, server_of(agent).update_content);
        EXPECT_EQ("201 /9000/0", agent.post("/9000", tlv_resource(kName, "first")));
        EXPECT_EQ("205 0", agent.get("/9000/0/1"));
        EXPECT_EQ("405", agent.post("/9000", tlv_instance(5, "") + tlv_instance(6, "")));
        EXPECT_EQ("201 /9000/2", agent.post("/9000", tlv_resource(kName, "third")));
        const std::string full = registration(agent);
        // Each create brought a rights entry: `/2/1` for `/9000/1`, `/2/2` for `/9000/0` and
        // `/2/3` for `/9000/2`. Deleting `/9000/0` therefore takes `/2/2` with it.
        EXPECT_EQ("</1/1>,</2/1>,</2/2>,</2/3>,</3/0>,</9000/0>,</9000/1>,</9000/2>", full);
        EXPECT_EQ("405", agent.post("/9000", tlv_resource(kName, "fourth")));
        EXPECT_EQ(full, registration(agent));
        // Too small for the instances, so bare objects are named: three take 14 characters, and
        // `,</9000>` would make 22.
        EXPECT_EQ("</1>,</2>,</3>", registration(agent, 20));

        EXPECT_EQ("202", agent.remove("/9000/0"));
        EXPECT_EQ("404", agent.get("/9000/0/0"));
        EXPECT_EQ("</1/1>,</2/1>,</2/3>,</3/0>,</9000/1>,</9000/2>", registration(agent));
        // With a second one it would need rights that nobody has given it.
        EXPECT_EQ("401", agent.post("/1", tlv_instance(4, tlv_resource(0, 102))));
        EXPECT_EQ(1, Lwm2mCore_GetServerCount(agent.core()));
    });
}

TEST(Request, AReplacedInstanceKeepsOnlyWhatThePayloadHas) {
    with_agent([](Agent& agent) {
        const std::string list = tlv_multiple(kList, tlv_element(0, "\1") + tlv_element(7, "\2"));
        ASSERT_EQ("201 /9000/0",
                  agent.post("/9000", tlv_resource(kName, "old") + tlv_resource(kCount, 5) +
                                          tlv_resource(kNote, "note") + list +
                                          tlv_resource(kSerial, "s")));
        EXPECT_EQ("204", agent.write(
                             "/9000/0",
                             tlv_resource(kName, "new") + tlv_multiple(kList, tlv_element(7, "\3")),
                             kTlv));
        // `C1 01 00` is the count, back from 5 to 0, and `83 03 41 07 03` is the list with element
        // 7 alone. The note is gone, but the serial `s` stays although the PUT didn't name it.
        EXPECT_EQ("205 \xC3\x00new\xC1\x01\x00\x83\x03\x41\x07\x03\xC1\x06s"s,
                  agent.get("/9000/0", kTlv));

        // The id 101 survives a PUT without it, while the lifetime falls from the set-up's 200 to
        // 86400.
        EXPECT_EQ("204", agent.write("/1/1", tlv_resource(7, "UQ"), kTlv));
        EXPECT_EQ("205 101", agent.get("/1/1/0"));
        EXPECT_EQ("205 86400", agent.get("/1/1/1"));
    });
}

TEST(Request, OneRefusedValueBringsAllOldOnesBack) {
    with_agent([](Agent& agent) {
        ASSERT_EQ("204", agent.post("/1/1", tlv_resource(2, 50) + tlv_resource(3, 60)));
        const std::string before = agent.get("/1/1", kTlv), file = agent.file("CUR/1_1");
        // The old minimum is above the new maximum, so the order of the way back matters.
        const std::string payload = tlv_resource(1, 600) + tlv_resource(2, 0) +
                                    tlv_resource(3, 10) + tlv_resource(7, "too long");
        // Only the last value is unacceptable, so the others may already be in place when the
        // refusal comes. The way back from 0 and 10 must restore the maximum 60 before the minimum
        // 50, because 50 beside 10 breaks the limit.
        EXPECT_EQ("400", agent.write("/1/1", payload, kTlv));
        EXPECT_EQ(before, agent.get("/1/1", kTlv));
        EXPECT_EQ("400", agent.post("/1/1", payload));
        EXPECT_EQ(before, agent.get("/1/1", kTlv));
        EXPECT_EQ(file, agent.file("CUR/1_1"));
    });
}

TEST(Request, RightsDecideWhenThereAreTwoServers) {
    run([] {
        provision(kAgentAtt);
        put_server(kAgentAtt, 2, 102, 5690);
        put_default(kAgentAtt, "9000_0", "1_0=5\n");
        // Guards `/9000/0`: the default entry gives 1, reading, and 101 is the owner. So 102 may
        // read but not write, whatever the bootstrap status.
        put_default(kAgentAtt, "2_0", "0_0=9000\n1_0=0\n2_0=1\n3_0=101\n");
        Agent agent({.define = define_objects});
        // The port stays set, so the plain `agent` lines that follow speak for the same server.
        const auto from = [&](int port) -> Agent& { return agent.port = port, agent; };

        EXPECT_EQ("205 5", from(5690).get("/9000/0/1"));
        for (const BootstrapStatus status : {kBootstrapRequested, kBootstrapped}) {
            Lwm2mCore_SetBootstrapStatus(agent.core(), status);
            EXPECT_EQ("401", agent.write("/9000/0/1", "6"));
        }
        EXPECT_EQ("401", agent.remove("/9000/0"));
        EXPECT_EQ("401", agent.post("/9000", tlv_resource(kCount, 1)));
        // Gives 102 the value 2, which permits writing but not reading. 102 can't grant it to
        // itself; later the owner, 101, posts the same payload and succeeds.
        const std::string grant = tlv_multiple(2, tlv_element(102, "\2"));
        EXPECT_EQ("401", agent.post("/2/0", grant));
        const auto record = [](int object) {
            return tlv_resource(0, object) + tlv_resource(1, 0) + tlv_resource(3, 102);
        };
        EXPECT_EQ("401", agent.post("/2", record(9000))) << "it guards another's instance";
        EXPECT_EQ("404", agent.get("/2/1"));
        // No entry covers `/3/0` yet, and with two servers that means no access. Once 102 has
        // created an entry with itself as owner, its read goes through.
        for (const Method method : {Method::kGet, Method::kObserve, Method::kCancelObserve}) {
            EXPECT_EQ("401", agent.ask(method, "/3/0/9").text());
        }
        EXPECT_EQ("401", agent.discover("/3/0/9"));
        EXPECT_EQ("401", agent.write("/3/0/9?pmin=1"));
        EXPECT_EQ("201 /2/1", agent.post("/2", record(3))) << "nobody has it yet";
        EXPECT_EQ("205 0", agent.get("/3/0/9"));

        EXPECT_EQ("204", from(kServerPort).write("/9000/0/1", "7"));
        EXPECT_EQ("205 7", agent.get("/9000/0/1"));
        EXPECT_EQ("205 7", from(5690).observe("/9000/0/1"));
        EXPECT_EQ("204", from(kServerPort).post("/2/0", grant));
        // The observation began while the default entry allowed reading. 102's write turns 7 into
        // 8, but its own entry now lacks the right to read, so no notification may go out.
        wire().notified.clear();
        // Its own entry counts instead of the default one.
        EXPECT_EQ("204", from(5690).write("/9000/0/1", "8"));
        EXPECT_EQ("401", agent.get("/9000/0/1"));
        agent.run_for(100000);
        for (const Notified& one : wire().notified) ADD_FAILURE() << "told " << one.payload;

        Lwm2mACL_CreateInstance(agent.core(), 9000, kNoId, kInstanceRights, 102);
        EXPECT_EQ("201 /9000/1", agent.post("/9000", tlv_resource(kCount, 1)));
        // Uses up the rights entries. A create needs one for its new instance and so ends in 500,
        // until the removal of `/9000/1` gives one back.
        for (int id = 0; id < 100; ++id) Lwm2mACL_CreateInstance(agent.core(), 3, id, 1, 102);
        EXPECT_EQ("500", agent.post("/9000", tlv_resource(kCount, 1))) << "no room for its rights";
        EXPECT_EQ("202", agent.remove("/9000/1"));
        EXPECT_EQ("201 /9000/1", agent.post("/9000", tlv_resource(kCount, 1)));
    });
}

TEST(Request, WhatAServerWithoutAnAccountOwnsIsForThoseWithTheMostRightsThere) {
    run([] {
        // Instance n of 9000 is guarded by entry n of 2, and 103 has no account. In the second
        // case 102 has 3 against 1 for 101 and alone may write. In the third neither is named, and
        // just 101 gets the owner's place. An owner of 65535 isn't replaced.
        const struct {
            std::string rights;
            const char* answers;  // to 101 and 102
        } cases[] = {
            {"2_103=15\n3_0=103\n", "204204"},
            {"2_101=1\n2_102=3\n3_0=103\n", "401204"},
            {"2_0=1\n3_0=103\n", "204401"},    // the others may still only read
            {"2_0=1\n3_0=65535\n", "401401"},  // the host's
        };
        provision(kAgentAtt);
        put_server(kAgentAtt, 2, 102, 5690);
        for (int id = 0; id < 4; ++id) {
            const std::string name = std::to_string(id);
            put_default(kAgentAtt, ("9000_" + name).c_str(), "1_0=5\n");
            put_default(kAgentAtt, ("2_" + name).c_str(),
                        "0_0=9000\n1_0=" + name + "\n" + cases[id].rights);
        }
        Agent agent({.define = define_objects});
        for (int id = 0; id < 4; ++id) {
            std::string answers;
            for (const int port : {kServerPort, 5690}) {
                agent.port = port;
                answers += agent.write("/9000/" + std::to_string(id) + "/1", "6");
            }
            EXPECT_EQ(cases[id].answers, answers) << cases[id].rights;
        }
    });
}

TEST(Request, TheRegisteredServerWinsAmongAccountsAtOneAddress) {
    run([] {
        provision(kAgentAtt);
        // The same address as account 101, and the bootstrap account below shares it too, so one
        // peer matches three accounts and the priority must decide.
        put_default(kAgentAtt, "0_2", "0_0=coap://10.0.2.2:5683\n1_0=0\n10_0=102\n");
        const Agent agent;
        Lwm2mSecurity_CreateBootstrapInstance(agent.core(), 7, "coap://10.0.2.2:5683");
        const Address peer = peer_at(kServerPort);
        const auto found = [&](int priority) {
            return Lwm2mSecurity_GetShortServerIdByAddress(agent.core(), &peer, priority);
        };
        EXPECT_EQ(101, found(kPreferRegistered));
        EXPECT_FALSE(Lwm2mSecurity_IsBootstrapServer(agent.core(), &peer));
        // With 101 no longer registered, the preference falls to the bootstrap account, reported
        // as 0. The other two priorities still name 102 and 101, and the unknown priority 3 finds
        // nothing.
        server_of(agent).state = State::kRegisterFailed;
        EXPECT_EQ(0, found(kPreferRegistered));
        EXPECT_TRUE(Lwm2mSecurity_IsBootstrapServer(agent.core(), &peer));
        EXPECT_EQ(102, found(kLastManagementServer));
        EXPECT_EQ(101, found(kFirstAccount));
        EXPECT_EQ(-1, found(3));
    });
}

TEST(Request, AHostThatIsNotFoundIsLookedUpAgainOnlyForARequestToIt) {
    run([] {
        static int lookups;
        TransportHooks hooks = recording_transport();
        // Kept in a static, because the lambda below captures nothing and yet has to pass the call
        // on.
        static const auto resolve = hooks.coap_ResolveUriAddress;
        hooks.coap_ResolveUriAddress = [](const char* uri, Address* out) {
            lookups += std::string_view(uri).ends_with("nowhere");
            return resolve(uri, out);
        };
        register_transport(hooks);
        provision(kAgentAtt);
        put_default(kAgentAtt, "0_2", "0_0=coap://nowhere\n1_0=0\n10_0=102\n");
        const Agent agent({.define = define_objects});
        // The exchange also resets the count, so the requests and the wait that follow are counted
        // alone.
        EXPECT_EQ(1, std::exchange(lookups, 0));
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "7");
        agent.run_for(5000);
        EXPECT_EQ(0, lookups);
        EXPECT_FALSE(IsNetworkAddressRevolved(agent.core(), 102));
        EXPECT_EQ(1, lookups);
    });
}

// Payloads and paths that are cut and bent, from a server that may do everything.
TEST(Request, NoShapeOfInputHarmsOrKeepsMemory) {
    run([] {
        provision(kAgentAtt);
        const auto storm = [] {
            const Agent agent({.define = define_objects});
            TarnStaticClient_WriteToFileEnable(agent.client, false);
            const char* const kUris[] = {
                "/",    "/9000",  "/9000/0",   "/9000/0/3", "/9000/1/0", "/3/0",     "/3/0/6", "/2",
                "/2/1", "/2/1/2", "/3/0?st=1", "/3/0/14",   "/3//",      "/99999/1", ""};
            const std::string resources =
                tlv_resource(kName, "name") + tlv_multiple(kList, tlv_element(1, "\1")) +
                tlv_multiple(6, tlv_element(2, "\1")) + tlv_multiple(2, tlv_element(9, "\1"));
            const std::string kPayloads[] = {"",
                                             "12",
                                             resources.substr(0, 17),
                                             resources.substr(8, 9),
                                             resources.substr(17, 9),
                                             resources.substr(26),
                                             tlv_instance(0, resources.substr(0, 17))};
            std::uint32_t seed = 1;
            // The fixed seed repeats the same storm in a given build. The division drops the low 8
            // bits, which in such a generator modulo 2^32 have short periods; the lowest one
            // merely alternates.
            const auto pick = [&](std::size_t count) {
                return (seed = seed * 1664525 + 1013904223) / 256 % count;
            };
            for (int i = 0; i < 3000; ++i) {
                std::string payload = kPayloads[pick(std::size(kPayloads))];
                if (!payload.empty() && pick(2)) payload[pick(payload.size())] = char(pick(256));
                const int code = agent
                                     .ask(Method(pick(6)), kUris[pick(std::size(kUris))],
                                          pick(4) ? kTlv : kPlainText, payload)
                                     .code;
                // The bounds rule out `kNoResponse` and a bare 200. A failed assertion leaves just
                // the lambda, so the heap is still compared.
                ASSERT_TRUE(code >= 201 && code <= 500) << code;
            }
        };
        { const Agent takes_what_is_made_once({.define = define_objects}); }
        // Measured after a first agent has come and gone, so that what is allocated once and kept
        // doesn't count as a loss.
        const std::uint32_t before = testing_agent::free_heap();
        storm();
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

TEST(Request, WithoutMemoryACreateIsWholeOrUndone) {
    with_agent([](Agent& agent) {
        TarnStaticClient_WriteToFileEnable(agent.client, false);
        const std::string payload = tlv_resource(kName, "name") + tlv_resource(kNote, "note");
        std::set<bool> outcomes;
        // 150 sizes, 0 to 2384, let the shortage strike at different points of the create. Both
        // outcomes must turn up, or the range would miss either the failure or the success.
        for (std::uint32_t left = 0; left < 2400; left += 16) {
            bool is_created = false;
            {
                // Its scope ends before the checks, so the shortage can't falsify them.
                const testing_agent::ShortHeap heap(left);
                is_created = agent.post("/9000", payload).starts_with("201");
                agent.observe("/1/1", kTlv);
                agent.write("/1/1?pmin=1");
                agent.write("/1/1", tlv_resource(1, 600), kTlv);
                TarnStaticClient* another = TarnStaticClient_Create();
                TarnStaticClient_Release(&another);
            }
            outcomes.insert(is_created);
            // The note is the payload's last resource, so its presence shows that the create was
            // carried to the end.
            EXPECT_EQ(is_created ? "205 note" : "404", agent.get("/9000/0/2")) << left;
            EXPECT_EQ(is_created ? "202" : "404", agent.remove("/9000/0")) << left;
            EXPECT_EQ(0, object_store_count_instances(agent.core()->store, 9000)) << left;
        }
        EXPECT_EQ(2u, outcomes.size());
    });
}

TEST(Request, APutOfAListReplacesIt) {
    with_agent([](Agent& agent) {  // /9000/0/3 has room for three
        const auto list = [](int first, int count = 3) {
            std::string all;
            for (int id = first; id < first + count; ++id) all += tlv_element(id, tlv_number(id));
            return tlv_multiple(kList, all);
        };
        agent.post("/9000", tlv_resource(kName, "n") + list(0));
        // 3, 4 and 5 fit only if 0, 1 and 2 go first. The PUT to the whole instance must do the
        // same for 6, 7 and 8, and the last PUT leaves 7 alone.
        EXPECT_EQ("204", agent.write("/9000/0/3", list(3), kTlv));
        EXPECT_EQ("204", agent.write("/9000/0", tlv_resource(kName, "n") + list(6), kTlv));
        EXPECT_EQ("204", agent.write("/9000/0/3", list(7, 1), kTlv));
        EXPECT_EQ(1, Lwm2mCore_GetNumResourceInstances(agent.core(), 9000, 0, kList));
        EXPECT_EQ(7, Lwm2mCore_NextResourceInstanceId(agent.core(), 9000, 0, kList, -1));
        EXPECT_EQ("204", agent.post("/9000/0", list(1, 1))) << "a POST adds to it";
        EXPECT_EQ(2, Lwm2mCore_GetNumResourceInstances(agent.core(), 9000, 0, kList));
    });
}

TEST(Request, ALongRegistrationStillNamesEachObject) {
    with_agent([](Agent& agent) {
        Lwm2mCore_DefineObject(agent.core(), "Many", 9001, 200, 0,
                               &agent.core()->store_object_handlers);
        for (int id = 0; id < 60; ++id) {
            Lwm2mCore_CreateObjectInstance(agent.core(), 9001, id);
            Lwm2mACL_CreateInstance(agent.core(), 9001, id, kMayRead, 101);
        }
        char links[1025];
        // The expected links without rights entries take 676 characters. Sixty entries such as
        // `</2/10>,` would add over 400 and exceed the buffer, so object 2 is named alone.
        Lwm2mCore_GetObjectLinks(agent.core(), nullptr, links, sizeof links, true);
        const std::string all = links;
        EXPECT_TRUE(all.starts_with("</1/1>,</2>,</3/0>,</9000>,</9001/0>,")) << all;
        EXPECT_TRUE(all.ends_with("</9001/59>")) << all;
        // Cut between links: the text has 76 characters, and `,</9001/5>` would make 86.
        Lwm2mCore_GetObjectLinks(agent.core(), nullptr, links, 80, true);
        EXPECT_STREQ("</1/1>,</2>,</3/0>,</9000>,</9001/0>,</9001/1>,</9001/2>,</9001/3>,</9001/4>",
                     links);
    });
}

}  // namespace

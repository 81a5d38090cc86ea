/*
 * Plays the server's side against an LwM2M agent and checks when it registers, updates, retries,
 * suspends and leaves, and what each request carries. Every test provisions its settings first,
 * because the agent is built from them, and then takes turns: await pulls the next request out of
 * network.heard, answer or send replies, and run_for lets time pass. Requests that no one has
 * awaited stay in heard, so tests clear it before they claim silence or wait for a fresh attempt.
 * run_for counts in milliseconds, while the patience of await and the at_s of a datagram are in
 * seconds.
 */
#include "m2m/lwm2m/server/testing/testing.h"

namespace {

using namespace lwm2m;
using namespace testing_servers;
using testing_lwm2m::provision;
using State = Lwm2mRegistrationState;

// Carries just the type and the message ID. In CoAP such an empty acknowledgement stops the
// repetitions of a request but doesn't answer it, so the agent must go on waiting for a response
// that is matched by its token.
Message acknowledgement_of(const Datagram& request) {
    return {.type = coap_kit::kAcknowledgement, .id = request.message().id};
}

TEST(AgentRegistration, UpdatesFollowTheLifetime) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        Datagram last = network.await(agent);
        EXPECT_EQ("rd", last.path());
        EXPECT_EQ("ep=module&lt=200&b=U&lwm2m=1.0&sms=15550001111", last.query());
        EXPECT_EQ(40, last.message().content_format);
        EXPECT_EQ("</1/1>,</2>", last.payload());
        network.answer(last, 201);

        // Lifetimes of 60, 200 and 250 end in an update 30 s before they run out, whereas 300
        // gives 92 percent, 276 s. The row for 60 follows 300, so it is the one with the widest
        // spread, 15 s.
        for (const auto& [lifetime, seconds] :
             {std::pair(200, 170), {200, 170}, {300, 276}, {60, 30}, {250, 220}}) {
            // Lets the agent take in the answer before the lifetime changes under it.
            agent.run_for(1000);
            agent.server().lifetime = lifetime;
            const Datagram update = network.await(agent, 300);
            // Up to a twentieth of the last lifetime earlier
            EXPECT_NEAR(seconds - 7.5, update.at_s - last.at_s, 8.6);
            // Joining the three parts shows in one comparison that a routine update has neither a
            // query nor a payload: any extra text would lengthen the string.
            EXPECT_EQ("rd/5a", update.path() + update.query() + update.payload());
            EXPECT_EQ(std::nullopt, update.message().content_format);
            // Keeps this update as the start of the next pause, which is measured from request to
            // request and not from the answer.
            network.answer(last = update, 204);
        }
        agent.run_for(1000);
        // The flag brings an update ahead of its time. The 404 says that the server no longer
        // knows the registration, so the next request must go to rd and not to rd/5a.
        agent.server().is_update_required = true;
        network.answer(network.await(agent), 404);
        EXPECT_EQ("rd", network.await(agent, 62).path());
    });
}

// Agents that start together would load the server in waves if their pauses were equal, so each
// pause is shortened by a varying amount. With a lifetime of 500 the latest time is 92 percent,
// 460 s, and a twentieth, 25 s, may come off it: 435 to 460 s. That is 447.5 with 12.5 to each
// side, and 1.1 s more for rounding.
TEST(AgentRegistration, AgentsThatRegisterTogetherUpdateApart) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        agent.server().lifetime = 500;
        // Forces an update now, so that the pauses measured below all begin under the lifetime of
        // 500.
        agent.server().is_update_required = true;
        Datagram last = network.await(agent);
        double shortest_s = 500, longest_s = 0;
        for (int turn = 0; turn < 7; ++turn) {
            network.answer(last, 204);
            const Datagram update = network.await(agent, 470);
            // The exchange hands back the previous update while it stores this one, so each turn
            // measures from its direct predecessor.
            const double pause_s = update.at_s - std::exchange(last, update).at_s;
            EXPECT_NEAR(pause_s, 447.5, 13.6);
            shortest_s = std::min(shortest_s, pause_s);
            longest_s = std::max(longest_s, pause_s);
        }
        // Rounding to whole seconds alone can make equal pauses differ by about a second, so only
        // a larger gap shows that they really vary.
        EXPECT_GT(longest_s, shortest_s + 2);
    });
}

// Separates two layers of trying: one attempt is a message sent three times with the same bytes,
// and DM_MAX_ATTEMPTS=3 allows three such attempts, so nine datagrams in all.
TEST(AgentRegistration, ASilentServerIsTriedThreeTimesThrice) {
    run([] {
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=3\r\n");
        Network network;
        Agent agent;
        agent.core()->has_factory_bootstrap = true;
        double last_s = 0;
        // Least and most seconds between the first datagrams of neighbouring attempts. The first
        // row has no predecessor, and its zero skips the check. The patience of 230 s below covers
        // the longest pause, 225 s.
        for (const auto& [least_s, most_s] : {std::pair(0, 0), {60, 60}, {150, 225}}) {
            // The three initialisers run from left to right, so the names match the order of
            // sending.
            const Datagram first = network.await(agent, 230), second = network.await(agent, 6),
                           third = network.await(agent, 11);
            EXPECT_EQ(first.data, third.data);
            // Both ends of a pause are cut to whole seconds.
            EXPECT_NEAR(3.5, second.at_s - first.at_s, 1.6);
            EXPECT_NEAR(7.5, third.at_s - second.at_s, 2.6);
            if (most_s != 0) {
                EXPECT_GT(first.at_s - last_s, least_s - 1.1);
                EXPECT_LT(first.at_s - last_s, most_s + 1.1);
            }
            last_s = first.at_s;
        }
        while (agent.server().state != State::kRegisterFailed) agent.run_for(1);
        // The loop above goes in steps of a millisecond because the failed state is gone one step
        // later. By then no fourth attempt may have been sent.
        EXPECT_TRUE(network.heard.empty());
        agent.run_for(1);
        // With no other server to rely on, the agent starts over with a fresh count instead of
        // staying in the failed state.
        EXPECT_EQ(std::pair(State::kRegister, 0),
                  std::pair(agent.server().state, agent.server().attempts));
    });
}

// Follows one unanswered update through a whole lifetime. The times of all attempts are collected,
// including the registration that ends the loop, and then counted by window.
TEST(AgentRegistration, AnUpdateIsRepeatedEverLessOftenUntilTheLifetimeEnds) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        agent.server().lifetime = 4000;
        agent.server().is_update_required = true;
        std::vector<double> at_s;
        for (std::string path = "rd/5a"; path == "rd/5a";) {
            const Datagram request = network.await(agent, 700);
            path = request.path();
            at_s.push_back(request.at_s);
            // Outlasts the repetitions of this attempt, so that the next await finds a new attempt
            // and not a copy.
            agent.run_for(30'000);
            network.heard.clear();  // its repetitions
        }
        EXPECT_NEAR(at_s[1] - at_s[0], 61, 2);
        EXPECT_NEAR(at_s.back() - at_s.front(), 4030, 33) << "up to a minute late";
        // Counts attempts later than begin_s and up to end_s, both relative to the first attempt.
        const auto pauses_from = [&](double begin_s, double end_s) {
            return std::ranges::count_if(
                at_s, [&](double s) { return s - at_s[0] > begin_s && s - at_s[0] <= end_s; });
        };
        // Five attempts in 3000 s are about ten minutes apart, which is why await is given 700 s
        // above.
        EXPECT_NEAR(pauses_from(600, 3600), 5, 1);
        // Shortly before the lifetime ends the pace rises again: five attempts in 290 s are about
        // one a minute, the last chances to save the registration. The registration itself comes
        // after 3995 s and isn't counted.
        EXPECT_NEAR(pauses_from(3705, 3995), 5, 1);
    });
}

TEST(AgentRegistration, AServerThatAsksSomethingAfterASilenceGetsItsUpdateSoon) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        // A day, so that the end of the lifetime plays no part in the silences below.
        agent.server().lifetime = 86400;
        // Brings the agent to the start of a long pause: 2000 s without an answer stretch the
        // pauses, and waiting for one more attempt fixes the position within them. Without that
        // wait the agent's own next attempt might be due at any moment and pass for a reaction.
        const auto stay_silent = [&] {
            agent.server().is_update_required = true;
            agent.run_for(2'000'000);
            network.heard.clear();
            network.await(agent, 700);
            agent.run_for(30'000);
            network.heard.clear();  // its repetitions
        };
        stay_silent();
        // A request from the server shows that it can be reached again, so the update must come
        // within a minute instead of at the end of the long pause.
        EXPECT_EQ("205 86400", agent.get("/1/1/1"));
        const Datagram update = network.await(agent, 60);
        EXPECT_EQ("rd/5a", update.path());
        // Asked again while the update is still unanswered. This must not queue a second one, as
        // the silence below confirms.
        EXPECT_EQ("205 86400", agent.get("/1/1/1"));
        network.answer(update, 204);
        agent.run_for(120'000);
        EXPECT_TRUE(network.heard.empty()) << "one is enough";

        stay_silent();
        // A server that asks every minute but leaves updates unanswered must not draw one for each
        // question. The bound is twelve attempts of three datagrams in an hour, where an update
        // for each question would make 180.
        for (int minute = 0; minute < 60; ++minute) {
            agent.get("/1/1/1");
            agent.run_for(60'000);
        }
        EXPECT_LT(network.heard.size(), 3 * 12) << "it only asks";
    });
}

TEST(AgentRegistration, AnOutageBeyondTheLifetimeEndsWithARegistrationAtOnce) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        brant_lwm2m_set_net_registered(false);
        // Longer than the lifetime of 200 s that is provisioned by default, so the registration
        // has run out by the time the network returns.
        agent.run_for(300'000);
        EXPECT_TRUE(network.heard.empty());
        brant_lwm2m_set_net_registered(true);
        const Datagram update = network.await(agent);
        EXPECT_EQ("rd/5a", update.path()) << "some servers are patient";
        // The refused update leads to a registration at once because the lifetime is over. Within
        // the lifetime the same 404 is followed by a pause.
        network.answer(update, 404);
        const Datagram registration = network.await(agent);
        EXPECT_EQ("rd", registration.path());
        network.answer(registration, 404);
        agent.run_for(50'000);
        EXPECT_TRUE(network.heard.empty()) << "a refusal has its pause";
    });
}

TEST(AgentRegistration, ANewAddressEndsTheLongPausesBetweenUpdates) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        agent.server().lifetime = 86400;
        agent.server().is_update_required = true;
        agent.run_for(2'000'000);
        network.heard.clear();
        network.await(agent, 700);
        agent.run_for(70'000);
        network.heard.clear();
        // The agent is well inside a pause of about ten minutes here, so an update without any
        // extra patience can only come from this call.
        Lwm2mServer_NoteNewCall(agent.core(), true);
        EXPECT_EQ("rd/5a", network.await(agent).path());
    });
}

TEST(AgentRegistration, ANewAddressIsToldAlsoWhenAnAnswerToTheOldOneComesBehindIt) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        // Each answer confirms a request that was sent before the address changed, so it must not
        // clear the need to tell of the new one. That makes three requests: the registration, an
        // update, and a second update whose answer finally settles it.
        for (const int answer : {201, 204}) {  // to its registration, and to the update behind that
            const Datagram request = network.await(agent);
            Lwm2mServer_NoteNewCall(agent.core(), true);
            network.answer(request, answer);
        }
        network.answer(network.await(agent), 204);
        // Stays below the 160 s at which a lifetime of 200 may call for its next routine update.
        agent.run_for(120'000);
        EXPECT_TRUE(network.heard.empty()) << "it is told once";
    });
}

TEST(AgentRegistration, AServerThatIsSilentForDaysIsTriedEveryHour) {
    run([] {
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=255\r\n");
        Network network;
        Agent agent;
        const auto next = [&] {
            const Datagram request = network.await(agent, 3700);
            agent.run_for(30'000);
            network.heard.clear();  // its repetitions
            return request;
        };
        next();
        // Jumps ahead to a count that would take days to reach. It stays under the limit of 255,
        // so the agent doesn't give up.
        agent.server().attempts = 100;
        // The pause before this attempt may have been set before the count was changed, so the
        // measurement starts only here.
        const Datagram last = next();
        EXPECT_NEAR(3600, next().at_s - last.at_s, 1.1);
    });
}

// Attempts brought on by a new call are extras: they neither raise the count nor move the regular
// schedule.
TEST(AgentRegistration, AnEarlyAttemptOverANewCallLeavesTheOthersAtTheirTimes) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        const auto next = [&](int patience_s = 1000) {
            const double at_s = network.await(agent, patience_s).at_s;
            agent.run_for(30'000);
            network.heard.clear();  // its repetitions
            return at_s;
        };
        next();
        next();
        // The order matters: next has to make the third attempt before retry_wait_ms holds the
        // pause that follows it.
        const double third_s = next(), pause_s = agent.server().retry_wait_ms / 1000.0;
        // Each round takes at least 90 s, and 30 s have passed since the third attempt, so the
        // calls end 300 s or more behind it. The pause being tested must be longer than that.
        for (int call = 0; call < 3; ++call) {
            agent.run_for(60'000);
            Lwm2mServer_NoteNewCall(agent.core(), false);
            next(5);
        }
        EXPECT_EQ(3, agent.server().attempts);
        EXPECT_NEAR(third_s + pause_s, next(), 1.1);
        EXPECT_EQ(4, agent.server().attempts);
    });
}

TEST(AgentRegistration, ANewCallLeavesThePauseBehindARefusalAlone) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        // Notes a new call twice, once while the request is still open and once 30 s after the
        // refusal. Neither may bring an attempt within the 55 s that are watched. The exchange
        // also empties heard for the next round.
        const auto is_left_alone_after = [&](int refusal) {
            const Datagram request = network.await(agent);
            Lwm2mServer_NoteNewCall(agent.core(), true);
            network.answer(request, refusal);
            agent.run_for(30'000);
            Lwm2mServer_NoteNewCall(agent.core(), true);
            agent.run_for(25'000);
            return std::exchange(network.heard, {}).empty();
        };
        // Waits for the regular attempt, leaves it unanswered, and then has a new call bring an
        // extra one, which the next await picks up. A refusal of that extra attempt must count as
        // much as one of a regular attempt.
        const auto bring_early_attempt = [&] {
            network.await(agent, 1000);
            agent.run_for(50'000);
            network.heard.clear();  // its repetitions
            Lwm2mServer_NoteNewCall(agent.core(), true);
        };
        EXPECT_TRUE(is_left_alone_after(503));
        bring_early_attempt();
        EXPECT_TRUE(is_left_alone_after(503)) << "at the end of the pause that it is in";
        bring_early_attempt();
        network.accept_registration(agent);
        agent.server().is_update_required = true;
        EXPECT_TRUE(is_left_alone_after(404)) << "an update";
    });
}

TEST(AgentRegistration, AServerThatFailsBesideAnotherIsTriedEveryHour) {
    run([] {
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=1\r\n");
        // The lifetime of a day keeps the updates of server 101 out of the hours that are watched,
        // so what is heard comes from server 102.
        testing_lwm2m::put_default(kAgentAtt, "1_1", "0_0=101\r\n1_0=86400\r\n7_0=U\r\n");
        testing_lwm2m::put_server(kAgentAtt, 2, 102, 5700);
        Network network;
        Agent agent;
        double last_s = 0;
        // The braced list awaits both requests before the loop answers either, so it doesn't
        // matter which server is tried first.
        for (const Datagram& request : {network.await(agent), network.await(agent)}) {
            if (request.port == kServerPort) network.answer(request, 201);
            last_s = request.at_s;
        }
        for (int hour = 0; hour < 2; ++hour) {
            agent.run_for(40'000);
            // With one attempt allowed and another server registered, the failed server stays in
            // this state between its hourly attempts instead of starting over.
            EXPECT_EQ(State::kRegisterFailed, agent.server(102).state);
            network.heard.clear();  // its repetitions
            const Datagram request = network.await(agent, 3700);
            EXPECT_EQ(5700, request.port);
            EXPECT_NEAR(3600, request.at_s - last_s, 1.1);
            last_s = request.at_s;
            if (hour == 1) network.answer(request, 201);
        }
        agent.run_for(1000);
        EXPECT_TRUE(agent.server(102).is_registered());
    });
}

TEST(AgentRegistration, ANewCallBringsAnAttemptToAServerThatHasFailedBesideAnother) {
    run([] {
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=1\r\n");
        testing_lwm2m::put_default(kAgentAtt, "1_1", "0_0=101\r\n1_0=86400\r\n7_0=U\r\n");
        testing_lwm2m::put_server(kAgentAtt, 2, 102, 5700);
        Network network;
        Agent agent;
        double failed_s = 0;
        for (const Datagram& request : {network.await(agent), network.await(agent)}) {
            // The cast gives both branches the type void, as the conditional operator requires
            // here. Only the time of the server that stays silent is kept.
            request.port == kServerPort ? network.answer(request, 201)
                                        : void(failed_s = request.at_s);
        }
        // A short patience asks for an attempt through a new call, a long one waits for the hourly
        // attempt.
        const auto next = [&](int patience_s) {
            agent.run_for(40'000);
            EXPECT_EQ(State::kRegisterFailed, agent.server(102).state);
            network.heard.clear();  // its repetitions
            if (patience_s < 60) Lwm2mServer_NoteNewCall(agent.core(), false);
            return network.await(agent, patience_s);
        };
        EXPECT_EQ(5700, next(5).port);
        // The hour is measured from the first failure, so the extra attempt just before has not
        // put it off.
        EXPECT_NEAR(3600, next(3700).at_s - failed_s, 1.1) << "the hour goes on";
        network.answer(next(5), 503);
        agent.run_for(1000);
        Lwm2mServer_NoteNewCall(agent.core(), false);
        agent.run_for(10'000);
        EXPECT_TRUE(network.heard.empty()) << "a refusal has its pause";
        network.answer(next(3700), 201);
        agent.run_for(1000);
        EXPECT_TRUE(agent.server(102).is_registered());
    });
}

TEST(AgentRegistration, ShortCallsLeaveTheWayToTheBootstrapServer) {
    run([] {
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=2\r\n");
        testing_lwm2m::put_server(kAgentAtt, 2, 102, 5700);
        Network network;
        Agent agent;
        network.answer(network.await(agent), 201);  // 102 never answers, and 101 not again
        int calls = 0;
        // New calls every 50 s must not reset the count of failures for good, or the agent would
        // never turn to the bootstrap server. The limit of 60 calls, 3000 s, keeps a failure from
        // looping forever.
        for (; agent.core()->status != kBootstrapRequested && calls < 60; ++calls) {
            Lwm2mServer_NoteNewCall(agent.core(), true);
            agent.run_for(50'000);
        }
        EXPECT_LT(calls, 60);
    });
}

// It has refused all for a while, and still knows the registration.
TEST(AgentRegistration, AnUpdateThatTheServerAsksForEndsThePauseBehindItsRefusals) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        agent.server().is_update_required = true;
        for (int refused = 0; refused < 4; ++refused) {
            network.answer(network.await(agent, 1000), 503);
        }
        agent.run_for(1000);
        network.send(encoded({.code = coap_kit::kPost, .uri_path = "1/1/8"}));
        // 68 is the CoAP code 2.04, twice 32 plus 4. The agent first answers the request and then
        // registers, without waiting for the pause that four refusals have earned.
        EXPECT_EQ(68, network.await(agent).message().code);
        EXPECT_EQ("rd", network.await(agent).path());
    });
}

TEST(AgentRegistration, OnlyItsOwnServersAnswerCountsAndMayComeLater) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        Datagram request = network.await(agent);
        // Makes the same answer come from a foreign port. Token and message ID fit, yet the agent
        // has to ignore it.
        request.port = 5700;
        network.answer(request, 201);
        network.send(encoded(acknowledgement_of(request)));
        agent.run_for(20'000);
        EXPECT_EQ(State::kRegistering, agent.server().state);
        // Silence for 20 s shows that the empty acknowledgement has stopped the repetitions, while
        // the state above shows that it wasn't taken for an answer.
        EXPECT_TRUE(network.heard.empty());

        Message created{.code = 65, .id = 0x7777, .token = coap_kit::Token(bytes("none"))};
        network.send(encoded(created));
        // A reset: 7 combines version 1 with type 3, the 0 is the token length, 00 is the empty
        // code and 7777 repeats the message ID. An unknown token is rejected this way.
        EXPECT_EQ("70007777", network.await(agent).hex());
        const std::string longest(126, 'l');
        // The message ID still differs from that of the request, so the token alone links this
        // late response to it. The reply below starts with 6, an acknowledgement.
        created.token = request.message().token;
        created.location_path = longest;
        network.send(encoded(created));
        EXPECT_EQ("60007777", network.await(agent).hex());
        // With the leading slash the stored location has 127 characters, the most that is
        // accepted. One more makes the registration fail below, rather than leaving a shortened
        // path that the server wouldn't know.
        EXPECT_EQ('/' + longest, agent.server().location);

        agent.server().state = State::kRegister;
        created.token = network.await(agent).message().token;
        const std::string too_long(127, 'l');
        created.location_path = too_long;
        network.send(encoded(created));
        agent.run_for(1000);
        EXPECT_EQ(State::kRegisterFailedRetry, agent.server().state);
    });
}

TEST(AgentRegistration, FiveServersEachGetTheirAnswerUnlessTheyAreGone) {
    run([] {
        provision(kAgentAtt);
        for (int more = 2; more <= 6; ++more) {
            testing_lwm2m::put_server(kAgentAtt, more, 100 + more, 5700 + more);
        }
        Network network;
        Agent agent;
        agent.run_for(1500);
        ASSERT_EQ(6u, network.heard.size());
        // Removes server 106 while its registration is still open. Its answer then finds no server
        // and must not disturb the five others.
        TarnStaticClient_RemoveInstance(agent.client, kServerObject, 6);
        for (const Datagram& request : std::exchange(network.heard, {}))
            network.answer(request, 201);
        agent.run_for(4000);
        for (int id = 101; id <= 105; ++id) EXPECT_TRUE(agent.server(id).is_registered()) << id;
    });
}

TEST(AgentRegistration, AnUpdateCarriesAChangeUntilItIsConfirmed) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        EXPECT_EQ("204", agent.write("/1/1/1", "900"));
        const Datagram lost = network.await(agent);
        EXPECT_EQ("lt=900", lost.query());
        // Acknowledged but not answered, so the new lifetime counts as untold and has to be in the
        // next update as well.
        network.send(encoded(acknowledgement_of(lost)));

        const Datagram repeated = network.await(agent, 62);
        EXPECT_EQ("lt=900", repeated.query());
        // Changed while an update is on its way. The answer to that update doesn't settle what
        // came later, so the next one carries both the lifetime and the binding.
        EXPECT_EQ("204", agent.write("/1/1/7", "UQ"));
        network.answer(repeated, 204);
        const Datagram next = network.await(agent);
        EXPECT_EQ("lt=900&b=UQ", next.query());
        network.answer(next, 204);

        agent.run_for(1000);
        Lwm2mServer_RequestUpdate(agent.core(), 101, kUpdateObjects);
        const Datagram full = network.await(agent);
        EXPECT_EQ("</1/1>,</2>", full.query() + full.payload());
        network.answer(full, 204);

        agent.run_for(1000);
        testing_m2mb::script("set msisdn 491701234567");
        agent.run_for(1000);
        // The first update tells the new number, and its answer settles it, so the second has
        // nothing left to say.
        for (const char* query : {"sms=491701234567", ""}) {
            EXPECT_EQ("204", agent.post("/1/1/8"));
            const Datagram update = network.await(agent);
            EXPECT_EQ(query, update.query());
            network.answer(update, 204);
            agent.run_for(1000);
        }

        EXPECT_EQ("204", agent.post("/1/1/8"));
        const Datagram held = network.await(agent);
        // The number changes while an update with no content is open. Its answer must not settle
        // the change, and another update follows without being asked for.
        testing_m2mb::script("set msisdn 491701234568");
        agent.run_for(1000);
        network.answer(held, 204);
        EXPECT_EQ("sms=491701234568", network.await(agent).query());
    });
}

TEST(AgentRegistration, WhatChangesBehindTheRegisterIsToldByAnUpdate) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        const Datagram request = network.await(agent);
        // Both changes fall between the registration and its answer, so the registration can't
        // have told them. One update has to carry the objects and the number together.
        Lwm2mServer_RequestUpdate(agent.core(), 101, kUpdateObjects);
        testing_m2mb::script("set msisdn 491701234567");
        agent.run_for(1000);
        network.answer(request, 201);
        const Datagram update = network.await(agent);
        EXPECT_EQ("rd/5a</1/1>,</2>", update.path() + update.payload());
        EXPECT_EQ("sms=491701234567", update.query());
        network.answer(update, 204);

        agent.run_for(1000);
        // A full registration tells everything anew, so no update may follow it.
        agent.server().state = State::kRegister;
        network.accept_registration(agent);
        agent.run_for(10'000);
        EXPECT_TRUE(network.heard.empty());
    });
}

TEST(AgentRegistration, SuspendsAndLeavesAndTellsOfEachStep) {
    // Static because the callbacks below are lambdas without captures and could not reach a local
    // string otherwise.
    static std::string events;
    run([] {
        register_session({
            .brant_lwm2m_sm_exists = answers<true>,
            .brant_lwm2m_sm_get_param = [](int, int* lead_s) { return (*lead_s = 0); },
            .brant_lwm2m_send_srv_info =
                [](const Server*, ServerEvent event) {
                    events += std::to_string(event) + ' ';
                    return 0;
                },
        });
        provision(kAgentAtt);
        Network network;
        Agent agent;
        network.accept_registration(agent);
        agent.write("/1/1/5", "40");
        EXPECT_EQ("204", agent.post("/1/1/4"));
        const Datagram leaving = network.await(agent);
        // The plus turns the code into an int, so that it compares with 4, the CoAP code for
        // DELETE.
        EXPECT_EQ(std::pair(4, std::string("rd/5a")),
                  std::pair(+leaving.message().code, leaving.path()));
        network.answer(leaving, 202);
        const Datagram back = network.await(agent, 45);
        EXPECT_NEAR(38.5, back.at_s - leaving.at_s, 1);
        network.answer(back, 201);
        agent.run_for(1000);

        // Set before the shutdown, so that the agent finds the request to terminate when it
        // leaves. It still has to de-register before the client counts as destroyed.
        setTaskLwm2mCurrentAction(nullptr, kTerminate);
        TarnStaticClient_Shutdown(agent.client);
        network.answer(network.await(agent), 202);
        agent.run_for(1500);
        EXPECT_EQ("3 4 7 7 8 9 3 4 5 ", events) << "the Disable tells of 7, too";
        EXPECT_EQ(kClientDestroyed, getTaskLwm2mCurrentAction(nullptr));

        Primitive code = kMsgNone;
        void* record = nullptr;
        // Takes notices off the queue until the wanted one. Each record belongs to the caller and
        // is freed here, except the last, which is still to be read.
        while (brant_lwm2m_primitive_get(kAgentAtt, &code, &record) == 0 &&
               code != kDeregisteredInd) {
            m2mb_os_free(record);
        }
        // Must stop the test on a mismatch: if the queue ran empty first, record could point to
        // memory that the loop has already freed.
        ASSERT_EQ(kDeregisteredInd, code);
        EXPECT_EQ(101, static_cast<ServerNotice*>(record)->short_server_id);
        m2mb_os_free(record);
    });
}

TEST(AgentRegistration, LateAnswersChangeNothingThatHasBegunSince) {
    run([] {
        provision(kAgentAtt);
        Network network;
        Agent agent;
        const Datagram first = network.await(agent);
        // Leaves while the registration is still open. The 201 that arrives afterwards must not
        // make the server registered again.
        Lwm2mCore_DeregisterAllServers(agent.core());
        agent.run_for(1000);
        network.answer(first, 201);
        agent.run_for(1000);
        EXPECT_EQ(State::kNotRegistered, agent.server().state);

        agent.server().state = State::kRegister;
        network.accept_registration(agent);
        Lwm2mCore_DeregisterAllServers(agent.core());
        agent.run_for(12'000);
        ASSERT_EQ(State::kNotRegistered, agent.server().state) << "nobody has answered";
        network.heard.clear();
        // Holds the new registration back for 25 s, so that the unanswered De-register runs out
        // after the state has moved on. Its end must not be taken for the failure of the new
        // registration.
        brant_lwm2m_set_net_registered(false);
        agent.server().state = State::kRegister;
        agent.run_for(25'000);
        brant_lwm2m_set_net_registered(true);
        network.heard.clear();
        EXPECT_EQ("rd", network.await(agent).path()) << "the De-register has timed out meanwhile";
    });
}

TEST(AgentRegistration, AServerThatDisablesItselfWhileItsAnswerIsLostGetsTheNextOneInTime) {
    run([] {
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_MAX_ATTEMPTS=255\r\n");
        Network network;
        Agent agent;
        EXPECT_EQ("rd", network.await(agent).path());
        // Two hours of silence bring pauses of up to an hour, so after the 600 s below the next
        // regular attempt could still be far away.
        agent.run_for(7'200'000);  // the pauses have grown
        agent.server().disable_timeout = 100;
        network.heard.clear();
        network.await(agent, 3600);
        agent.run_for(600'000);
        // The server asks to be disabled although its registration was never answered. The timeout
        // of 100 s then replaces the long pause: 1 s and 90 s pass in silence, and the
        // registration comes within the next 10.
        network.send(encoded({.code = coap_kit::kPost, .uri_path = "1/1/4"}));
        agent.run_for(1000);
        network.heard.clear();
        agent.run_for(90'000);
        EXPECT_TRUE(network.heard.empty());
        EXPECT_EQ("rd", network.await(agent, 10).path());
    });
}

TEST(AgentRegistration, AServerThatHasMovedIsFoundByItsNameAgain) {
    run([] {
        provision(kAgentAtt);
        testing_lwm2m::put_default(kAgentAtt, "0_1",
                                   "0_0=coap://lwm2m.test\r\n1_0=0\r\n2_0=3\r\n10_0=101\r\n");
        Network network;
        Agent agent;
        network.accept_registration(agent);
        network.send(
            encoded({.code = coap_kit::kGet, .uri_path = "1/1/5", .observe = 0, .accept = 0}));
        EXPECT_EQ(69, network.await(agent).message().code);

        // From here on the name leads to host 7, while the agent still holds host 2. It goes on
        // using the old one, also for notifications, until updates have gone unanswered.
        network.host = 7;
        agent.server().is_update_required = true;
        agent.run_for(55'000);
        EXPECT_EQ(2, network.take().host);
        // Changes the observed value while the server can't be reached. The notification is lost
        // at host 2 and must be sent again after the move, which shows that the observation
        // outlives both the new host and the new registration.
        TarnStaticClient_WriteServerValue(agent.client, 1, 5, 77);
        network.heard.clear();
        Datagram update = network.await(agent);
        EXPECT_EQ(std::pair(std::string("77"), 2), std::pair(update.payload(), update.host));
        while (update.host == 2) update = network.await(agent, 62);
        EXPECT_EQ(std::pair(std::string("rd/5a"), 7), std::pair(update.path(), update.host));
        network.answer(update, 404);
        const Datagram request = network.await(agent, 62);
        EXPECT_EQ("rd", request.path());
        EXPECT_EQ(7, request.host);
        network.answer(request, 201);
        agent.run_for(1000);
        EXPECT_TRUE(agent.is_registered());
        const Datagram notification = network.await(agent);
        EXPECT_EQ(std::pair(std::string("77"), 7),
                  std::pair(notification.payload(), notification.host));
    });
}

TEST(AgentRegistration, FollowsTheRulesOfTheOperatorVzw) {
    run([] {
        testing_lwm2m::put_settings(kAgentVzw, "SKIP_VZW_REPO=1\r\nFORCE_DM_LIFETIME=1\r\n");
        testing_lwm2m::put_server(kAgentVzw, 1, 102, kServerPort);
        testing_lwm2m::put_server(kAgentVzw, 3, 1000, 5700);
        testing_lwm2m::put_default(kAgentVzw, "1_1", "0_0=102\r\n1_0=2592000\r\n7_0=U\r\n");
        Network network;
        Agent agent({.id = kAgentVzw});
        agent.run_for(1500);
        // The requests are answered in the order in which they were sent: server 102 is accepted,
        // and server 1000 is refused.
        network.answer(network.take(), 201);
        network.answer(network.take(), 403);
        const Datagram update = network.await(agent);
        // The provisioned lifetime is 2592000, yet the update right behind the registration tells
        // the server 300.
        EXPECT_EQ("lt=300", update.query());
        EXPECT_EQ(1, agent.server(102).vzw_is_registered);

        Lwm2mServer_SetWakeUpTime(agent.core(), 1, Lwm2mCore_GetTickCountMs());
        network.send(encoded(acknowledgement_of(update)));
        const Datagram again = network.await(agent, 40);
        // Unlike the other agent, this one doesn't repeat an update that got only an
        // acknowledgement. It registers anew about 31 s after sending it.
        EXPECT_EQ("rd", again.path());
        EXPECT_NEAR(31, again.at_s - update.at_s, 1.1);
        // The refusal with 403 is final within this test: server 1000 gets no further attempt.
        EXPECT_EQ(State::kNotRegistered, agent.server(1000).state);
    });
}

}  // namespace

/*
 * Drives an agent with requests, marks and the passing of time, and compares the notifications
 * recorded by the transport with those expected. Most cases start with `with_observer`, observe a
 * path, change a value and ask `told` what has gone out. `told` lets two seconds pass and empties
 * the record, so each call answers for the time since the one before, and its place among the
 * steps matters. Losses and answers to updates are played by direct calls of
 * `Lwm2m_LoseNotification` and `Lwm2m_TellLostAgain`.
 */
#include "core/memory/reserve.h"
#include "m2m/lwm2m/core/testing_objects.h"

namespace {

using namespace lwm2m;
using namespace testing_lwm2m;

// With default periods of 0 and 0.
void with_observer(const std::function<void(Agent&)>& body) {
    run([&] {
        // With a maximum of 0 nothing is sent for the passing of time alone, so what arrives comes
        // from a change or a loss.
        provision(kAgentAtt, "[SERVER_OBJECT]\r\nDM_DEFAULT_MAX_PERIOD=0\r\n");
        Agent agent({.define = define_objects});
        TarnStaticClient_WriteToFileEnable(agent.client, false);
        body(agent);
    });
}

// The payloads since the last call, once the agent has had the time to send them.
std::string told(const Agent& agent) {
    // Even with a minimum of 0 a change leaves only after a full second, since `elapsed` must be
    // greater than the period. Two seconds are enough for that.
    agent.run_for(2000);
    std::string text;
    for (const Notified& one : std::exchange(wire().notified, {})) {
        text += one.payload + (one.is_confirmable ? ";" : " unconfirmed;");
    }
    return text;
}

// Rounded down: 11,900 ms count as 11. The record is not emptied.
std::vector<int> seconds_since(std::uint64_t start_ms) {
    std::vector<int> seconds;
    for (const Notified& one : wire().notified) seconds.push_back((one.at_ms - start_ms) / 1000);
    return seconds;
}

TEST(Observe, TheAttributesChooseAmongChanges) {
    with_observer([](Agent& agent) {
        // With a limit of 50 and a step of 10, 45 is 5 away from 40 and crosses nothing, while 52
        // crosses 50. With the step alone 49 is still held back, and 50 is exactly 10 away.
        // 4294967299 is 2^32 + 3, which cut to 32 bits would be 3 again and no change.
        const struct {
            const char *path, *query;
            std::vector<const char*> values;  // the first is there before the observation
            const char* notified;
        } kCases[] = {
            {"/3/0/9", "?st", {"40", "40", "45", "45"}, "45;"},
            {"/3/0/9", "?gt=50", {"40", "45", "60"}, "45;60;"},
            {"/3/0/9", "?gt=50&st=10", {"40", "45", "52"}, "52;"},
            {"/3/0/9", "?gt&st=10", {"40", "45", "49", "50"}, "50;"},
            {"/3/0/9", "?lt=39&st=10", {"40", "38"}, "38;"},
            {"/3/0/9", "?lt&st=10", {"3", "4294967299"}, "4294967299;"},
            {"/3/0/9", "?st=10", {"5", "12"}, ""},
            {"/3/0/12", "?st=0.5", {"20.0", "20.3", "20.9"}, "20.900000;"},
        };
        for (const auto& [path, query, values, notified] : kCases) {
            EXPECT_EQ("204", agent.write(std::string(path) + query));
            agent.write(path, values[0]);
            ASSERT_EQ(205, agent.ask(Method::kObserve, path, kPlainText).code);
            std::string all;
            // The first value was written before the Observe and is what the others are measured
            // against.
            for (const char* value : std::span(values).subspan(1)) {
                agent.write(path, value);
                all += told(agent);
            }
            EXPECT_EQ(notified, all) << query;
            // The next case may use the same path, and has to begin with a new observation.
            agent.ask(Method::kCancelObserve, path, kPlainText);
        }
    });
}

TEST(Observe, NewAttributesCountForAValueThatStandsStill) {
    with_observer([](Agent& agent) {
        // Once for the resource and once for its instance, as a wider observation must remember
        // single numbers, too.
        for (const char* path : {"/3/0/9", "/3/0"}) {
            agent.write("/3/0/9", "40");
            agent.write("/3/0/9?gt=50&st=100");
            agent.observe(path, kTlv);
            agent.write("/3/0/9", "60");
            EXPECT_NE("", told(agent));
            // 90 is held back: it is 30 from 60, less than the step of 100, and 50 does not lie
            // between them.
            agent.write("/3/0/9", "90");
            agent.write("/3/0/9?gt=95");
            EXPECT_EQ("", told(agent));
            // 80 lies between the 60 that was told and the 90 that stands, where 95 did not. No
            // new value is written.
            agent.write("/3/0/9?gt=80");
            EXPECT_NE("", told(agent)) << path;
            // 70 lies between 60 and 90 as well, but 90 has been told by now, so nothing is held
            // back any more.
            agent.write("/3/0/9?gt=70");
            EXPECT_EQ("", told(agent)) << "the server knows it";
            agent.ask(Method::kCancelObserve, path, kTlv);
        }
    });
}

TEST(Observe, ANarrowNumberKeepsItsSign) {
    with_observer([](Agent& agent) {
        g_device.signal = -80;
        // From -80 to -78 the value crosses -79. Were the sign lost, both would be above the limit
        // and only 2 apart, and nothing would be told.
        agent.write("/3/0/10?gt=-79&st=100");
        EXPECT_EQ("205 -80", agent.observe("/3/0/10"));
        g_device.signal = -78;
        // The variable was changed behind the agent's back, so it has to be marked.
        TarnStaticClient_MarkAllChanged(agent.client);
        EXPECT_EQ("-78;", told(agent));
    });
}

TEST(Observe, ASmallChangeDoesNotHoldBackItsNeighbours) {
    with_observer([](Agent& agent) {
        const auto set = [&](int id, int number) {
            agent.post("/3/0", tlv_multiple(6, tlv_element(id, tlv_number(number))));
        };
        agent.write("/3/0/6?st=10");
        agent.observe("/3/0/6", kTlv);
        set(0, 5);
        EXPECT_EQ("", told(agent));
        set(1, 50);
        // The second element jumps by more than the step, and must be told although the first has
        // just been held back.
        EXPECT_NE("", told(agent));
        set(0, 6);
        // The notification for the second element carried the first one's 5 as well. 6 is 1 away
        // from that.
        EXPECT_EQ("", told(agent));
    });
}

TEST(Observe, AChangeWaitsForTheMinimumPeriod) {
    with_observer([](Agent& agent) {
        agent.write("/3/0/9?pmin=10");
        const std::uint64_t start = Lwm2mCore_GetTickCountMs();
        agent.observe("/3/0/9");
        agent.run_for(3000);
        agent.write("/3/0/9", "7");
        agent.run_for(30'000);
        // The change comes at 3 s, but the minimum of 10 counts from the Observe, and 11 is the
        // first whole second above it. The single entry shows that nothing followed in the
        // remaining time.
        ASSERT_EQ(std::vector{11}, seconds_since(start));
        const Notified& sent = wire().notified[0];
        EXPECT_EQ("coap://10.0.2.2:5683/3/0/9", sent.uri);
        EXPECT_EQ("tk", sent.token);
        // The answer to the Observe had number 1.
        EXPECT_EQ(2, sent.sequence);
    });
}

TEST(Observe, TheMaximumPeriodNotifiesWithoutAChange) {
    with_observer([](Agent& agent) {
        // Set on the object, and inherited by the resource that is observed.
        agent.write("/3?pmax=60");
        std::uint64_t last = Lwm2mCore_GetTickCountMs();
        agent.observe("/3/0/9");
        agent.run_for(190'000);
        // A maximum of 60 is exceeded at 61 s, so notifications come at 61, 122 and 183 s; the
        // next would be at 244.
        ASSERT_EQ(3u, wire().notified.size());
        for (const Notified& one : wire().notified) {
            EXPECT_EQ(61u, (one.at_ms - std::exchange(last, one.at_ms)) / 1000);
        }
    });
}

TEST(Observe, WhatCannotBeSentStaysDueAndIsAskedForOnceMoreThen) {
    with_observer([](Agent& agent) {
        // Static, since the hook is a plain function pointer and its lambda can capture nothing.
        static bool is_acknowledged;
        register_session({.brant_lwm2m_sm_exists = answers<true>,
                          .brant_lwm2m_sm_can_transmit = [] { return is_acknowledged; },
                          .brant_lwm2m_sm_get_param = [](int, int* lead) { return *lead = 5, 0; }});
        // Takes the records out of the queue, so each count covers the time since the last.
        const auto announcements = [] {
            int count = 0;
            Primitive code;
            for (void* record; brant_lwm2m_primitive_get(kAgentAtt, &code, &record) == 0;) {
                count += code == kNotifyInd;
            }
            return count;
        };
        agent.write("/3/0/9?pmin=10&pmax=600");
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "7");
        agent.run_for(5000);
        // With a minimum of 10 and a lead of 5 the announcement needs more than 5 s. After 5 there
        // is none, after 9 there is one.
        EXPECT_EQ(0, announcements());
        agent.run_for(4000);
        EXPECT_EQ(1, announcements());
        agent.run_for(20'000);
        // At 11 s the change is due while the session does not allow sending, so it is asked for a
        // second time. The rest of the 20 s adds no third request.
        EXPECT_EQ(1, announcements()) << "the first may have come in an earlier session";
        EXPECT_EQ("", told(agent));

        // The session allows sending now, but the transport fails, and the change must stay
        // pending.
        is_acknowledged = wire().is_down = true;
        EXPECT_EQ("", told(agent));
        wire().is_down = false;
        // Without a network the pass ends before it looks at the observations.
        brant_lwm2m_set_net_registered(false);
        EXPECT_EQ("", told(agent));
        brant_lwm2m_set_net_registered(true);
        // After three obstacles the same change arrives, and once only.
        EXPECT_EQ("7;", told(agent));
        EXPECT_EQ(0, announcements());
    });
}

TEST(Observe, AServerThatNeverAcknowledgesIsToldThreeTimesAndOnceWithEachUpdate) {
    with_observer([](Agent& agent) {
        agent.observe("/3/0/9");
        // The second value shows that the count of losses begins anew once a notification has been
        // acknowledged.
        for (const char* value : {"7", "8"}) {
            agent.write("/3/0/9", value);
            std::string all;
            // Each round is a notification, its loss, the repetition after the update and the loss
            // of that. Three rounds give six messages; the third lost repetition sets no trial, so
            // the next `told` is empty and ends the loop.
            for (std::string last = told(agent); !last.empty(); last = told(agent)) {
                all += last;
                Lwm2m_LoseNotification(agent.core(), 1);
                Lwm2m_TellLostAgain(agent.core(), 101);  // it answers an update
                all += told(agent);
                Lwm2m_LoseNotification(agent.core(), 1);
                // One second more than the pause before a trial.
                agent.run_for(601'000);
            }
            EXPECT_EQ(std::string(value) == "7" ? "7;7;7;7;7;7;" : "8;8;8;8;8;8;", all);
            // Beyond the three, an answered update is worth one more attempt.
            Lwm2m_TellLostAgain(agent.core(), 101);
            EXPECT_EQ(value + std::string(";"), told(agent));
            Lwm2m_LoseNotification(agent.core(), 1);
            agent.run_for(601'000);
            Lwm2m_TellLostAgain(agent.core(), 101);
            EXPECT_EQ(value + std::string(";"), told(agent));
            // The message before was not reported lost, which counts as its arrival. So this
            // answer has nothing to repeat.
            Lwm2m_TellLostAgain(agent.core(), 101);
            EXPECT_EQ("", told(agent)) << "the last one has arrived";
        }
    });
}

// Some servers over node's `coap` are of that kind.
TEST(Observe, AServerThatNeverAcknowledgesHearsOfEachChange) {
    with_observer([](Agent& agent) {
        // Loses the last notification, lets the server answer an update, and loses the repetition,
        // too. What the repetition told is returned.
        const auto lose = [&] {
            Lwm2m_LoseNotification(agent.core(), 1);
            Lwm2m_TellLostAgain(agent.core(), 101);
            const std::string repetition = told(agent);
            Lwm2m_LoseNotification(agent.core(), 1);
            return repetition;
        };
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "7");
        EXPECT_EQ("7;", told(agent));
        EXPECT_EQ("7;", lose());
        // Five rounds go beyond the three lost repetitions. From then on the loss sets no trial,
        // but the first unconfirmed notification does, so the 9 is still sent again for an
        // acknowledgement.
        for (int trial = 0; trial < 5; ++trial) {
            agent.write("/3/0/9", "8");
            EXPECT_EQ("8 unconfirmed;", told(agent));
            agent.write("/3/0/9", "9");
            EXPECT_EQ("9 unconfirmed;", told(agent));
            agent.run_for(601'000);
            EXPECT_EQ("9;", told(agent)) << "the unconfirmed one may be lost";
            EXPECT_EQ("9;", lose());
        }
        Lwm2m_TellLostAgain(agent.core(), 101);
        // This one is not lost, so the next change finds the count at 0 and is confirmable again.
        EXPECT_EQ("9;", told(agent));
        agent.write("/3/0/9", "10");
        EXPECT_EQ("10;", told(agent)) << "it has acknowledged that";
    });
}

TEST(Observe, ALossHoldsBackUntilTheServerIsBackAndASecondOneForTenMinutes) {
    with_observer([](Agent& agent) {
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "7");
        EXPECT_EQ("7;", told(agent));
        Lwm2m_LoseNotification(agent.core(), 1);
        agent.write("/3/0/9", "40");
        // Far longer than the pause before a trial: after a first loss only the server's answer
        // lets anything out.
        agent.run_for(900'000);
        EXPECT_EQ("", told(agent));
        Lwm2m_TellLostAgain(agent.core(), 101);
        // The 40 replaces the lost 7, as a repetition reads the newest values.
        EXPECT_EQ("40;", told(agent));
        Lwm2m_LoseNotification(agent.core(), 1);
        agent.run_for(590'000);
        // 590 s and the two of `told` make 592, short of the 600. The ten that follow exceed them.
        EXPECT_EQ("", told(agent));
        agent.run_for(10'000);
        EXPECT_EQ("40;", told(agent));
    });
}

TEST(Observe, WhatWasLostDoesNotWaitForTheMinimumPeriodOnceTheServerIsBack) {
    with_observer([](Agent& agent) {
        agent.write("/3/0/9?pmin=600");
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "7");
        agent.run_for(602'000);
        EXPECT_EQ("7;", told(agent));
        Lwm2m_LoseNotification(agent.core(), 1);
        Lwm2m_TellLostAgain(agent.core(), 101);
        // Two seconds after the loss, despite a minimum of 600 s.
        EXPECT_EQ("7;", told(agent));
        agent.write("/3/0/9", "40");
        // An ordinary change after the repetition has to wait for the minimum again.
        EXPECT_EQ("", told(agent));
    });
}

// A message to any other would only begin one handshake after the other.
TEST(Observe, OnlyAServerWithARegistrationIsTold) {
    using State = Lwm2mRegistrationState;
    with_observer([](Agent& agent) {
        const auto change = [&] {
            ++g_device.level;
            TarnStaticClient_MarkChanged(agent.client, 3, 0, 9);
        };
        agent.observe("/3/0/9");
        for (const State state : {State::kRegister, State::kRegistering,
                                  State::kRegisterFailedRetry, State::kRegisterFailed}) {
            Lwm2mCore_UpdateAllServers(agent.core(), state);
            change();
            EXPECT_EQ("", told(agent)) << static_cast<int>(state);
        }
        Lwm2mCore_UpdateAllServers(agent.core(), State::kRegistered);
        // The changes made in the four states before were kept pending, and leave together as one
        // notification with the latest level.
        EXPECT_EQ(std::to_string(g_device.level) + ';', told(agent));
        Lwm2mServer_ObjectDeleteHandler(agent.core());  // as a bootstrap does first
        change();
        EXPECT_EQ("", told(agent));
    });
}

TEST(Observe, AnObjectsObserverHearsOfValuesAndInstances) {
    with_observer([](Agent& agent) {
        agent.post("/9000", tlv_resource(kName, "a"));
        agent.observe("/9000", kTlv);
        // The same bytes in another resource are a change, too.
        for (const char* path : {"/9000/0/0", "/9000/0/2"}) {
            agent.post(path, "b", kPlainText);
            EXPECT_NE("", told(agent)) << path;
        }
        agent.post("/9000", tlv_resource(kName, "c"));
        EXPECT_NE("", told(agent));
        agent.remove("/9000/0");
        // What is left after the removal must be told just as a read shows it. `substr(4)` cuts
        // off the code and the blank, "205 ".
        EXPECT_EQ(agent.get("/9000", kTlv).substr(4) + ';', told(agent));
    });
}

TEST(Observe, EndsInFourWays) {
    with_observer([](Agent& agent) {
        const std::function<void()> kEnds[] = {
            [&] { agent.ask(Method::kCancelObserve, "/9000/0/1"); },
            [&] { agent.write("/9000/0/1?cancel"); },
            [&] {
                // The message ID alone is not enough: a reset from another peer finds nothing and
                // ends nothing.
                EXPECT_EQ(-1, Lwm2m_ResetObserveByMid(agent.core(), peer_at(9), 1));
                EXPECT_EQ(0, Lwm2m_ResetObserveByMid(agent.core(), peer_at(kServerPort), 1));
            },
            [&] {
                // The new instance has the same path, but the observation went with the old one
                // and must not come back to life.
                agent.remove("/9000/0");
                agent.post("/9000", tlv_resource(kCount, 1));
            },
        };
        agent.post("/9000", tlv_resource(kCount, 1));
        for (const auto& end : kEnds) {
            agent.observe("/9000/0/1");
            agent.write("/9000/0/1", "2");
            EXPECT_EQ("2;", told(agent));
            end();
            // Would be told if the observation were still there.
            agent.write("/9000/0/1", "3");
            EXPECT_EQ("", told(agent));
        }
    });
}

TEST(Observe, ItsServerHearsThatTheValuesHaveGrownTooLong) {
    with_observer([](Agent& agent) {
        // While true, the transport claims that the last message is still on its way.
        static bool is_underway = false;
        TransportHooks hooks = recording_transport();
        hooks.coap_IsNotifying = [](int) { return is_underway; };
        register_transport(hooks);
        for (int i = 0; i < 3; ++i) agent.post("/9000", tlv_resource(kName, "a"));
        agent.observe("/9000", kTlv);
        const auto fill = [&](const std::string& path) {
            agent.post(path, std::string(2100, 'x'), kPlainText);
            return told(agent).size();
        };
        EXPECT_LT(2100u, fill("/9000/0/0"));
        EXPECT_LT(4200u, fill("/9000/1/0"));
        wire().is_down = true;
        // Three names of 2100 bytes are too long together, where two were not. With the transport
        // down, the server cannot hear of that yet.
        EXPECT_EQ(0u, fill("/9000/2/0"));
        wire().is_down = false;
        agent.run_for(2000);
        ASSERT_EQ(1u, wire().notified.size());
        EXPECT_EQ(kLastNotification, wire().notified[0].sequence);
        // An empty payload, and confirmable: the server must not miss that no more will come.
        EXPECT_EQ(";", told(agent));
        agent.post("/9000/0/0", "a", kPlainText);
        EXPECT_EQ("", told(agent)) << "it is over";

        EXPECT_NE("500", agent.observe("/9000", kTlv));
        // Keeps the closing message under way, so that the observation is not removed before the
        // loss is reported. The message itself can leave, as a new observation has no earlier
        // message to wait for.
        is_underway = true;
        fill("/9000/0/0");
        is_underway = false;
        Lwm2m_LoseNotification(agent.core(), 1);
        agent.post("/9000/0/0", "a", kPlainText);
        Lwm2m_TellLostAgain(agent.core(), 101);
        // The values fit again when the end is repeated, so they are sent in its place and the
        // observation goes on.
        EXPECT_LT(4200u, told(agent).size()) << "the server never heard of the end";
        fill("/9000/0/0");
        EXPECT_EQ("500", agent.observe("/9000", kTlv));
        EXPECT_EQ("500", agent.get("/9000", kTlv));
    });
}

TEST(Observe, LeavesTheFirmwareItsMemory) {
    with_observer([](Agent& agent) {
        // Large blocks first, then small ones, until nothing but the reserve is left.
        std::vector<heap::Ptr<void>> taken;
        while (heap::spares_reserve(100'000)) taken.emplace_back(heap::malloc(100'000));
        while (heap::spares_reserve(50)) taken.emplace_back(heap::malloc(50));
        EXPECT_EQ("500", agent.observe("/3/0/9"));
        EXPECT_EQ("500", agent.write("/3/0/9?pmin=10"));
        taken.clear();
        // Once the memory is back the same request succeeds, so the refusals have left nothing
        // behind that hinders it.
        EXPECT_EQ("205 0", agent.observe("/3/0/9"));
    });
}

TEST(Observe, ASecondObserverLeavesTheFirstOnesNotificationPending) {
    run([] {
        provision(kAgentAtt, "ACL_ACTIVE=0\r\n");
        put_server(kAgentAtt, 2, 102, 5690);
        Agent agent({.define = define_objects});
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "7");
        // Requests now come from the second server, before the first has been told of the 7.
        agent.port = 5690;
        agent.observe("/3/0/9");
        // One notification, for the first server. The second has had the 7 in its answer, and its
        // activation must not clear the other's pending change.
        EXPECT_EQ("7;", told(agent));
    });
}

TEST(Observe, AnotherTasksMarkIsCarriedOutByTheAgent) {
    with_observer([](Agent& agent) {
        agent.observe("/3/0/9");
        testing_agent::Task other;
        g_device.level = 1;
        // Only noted, as this task is not the agent's. The value is read in the agent's next pass.
        other.run([] { EXPECT_EQ(0, TarnStaticClient_MarkChangedAllAgents(3, 0, 9)); });
        // Had the other task read the value, this would be a change.
        g_device.level = 0;
        EXPECT_EQ("", told(agent));

        // More marks than can be noted lose none.
        agent.observe("/1");
        g_device.level = 2;
        other.run([&] {
            // Twenty different paths below the observed /1 fill the notes, so that the mark of
            // /3/0/9 may find no room.
            for (int id = 0; id < 20; ++id) TarnStaticClient_MarkChanged(agent.client, 1, id, 99);
            TarnStaticClient_MarkChanged(agent.client, 3, 0, 9);
        });
        // Found by reading each observation's own path again. The marks of /1 bring no
        // notification.
        EXPECT_EQ("2;", told(agent));
    });
}

TEST(Observe, TheStepCountsFromWhatTheServerWasTold) {
    with_observer([](Agent& agent) {
        agent.write("/3/0/9", "40");
        agent.write("/3/0/9?pmin=5&st=10");
        agent.observe("/3/0/9");
        agent.write("/3/0/9", "60");
        agent.write("/3/0/9", "51");
        agent.run_for(8000);
        EXPECT_EQ("51;", told(agent)) << "both within the minimum period";
        // 69 is 18 away from the 51 that was told, but 9 from the 60 that never was. Measured from
        // the 60, it would be held back.
        agent.write("/3/0/9", "69");
        agent.run_for(8000);
        EXPECT_EQ("69;", told(agent));
    });
}

TEST(Observe, MarksOfSeveralResourcesAreNoChanges) {
    with_observer([](Agent& agent) {
        agent.observe("/3/0", kTlv);
        std::string all;
        for (int round = 0; round < 10; ++round) {
            for (const int resource : {9, 10}) {
                TarnStaticClient_MarkChanged(agent.client, 3, 0, resource);
                all += told(agent).empty() ? "" : "n";
            }
        }
        // The first mark of each resource has no fingerprint to compare with and may count as a
        // change. The other 18 marks must not.
        EXPECT_LE(all.size(), 2u);
    });
}

// What the read handler below points to, so that a test changes the value without a request.
int g_reading;
bool g_reads_fail;  // as while a service of the modem restarts

void define_reading(TarnStaticClient* client) {
    // The handlers are handed over by address, and being static they outlast this function.
    static constexpr ObjectHandlers kObject{nullptr,
                                            [](Lwm2mCoreContext*, int, int id) { return id; }};
    static constexpr ResourceHandlers kResource{
        nullptr,
        [](Lwm2mCoreContext*, int, int, int, int, const void** value, std::size_t* length) {
            *value = &g_reading;
            *length = sizeof g_reading;
            return g_reads_fail ? -1 : 4;
        },
        nullptr, [](Lwm2mCoreContext*, int, int, int) { return 0; }};
    Lwm2mCore_DefineObject(client->core, "Reading", 9100, 1, 0, &kObject);
    Lwm2mCore_DefineResource(client->core, "v", 9100, 0, kInteger, 1, 1, kRead, &kResource);
    EXPECT_EQ(0, Lwm2mCore_CreateObjectInstance(client->core, 9100, 0));
}

// The parameter chooses where the reading fails: at the sending if true, at a second mark if
// false.
class FailedRead : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(AtItsSending, FailedRead, testing::Bool());

TEST_P(FailedRead, LeavesTheChangeToBeTold) {
    run([] {
        provision(kAgentAtt);
        g_reading = 40;
        const Agent agent({.define = define_reading});
        // The minimum of 10 s keeps the change pending long enough for the readings to begin to
        // fail.
        agent.write("/9100/0/0?pmin=10&pmax=0");
        EXPECT_EQ("205 40", agent.observe("/9100/0/0"));
        const auto mark = [&] { TarnStaticClient_MarkChanged(agent.client, 9100, 0, 0); };
        g_reads_fail = true;
        EXPECT_EQ("503", agent.observe("/9100/0/0")) << "it may be asked for again";
        g_reads_fail = false;
        g_reading = 60;
        mark();
        g_reads_fail = true;
        // This mark cannot read, and must not take away the change that the one before has found.
        if (!GetParam()) mark();
        // 20 s go past the 11th, when the notification is due. Its reading fails then, which sets
        // a pause of 30 s.
        agent.run_for(GetParam() ? 20'000 : 1000);
        g_reads_fail = false;
        // Outlasts both the pause and the minimum period, so the 60 has arrived in either case,
        // and once.
        agent.run_for(60'000);
        EXPECT_EQ("60;", told(agent));
    });
}

}  // namespace

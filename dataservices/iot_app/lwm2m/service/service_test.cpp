// Applications inside the image.
#include "dataservices/iot_app/lwm2m/service/service.h"

#include "core/services/timetick/units.h"
#include "dataservices/iot_app/coap/testing/testing.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"
#include "dataservices/iot_app/lwm2m/service/registry.h"
#include "dataservices/iot_app/lwm2m/service/testing.h"
#include "dataservices/iot_app/psm/client/testing.h"
#include "platform/flash/files.h"
#include "platform/secure/monitor/monitor.h"

namespace {

using namespace lwm2m_client;
using namespace testing_client;
using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_service::Application;
using testing_service::run_served;

std::string list_end(Manager& server) {
    EXPECT_EQ(server.next(), "POST /rd/5a");
    return server.last.payload.substr(server.last.payload.find("</15>") + 5);
}

// Its instance 3303/0, which all these servers observe.
void create_observed(const Application& one, std::initializer_list<Manager*> servers) {
    EXPECT_EQ(one.create(3303, 0), 0);
    for (Manager* server : servers) {
        EXPECT_EQ(server->next(), "POST /rd/5a");
        EXPECT_EQ(server->ask("observe /3303/0"), "ack");
    }
}

std::string observe(Manager& server, int resource) {
    const std::string token = std::to_string(resource);
    return server.ask("observe /3303/1/" + token,
                      [&](coap_message& it) { coap_set_token(&it, token.data(), token.size()); });
}

TEST(Applications, OwnTheirObjectsAndServersLearnOfThem) {
    run_served([](Manager& server) {
        Application one, other;
        EXPECT_EQ(one.create(3303, 1), 0);
        EXPECT_EQ(list_end(server), ",</3303/1>");
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(list_end(server), ",</3303/0>,</3303/1>");
        EXPECT_EQ(to_hex(content(kRegisteredObjectsFile)), "650009e70c00000400000100");
        EXPECT_EQ(one.create(3303, 0), -12);
        EXPECT_EQ(other.create(3303, 2), -8);
        EXPECT_EQ(other.create(7, 1), -8);
        EXPECT_EQ(other.create(0xFFFF, 0), -1);
        EXPECT_EQ(other.create(15, 0), -1);
        EXPECT_EQ(other.set(path_of(3, 0, 22), LWM2M_TYPE_OBJECT_LINK, 3303 << 16), -8);
        EXPECT_EQ(one.set(path_of(3, 0, 22), LWM2M_TYPE_OBJECT_LINK, 3303 << 16), 0);

        const lwm2m_id_info links{nullptr, 6, 3, 0, 22};
        const lwm2m_observe_info request{1, &links};
        for (const auto& [who, link] : {std::pair(&one, 3303u << 16), {&other, 0xFFFFFFFF}}) {
            lwm2m_data* data;
            ASSERT_EQ(dxi_Net_LWM2M_Get_new(who->handle, &request, &data), 0);
            const auto found = data->instances->resources->value.children;
            EXPECT_EQ(std::pair(found.count, found.array->value.link), std::pair(1u, link));
            free_data(data);
        }
        EXPECT_EQ(server.next(), "");
        EXPECT_EQ(dxi_Net_LWM2M_DeRegister_App(one.handle), 0);
        EXPECT_EQ(list_end(server), "");
        EXPECT_EQ(server.ask("get /3303/0/1"), "4.04");
        EXPECT_EQ(one.create(3303, 0), -7);
    });
}

TEST(Applications, CanDeleteWhileOneOfTheServersIsSilent) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager server;
        put(kCarrierFile,
            "APN_NAME=internet\nSHORT_SERVER_ID1=101\nAPN_CLASS=2\n;"
            "APN_NAME=internet\nSHORT_SERVER_ID1=102\nAPN_CLASS=2\nBS_IF_REG_FAILS=1\n;");
        start({.config = "REG_UPDATE_ON_RECONNECT=0;MAX_BOOTSTRAP_WAIT_TIME=20;",
               .documents = second_server("coap://10.0.2.2:1")});
        ASSERT_TRUE(within(20, is_ready));
        const Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        ASSERT_TRUE(server.next(40).ends_with("&lt=100"));
        sleep_s(5);
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(list_end(server), ",</3303>");
    });
}

TEST(Applications, AreServedAlsoWhereModulesHaveFilledTheFlash) {
    run_served([](Manager& server) {
        const flash::Usage usage = flash::usage();
        flash::file_capacity((usage.blocks - usage.free_blocks) * flash::kFileBlock +
                             flash::kFileReserve);
        flash::keep_file_reserve([] { return 1u; });
        const Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(list_end(server), ",</3303/0>");
        EXPECT_EQ(one.set(path_of(5, 0, 3), LWM2M_TYPE_INTEGER, 3), 0);
        EXPECT_NE(content(file_of(kFirmwareObject)), "");
    });
}

// It may be making a long key for somebody, and the lock is everybody's.
TEST(Applications, GetTheirHandlesWithoutTheSecureWorld) {
    run_served([](Manager&) {
        const Application first;
        static int calls = 0;
        secure::script_monitor([](const secure::Call&) {
            ++calls;
            return std::nullopt;
        });
        const Application second;
        EXPECT_EQ(calls, 0);
    });
}

TEST(Applications, HearOfSleepOnceAndOfTheRestartLast) {
    run_served([](Manager&) {
        Application one;
        for (const int event : {12, 11, 11, 12, 12, 14}) lwm2m_notify_state(lwm2m_event(event));
        EXPECT_EQ(lwm2m_notify_state(lwm2m_event(17)), -8);
        EXPECT_EQ(one.news(), "e11e12e14");

        lwm2m_client_data.applications.has_no_bootstrap_server = false;
        EXPECT_EQ(one.create(3303, 0), -13);
        EXPECT_EQ(to_hex(content(kRebootstrapFile)), "01000000");
        lwm2m_client_data.applications.engine_state = STATE_INITIAL;
        EXPECT_EQ(one.create(3303, 1) + one.create(3304, 0), 0);
        EXPECT_EQ(to_hex(content(kApplicationObjectsFile)), "e70c0100e80c0000");
        lwm2m_client_data.applications.has_begun_bootstrap = true;
        EXPECT_EQ(one.create(3303, 2), 0);
        EXPECT_EQ(one.create(3305, 0), -13);

        raise(LWM2M_RESTART_IND);
        ASSERT_TRUE(within(20, [&] { return one.heard.ends_with("e13"); }));
        ASSERT_TRUE(within(20, is_ready));
        EXPECT_EQ(one.create(3303, 3), -7);
        EXPECT_TRUE(file_exists(kRebootstrapFile));
        EXPECT_EQ(to_hex(content(kApplicationObjectsFile)), "e70c0100e80c0000");
    });
}

TEST(Applications, AreToldWhatBecomesOfTheirAnswers) {
    run_served([](Manager& server) {
        Application one;
        ASSERT_EQ(one.create(3303, 0), 0);
        list_end(server);
        ASSERT_EQ(server.ask("post /3303 11542 0xc10101"), "ack");
        lwm2m_app_data data = one.answer(coap::kCreated);
        data.msg_type = LWM2M_APP_CREATED;
        data.instance_id = 7;
        data.is_confirmable = true;
        one.news();
        ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
        EXPECT_EQ(server.next(), "2.01 /3303/7");
        server.answer(coap::kEmpty);
        EXPECT_EQ(one.news(), "m10");

        ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
        EXPECT_EQ(server.next(), "2.01 /3303/7");
        server.reset();
        EXPECT_EQ(one.news(), "m9");
        EXPECT_EQ(server.next(), "") << "it has asked, so it knows the client";

        const auto have_value_reset = [&] {
            lwm2m_app_data value = data;
            value.msg_type = LWM2M_APP_NOTIFICATION;
            value.code = coap::kContent;
            ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &value), 0);
            EXPECT_EQ(server.next(), "2.05 #0");
            server.reset();
        };
        have_value_reset();
        EXPECT_EQ(server.next(), "POST /rd/5a") << "it may have forgotten the client";
        have_value_reset();
        EXPECT_EQ(server.next(300), "") << "the application may not care";
        EXPECT_EQ(server.next(310), "POST /rd/5a") << "it may have forgotten the client again";

        const double begin = now_s();
        ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
        ASSERT_TRUE(one.hears(100, "e9"));
        EXPECT_NEAR(now_s() - begin, 62, 2);
        while (!server.next(600).empty()) continue;
        ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
        std::string next;
        while ((next = server.next(100)) == "2.01 /3303/7") continue;
        EXPECT_EQ(next, "POST /rd/5a") << "not every server resets what it does not know";

        data.object_id = 3;
        EXPECT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), -8);
        data.object_id = 3303;
        lwm2m_notify_state(LWM2M_EVENT_SLEEP);
        EXPECT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), -13);
    });
}

// The server has named no format, and the application asks for what the request has.
TEST(Applications, AnswerForAWholeInstanceInTlvThatIsCalledSo) {
    run_served([](Manager& server) {
        Application one;
        ASSERT_EQ(one.create(3303, 0), 0);
        list_end(server);
        for (const std::string path : {"/3303/0/1", "/3303/0"}) {
            ASSERT_EQ(server.ask("get " + path), "ack");
            lwm2m_app_data data = one.answer(coap::kContent);
            data.content_format = one.last.content_format;
            const lwm2m_obj_info named{data.obj_mask, 3303, 0, 1, 0};
            lwm2m_value value{};
            value.type = LWM2M_TYPE_INTEGER;
            value.id = 1;
            value.value.integer = 5;
            std::uint8_t* payload = nullptr;
            ASSERT_EQ(
                dxi_Net_LWM2M_Encode_Data(one.handle, &named, &value, 1, nullptr,
                                          data.content_format, &payload, &data.payload_length),
                0);
            const heap::Ptr<std::uint8_t> own(payload);
            data.payload = payload;
            ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
            EXPECT_EQ(server.next(), path == "/3303/0" ? "2.05 0xc10105" : "2.05 5");
        }
    });
}

TEST(Applications, HaveTheirObjectsBackAfterARestart) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager bootstrap, server;
        provision({.config = "MAX_BOOTSTRAP_WAIT_TIME=20;ACK_TIMEOUT=3000;STARTUP_MODE=1;"});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0));
        lwm2m_client_start();
        ASSERT_TRUE(within(20, is_ready));
        Application one;
        for (int life = 0; life < 3; ++life) {
            EXPECT_EQ(one.order(LWM2M_CONFIG_START), 0);
            EXPECT_EQ(one.create_software(1), life == 0 ? 0 : -12);
            EXPECT_EQ(one.create(3303, 0), 0) << "after " << life << " restarts";
            if (life == 0) {
                ASSERT_TRUE(bootstrap.next(60).starts_with("POST /bs"));
                EXPECT_EQ(bootstrap.ask("put /0/1 11542 0x" + account(server.uri())), "2.04");
                EXPECT_EQ(bootstrap.ask("put /1/0 11542 0x" + kServer), "2.04");
                EXPECT_EQ(bootstrap.ask("post /bs"), "2.04");
            }
            while (!server.next(20).empty()) continue;
            one.see_restart();
        }
        EXPECT_EQ(one.create_software(1), -12);
        EXPECT_EQ(one.remove(9, 1), 0) << "it is still its own";
    });
}

TEST(Applications, CostOneUpdateWhenTheyBringTheirObjectsBack) {
    run_served([](Manager& server) {
        Application one;
        const auto bring = [&] {
            for (const int instance : {0, 1, 2}) {
                EXPECT_EQ(one.create(3303, instance), 0);
                testing_kernel::sleep_ms(300);
            }
            EXPECT_EQ(list_end(server), ",</3303/0>,</3303/1>,</3303/2>");
            EXPECT_EQ(server.next(60), "");
        };
        bring();
        one.see_restart();
        EXPECT_EQ(server.next(), "POST /rd/5a") << "from where the client speaks now";
        bring();
    });
}

// Its registration has outlasted the application and the client, so the server does not ask again.
TEST(Applications, HearWhoObservesAnObjectThatTheyBringBack) {
    run_served([](Manager& server) {
        Application one;
        const auto news_with_id = [&] {
            const std::string_view id(reinterpret_cast<const char*>(one.last.msg_id),
                                      one.last.msg_id_len);
            return one.news() + " " + to_hex(id);
        };
        const auto comes_back = [&] {
            one.news();
            one.last = {};
            EXPECT_EQ(one.create(3303, 0), 0);
            while (!server.next(5).empty()) continue;
            for (std::size_t at; (at = one.heard.find("e15")) != one.heard.npos;)
                one.heard.erase(at, 3);
            return news_with_id();
        };
        ASSERT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        ASSERT_EQ(server.ask("observe /3303/0 42"), "ack");
        EXPECT_EQ(to_hex(content(kApplicationWatchersFile)),
                  "0309e70c00000000000001002a002f333330332f3065000000");
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(comes_back(), "m8 2f333330332f306500");
        const auto with_new_token = [](coap_message& it) { coap_set_token(&it, "new", 3); };
        ASSERT_EQ(server.ask("observe /3303/0 42", with_new_token), "ack");
        server.send(std::string("\x70\0\0\0", 4));  // it could not read something
        one.see_restart();
        EXPECT_EQ(comes_back(), "m8 6e65776500") << "not the one that it replaces";
        EXPECT_EQ(std::pair(+one.last.content_format, +one.last.event),
                  std::pair(42, +LWM2M_OBSERVE_GOES_ON));

        const lwm2m_info observation = one.last;
        while (!server.next(5).empty()) continue;
        one.news();
        one.last = observation;
        EXPECT_EQ(one.send(coap::kContent, true), 0);
        EXPECT_EQ(server.next(), "2.05");
        server.reset();
        EXPECT_TRUE(one.hears(5, "m9"));
        EXPECT_EQ(news_with_id(), "m9 6e65776500") << "which one has ended";
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(comes_back(), " ");
    });
}

// A vending machine has a hundred trays with a value or more in each.
TEST(Applications, AreObservedInHundredsOfValues) {
    run_served([](Manager& server) {
        constexpr int kMost = 256;
        std::optional<Application> one(std::in_place);
        create_observed(*one, {&server});
        EXPECT_EQ(one->create(3303, 1), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        for (int i = 1; i < kMost; ++i) ASSERT_EQ(observe(server, i), "ack") << i;
        EXPECT_EQ(observe(server, kMost), "5.00") << "a server knows what it does not observe";
        EXPECT_EQ(observe(server, 1), "ack") << "known";
        EXPECT_EQ(content(kApplicationWatchersFile), "") << "it is written behind the last one";
        one->ended = "";
        EXPECT_EQ(one->remove(3303, 0), 0);
        EXPECT_EQ(observe(server, kMost), "ack") << "in place of the one whose instance has gone";
        EXPECT_EQ(one->ended, "/3303/0");

        one.reset();
        sleep_s(20);
        EXPECT_EQ(content(kApplicationWatchersFile).size(), 24u * kMost + 1);
        lwm2m_client::raise(LWM2M_RESTART_IND);
        sleep_s(10);
        Application successor;
        EXPECT_EQ(successor.create(3303, 1), 0);
        while (!server.next(10).empty()) continue;
        const auto hears_all = [&] { return std::ranges::count(successor.heard, 'm') == kMost; };
        EXPECT_TRUE(within(60, hears_all));

        successor.news();
        const auto goes = [](lwm2m_server* record) {
            const EngineLock lock;
            remove_observed_for_server(context(), record);
        };
        lwm2m_server bootstrap{};
        bootstrap.id = 101;
        goes(&bootstrap);
        EXPECT_FALSE(successor.hears(5, "m")) << "the other one with that id stays";
        const double begin_s = now_s();
        goes(find_server(101));
        EXPECT_LT(now_s(), begin_s + 1) << "a bootstrap server waits for its answer";
        EXPECT_TRUE(within(60, hears_all));
        EXPECT_TRUE(successor.heard.ends_with("m9"));
    });
}

// Requests and acknowledgements have a task each, and after each message it rests with the lock.
TEST(Applications, GetTheirTurnWhileServersKeepTheClientBusy) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        const std::string read = testing_bytes::from_hex("b4333330330130");  // of /3303/0
        std::vector<std::string> messages;
        for (char i = 0; i < 40; ++i) {
            EXPECT_EQ(one.send(coap::kContent, true), 0);
            messages.push_back(std::string{'\x60', 0} + server.receive(3).bytes.substr(2, 2));
            messages.push_back(std::string{'\x40', 1, 'i', i} + read);
        }
        for (const std::string& message : messages) server.post(message);
        sleep_s(1);
        const double begin_s = now_s();
        EXPECT_EQ(one.create(3303, 1), 0);
        EXPECT_LT(now_s() - begin_s, 1);
        EXPECT_LT(std::ranges::count(one.heard, 'm'), 40) << "they are still busy";
    });
}

TEST(Applications, AreObservedInOtherValuesBehindANewRegistration) {
    run_served([](Manager& server) {
        Application one;
        EXPECT_EQ(one.create(3303, 1), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        for (int i = 0; i < 255; ++i) ASSERT_EQ(observe(server, i), "ack") << i;
        create_observed(one, {&server});
        registration_update(context(), 0, false);
        EXPECT_EQ(server.receive(10).path, "/rd/5a");
        server.answer(coap::kNotFound);
        EXPECT_TRUE(server.next(60).starts_with("POST /rd?"));
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(observe(server, 255), "ack");
        EXPECT_EQ(one.ended, "/3303/0") << "which nobody can need";
        EXPECT_EQ(observe(server, 256), "ack");
        EXPECT_EQ(one.ended, "0") << "the oldest, and no other";
    });
}

// Two files want to grow there, and only one finds a place, that of the registrations.
TEST(Applications, AreObservedAnewWhereAFullFlashCouldNotKeepWhoDoes) {
    run_served([](Manager& server) {
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        const flash::Usage usage = flash::usage();
        flash::file_capacity((usage.blocks - usage.free_blocks) * flash::kFileBlock);
        EXPECT_TRUE(server.ask("observe /1/0/5").starts_with("2.05 #"));
        EXPECT_EQ(server.ask("observe /3303/0"), "ack");
        flash::file_capacity(usage.blocks * flash::kFileBlock);
        EXPECT_EQ(registration_update(context(), 0, false), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_NE(content(kStatusFile), "");
        one.see_restart();
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
    });
}

// A notification would have to wait for a silent one, and the others' with it.
TEST(Applications, HearOnlyOfObserversThatHaveAnsweredTheUpdate) {
    run_served([](Manager& silent, Manager& server) {
        Application one;
        create_observed(one, {&silent, &server});
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(silent.next() + server.next(), "POST /rd/5aPOST /rd/5a");
        one.news();
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(one.news(), "");
        EXPECT_EQ(server.next(), "POST /rd/5a");
        sleep_s(2);
        EXPECT_EQ(one.news(), "e15m8");
        EXPECT_EQ(one.send(coap::kContent, false), 0);
        EXPECT_EQ(server.next(), "2.05");
        EXPECT_EQ(silent.next(), "POST /rd/5a");
        EXPECT_TRUE(one.hears(5, "m8"));
    });
}

// It asks for no update then, and at the end only if its objects are others than before.
TEST(Applications, HearOfObserversAlsoWhenTheClientHasWaitedForObjects) {
    run_served(
        [](Manager& server) {
            Application one;
            create_observed(one, {&server});
            one.see_restart();
            EXPECT_EQ(one.create(3303, 0), 0);
            EXPECT_TRUE(server.next(30).starts_with("POST /rd/5a"));
            EXPECT_TRUE(one.hears(5, "m8"));
        },
        {.config = "MAX_BOOTSTRAP_WAIT_TIME=20;"});
}

// It was only to tell a new address, so the server still knows what it observes.
TEST(Applications, HearOfObserversAlsoBehindALostRegistration) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        script("call drop 0 36");
        EXPECT_EQ(server.receive().path, "/rd");
        one.news();
        EXPECT_EQ(one.create(3303, 0), 0);
        while (server.receive().path == "/rd") continue;
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_TRUE(one.hears(5, "m8"));
    });
}

// As before, or in another format, which does not end the earlier one.
struct ObservedAnew : testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Applications, ObservedAnew,
                         testing::Values("observe /3303/0", "observe /3303/0 42"),
                         [](const auto& one) { return one.index == 0 ? "AsBefore" : "Otherwise"; });

// It observes anew at once, and the other one's answer comes later.
TEST_P(ObservedAnew, TheyHearNothingMoreOfWhatARestartedServerHasReplaced) {
    run_served([](Manager& restarted, Manager& server) {
        Application one;
        create_observed(one, {&restarted, &server});
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(restarted.next() + server.next(), "POST /rd/5aPOST /rd/5a");
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(restarted.receive().path, "/rd/5a");
        restarted.answer(coap::kNotFound);
        EXPECT_TRUE(restarted.next().starts_with("POST /rd?"));
        const auto with_new_token = [](coap_message& it) { coap_set_token(&it, "new", 3); };
        ASSERT_EQ(restarted.ask(GetParam(), with_new_token), "ack");
        one.news();
        EXPECT_EQ(server.next(), "POST /rd/5a");
        sleep_s(2);
        EXPECT_EQ(one.news(), "e15m8");
        EXPECT_EQ(one.last.msg_id[one.last.msg_id_len - 2], 102);
    });
}

// Else an application would notify one more observation with each restart of a server.
TEST(Applications, HearWhichObservationsARestartedServerNoLongerKnows) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        std::vector<lwm2m_info> told{one.last};
        for (const std::string observe :
             {"a /3303/0 42", "b /3303 42", "c /3303/0 11542", "d /3303 11542"}) {
            const auto with_token = [&](coap_message& it) {
                coap_set_token(&it, observe.data(), 1);
            };
            ASSERT_EQ(server.ask("observe" + observe.substr(1), with_token), "ack");
            told.push_back(one.last);
        }
        for (const lwm2m_info& old : {told[0], told[1], told[2]}) {
            one.last = old;
            lwm2m_app_data data = one.answer(coap::kContent);
            data.msg_type = LWM2M_APP_NOTIFICATION;
            one.news();
            ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
            EXPECT_TRUE(server.next().starts_with("2.05"));
            server.reset();
            EXPECT_TRUE(one.hears(5, "m9"));
            EXPECT_TRUE(std::ranges::equal(std::span(one.last.msg_id, one.last.msg_id_len),
                                           std::span(old.msg_id, old.msg_id_len)));
            while (!server.next().empty()) continue;
        }
    });
}

// Many a server passes over a notification that it does not know.
TEST(Applications, HearAtOnceWhichObservationAServerHasReplaced) {
    run_served([](Manager& other, Manager& server) {
        Application one;
        create_observed(one, {&other, &server});
        const auto observe = [&](const char* request, const char* token) {
            one.news();
            one.ended.clear();
            EXPECT_EQ(server.ask(request, [=](coap_message& it) { coap_set_token(&it, token, 1); }),
                      "ack");
            return one.news() + " " + one.ended;
        };
        EXPECT_EQ(observe("observe /3303/0 42", "a"), "m8 ");
        EXPECT_EQ(observe("observe /3303/0 11542", "b"), "m8 ") << "another format";
        EXPECT_EQ(observe("observe /3303/0 42", "a"), "m8 ") << "refreshed";
        EXPECT_EQ(observe("observe /3303 42", "c"), "m8 ") << "another path";
        EXPECT_EQ(observe("observe /3303/0 42", "d"), "m9m8 a");
        EXPECT_EQ(observe("observe /3303/0 42", "e"), "m9m8 d");
    });
}

// It has its predecessor's number, and would hear values that it has never asked for.
TEST(Applications, AreNotObservedByTheSuccessorOfAServer) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager bootstrap, server, successor;
        provision({.config = "MAX_BOOTSTRAP_WAIT_TIME=5;"});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0));
        lwm2m_client_start();
        ASSERT_TRUE(within(20, is_ready));
        Application one;
        const auto move_to = [&](Manager& to) {
            EXPECT_EQ(one.create(3303, 0), 0);
            ASSERT_TRUE(bootstrap.next(30).starts_with("POST /bs"));
            lead_to(to.uri(), bootstrap);
            ASSERT_TRUE(to.next(30).starts_with("POST /rd?"));
        };
        move_to(server);
        EXPECT_EQ(server.ask("observe /3303/0"), "ack");
        put(kRebootstrapFile, std::string("\1\0\0\0", 4));
        one.see_restart();
        move_to(successor);
        one.news();
        EXPECT_EQ(registration_update(context(), 0, false), 0);
        EXPECT_EQ(successor.next(), "POST /rd/5a");
        EXPECT_FALSE(one.hears(5, "m8"));
    });
}

// The end of the bootstrap that it has missed is not the answer to its request.
TEST(Applications, GetAnObjectThatCameDuringABootstrapWithTheNextStart) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager bootstrap, server;
        provision({.config = "MAX_BOOTSTRAP_WAIT_TIME=5;"});
        put("/datatx/bootstrap.ini", bootstrap_server(bootstrap.uri(), 0));
        lwm2m_client_start();
        ASSERT_TRUE(within(20, is_ready));
        Application one;
        const auto lead = [&](int expected) {
            ASSERT_TRUE(bootstrap.next(30).starts_with("POST /bs"));
            EXPECT_EQ(one.create(3303, 0), expected);
            lead_to(server.uri(), bootstrap);
            ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        };
        lead(-13);
        EXPECT_EQ(one.create(3303, 0), -13);
        one.see_restart();
        EXPECT_EQ(one.create(3303, 0), 0);
        lead(LWM2M_EXISTS);
        EXPECT_NE(server.last.payload.find("</3303/0>"), std::string::npos);
        EXPECT_FALSE(file_exists(kRebootstrapFile));
    });
}

TEST(Applications, WakeTheClientWithOneUpdateHoweverOftenTheyAsk) {
    run_served([](Manager& server) {
        const Application one;
        const auto wake = [&] { return dxi_Net_LWM2M_Wakeup(one.handle, one.last.msg_id, 2); };
        lwm2m_notify_state(LWM2M_EVENT_SLEEP);
        EXPECT_EQ(wake() + wake(), 0);
        const auto update = server.receive(5);
        EXPECT_EQ(update.path, "/rd/5a");
        EXPECT_EQ(wake(), 0);
        server.agree(update);
        EXPECT_TRUE(one.hears(5, "e12"));
        EXPECT_EQ(server.next(), "");
    });
}

// Its answers leave the client asleep, so that each new value asks again.
TEST(Applications, WakeTheClientForABusyServerOnlyNowAndThen) {
    run_served([](Manager& server) {
        Application one;
        lwm2m_notify_state(LWM2M_EVENT_SLEEP);
        one.news();
        int updates = 0;
        for (const double end = now_s() + 600; now_s() < end;) {
            EXPECT_EQ(dxi_Net_LWM2M_Wakeup(one.handle, one.last.msg_id, 2), 0);
            if (!server.receive(1)) continue;
            ++updates;
            server.answer(coap::kUnavailable);
        }
        EXPECT_LE(updates, 7);
        EXPECT_EQ(server.next(600), "POST /rd/5a");
        EXPECT_TRUE(one.hears(5, "e12"));
    });
}

// The host cannot know when the network is back, and asks until the client is awake.
TEST(Applications, WakeTheClientAtOnceWhenASilentServerIsBack) {
    run_served([](Manager& server) {
        Application one;
        lwm2m_notify_state(LWM2M_EVENT_SLEEP);
        one.news();
        const auto wake = [&] {
            EXPECT_EQ(dxi_Net_LWM2M_Wakeup(one.handle, one.last.msg_id, 2), 0);
        };
        for (int minute = 0; minute < 15; ++minute) {
            wake();
            for (const double end = now_s() + 60; now_s() < end;) server.receive(1);
        }
        const double back = now_s();
        while (one.heard.find("e12") == std::string::npos && now_s() < back + 600) {
            wake();
            server.serve(60);
        }
        EXPECT_LT(now_s(), back + 100);
    });
}

TEST(Applications, KeepTheModuleOnForANetworkThatComesSoon) {
    const testing_flash::Folder folder;
    Manager server;
    lwm2m_service_connect();
    const auto end_of_life = [&](const std::string& steps, const std::function<void()>& body) {
        const auto begin = [&] {
            script("set psm 1\n" + steps);
            pm_init();
            testing_psm::start_tasks();
            body();
        };
        return folder.start([&] { live(begin); });
    };
    const auto registers = [&] {
        start({.uri = server.uri(), .lifetime = 86400});
        server.next(30);
        sleep_s(300);
    };
    EXPECT_EQ(end_of_life("", registers), hw::kResetStatus);
    // A customer module's, long before the client's turn. It asks for something each second.
    const auto asks = [&] {
        lwm2m_client_start();
        ASSERT_TRUE(within(20, is_ready));
        const Application one;
        context()->psm->has_host = false;
        while (now_s() < 300 && server.next(1).empty()) one.create(3303, 0);
        std::quick_exit(now_s() < 300 ? 0 : 1);
    };
    EXPECT_EQ(end_of_life("net none\nat 20 net home", asks), folder.kPoweredOff);
    EXPECT_EQ(end_of_life("net none", asks), hw::kResetStatus);
}

// It has heard the client, and gets no other one soon.
TEST(Applications, GoOnWithAServerThatRefusesTheUpdate) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        EXPECT_EQ(one.remove(3303, 0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        lwm2m_notify_state(LWM2M_EVENT_SLEEP);
        one.news();
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(server.receive().path, "/rd/5a");
        server.answer(coap::kBadRequest);
        EXPECT_TRUE(one.hears(5, "e12m8"));
        EXPECT_EQ(one.send(coap::kContent, false), 0);
        EXPECT_EQ(server.next(), "2.05");
    });
}

// A server that has been told of the end must be told of the object, although nobody knows whether
// it was.
TEST(Applications, HaveTheirObjectsListedAgainWhenTheAnswerIsLostInARestart) {
    run_served(
        [](Manager& server) {
            Application one;
            create_observed(one, {&server});
            EXPECT_EQ(one.remove(3303, 0), 0);
            EXPECT_EQ(server.receive(20).path, "/rd/5a");
            one.see_restart();
            EXPECT_EQ(one.create(3303, 0), 0);
            EXPECT_EQ(server.next(60), "POST /rd/5a");
            EXPECT_NE(server.last.payload.find("</3303/0>"), std::string::npos);
        },
        {.config = "MAX_BOOTSTRAP_WAIT_TIME=20;"});
}

// The pauses between its updates have grown to an hour by then.
TEST(Applications, ReachAServerSoonAfterALongSilence) {
    run_served([](Manager& server) {
        Application one;
        ASSERT_EQ(one.create(3303, 0), 0);
        while (!server.next(5).empty()) continue;
        ASSERT_EQ(server.ask("observe /3303/0"), "ack");
        const auto notify = [&] {
            lwm2m_client_data.has_power_saving = false;
            lwm2m_app_data data = one.answer(coap::kContent);
            data.msg_type = LWM2M_APP_NOTIFICATION;
            return dxi_Net_LWM2M_Send_Message(one.handle, &data);
        };
        const lwm2m_info observation = one.last;
        for (int minute = 0; minute < 180; ++minute) {
            one.last = observation;
            const testing_inet::Task sending([&] { notify(); });
            sleep_s(60);
            while (server.receive(0)) continue;
            ASSERT_TRUE(within(200, [&] { return sending.done(); }));
        }
        const double begin = now_s();
        while (now_s() < begin + 700 && !server.next(30).starts_with("2.05")) {
            one.last = observation;
            notify();
        }
        EXPECT_LT(now_s(), begin + 700);
    });
}

TEST(Applications, HearOnceOfAnOrderThatTheNetworkHasDoubled) {
    run_served([](Manager& server) {
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        while (!server.next(5).empty()) continue;
        one.news();
        server.ask("post /3303/0/1", [](coap_message& it) { it.type = coap::kNonConfirmable; });
        server.repeat();
        EXPECT_EQ(one.news(), "m" + std::to_string(LWM2M_MSG_EXECUTE));
    });
}

TEST(Applications, HearOfTheirOwnInstancesOnly) {
    run_served([](Manager& server) {
        Application one, other;
        EXPECT_EQ(one.create_software(1) + other.create_software(2), 0);
        while (!server.next(5).empty()) continue;
        one.news(), other.news();
        EXPECT_EQ(server.ask("delete /9/2"), "2.02");
        EXPECT_EQ(one.news() + "/" + other.news(), "/m7");
    });
}

// 101 is at coap://10.0.2.2, 102 at coap://10.0.2.2:PORT.
TEST(Applications, SetTheLifetimeOfTheServerThatTheyName) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager server;
        start({.config = "ACK_TIMEOUT=3000;",
               .uri = "coap://10.0.2.2",
               .lifetime = 300,
               .documents = second_server(server.uri())});
        ASSERT_NE(server.next(60), "");
        const Application one;
        EXPECT_EQ(dxi_Net_LWM2M_Set_Server_Lifetime(one.handle, server.uri().c_str(), 7200), 0);
        EXPECT_EQ(server.ask("get /1/0/1") + server.ask("get /1/1/1"), "2.05 3002.05 7200");
    });
}

// An empty message that is not confirmable is none that CoAP could send.
TEST(Applications, LoseNothingByAnothersWrongMessage) {
    run_served([](Manager& server) {
        Application one, other;
        EXPECT_EQ(one.create(3303, 0) + other.create(3304, 0), 0);
        while (!server.next(5).empty()) continue;
        EXPECT_EQ(server.ask("get /3303/0/1") + server.ask("get /3304/0/1"), "ackack");
        EXPECT_EQ(one.send(coap::kChanged, true), 0);
        EXPECT_EQ(other.send(coap::kEmpty, false), -2);
        EXPECT_EQ(server.next() + server.next(), "2.042.04") << "the repetition comes as well";
        EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400");
        EXPECT_TRUE(one.hears(100, "e9"));
    });
}

// After a long silence the client may be shaking hands with it.
TEST(Applications, WaitForAServerThatIsBeingConnected) {
    run_served([](Manager& server) {
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        while (!server.next(5).empty()) continue;
        EXPECT_EQ(server.ask("get /3303/0/1"), "ack");
        const auto link = [](Linking state, coap_session_id session) {
            const EngineLock lock;
            find_server(101)->linking = state;
            find_server(101)->linking_since = lwm2m_gettime();
            return std::exchange(find_server(101)->session, session);
        };
        const coap_session_id session = link(Linking::kUnderWay, 0);
        const testing_inet::Task sending([&] { EXPECT_EQ(one.send(coap::kChanged, false), 0); });
        sleep_s(2);
        EXPECT_FALSE(sending.done());
        link(Linking::kIdle, session);
        EXPECT_EQ(server.next(), "2.04");
    });
}

// The handshake of one with a key takes two minutes then.
TEST(Applications, ServeTheOthersWhileAServerIsSilent) {
    run_served(
        [](Manager& server) {
            Application one;
            EXPECT_EQ(one.create(3303, 0), 0);
            while (!server.next(5).empty()) continue;
            EXPECT_EQ(server.ask("get /3303/0/1"), "ack");
            ASSERT_TRUE(within(200, [] { return status_of(103) == STATE_REG_RETRYING; }));
            {
                const EngineLock lock;
                lwm2m_client_data.has_slept = true;  // so the first message brings the handshake
                find_server(103)->status = STATE_REGISTERED;
                find_server(103)->registration_time = lwm2m_gettime();
                raise(LWM2M_STEP_IND);
            }
            ASSERT_TRUE(within(5, [] { return find_server(103)->is_connected(); }));
            one.last.msg_id[one.last.msg_id_len - 2] = 103;
            const auto send = [&] { EXPECT_NE(one.send(coap::kChanged, false), 0); };
            const testing_inet::Task first(send), second(send);
            EXPECT_TRUE(within(40, [&] { return first.done() && second.done(); }));
            const double begin_s = now_s();
            send();
            EXPECT_EQ(server.ask("get /1/0/1"), "2.05 86400");
            EXPECT_LT(now_s(), begin_s + 5);
        },
        {.lifetime = 86400, .documents = kSecureServer});
}

// It takes a repeated notification from a new address for a stranger's.
TEST(Applications, StayObservedByAServerThatHasNotHeardTheNewAddress) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        lwm2m_app_data data = one.answer(coap::kContent);
        data.msg_type = LWM2M_APP_NOTIFICATION;
        ASSERT_EQ(server.ask("observe /4/0/8").substr(0, 7), "2.05 #1");
        const auto knows_old_address = [](bool value) {
            const EngineLock lock;
            find_server(101)->knows_old_address = value;
        };
        script("set cell 1");
        ASSERT_EQ(server.receive(10).payload, "1");
        knows_old_address(true);
        server.answer(coap::kEmpty, "", coap::kReset);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_TRUE(server.next().ends_with(" 1"));

        for (const bool is_confirmable : {false, true}) {
            knows_old_address(false);
            data.is_confirmable = is_confirmable;
            one.news();
            ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
            ASSERT_EQ(server.receive(5).method, coap::kContent);
            knows_old_address(true);
            server.answer(coap::kEmpty, "", coap::kReset);
            EXPECT_EQ(one.news(), is_confirmable ? "e9" : "");
        }
    });
}

// After a restart it knows nobody, and cannot register anybody yet. An application tells each lost
// value again.
TEST(Applications, LeaveABusyServerThatResetsTheirValuesInPeace) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        lwm2m_app_data data = one.answer(coap::kContent);
        data.msg_type = LWM2M_APP_NOTIFICATION;
        data.is_confirmable = true;
        const auto notify = [&] { return dxi_Net_LWM2M_Send_Message(one.handle, &data); };
        const auto refuse_update = [&] {
            EXPECT_EQ(server.receive(10).path, "/rd/5a");
            server.answer(coap::kUnavailable);
        };
        EXPECT_EQ(registration_update(context(), 0, false), 0);
        refuse_update();
        sleep_s(1);
        one.news();
        EXPECT_EQ(notify(), 0);
        EXPECT_EQ(server.receive(5).method, coap::kContent);
        server.answer(coap::kEmpty, "", coap::kReset);
        EXPECT_TRUE(one.hears(5, "e9"));
        refuse_update();
        sleep_s(1);
        EXPECT_EQ(notify(), LWM2M_FAILED);
        EXPECT_EQ(server.next(200), "POST /rd/5a");
        sleep_s(1);
        EXPECT_EQ(notify(), 0);
        EXPECT_TRUE(server.next(5).starts_with("2.05"));
    });
}

// "No room" would have an application wait, and its other servers with it.
TEST(Applications, HearAtOnceThatAServerDoesNotTakeTheClient) {
    run_served([](Manager& server) {
        Application one;
        create_observed(one, {&server});
        lwm2m_app_data data = one.answer(coap::kContent);
        data.msg_type = LWM2M_APP_NOTIFICATION;
        EXPECT_EQ(registration_update(context(), 0, false), 0);
        for (const char* const path : {"/rd/5a", "/rd"}) {
            EXPECT_EQ(server.receive(10).path, path);
            server.answer(coap::kNotFound);
        }
        ASSERT_TRUE(within(10, [] { return !find_server(101)->is_connected(); }));
        EXPECT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), LWM2M_FAILED);
    });
}

TEST(Applications, NotifyOnlyServersThatMayStillRead) {
    run_served([](Manager& first, Manager& second) {
        Application one;
        create_observed(one, {&first, &second});
        lwm2m_app_data data = one.answer(coap::kContent);  // to the second one, 102
        data.msg_type = LWM2M_APP_NOTIFICATION;
        const auto notify = [&] { return dxi_Net_LWM2M_Send_Message(one.handle, &data); };
        EXPECT_EQ(notify(), 0);
        EXPECT_TRUE(second.next().starts_with("2.05"));
        // The rights to /3303/0, all of them for 101 alone
        ASSERT_EQ(first.ask("post /2 11542 0xc2000ce7c10100830241650fc10365"), "2.01 /2/0");
        EXPECT_EQ(notify(), LWM2M_FAILED);
        ASSERT_EQ(first.ask("put /2/0/2/102 0 1"), "2.04");
        EXPECT_EQ(notify(), 0);
        EXPECT_TRUE(second.next().starts_with("2.05"));
    });
}

// Without DTLS the server would take the notification from a new address for a stranger's.
void notify_from_new_address(lwm2m_result result,
                             void (*serve)(Manager&, const testing_inet::Task& sending)) {
    run_served([=](Manager& server) {
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        while (!server.next(5).empty()) continue;
        ASSERT_EQ(server.ask("observe /3303/0"), "ack");
        {
            const EngineLock lock;
            find_server(101)->knows_old_address = true;
        }
        const testing_inet::Task sending([&] {
            lwm2m_app_data data = one.answer(coap::kContent);
            data.msg_type = LWM2M_APP_NOTIFICATION;
            EXPECT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), result);
        });
        serve(server, sending);
    });
}

TEST(Applications, NotifyAServerWhenItKnowsWhereTheClientIs) {
    notify_from_new_address(LWM2M_OK, [](Manager& server, const testing_inet::Task&) {
        EXPECT_EQ(server.next(), "POST /rd/5a");
        EXPECT_TRUE(server.next().starts_with("2.05"));
    });
}

void notify_after_silence(const Factory& more, std::initializer_list<std::string_view> heard) {
    testing_coap::Peer peer({"--psk", "0123456789abcdef"});
    peer.pause = [] { testing_kernel::sleep_ms(10); };
    lwm2m_service_connect();
    const auto live = [&] {
        start(
            {.config = "ACK_TIMEOUT=3000;" + more.config,
             .uri = "coaps://10.0.2.2:" + std::to_string(peer.secure_port()),
             .lifetime = 86400,
             .security = R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":"0123456789abcdef"})",
             .documents = more.documents});
        static const auto connect = steps.connect_server;
        steps.connect_server = [](lwm2m_server* to, lwm2m_context* context) {
            cfg_info.session_timeout = 2;  // the file asks for a minute at least
            return connect(to, context);
        };
        ASSERT_TRUE(peer.next_line("device").starts_with("device POST /rd?"));
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_TRUE(peer.next_line("device").starts_with("device POST /rd/5a"));
        peer.say("observe /3303/0\n");
        ASSERT_TRUE(one.hears(10, "m8"));
        lwm2m_app_data data = one.answer(coap::kContent);
        data.msg_type = LWM2M_APP_NOTIFICATION;
        ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
        EXPECT_TRUE(peer.next_line("answer").starts_with("answer 2.05"));
        sleep_s(4);
        peer.take_lines();
        ++data.observe_number;
        ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
        for (const std::string_view line : heard) EXPECT_TRUE(peer.next_line().starts_with(line));
    };
    testing_client::run(live, hw::ClockMode::kHost);
}

// After a silence a DTLS session begins from another port, where the server may not look for its
// device.
TEST(Applications, NotifyBehindTheUpdateWithWhichEachConnectionBegins) {
    notify_after_silence({.config = "REG_UPDATE_ON_RECONNECT=1;"},
                         {"device POST /rd/5a", "notify /3303/0"});
}

TEST(Applications, NotifyBehindAHandshakeForWhichTheOthersDoNotWait) {
    notify_after_silence({.documents = kSecureServer}, {"notify /3303/0"});
}

// Its update is repeated only after a while, up to an hour.
TEST(Applications, DoNotWaitForAServerThatRefusesUpdates) {
    notify_from_new_address(LWM2M_FAILED, [](Manager& server, const testing_inet::Task& sending) {
        EXPECT_EQ(server.receive().path, "/rd/5a");
        server.answer(coap::kUnavailable);
        EXPECT_TRUE(within(5, [&] { return sending.done(); }));
        server.next(60);
    });
}

// For days, maybe, though the data call has come along.
TEST(Applications, DoNotWaitForTheUpdateOfAClientThatRoams) {
    notify_from_new_address(LWM2M_FAILED, [](Manager&, const testing_inet::Task& sending) {
        script("net roaming");
        EXPECT_TRUE(within(10, [&] { return sending.done(); }));
    });
}

// The client closes the connection when it has to register again.
TEST(Applications, HearOfAnAnswerThatIsLostWithItsConnection) {
    run_served([](Manager& server) {
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        while (!server.next(5).empty()) continue;
        EXPECT_EQ(server.ask("get /3303/0/1"), "ack");
        EXPECT_EQ(one.send(coap::kChanged, true), 0);
        EXPECT_TRUE(server.receive(10));
        {
            const EngineLock lock;
            registration_update(context(), 0, false);
        }
        EXPECT_EQ(server.receive(10).path, "/rd/5a");
        server.answer(coap::kNotFound);
        EXPECT_TRUE(server.next(10).starts_with("2.04"));
        EXPECT_TRUE(server.next(20).starts_with("POST /rd?"));
        EXPECT_TRUE(one.hears(5, "e9"));
    });
}

// A server that was silent leaves hundreds, and each callback takes a tenth of a second.
TEST(Applications, ServeTheOthersWhileTheyHearOfAllThatIsLostWithAConnection) {
    run_served([](Manager& server, Manager& other) {
        constexpr int kLost = 60;
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        while (!server.next(5).empty() || !other.next(5).empty()) continue;
        EXPECT_EQ(other.ask("get /3303/0/1"), "ack");
        for (int i = 0; i < kLost; ++i) EXPECT_EQ(one.send(coap::kChanged, true), 0);
        {
            const EngineLock lock;
            registration_update(context(), 102, false);
        }
        int left = 500;  // messages, with those that are repeated
        while (other.receive(10).path != "/rd/5a" && --left > 0) continue;
        one.news();
        other.answer(coap::kNotFound);
        while (!other.next(20).starts_with("POST /rd?") && --left > 0) continue;
        ASSERT_GT(left, 0);
        const auto losses = [&] { return std::ranges::count(one.heard, '9'); };
        EXPECT_TRUE(within(5, [&] { return losses() != 0; }));
        EXPECT_EQ(server.ask("get /3303/0/1"), "ack");
        EXPECT_TRUE(one.hears(1, "m1"));
        EXPECT_LT(losses(), kLost / 2) << "they are still told";
        EXPECT_TRUE(within(30, [&] { return losses() == kLost; }));
    });
}

TEST(Applications, HearOnceOfAllTheValuesThatOneObserverHasMissed) {
    run_served([](Manager& server, Manager& second) {
        Application one;
        create_observed(one, {&server});
        const lwm2m_app_data first = one.answer(coap::kContent);
        EXPECT_EQ(second.next(), "POST /rd/5a");
        EXPECT_EQ(second.ask("observe /3303/0"), "ack") << "with the same token";
        const lwm2m_app_data other = one.answer(coap::kContent);
        lwm2m_app_data part = first;
        part.obj_mask |= LWM2M_URI_RESOURCE;
        one.news();
        for (lwm2m_app_data data : {first, part, other, first, first}) {
            data.msg_type = LWM2M_APP_NOTIFICATION;
            data.is_confirmable = true;
            ASSERT_EQ(dxi_Net_LWM2M_Send_Message(one.handle, &data), 0);
            sleep_s(5);
        }
        sleep_s(100);
        EXPECT_EQ(one.news(), "e9e9e9") << "one for each observer and path";
    });
}

TEST(Applications, AnswerAgainWhenTheClientWakesWithARegistration) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager server;
        start({.config = "ACK_TIMEOUT=60;", .uri = server.uri(), .lifetime = 1000});
        ASSERT_TRUE(server.next(30).starts_with("POST /rd?"));
        Application one;
        EXPECT_EQ(one.create(3303, 0), 0);
        EXPECT_EQ(server.next(), "POST /rd/5a");
        ASSERT_TRUE(one.hears(200, "e11"));
        EXPECT_EQ(server.receive(1000).path, "/rd/5a");
        server.answer(coap::kNotFound);
        EXPECT_TRUE(server.next(30).starts_with("POST /rd?"));
        EXPECT_TRUE(one.hears(10, "e12"));
        EXPECT_EQ(server.ask("get /3303/0/1"), "ack");
        EXPECT_EQ(one.send(coap::kChanged, true), 0);
    });
}

TEST(Applications, GetAPackagePieceByPiece) {
    run_served([](Manager& server) {
        static auto& pieces = *new std::string;
        static auto& package = *new std::string;
        const auto take = [](lwm2m_handle, const lwm2m_data* data, int*) {
            const lwm2m_resource_info& it = *data->instances->resources;
            pieces += std::to_string(it.id) + "#" + std::to_string(it.block1_number) + ":" +
                      std::to_string(it.value.buffer.length) + " ";
            package.append(it.value.buffer.bytes, it.value.buffer.bytes + it.value.buffer.length);
        };
        Application one;
        const lwm2m_id_info update{nullptr, 6, 5, 0, 2}, bytes{&update, 7, 5, 0, 0};
        const lwm2m_observe_info both{2, &bytes};
        ASSERT_EQ(dxi_Net_LWM2M_Observe_new(one.handle, take, &both), 0);
        const auto put_block = [&](const std::string& whole, int number) {
            const bool more = (number + 1) * 512u < whole.size();
            const auto answer =
                server.ask("put /5/0/0 42 0x" + to_hex(whole.substr(number * 512, 512)),
                           [&](coap_message& it) { coap_set_block1(&it, number, more, 512); });
            return answer.substr(0, 4) + server.ask("get /5/0/3").substr(4);
        };
        const std::string small(1200, 'x');
        EXPECT_EQ(put_block(small, 0), "2.31 1");
        EXPECT_EQ(put_block(small, 1), "2.31 1");
        EXPECT_EQ(put_block(small, 2), "2.04 2");
        EXPECT_EQ(server.ask("post /5/0/2"), "2.04");
        EXPECT_EQ(pieces, "0#0:512 0#1:512 0#2:176 2#0:0 ");

        ASSERT_EQ(one.set(path_of(5, 0, 3), LWM2M_TYPE_INTEGER, 0), 0);
        std::string large(16384, 0);
        std::ranges::generate(large, std::rand);
        package.clear();
        const std::uint32_t used = heap::record().used;
        for (int number = 0; number < 32; ++number)
            ASSERT_EQ(put_block(large, number), number < 31 ? "2.31 1" : "2.04 2");
        EXPECT_EQ(package, large);
        // Only the answers are kept, for repeated requests.
        EXPECT_LT(heap::record().used, used + 4000);
    });
}

TEST(ObjectTracking, TheFirstRegistrationWaitsForObjects) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager server;
        start({.config = "REG_UPDATE_ON_RECONNECT=0;MAX_BOOTSTRAP_WAIT_TIME=20;"});
        EXPECT_EQ(server.next(10), "");
        Application one;
        EXPECT_EQ(one.create(33000, 0), 0);
        EXPECT_TRUE(server.next(20).starts_with("POST /rd?"));
        EXPECT_TRUE(server.last.payload.ends_with(",</33000/0>"));
        EXPECT_EQ(server.next(), "");
    });
}

TEST(ObjectTracking, TheWindowsEndTellsRegisteredServersAndHoldsNoTimerUp) {
    lwm2m_service_connect();
    testing_client::run([] {
        Manager server;
        start(
            {.config = "REG_UPDATE_ON_RECONNECT=0;MAX_BOOTSTRAP_WAIT_TIME=20;", .lifetime = 86400});
        ASSERT_TRUE(server.next(40).starts_with("POST /rd?"));
        raise(LWM2M_RESTART_IND);
        sleep_s(10);
        Application one;
        EXPECT_EQ(one.create(33000, 0), 0);
        {
            const EngineLock lock;
            static bool has_run = false;
            timer_type other{};
            timer_def_osal(
                &other, nullptr, kTimerNotifyFunc1, +[](std::uint32_t) { has_run = true; }, 0);
            timer_set_64(&other, 20, 0, units::kSeconds);
            sleep_s(21);
            EXPECT_TRUE(has_run);
        }
        EXPECT_EQ(list_end(server), ",</33000/0>");
    });
}

// The instance outlasts the next restart, which then has no objects to tell.
TEST(ObjectTracking, TheWindowsEndTellsOfAFirstSoftwareInstanceOnce) {
    run_served(
        [](Manager& server) {
            Application one;
            for (const bool is_first : {true, false}) {
                one.see_restart();
                EXPECT_EQ(one.create_software(0), is_first ? 0 : -12);
                EXPECT_EQ(server.next(40), "POST /rd/5a");
                EXPECT_EQ(server.last.payload.find("</9/0>") != std::string::npos, is_first);
            }
        },
        {.config = "REG_UPDATE_ON_RECONNECT=0;MAX_BOOTSTRAP_WAIT_TIME=20;"});
}

TEST(ObjectTracking, ComparesWithWhatItsFileSays) {
    run_served([](Manager& server) {
        Application one;
        ASSERT_EQ(one.create(33000, 0), 0);
        list_end(server);
        const std::tuple<const char*, int, bool> kFiles[] = {
            {"6500 07 e8800000 02 0000", 0, false},
            {"6600 05 e9800000 00  6500 07 e8800000 02 0000", 0, false},
            {"6500 09 e8800000 04 0000 0100", 0, true},
            {"6500 07 e8800000 02 0100", 0, true},
            {"6500 0c e8800000 02 0000 e9800000 00", 0, true},
            {"6500 07 e8800000 02 00", -1, true},
            {"6500 07 e8800000 04 0000", -1, true},
        };
        for (const auto& [file, result, updates] : kFiles) {
            put(kRegisteredObjectsFile, from_hex(file));
            {
                const EngineLock lock;
                EXPECT_EQ(loadRegisterdExtObj(context()), result) << file;
                EXPECT_EQ(file_exists(kRegisteredObjectsFile), result == 0) << file;
                extObjRegUpdateCheck(context()->servers);
            }
            EXPECT_EQ(server.next(4), updates ? "POST /rd/5a" : "") << file;
        }

        for (int id = 100; id < 140; ++id) ASSERT_EQ(one.create(id, 0), 0);
        while (!server.next(4).empty()) continue;
        EXPECT_EQ(content(kRegisteredObjectsFile).size(), 3u + 36 * 7);
    });
}

}  // namespace

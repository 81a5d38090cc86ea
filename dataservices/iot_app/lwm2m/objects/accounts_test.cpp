// Security and Server, and the factory's file that makes them.
#include "core/services/msg/testing.h"
#include "dataservices/iot_app/lwm2m/objects/testing.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "platform/flash/files.h"

namespace {

using namespace coap;
using namespace lwm2m_client;
using namespace testing_objects;
using namespace std::string_literals;
using testing_bytes::from_hex;
using testing_bytes::to_hex;
using testing_efs::content;

std::string zeros(std::size_t count) { return std::string(count, '\0'); }
std::uint32_t take_signals() {
    const std::uint32_t bits = kron_signal_get(lwm2m_client_sig());
    kron_signal_clear(lwm2m_client_sig(), bits);
    return bits;
}

TEST(Factory, MakesTheFirstServerWhichThenComesFromFlash) {
    run([] {
        const std::string server =
            to_hex(from_hex("c10065 c40100015180 c10200 c10300 c10500 c10601 c2075551 c40affffffff "
                            "c11501 c016"));
        {
            Client client;
            EXPECT_EQ(client.factory_result, 1);
            EXPECT_EQ(client.get("/1/0", LWM2M_CONTENT_TLV), server);
            EXPECT_EQ(client.links(), R"(</>;rt="oma.lwm2m",</1/0>,</2>,</3/0>,</11>)");
        }
        EXPECT_EQ(content(file_of(kServerObject)),
                  from_hex("5551000000 000000 80510100 00000000 00000000 00000000 0000 6500 01 01 "
                           "0000 ffffffff 01 0000 00") +
                      zeros(60));
        EXPECT_EQ(content(file_of(kSecurityObject)),
                  "M2M_Pr_SObj_V12" + zeros(129) + "coap://10.0.2.2:5683" + zeros(108) +
                      from_hex("0000 6500 000000000000 1400 00 01 03") + zeros(99));

        Client client;
        EXPECT_EQ(client.factory_result, -1);
        EXPECT_EQ(client.get("/1/0", LWM2M_CONTENT_TLV), server);
        EXPECT_EQ(
            client.values("/0/0"),
            "0='coap://10.0.2.2:5683' 1=false 2=3 3=0x 4=0x 5=0x 6=0 7=0x 8=0x 9=0 10=101 11=0");
        const lwm2m_server& record = *client.context.servers;
        EXPECT_EQ(std::tuple(record.id, record.lifetime, record.binding),
                  std::tuple(101, 86400u, LWM2M_BINDING_U | LWM2M_BINDING_Q));
    });
}

TEST(Factory, AppliesAWholeFileOrLeavesNothing) {
    const std::string good = account(0, 101);
    const std::pair<std::string, int> kFiles[] = {
        {good + R"({"bn":"/3/0/","e":[{"n":"0","sv":"x"}]})", 1},
        {good + R"({"bn":"/1/1/","e":[{"n":"1","v":0})", 1},
        {good + std::string(65536, 'x'), 1},
        {good + R"({"bn":"/1/1/","e":[{"n":"1","v":0}]})", 0},
        {good + good, 0},
        {good + R"({"bn":"/1/1/,"e":[{"n":"1","v":5}]})", 0},
        {good + R"({"bn":"/1/65535/","e":[{"n":"1","v":5}]})", 0},
        {good + "\0"s + account(1, 102), 0},
        {good + std::string(65536, '{') + "}]}", 0},
    };
    run([&] {
        for (const auto& [file, result] : kFiles) {
            SCOPED_TRACE(file.substr(good.size(), 60));
            lwm2m_remove_persistence_files();
            put_factory_file(file);
            Client client;
            EXPECT_EQ(client.factory_result, result);
            EXPECT_EQ(client.get("/0/0/10"), result ? "101" : "4.04");
            EXPECT_EQ(client.get("/1/0/0"), result ? "101" : "4.04");
            EXPECT_EQ(file_exists(file_of(kSecurityObject)) + file_exists(file_of(kServerObject)),
                      2 * result);
        }
        efs_unlink("/datatx/bootstrap.ini");
        EXPECT_EQ(Client().factory_result, 0);
    });
}

TEST(Security, RefusesWhatIsOutOfRangeAndPassesOverTheUnknownAmongSeveral) {
    run([] {
        Client client;
        const std::string before = content(file_of(kSecurityObject));
        const std::pair<const char*, int> kWrites[] = {
            {"c10204", kBadRequest},     {"c40a00010000", kBadRequest}, {"c10102", kBadRequest},
            {"8300410001", kBadRequest}, {"c10601", kChanged},          {"c16301", kNotFound},
            {"c16301 c10801", kChanged}, {"a3753041 0001", kNotFound},
        };
        for (const auto& [tlv, code] : kWrites) EXPECT_EQ(client.write("/0/0", tlv), code) << tlv;
        EXPECT_EQ(content(file_of(kSecurityObject)), before);
        EXPECT_EQ(client.put("/0/0/9", "+1555"), kChanged);
        EXPECT_EQ(client.get("/0/0/9"), "0");
    });
}

TEST(Security, HandsKeysOverOnceThereIsAContextAndKeepsNone) {
    static std::string handed;
    static int answer = -1;
    hooks.store_credentials = [](security_instance* instance, std::uint16_t short_id) {
        handed +=
            std::to_string(short_id) + reinterpret_cast<char*>(instance->secret_key.data) + " ";
        if (answer == 0) std::strcpy(instance->credential_name, "101_psk.bin");
        return answer;
    };
    run([] {
        put_factory_file(R"({"bn":"/0/0/","e":[{"n":"2","v":0},{"n":"3","sv":"me"},)"
                         R"({"n":"5","sv":"key"},{"n":"10","v":101}]})");
        Client client;
        EXPECT_EQ(client.list_result, -1);  // it has no Server instance
        EXPECT_EQ(handed, "");
        update_security_credential(&client.context);
        EXPECT_EQ(client.values("/0/0/5"), "5=0x6b6579");
        answer = 0;
        update_security_credential(&client.context);
        EXPECT_EQ(client.values("/0/0/5"), "5=0x");
        const std::string record = content(file_of(kSecurityObject));
        EXPECT_STREQ(&record[16], "101_psk.bin");
        EXPECT_EQ(record[384], kFromNetwork);
        EXPECT_EQ(record.find("key"), record.npos);
        EXPECT_EQ(client.remove("/0/0"), kDeleted);
        EXPECT_EQ(handed, "101key 101key ");
    });
}

TEST(Security, TrustsNothingInItsFile) {
    run([] {
        EXPECT_EQ(Client().put("/0/0/0", std::string(200, 'u')), kChanged);
        std::string record = content(file_of(kSecurityObject));
        EXPECT_EQ(Client().get("/0/0/0"), std::string(127, 'u'));

        record.replace(16, 256, 256, 'v');  // no text ends
        record[285] = 7;
        record.replace(290, 33, 33, '\xFF');
        std::string twin = record;
        twin[274] = 102;
        put_file(file_of(kSecurityObject), record + twin + twin.substr(0, 300));
        {
            Client client;
            EXPECT_EQ(client.get("/0/0/0"), std::string(127, 'v'));
            EXPECT_EQ(client.get("/0/0/10"), "101");
            EXPECT_EQ(lwm2m_idlist_count(find_object(0)->instances), 1);
        }

        twin[0] = 'X';
        put_file(file_of(kSecurityObject), record + twin);
        EXPECT_EQ(Client().get("/0"), "4.04");
        EXPECT_FALSE(file_exists(file_of(kSecurityObject)) || file_exists(file_of(kServerObject)));
    });
}

TEST(Accounts, KeepTheCarriersListsOfTenEntries) {
    run([] {
        configure("CARRIER_TYPE=1;");
        {
            Client client;
            update_security_isbootstrap_flag(find_object(0));
            EXPECT_EQ(client.write("/1/0", "a6 7530 410001 41011e"), kChanged);
            EXPECT_EQ(client.write("/1/0", "a6 7530 410105 4102ff"), kBadRequest);
            EXPECT_EQ(client.write("/1/0", "e1 7530 01"), kBadRequest);
            for (int id = 2; id <= 10; ++id) {
                EXPECT_EQ(client.put("/1/0/30000/" + std::to_string(id), "7"),
                          id < 10 ? kChanged : kInternalError);
            }
            update_isRegistered_for_server(find_object(1), 101, false);
        }
        EXPECT_EQ(to_hex(content(file_of(kServerObject)).substr(40, 12)),
                  "010000000000010001001e00");
        Client client;
        EXPECT_EQ(client.values("/1/0/30000"), "30000[0=0 1=30 2=7 3=7 4=7 5=7 6=7 7=7 8=7 9=7]");
        EXPECT_EQ(client.get("/1/0/30000/1", LWM2M_CONTENT_TLV), "41011e");
        EXPECT_EQ(get_serverobj_hold_off_time(find_object(1), 0), 30u);
        EXPECT_TRUE(client.context.servers->is_bootstrapped);
    });
}

TEST(Server, ChecksWhatIsWrittenAgainstTheServersVersion) {
    struct Case {
        float version;
        const char *path, *value;
        int code;
    };
    constexpr Case kCases[] = {
        {1.0f, "/1/0/0", "102", kMethodNotAllowed}, {1.0f, "/1/0/4", "1", kMethodNotAllowed},
        {1.0f, "/1/0/1", "0", kBadRequest},         {1.0f, "/1/0/1", "4294967296", kBadRequest},
        {1.0f, "/1/0/2", "-1", kBadRequest},        {1.0f, "/1/0/6", "2", kBadRequest},
        {1.0f, "/1/0/7", "UN", kBadRequest},        {1.0f, "/1/0/7", "X", kBadRequest},
        {1.0f, "/1/0/7", "UUUUU", kBadRequest},     {1.1f, "/1/0/7", "UQ", kBadRequest},
        {1.1f, "/1/0/7", "UN", kChanged},           {1.1f, "/1/0/22", "Q", kBadRequest},
        {1.1f, "/1/0/22", "N", kChanged},           {1.1f, "/1/0/10", "11:5", kBadRequest},
        {1.1f, "/1/0/10", "3:0", kBadRequest},      {1.1f, "/1/0/10", "0:0", kChanged},
        {1.1f, "/1/1/1", "5", kNotFound},
    };
    run([&] {
        Client client;
        for (const auto& [version, path, value, code] : kCases) {
            client.context.servers->version = version;
            EXPECT_EQ(client.put(path, value), code) << path << " " << value;
        }
        EXPECT_EQ(client.values("/1/0"),
                  "0=101 1=86400 2=0 3=0 5=0 6=true 7='UN' 10=65535:65535 21=true 22='N'");
    });
}

TEST(Server, LeavesTheEngineWhatIsToBeDone) {
    static std::vector<int> events;
    hooks.send_to_applications = [](lwm2m_info* message) {
        events.push_back(message->event);
        return 0;
    };
    run([] {
        Client client;
        lwm2m_server& server = *client.context.servers;
        const auto changes_after = [&](int code) {
            EXPECT_EQ(code, kChanged);
            EXPECT_EQ(object_UpdateServerList(&client.context, lwm2m_client_data.pending_short_id),
                      0);
            EXPECT_EQ(lwm2m_client_data.pending_short_id, 0);
            EXPECT_EQ((take_signals() & LWM2M_STEP_IND) != 0, server.changes != 0);
            return std::exchange(server.changes, 0);
        };
        EXPECT_EQ(changes_after(client.put("/1/0/1", "86400")), 0);
        EXPECT_EQ(changes_after(client.put("/1/0/1", "120")), 0x09);
        EXPECT_EQ(events, std::vector<int>{14});
        EXPECT_EQ(changes_after(client.put("/1/0/7", "QU")), 0);
        EXPECT_EQ(changes_after(client.put("/1/0/7", "UQS")), 0x0A);
        EXPECT_EQ(changes_after(client.put("/1/0/3", "60")), 0);
        EXPECT_EQ(std::pair(server.lifetime, server.default_pmax), std::pair(120u, 60u));
        EXPECT_EQ(changes_after(client.execute("/1/0/4")), 0x04);

        EXPECT_EQ(client.execute("/1/0/1"), kMethodNotAllowed);
        EXPECT_EQ(client.execute("/1/0/9"), kNotFound);
        EXPECT_EQ(client.execute("/1/0/8"), kBadRequest);
        server.status = STATE_REGISTERED;
        EXPECT_EQ(changes_after(client.execute("/1/0/8", "ignored")), 0x08);
        server.version = kVersion11;
        EXPECT_EQ(client.execute("/1/0/8", "UT"), kBadRequest);
        apn_cfg apn{};
        apn.id = 101;
        client.context.apns = &apn;
        hooks.has_profile_changed = [](std::uint16_t id) {
            return find_server_instance(find_object(1), id)->update_transport == 'N';
        };
        EXPECT_EQ(changes_after(client.execute("/1/0/8", "N")), 0x20);
        EXPECT_TRUE(apn.profile_changed);
    });
}

TEST(Server, AnInstanceThatFlashHasNoRoomForIsRefused) {
    run([] {
        Client client;
        flash::file_capacity(3 << 20);  // its place is at 4.2 MB
        std::string log;
        testing_msg::capture(&log);
        EXPECT_EQ(client.create("/1", "28 a3d6 0c c10066 c10105 c10601 c10755"), kInternalError);
        testing_msg::capture(nullptr);
        EXPECT_EQ(client.get("/1/41942/0"), "4.04");
        EXPECT_NE(log.find("failed to store persistent value of server instance 41942"), log.npos);
        EXPECT_EQ(content(file_of(kServerObject)).size(), 100u);
    });
}

TEST(Accounts, KeepTheirValuesWhenNewOnesCannotBeStored) {
    run([] {
        Client client;
        EXPECT_EQ(client.create("/2", "08000e c10003 c10100 8302410001 c10365"), kCreated);
        EXPECT_EQ(client.create("/11", "080006 c10041 c10402"), kCreated);
        for (const auto object :
             {kSecurityObject, kServerObject, kAccessControlObject, kApnProfileObject}) {
            efs_unlink(file_of(object));
        }
        flash::file_capacity(0);
        constexpr const char* kWrites[][2] = {
            {"/1/0/1", "c10105"}, {"/1/0/7", "c307555153"},  {"/2/0/2", "8602410004410104"},
            {"/2/0/3", "c10307"}, {"/11/0/1", "c301616263"}, {"/11/0/6", "c10662"},
        };
        for (const auto& [resource, tlv] : kWrites) {
            const std::string before = client.values(resource);
            EXPECT_EQ(client.write(resource, tlv), kInternalError) << resource;
            EXPECT_EQ(client.values(resource), before);
        }
        EXPECT_EQ(client.context.servers->lifetime, 86400u);

        client.is_bootstrap = true;
        for (const char* instance : {"/0/0", "/1/0", "/2/0", "/11/0"}) {
            EXPECT_EQ(client.remove(instance), kInternalError) << instance;
            EXPECT_NE(client.values(instance), "4.04") << instance;
        }
    });
}

TEST(Server, AFileThatCannotBeReadEmptiesOnlyTheMemory) {
    run([] {
        put_factory_file(account(0, 101) + account(1, 102));
        Client client;
        const std::string before = content(file_of(kServerObject));
        lwm2m_object* const servers = find_object(1);
        client.remove("/1/1");
        put_file(file_of(kServerObject), before);
        std::vector<void*> taken;
        for (std::size_t size = 1 << 24; size != 0; size /= 2) {
            while (void* const block = heap::malloc(size)) taken.push_back(block);
        }
        EXPECT_EQ(load_server_persistent_info(servers), -1);
        for (void* const block : taken) heap::free(block);
        EXPECT_EQ(servers->instances, nullptr);
        EXPECT_EQ(content(file_of(kServerObject)), before);
    });
}

TEST(Objects, RequestsAndRestartsLeaveTheHeapAsItWas) {
    run([] {
        Client().get("/3/0");
        const std::uint32_t before = heap::record().used;
        {
            Client client;
            const std::uint32_t running = heap::record().used;
            for (int i = 1; i <= 1000; ++i) {
                ASSERT_EQ(client.put("/1/0/5", std::to_string(i)), kChanged);
                ASSERT_EQ(client.get("/1/0/5"), std::to_string(i));
            }
            for (const char* path : {"/0", "/1", "/3", "/3/0/99", "/1/0/4"}) client.get(path);
            EXPECT_EQ(heap::record().used, running);
            EXPECT_EQ(client.create("/2", "c10003 c10100 8302416501 c10365"), kCreated);
            EXPECT_EQ(client.create("/11", "c10041 c10403"), kCreated);
            EXPECT_EQ(client.write("/0/0", "c10341 c10441 c10541 c10931"), kChanged);
        }
        EXPECT_EQ(heap::record().used, before);
    });
}

}  // namespace

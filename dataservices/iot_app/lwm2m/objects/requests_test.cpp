// The engine's object layer and its access check, on the real objects.
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/objects/testing.h"
#include "platform/flash/testing_changes.h"

namespace {

using namespace coap;
using namespace lwm2m_client;
using namespace testing_objects;
using testing_bytes::to_hex;

void run_with_two_servers(const std::function<void(Client&)>& body) {
    run([&] {
        put_factory_file(account(0, 101) + account(1, 102));
        Client client;
        body(client);
    });
}

acl_instance* govern(std::uint16_t object, std::uint16_t instance, std::uint16_t owner) {
    lwm2m_object* const access = find_object(kAccessControlObject);
    return acc_ctrl_add_instance(access, lwm2m_idlist_new_id(access->instances), object, instance,
                                 owner, false, 0);
}

TEST(Access, CountsOnlyWithSeveralServers) {
    run_with_two_servers([](Client& client) {
        ASSERT_EQ(client.create("/2", "c10003 c10100 8302416501 c10365"), kCreated);
        EXPECT_EQ(client.get("/3/0/0"), "Brant");
        EXPECT_EQ(client.put("/3/0/13", "1577836800"), kUnauthorized);
        EXPECT_EQ(client.execute("/3/0/12"), kUnauthorized);
        EXPECT_EQ(client.get("/2"), "4.01");
        client.act_as(102);
        EXPECT_EQ(client.get("/3/0"), "4.01");
        EXPECT_EQ(client.get("/3"), "4.01");
        const lwm2m_uri device = path("/3");
        EXPECT_EQ(checkAuthForRead(&client.context, &device), kUnauthorized);
        EXPECT_EQ(client.values("/2/0"), "0=3 1=0 2[101=1] 3=101");
        EXPECT_EQ(client.put("/2/0/3", "102"), kUnauthorized);
        EXPECT_EQ(client.remove("/2/0"), kUnauthorized);
        EXPECT_EQ(client.put("/2/1/3", "102"), kNotFound);

        lwm2m_free(std::exchange(client.context.servers, client.context.servers->next));
        EXPECT_EQ(client.get("/3/0/0"), "Brant");
        EXPECT_EQ(client.execute("/3/0/12"), kChanged);
        EXPECT_EQ(client.values("/2"), "0(0=3 1=0 2[101=1] 3=101)");
    });
}

TEST(Access, AnOwnEntryHoldsThenTheOthersThenOwnership) {
    struct Case {
        int own, others;  // rights; -1: no entry
        bool is_owner, may_read;
    };
    constexpr Case kCases[] = {
        {-1, -1, false, false}, {-1, -1, true, true},  {2, 1, true, false}, {1, 0, false, true},
        {-1, 1, false, true},   {-1, 2, false, false}, {-1, 2, true, true},
    };
    run_with_two_servers([&](Client& client) {
        client.act_as(102);
        const lwm2m_uri uri = path("/3303/4/5700");
        for (const auto& [own, others, is_owner, may_read] : kCases) {
            for (acl_instance* rights :
                 {govern(1, 0, is_owner ? 102 : 101), govern(3303, 4, is_owner ? 102 : 101)}) {
                if (own >= 0) prv_add_ac_val(rights, 102, own);
                if (others >= 0) prv_add_ac_val(rights, 0, others);
            }
            SCOPED_TRACE(testing::Message() << own << " " << others << " " << is_owner);
            EXPECT_EQ(client.get("/1/0/0"), may_read ? "101" : "4.01");
            EXPECT_EQ(client.values("/1").substr(0, 2), may_read ? "0(" : "1(");
            EXPECT_EQ(validate_ex_object_permissions(&client.context, &uri, LWM2M_MSG_OBSERVE),
                      may_read ? 0 : +kUnauthorized);
            clean_acl_object(find_object(2));
        }
        EXPECT_EQ(validate_ex_object_permissions(&client.context, &uri, LWM2M_MSG_DISCOVER),
                  kBadRequest);
    });
}

TEST(Access, CreatingNeedsAnOwnEntryAndDeletingTakesOwnedRightsAlong) {
    static std::string told;
    hooks.send_to_applications = [](lwm2m_info* message) {
        told += " type " + std::to_string(message->msg_type);
        return 0;
    };
    run_with_two_servers([](Client& client) {
        client.act_as(102);
        acl_instance* const creation = govern(11, kNoId, 101);
        prv_add_ac_val(creation, 0, kRightCreate);
        EXPECT_EQ(client.create("/11", "c10041 c10403"), kUnauthorized);
        prv_add_ac_val(creation, 102, kRightCreate);
        EXPECT_EQ(client.create("/11", "c10041 c10403"), kCreated);

        govern(11, 0, 102);
        const lwm2m_uri created = path("/11/0");
        ASSERT_NE(prv_getWatcher(&client.context, &created, find_server(101)), nullptr);
        client.act_as(101);
        EXPECT_EQ(client.remove("/11"), kUnauthorized);
        client.act_as(102);
        EXPECT_EQ(client.remove("/11/0"), kDeleted);
        EXPECT_EQ(told, " type 7");
        EXPECT_EQ(observe_findByUri(&client.context, &created), nullptr);
        EXPECT_EQ(client.get("/2/1"), "4.04");

        govern(1, 1, 102);
        client.act_as(101);  // of the first Security instance
        EXPECT_EQ(client.put("/1/1/1", "60"), kChanged);
    });
}

TEST(Access, ABootstrapServerNeedsNoRight) {
    run_with_two_servers([](Client& client) {
        ASSERT_EQ(client.create("/11", "c10041 c10403"), kCreated);
        govern(11, 0, 101);
        govern(11, kNoId, 101);
        lwm2m_server bootstrap{};
        bootstrap.id = bootstrap.security_instance_id = 5;
        client.context.current_server = &bootstrap;
        EXPECT_EQ(client.put("/11/0/0", "B"), kUnauthorized);
        client.is_bootstrap = true;
        EXPECT_EQ(client.put("/11/0/0", "B"), kChanged);
        EXPECT_EQ(client.write("/11/3", "c10043 c10403"), kChanged);
        EXPECT_EQ(client.put("/2/0/3", "102"), kChanged);
    });
}

// ---- An instance and its rights are several files

constexpr struct {
    std::uint16_t server;
    int (*make)(Client& client);
    const char* readers;  // then
} kRightsChanges[] = {
    {101, [](Client& client) { return client.create("/11", "c10041 c10403"); }, " 101"},
    {101, [](Client& client) { return client.put("/2/0/2/102", "1"); }, " 101 102"},
    {101, [](Client& client) { return client.remove("/11/0"); }, ""},
    {102, [](Client& client) { return client.create("/11", "c10041 c10403"); }, " 102"},
};

std::string readers_of_profile(Client& client) {
    std::string readers;
    for (const std::uint16_t server : {101, 102}) {
        client.act_as(server);
        if (client.get("/11/0/0") == "A") readers += ' ' + std::to_string(server);
    }
    return readers;
}

testing_flash::Changes changes_of_rights() {
    testing_flash::Changes changes{
        .run = run,
        .prepare =
            [] {
                put_factory_file(account(0, 101) + account(1, 102));
                Client();
            },
        .make =
            [](std::size_t change) {
                Client client;
                client.act_as(kRightsChanges[change].server);
                return kRightsChanges[change].make(client) < kBadRequest;
            },
        .state =
            [] {
                Client client;
                std::string readers = readers_of_profile(client);
                if (!readers.empty()) return readers;
                // Whoever makes the next one has it alone.
                for (const std::uint16_t server : {102, 101}) {
                    client.act_as(server);
                    EXPECT_EQ(client.create("/11", "c10041 c10403"), kCreated);
                    EXPECT_EQ(readers_of_profile(client), ' ' + std::to_string(server));
                    client.act_as(server);
                    EXPECT_EQ(client.remove("/11/0"), kDeleted);
                }
                return readers;
            },
        .states = {""},
    };
    for (const auto& change : kRightsChanges) changes.states.push_back(change.readers);
    return changes;
}

TEST(Access, StaysWithItsInstanceInPowerCuts) {
    expect_whole_after_power_cuts(changes_of_rights());
}

TEST(Access, StaysWithItsInstanceOnFullDisks) { expect_whole_on_full_disks(changes_of_rights()); }

TEST(AccessControl, MergesOrReplacesEntriesAndKeepsFour) {
    run([] {
        {
            Client client;
            EXPECT_EQ(client.create("/2", "c10003 c10100"), kBadRequest);
            ASSERT_EQ(client.create("/2", "08 02 09 c10003 c10100 c10365"), kCreated);
            EXPECT_EQ(client.values("/2/2"), "0=3 1=0 3=101");
            EXPECT_EQ(client.get("/2/2/2"), "4.04");
            EXPECT_EQ(client.put("/2/2/0", "4"), kMethodNotAllowed);
            EXPECT_EQ(client.put("/2/2/3", "65535"), kBadRequest);
            EXPECT_EQ(client.put("/2/2/2/102", "3"), kChanged);
            EXPECT_EQ(client.write("/2/2", "8302416501", kPost), kChanged);
            EXPECT_EQ(client.write("/2/2", "8702 416507 42660100", kPost), kBadRequest);
            EXPECT_EQ(client.write("/2/2", "880209 410101 410201 410301", kPost), kInternalError);
            EXPECT_EQ(client.values("/2/2/2"), "2[101=1 102=3]");
            EXPECT_EQ(client.write("/2/2", "8302416502"), kChanged);
            EXPECT_EQ(client.write("/2/2/2/255", "41ff08"), kChanged);

            client.is_bootstrap = true;
            client.context.state = STATE_BOOTSTRAPPING;
            EXPECT_EQ(client.put("/2/2/0", "0"), kBadRequest);
            EXPECT_EQ(client.write("/2/2", "c10004 c4030000ffff"), kChanged);
        }
        const auto record = [] {
            return to_hex(testing_efs::content(file_of(kAccessControlObject)).substr(68));
        };
        EXPECT_EQ(record(), "020004000000ffff01000100650002000100ff000800" + std::string(24, '0'));
        Client client;
        EXPECT_EQ(client.values("/2"), "2(0=4 1=0 2[101=2 255=8] 3=65535)");
        EXPECT_EQ(client.remove("/2/2"), kDeleted);
        EXPECT_EQ(record().substr(16, 2), "00");
        EXPECT_EQ(client.context.acl_head, nullptr);
    });
}

TEST(Requests, AnswerByWhatThePathAndPayloadLack) {
    run([] {
        Client client;
        EXPECT_EQ(client.get("/9"), "4.04");
        EXPECT_EQ(client.get("/1/0/22"), "");
        EXPECT_EQ(client.get("/1/0/1", LWM2M_CONTENT_OPAQUE), "4.06");
        EXPECT_EQ(client.write("/1/0", "c4"), kBadRequest);
        EXPECT_EQ(client.execute("/1"), kMethodNotAllowed);
        EXPECT_EQ(client.execute("/0/0/1"), kMethodNotAllowed);
        EXPECT_EQ(client.remove("/3/0"), kMethodNotAllowed);
        const std::string server = "c10066 c10105 c10601 c10755";
        for (const std::string& tlv : {std::string(), "28ffff0c" + server, "08000c" + server,
                                       std::string("c10066 c10105 c10755")}) {
            EXPECT_EQ(client.create("/1", tlv), kBadRequest) << tlv;
        }
        const std::tuple<const char*, int, int> kAttributes[] = {
            {"/1/0", kContent, kMethodNotAllowed},
            {"/1/0/1", kContent, kContent},
            {"/1/0/7", kContent, kMethodNotAllowed},
            {"/1/5/1", kNotFound, kNotFound}};
        for (const auto& [text, readable, numeric] : kAttributes) {
            const lwm2m_uri uri = path(text);
            EXPECT_EQ(object_checkReadable(&client.context, &uri, nullptr), readable) << text;
            EXPECT_EQ(object_checkNumeric(&client.context, &uri, nullptr), numeric) << text;
        }
    });
}

TEST(Requests, DiscoverListsResourcesAndTheirDimensions) {
    run([] {
        Client client;
        client.create("/2", "c10003 c10100 8602416501416601 c10365");
        const auto discover = [&](lwm2m_uri uri) {
            lwm2m_object* const object = find_object(uri.object_id);
            int count = uri.has(LWM2M_URI_RESOURCE);
            lwm2m_value* values = value_array_new(count);
            if (count != 0) values->id = uri.resource_id;
            std::string shown;
            if (object->discover(0, &count, &values, object, nullptr) == kContent) {
                for (const lwm2m_value& value : std::span(values, count)) {
                    shown += std::to_string(value.id);
                    if (value.is_container())
                        shown += "x" + std::to_string(value.value.children.count);
                    shown += " ";
                }
            }
            value_array_free(count, values);
            return shown;
        };
        EXPECT_EQ(discover(path("/1/0")), "0 1 2 3 4 5 6 7 8 10 21 22 ");
        EXPECT_EQ(discover(path("/1/0/9")), "");
        EXPECT_EQ(discover(path("/2/0")), "0 1 2x2 3 ");
        EXPECT_EQ(discover(path("/3/0")),
                  "0 1 2 3 4 5 9 10 11x1 12 13 14 15 16 17 18 19 20 21 22x0 ");
        EXPECT_EQ(discover(path("/3/0/17")), "");
    });
}

TEST(Bootstrap, WritesGoWhereThePathSaysAndAnAccountIsDeletedWhole) {
    run([] {
        configure("VERSION=1.1;");
        Client client;
        client.is_bootstrap = true;
        EXPECT_EQ(client.write("/0/3", "c10075 c10a67"), kChanged);
        EXPECT_EQ(client.write("/1/7", "c10067 c10755"), kChanged);
        EXPECT_EQ(client.write("/0/2", "c10101 c10b05"), kChanged);
        const auto discover = [&](std::uint16_t object) {
            std::uint8_t* text;
            std::size_t length;
            const int code = object_bs_discover(&client.context, object, &text, &length);
            const heap::Ptr<std::uint8_t> owned(text);
            return code == kContent ? std::string(text, text + length) : std::to_string(code);
        };
        EXPECT_EQ(discover(kNoId),
                  R"(lwm2m="1.1",</0/0>;ssid=101;uri="coap://10.0.2.2:5683",</0/2>,)"
                  R"(</0/3>;ssid=103;uri="u",</1/0>;ssid=101,</1/7>;ssid=103,</2>,</3/0>,</11>)");
        EXPECT_EQ(discover(9), "132");

        EXPECT_EQ(object_update_lifetime(&client.context), 0);
        EXPECT_EQ(client.context.bootstrap_servers->lifetime, 5u);
        ASSERT_EQ(lwm2m_read_carrier_apn_cfg(&client.context), 0);
        std::string apns;
        for (const apn_cfg& apn : each(client.context.carrier_apns)) {
            apns += std::to_string(apn.id) + (apn.is_bootstrap ? "b " : " ");
        }
        EXPECT_EQ(apns, "0b 101 103 ");

        EXPECT_EQ(client.remove("/0/3"), kDeleted);
        EXPECT_EQ(discover(1), R"(lwm2m="1.1",</1/0>;ssid=101)");
        EXPECT_EQ(testing_efs::content(file_of(kSecurityObject))[1158 + 285], 0);
    });
}

TEST(Registration, ListsTheInstancesOfApplicationsWhileTheyFit) {
    static int instances;
    hooks.list_application_objects = [](InstanceVisitor visit, void* user) {
        visit(user, 9, 1);
        visit(user, 3300, kNoId);
        for (int i = 0; i < instances; ++i) visit(user, 3303, 100 + i);
    };
    run([] {
        Client client;
        char root[] = "/lwm2m/ten";
        client.context.alternate_path = root;
        instances = 1;
        EXPECT_EQ(client.links(),
                  R"(</lwm2m/ten>;rt="oma.lwm2m",</1/0>,</2>,</3/0>,</11>,</3300>,</3303/100>)");
        instances = 80;
        char longest[] = "/lwm2m/ten123", too_long[] = "/lwm2m/ten1234";
        client.context.alternate_path = longest;
        EXPECT_EQ(client.links().size(), 1023u);
        client.context.alternate_path = too_long;
        EXPECT_EQ(client.links(),
                  R"(</lwm2m/ten1234>;rt="oma.lwm2m",</1/0>,</2>,</3/0>,</11>,</3300>,</3303>)");
    });
}

}  // namespace

#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/testing/testing_cuts.h"
#include "m2m/m2mb/os/system.h"

namespace {

using namespace lwm2m;
using namespace testing_lwm2m;
using namespace std::string_literals;

constexpr ResourcePath kValue{3303, 0, 5700, 0}, kCommand{3303, 0, 5705, kNoId};

void describe(TarnStaticClient* client) {
    const DynamicObjectDescription object{3303, "Temperature", 0, 150};
    ASSERT_EQ(0, Brant_DynamicObject_DefineObject(client, &object));
    const DynamicResourceDescription kResources[] = {
        {3303, 5700, kFloat, kRead, "Value"},        {3303, 5705, kString, kWrite, "Command"},
        {3303, 1, kInteger, kReadWrite, "Offset"},   {3303, 2, kTime, kReadWrite, "Since"},
        {3303, 3, kBoolean, kReadWrite, "On", 1, 2}, {3303, 4, kObjectLink, kReadWrite, "Link"},
        {3303, 5, kNone, kExecute, "Reset"},
    };
    for (const auto& resource : kResources) {
        ASSERT_EQ(0, Brant_DynamicObject_DefineResource(client, &resource));
    }
}
const Options kDescribed{.id = kAgentBrn, .define = describe};

void with_instance(const std::function<void(Agent&)>& body) {
    run([&] {
        provision(kAgentBrn);
        Agent agent(kDescribed);
        ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        body(agent);
    });
}

// Only then rights count.
void provision_two_servers() {
    provision(kAgentBrn);
    put_server(kAgentBrn, 2, 102, 5684);
}

template <typename Number>
int set(const ResourcePath& path, Number number) {
    return brant_lwm2m_set_custom(&path, &number, sizeof number);
}

std::string get(const ResourcePath& path) {
    const void* data;
    std::size_t length;
    const int result = brant_lwm2m_get_custom(&path, &data, &length);
    return std::to_string(result) + ' ' +
           (length != 0 ? std::string(static_cast<const char*>(data), length) : "");
}

// Empty when there is none.
template <typename Record>
m2mb::Ptr<Record> take(Primitive expected) {
    Primitive code;
    void* record = nullptr;
    while (brant_lwm2m_primitive_get(kAgentBrn, &code, &record) == 0 && code != expected) {
        m2mb_os_free(record);
    }
    return m2mb::Ptr<Record>(static_cast<Record*>(record));
}

TEST(Host, AndServerMeetInCustomValuesAlsoAfterARestart) {
    const testing_flash::Folder folder;
    const auto life = [&](void (*body)()) { ASSERT_EQ(0, folder.start([&] { live(body); })); };
    life([] {
        provision_two_servers();
        const Agent agent(kDescribed);
        ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        EXPECT_EQ("205 0.000000", agent.get("/3303/0/5700"));
        EXPECT_EQ(0, set(kValue, 21.5));
        EXPECT_EQ("205 21.500000", agent.get("/3303/0/5700"));
        EXPECT_EQ("\0\0\0\0\0\x80\x35\x40"s, agent.file("custom/3303_0_5700_0"));
        EXPECT_EQ("3303_0_5700_0\r\n3303_0_5705_0\r\n", agent.file("custom/white_listed"));
        EXPECT_EQ("204", agent.write("/3303/0/5705", "on"));
        EXPECT_EQ("0 on", get(kCommand));
        EXPECT_EQ("404", agent.get("/3303/0/5705"));
        register_session({.brant_lwm2m_sm_exists = answers<true>});
        EXPECT_EQ("204", agent.post("/3303/0/5"));
        EXPECT_EQ("204", agent.post("/3303/0", tlv_resource(1, -3) + tlv_resource(2, 1700000000) +
                                                   tlv_multiple(3, tlv_element(1, "\1"))));
    });
    const auto has_all = [] {
        const Agent agent(kDescribed);
        EXPECT_EQ("205 21.500000", agent.get("/3303/0/5700"));
        EXPECT_EQ("0 on", get(kCommand));
        EXPECT_EQ("(none)", agent.file("custom/cp_3303_0_5700_0"));
        if (agent.file("CUR/3303_0") == "(none)") return;
        EXPECT_EQ(
            "205 \xC1\x01\xFD\xC4\x02\x65\x53\xF1\x00\x86\x03\x41\x00\x00\x41\x01\x01"
            "\xC4\x04\x00\x00\x00\x00\xE4\x16\x44\x41\xAC\x00\x00"s,
            agent.get("/3303/0", kTlv));
        EXPECT_EQ("205 \x83\x02\x41\x00\x07"s, agent.get("/2/1/2", kTlv));
        Lwm2mCore_RemoveTrees("lwm2m/BRN/");
    };
    life(has_all);  // the instance comes from its value file
    life(has_all);  // and from the white list alone
}

TEST(Host, OutranksTheValueOfTheTreeUntilANewDescriptionLetsServersWriteToo) {
    const testing_flash::Folder folder;
    const auto life = [&](Operations operations, void (*body)(const Agent&)) {
        const auto define = [=](TarnStaticClient* client) {
            const DynamicObjectDescription object{3303, "Temperature"};
            const DynamicResourceDescription value{3303, 5700, kFloat, operations, "Value"};
            ASSERT_EQ(0, Brant_DynamicObject_DefineObject(client, &object));
            ASSERT_EQ(0, Brant_DynamicObject_DefineResource(client, &value));
        };
        ASSERT_EQ(0, folder.start([&] {
            live([&] {
                provision(kAgentBrn);
                put_default(kAgentBrn, "3303_0", "5700_0=20\r\n");
                body(Agent({.id = kAgentBrn, .define = define}));
            });
        }));
    };
    life(kRead, [](const Agent& agent) {
        EXPECT_EQ("205 20.000000", agent.get("/3303/0/5700"));
        EXPECT_EQ(0, set(kValue, 21.5));
    });
    life(kRead, [](const Agent& agent) { EXPECT_EQ("205 21.500000", agent.get("/3303/0/5700")); });
    life(kReadWrite, [](const Agent& agent) {
        EXPECT_EQ("204", agent.write("/3303/0/5700", "7.5"));
        EXPECT_EQ("205 7.500000", agent.get("/3303/0/5700"));
    });
    life(kReadWrite,
         [](const Agent& agent) { EXPECT_EQ("205 7.500000", agent.get("/3303/0/5700")); });
}

TEST(Host, AndServerFindAServersListAsLongAsItWasAfterARestart) {
    run([] {
        provision(kAgentBrn);
        const auto define = [](TarnStaticClient* client) {
            const DynamicObjectDescription object{3303, "Temperature"};
            const DynamicResourceDescription list{3303, 6, kInteger, kReadWrite, "List", 1, 10};
            ASSERT_EQ(0, Brant_DynamicObject_DefineObject(client, &object));
            ASSERT_EQ(0, Brant_DynamicObject_DefineResource(client, &list));
        };
        const Options options{.id = kAgentBrn, .define = define};
        const std::string two =
            tlv_multiple(6, tlv_element(1, tlv_number(5)) + tlv_element(4, tlv_number(7)));
        {
            const Agent agent(options);
            ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
            EXPECT_EQ("204", agent.write("/3303/0/6", two, kTlv));
        }
        const Agent agent(options);
        EXPECT_EQ(2, TarnStaticClient_CountResourceInstances(agent.client, 3303, 0, 6));
        const std::int64_t added = 9;
        const ResourcePath last{3303, 0, 6, 9};
        EXPECT_EQ(0, brant_lwm2m_write(agent.client, &last, &added, sizeof added, false, nullptr));
        EXPECT_EQ(3, TarnStaticClient_CountResourceInstances(agent.client, 3303, 0, 6));
    });
}

TEST(Host, HearsWhatAServerTakesOffAListAndFindsItEmpty) {
    const testing_flash::Folder folder;
    const auto life = [&](void (*body)(const Agent&)) {
        const auto define = [](TarnStaticClient* client) {
            const DynamicObjectDescription object{3303, "Machine"};
            ASSERT_EQ(0, Brant_DynamicObject_DefineObject(client, &object));
            for (const auto& list :
                 {DynamicResourceDescription{3303, 6, kString, kReadWrite, "Drivers", 1, 10},
                  DynamicResourceDescription{3303, 7, kString, kWrite, "Codes", 1, 10}}) {
                ASSERT_EQ(0, Brant_DynamicObject_DefineResource(client, &list));
            }
        };
        ASSERT_EQ(0, folder.start([&] {
            live([&] {
                provision(kAgentBrn);
                body(Agent({.id = kAgentBrn, .define = define}));
            });
        }));
    };
    static const auto lists = [](const Agent& agent) {
        std::string all;
        for (const std::uint16_t index : {0, 1, 2}) {
            const ResourcePath driver{3303, 0, 6, index};
            const void* value = nullptr;
            std::size_t length = 0;
            ResourceType type;
            EXPECT_EQ(0, brant_lwm2m_read(agent.client, &driver, &value, &length, &type));
            const std::string code = get({3303, 0, 7, index});
            all += std::string(static_cast<const char*>(value), length) + ',' +
                   code.substr(code.find(' ') + 1) + ' ';
        }
        return all;
    };
    static const std::string first = tlv_element(0, "Ann"), others = tlv_element(2, "Bo");
    static const auto fill = [](const Agent& agent) {
        for (const int list : {6, 7}) {
            const std::string path = "/3303/0/" + std::to_string(list);
            EXPECT_EQ("204", agent.write(path, tlv_multiple(list, first + others), kTlv));
        }
    };
    static const auto shorten = [](const Agent& agent) {
        const ResourcePath object{3303, 9, 9, 9};
        EXPECT_EQ("Ann,Ann , Bo,Bo ", lists(agent));
        ASSERT_EQ(0, brant_lwm2m_obj_if_set_monitor(&object, kMonitorOn, {2, 0}));
        for (const std::uint16_t list : {6, 7}) {
            const std::string path = "/3303/0/" + std::to_string(list);
            EXPECT_EQ("204", agent.write(path, tlv_multiple(list, first), kTlv));
            for (const std::uint16_t index : {0, 2}) {
                const auto told = take<ResourcePath>(kMonitorInd);
                ASSERT_NE(nullptr, told) << list << ' ' << index;
                EXPECT_EQ((ResourcePath{3303, 0, list, index}), *told);
            }
        }
        EXPECT_EQ(nullptr, take<ResourcePath>(kMonitorInd));
        EXPECT_EQ("Ann,Ann , , ", lists(agent));
    };
    life([](const Agent& agent) {
        ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        fill(agent);
        shorten(agent);
        fill(agent);
    });
    life(shorten);
    life([](const Agent& agent) { EXPECT_EQ("Ann,Ann , , ", lists(agent)); });
}

TEST(Host, ADeletedOrRefusedInstanceLeavesNoValuesAndStaysAwayAfterARestart) {
    run([] {
        provision(kAgentBrn);
        {
            const Agent agent(kDescribed);
            for (const int id : {0, 1}) {
                ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, id));
                ASSERT_EQ(0, set({3303, std::uint16_t(id), 5700, 0}, 21.5));
            }
            EXPECT_EQ("202", agent.remove("/3303/0"));
            EXPECT_EQ("201 /3303/0", agent.post("/3303", tlv_instance(0, tlv_resource(1, 7))));
            EXPECT_EQ("205 0.000000", agent.get("/3303/0/5700"));
            // A silent bootstrap server has been asked as well.
            Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapRequested);
            EXPECT_EQ("202", agent.remove("/3303/0"));
            const std::string beyond_its_list = tlv_multiple(3, tlv_element(7, "\1"));
            EXPECT_EQ("500", agent.post("/3303", tlv_instance(2, beyond_its_list)));
        }
        const Agent agent(kDescribed);
        EXPECT_EQ("404", agent.get("/3303/0/5700"));
        EXPECT_EQ("404", agent.get("/3303/2/5700"));
        EXPECT_EQ("205 21.500000", agent.get("/3303/1/5700"));
    });
}

TEST(Host, AValueOfTheWrongSizeChangesNothingAndTellsNobody) {
    with_instance([](Agent& agent) {
        const ResourcePath object{3303, 9, 9, 9};
        ASSERT_EQ(0, brant_lwm2m_obj_if_set_monitor(&object, kMonitorOn, {2, 0}));
        agent.observe("/3303/0/5700");
        EXPECT_EQ(0, set(kValue, 1.5f));
        EXPECT_EQ(kValue, *take<ResourcePath>(kMonitorInd));
        agent.run_for(2000);
        ASSERT_EQ(1u, wire().notified.size());

        EXPECT_EQ(-1, set(kValue, std::int16_t{2}));
        EXPECT_EQ(-1, set({3303, 0, 1, 0}, 2));
        EXPECT_EQ(-5, brant_lwm2m_set_custom(nullptr, "", 0));
        EXPECT_EQ("205 1.500000", agent.get("/3303/0/5700"));
        EXPECT_EQ("\0\0\xC0\x3F"s, agent.file("custom/3303_0_5700_0"));
        EXPECT_EQ(nullptr, take<ResourcePath>(kMonitorInd));

        agent.write("/3303/0/5705", "on");
        EXPECT_EQ((ResourcePath{3303, 0, 5705, 0}), *take<ResourcePath>(kMonitorInd));
        agent.write("/3303/0/5705", "");
        EXPECT_EQ("0 ", get(kCommand));
    });
}

TEST(Host, ADefaultStandsInForAMissingValue) {
    with_instance([](Agent& agent) {
        const ResourcePath path{3303, 0, 1, 0};
        EXPECT_EQ(0, brant_lwm2m_whitelist_add(9, &path, nullptr, 0, kInteger, kInMemory));
        EXPECT_EQ("-3 ", get(path));
        EXPECT_EQ("205 0", agent.get("/3303/0/1"));
        EXPECT_EQ(0,
                  brant_lwm2m_whitelist_add(kAgentCommon, &path, "d\0\0", 4, kInteger, kInFileToo));
        EXPECT_EQ(2,
                  brant_lwm2m_whitelist_add(kAgentCommon, &path, "text", 4, kString, kInFileToo));
        EXPECT_EQ("d\0\0\0"s, content("lwm2m/custom/def_3303_0_1_0"));
        EXPECT_EQ("-100 d\0\0\0"s, get(path));
        EXPECT_EQ("0 d\0\0\0"s, get(path));
        EXPECT_EQ("205 100", agent.get("/3303/0/1"));
    });
}

TEST(Host, ForeignCustomFilesArePassedOver) {
    run([] {
        provision(kAgentBrn);
        put("lwm2m/BRN/custom/white_listed",
            "junk\n3303_0_9_0\n77_0_0_0\n3303_65535_5700_0\n3303_65537_5700_0\n3303_0_5700_0\n"
            "3303_0_5705_0");
        put("lwm2m/BRN/custom/3303_0_5700_0", "odd");
        put("lwm2m/BRN/custom/3303_0_5705_0", std::string(3001, 'x'));
        put("lwm2m/BRN/custom/notes.txt", "mine");
        const Agent agent(kDescribed);
        EXPECT_EQ(1, Lwm2mCore_GetObjectNumInstances(agent.core(), 3303));
        EXPECT_EQ("205 0.000000", agent.get("/3303/0/5700"));
        EXPECT_EQ("-3 ", get(kCommand));
        EXPECT_EQ(2, brant_lwm2m_obj_if_restore_values(kAgentBrn, agent.client));
    });
}

TEST(Host, ReadsWritesAndExecutesWhatIsOpenToIt) {
    with_instance([](Agent& agent) {
        const void* value;
        std::size_t length;
        ResourceType type;
        const std::int32_t number = -600, lifetime = 600;
        const auto read = [&](ResourcePath path) {
            const host::Request request{kAgentBrn, path};
            return brant_lwm2m_obj_if_read(&request, &value, &length, &type);
        };
        const auto write = [&](ResourcePath path, const std::int32_t& data) {
            const host::Request request{kAgentBrn, path};
            return brant_lwm2m_obj_if_write(&request, &data, sizeof data, nullptr);
        };
        const auto execute = [&](ResourcePath path) {
            return brant_lwm2m_exec(agent.client, &path);
        };

        EXPECT_EQ(0, write({3303, 0, 1, kNoId}, number));
        EXPECT_TRUE(agent.file("CUR/3303_0").starts_with("1_0=-600\r\n"));
        EXPECT_EQ(0, read({3303, 0, 1, 0}));
        EXPECT_EQ(8u, length);
        EXPECT_EQ(3, write({3303, 0, 2, 0}, number));
        EXPECT_EQ(3, write({3303, 1, 1, 0}, number));
        EXPECT_EQ(3, write(kValue, number));
        EXPECT_EQ(2, read({3303, 1, 1, 0}));
        EXPECT_EQ(1, read(kCommand));
        EXPECT_EQ(1, read({3303, 0, 5, 0}));
        EXPECT_EQ(kNone, type);

        EXPECT_EQ(4, execute({3303, 0, 1, 0}));
        EXPECT_EQ(5, execute({3303, 0, 5, 0}));  // there is nobody to tell
        register_session({.brant_lwm2m_sm_exists = answers<true>});
        EXPECT_EQ("204", agent.post("/3303/0/5"));
        const auto notice = take<InfoNotice>(kInfoInd);
        EXPECT_EQ(2, notice->kind);
        EXPECT_EQ((ResourcePath{3303, 0, 5, 0}), notice->path);

        const ResourcePath closed{1, 1, 1, 0};
        EXPECT_EQ(1, read({0, 1, 0, 0}));
        EXPECT_EQ(3, write(closed, lifetime));
        EXPECT_EQ(4, execute({1, 1, 8, 0}));
        EXPECT_EQ(0, brant_lwm2m_write(agent.client, &closed, &lifetime, 4, true, &type));
        brant_lwm2m_appconfig_get_config()->lwm2mw_test_active = 1;
        EXPECT_EQ(0, read({0, 1, 0, 0}));
        for (const std::uint16_t key : {5, 8}) EXPECT_EQ(1, read({0, 1, key, 0}));
        EXPECT_EQ(0, execute({1, 1, 8, 0}));
    });
}

TEST(Dynamic, ADescriptionChangesNothingThatIsDefined) {
    with_instance([](Agent& agent) {
        DynamicResourceDescription again{3303, 1, kInteger, kRead, "Again"};
        EXPECT_EQ(0, Brant_DynamicObject_DefineResource(agent.client, &again));
        again.type = kFloat;
        EXPECT_EQ(-2, Brant_DynamicObject_DefineResource(agent.client, &again));
        again.object = 1;
        EXPECT_EQ(-1, Brant_DynamicObject_DefineResource(agent.client, &again));
        const DynamicObjectDescription server{1, "Server"}, nameless{7, ""};
        EXPECT_EQ(-1, Brant_DynamicObject_DefineObject(agent.client, &server));
        EXPECT_EQ(-1, Brant_DynamicObject_DefineObject(agent.client, &nameless));
        EXPECT_EQ(-1, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        EXPECT_EQ(-1, Brant_DynamicObject_CreateInstance(agent.client, 1, 5));
        EXPECT_EQ("500", agent.write("/3303/0/5705", std::string(255, 'x')));
    });
}

TEST(Dynamic, AHundredInstancesComeAndGoWithoutATrace) {
    run([] {
        provision(kAgentBrn);
        const Agent agent(
            {.id = kAgentBrn, .define = [](TarnStaticClient* client) {
                 const DynamicObjectDescription object{3303, "Temperature", 0, 150};
                 const DynamicResourceDescription resource{3303, 1, kString, kReadWrite, "Name"};
                 Brant_DynamicObject_DefineObject(client, &object);
                 Brant_DynamicObject_DefineResource(client, &resource);
             }});
        TarnStaticClient_WriteToFileEnable(agent.client, false);
        const auto come_and_go = [&](int count) {
            for (int id = 0; id < count; ++id) {
                const std::string path = "/3303/" + std::to_string(id);
                ASSERT_EQ("201 " + path, agent.post("/3303", tlv_resource(1, "name")));
                agent.write(path + "?pmin=1");
                agent.observe(path + "/1");
            }
            if (count == 100) {
                EXPECT_EQ("405", agent.post("/3303", tlv_resource(1, "name")));
                EXPECT_EQ(-1, Brant_DynamicObject_CreateInstance(agent.client, 3303, 100));
            }
            for (int id = 0; id < count; ++id) {
                ASSERT_EQ("202", agent.remove("/3303/" + std::to_string(id)));
            }
        };
        come_and_go(1);
        const std::uint32_t before = testing_agent::free_heap();
        come_and_go(100);
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

TEST(Dynamic, TheHostLeavesRoomForTheRightsOfServers) {
    with_instance([](Agent& agent) {
        TarnStaticClient_WriteToFileEnable(agent.client, false);
        int made = 1;
        while (made < 100 && Brant_DynamicObject_CreateInstance(agent.client, 3303, made) == 0) {
            ++made;
        }
        const std::string path = "/3303/" + std::to_string(made);
        EXPECT_EQ("404", agent.get(path + "/1")) << "nothing is left of the refused one";
        EXPECT_EQ("201 " + path, agent.post("/3303", tlv_resource(1, 7)));
        EXPECT_LE(0, Lwm2mACL_FindInstance(agent.core(), 3303, made));

        Lwm2mACL_CreateInstance(agent.core(), 3303, 99, kInstanceRights, 101);  // as by a bootstrap
        EXPECT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 99));
    });
}

// A bootstrap gives them, or a power cut has left them.
TEST(Dynamic, ServersHearOfAnInstanceAlsoWhereItsRightsHaveComeFirst) {
    with_instance([](Agent& agent) {
        Lwm2mACL_CreateInstance(agent.core(), 3303, 1, kInstanceRights, 101);
        Server* server = Lwm2mServer_Find(agent.core(), 101);
        server->update_content = 0;
        ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 1));
        EXPECT_EQ(kUpdateObjects, server->update_content);
    });
}

TEST(Dynamic, TheHostsInstanceKeepsTheRightsThatHaveComeFirst) {
    run([] {
        provision_two_servers();
        put_default(kAgentBrn, "2_1", "0_0=3303\r\n1_0=0\r\n2_0=1\r\n3_0=102\r\n");
        put_default(kAgentBrn, "2_2", "0_0=3303\r\n1_0=1\r\n3_0=102\r\n");
        const Agent agent(kDescribed);
        void* others = m2mb_os_malloc(os::heap_free() - os::kHeapReserve / 64);
        ASSERT_NE(nullptr, others);
        EXPECT_EQ(-1, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        m2mb_os_free(others);
        for (int id = 0; id < 2; ++id) {
            ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, id));
        }
        EXPECT_EQ("205 0", agent.get("/3303/0/1"));
        EXPECT_EQ("401", agent.write("/3303/0/1", "7"));
        EXPECT_EQ("401", agent.get("/3303/1/1"));
    });
}

TEST(Dynamic, ServersLeaveTheFirmwareItsMemory) {
    with_instance([](Agent& agent) {
        const std::string instance = tlv_instance(1, tlv_resource(1, 7));
        void* others = m2mb_os_malloc(os::heap_free() - os::kHeapReserve / 2);
        ASSERT_NE(nullptr, others);
        EXPECT_EQ("400", agent.post("/3303", instance));
        m2mb_os_free(others);
        EXPECT_EQ("201 /3303/1", agent.post("/3303", instance));
    });
}

TEST(Dynamic, AWriteThatMemoryIsTooShortForChangesNothing) {
    run([] {
        provision(kAgentBrn);
        const auto define = [](TarnStaticClient* client) {
            const DynamicObjectDescription object{3304, "Texts"};
            Brant_DynamicObject_DefineObject(client, &object);
            for (const std::uint16_t id : {0, 1}) {
                const DynamicResourceDescription text{3304, id, kString, kReadWrite, "Text"};
                Brant_DynamicObject_DefineResource(client, &text);
            }
        };
        Agent agent({.id = kAgentBrn, .define = define});
        ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3304, 0));
        EXPECT_EQ("204", agent.write("/3304/0/0", "a longer one"));
        void* others = m2mb_os_malloc(os::heap_free() - os::kHeapReserve / 8);
        ASSERT_NE(nullptr, others);
        EXPECT_EQ("500", agent.post("/3304/0", tlv_resource(0, "short") + tlv_resource(1, "new")));
        EXPECT_EQ("205 a longer one", agent.get("/3304/0/0"));
        m2mb_os_free(others);
    });
}

TEST(Dynamic, InstancesHaveRightsAlsoBehindABootstrapThatBringsNone) {
    run([] {
        provision_two_servers();
        const Agent agent(kDescribed);
        ASSERT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
        Lwm2mCore_RemoveTrees("lwm2m/BRN/");
        Lwm2mACL_ObjectDeleteHandler(agent.core());
        EXPECT_EQ("401", agent.get("/3303/0/5700"));
        Lwm2mCore_SetPostBootstrapMark(agent.core());
        for (int turn = 0; turn < 2; ++turn) TarnStaticClient_CheckSrvBootstrapStatus(agent.client);
        EXPECT_EQ("205 0.000000", agent.get("/3303/0/5700"));

        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapPending);
        Lwm2mACL_ObjectDeleteHandler(agent.core());
        Lwm2mCore_SetBootstrapStatus(agent.core(), kBootstrapFailed);
        TarnStaticClient_CheckSrvBootstrapStatus(agent.client);
        EXPECT_EQ("205 0.000000", agent.get("/3303/0/5700")) << "it was never finished";
    });
}

TEST(Dynamic, TenThousandRequestsLeaveTheHeapAsItWas) {
    with_instance([](Agent& agent) {
        TarnStaticClient_WriteToFileEnable(agent.client, false);
        const std::uint32_t before = testing_agent::free_heap();
        for (int i = 0; i < 2000; ++i) {
            agent.get("/3303/0/5700");
            agent.write("/3303/0/1", std::to_string(i));
            agent.write("/1/1/1", "11");
            agent.observe("/3303/0/1");
            agent.write("/3303/0/1?cancel");
        }
        for (int id = 1; id <= 20; ++id) {
            EXPECT_EQ("201",
                      agent.post("/3303", tlv_instance(id, tlv_resource(1, 7))).substr(0, 3));
            EXPECT_EQ("202", agent.remove("/3303/" + std::to_string(id)));
        }
        EXPECT_EQ(before, testing_agent::free_heap());
    });
}

// An instance has its rights, or is not there and can be made.
void check_instance() {
    const Agent agent(kDescribed);
    if (agent.get("/3303/0/1") != "404") {
        EXPECT_EQ("205 0", agent.get("/3303/0/1"));
        return;
    }
    EXPECT_EQ(0, Brant_DynamicObject_CreateInstance(agent.client, 3303, 0));
    EXPECT_EQ("205 0", agent.get("/3303/0/1"));
}

INSTANTIATE_TEST_SUITE_P(EveryOther, PowerCut, testing::Values(0, 1));

TEST_P(PowerCut, LeavesNoNewInstanceWithoutItsRights) {
    cut_everywhere(
        provision_two_servers,
        [] {
            const Agent agent(kDescribed);
            Brant_DynamicObject_CreateInstance(agent.client, 3303, 0);
        },
        check_instance);
}

TEST_P(PowerCut, LeavesAServersNewInstanceToThatServer) {
    cut_everywhere(
        [] {
            provision_two_servers();
            put_default(kAgentBrn, "2_1", "0_0=3303\r\n1_0=65535\r\n2_0=16\r\n");
            Brant_DynamicObject_CreateInstance(Agent(kDescribed).client, 3303, 1);
        },
        [] { EXPECT_EQ("201 /3303/0", Agent(kDescribed).post("/3303", tlv_instance(0, ""))); },
        [] {
            const Agent agent(kDescribed);
            const bool is_there = agent.get("/3303/0/1") != "404";
            const std::string removed = agent.remove("/3303/0");
            EXPECT_TRUE(!is_there || removed == "202") << removed;
        });
}

TEST_P(PowerCut, LeavesNoDeletedInstanceWithoutItsRights) {
    cut_everywhere(
        [] {
            provision_two_servers();
            const Agent agent(kDescribed);
            Brant_DynamicObject_CreateInstance(agent.client, 3303, 0);
            const int record = Lwm2mACL_FindInstance(agent.core(), 3303, 0);
            Lwm2mACL_CreateInstance(agent.core(), 3303, 0, kInstanceRights, 101);
            Lwm2mCore_PersistInstance(agent.core(), kAccessControlObject, record);
        },
        [] { EXPECT_EQ("202", Agent(kDescribed).remove("/3303/0")); }, check_instance);
}

}  // namespace

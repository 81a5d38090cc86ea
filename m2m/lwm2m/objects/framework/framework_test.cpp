#include "m2m/lwm2m/objects/framework/framework.h"

#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;
using namespace lwm2m::objects;
using lwm2m::kInteger, lwm2m::kReadWrite;

lwm2m::ObjectHandler Brant_CounterObject_Handler;
int g_torn_down = 0;

constexpr Resource kResources[] = {
    {0, "Count", kInteger, 1, 1, kReadWrite},
    {1, "Optional", kInteger, 0, 1, kReadWrite},
    {2, "Another operator's", kInteger, 1, 1, kReadWrite, is_for<lwm2m::kForAtt>},
};
constexpr Object kCounter{
    .id = 900,
    .name = "Counter",
    .minimum = 0,
    .maximum = 2,
    .resources = kResources,
    .handler = Brant_CounterObject_Handler,
    .trace_source = "brant_counter_object",
    .delete_trace = "Counter Delete Instance %d Required.",
    .new_data = make_data<std::int32_t>,
    .tear_down = [](const Instance&) { ++g_torn_down; },
    .read = [](Call& call) { return call.serve(call.data<std::int32_t>()); },
    .write =
        [](Call& call) {
            call.data<std::int32_t>() = call.word().value_or(-1);
            return changed_if(true);
        },
};
LWM2M_OBJECT_HANDLER(Brant_CounterObject_Handler, kCounter)
void Brant_CounterObject_Define(TarnStaticClient* client) { define<kCounter>(client); }
void Brant_CounterObject_Start(TarnStaticClient* client) { make_instance(client, kCounter, 0); }

TEST(Objects, ASecondDefinitionAndStartChangeNothing) {
    run([] {
        const Agent agent({OBJECT(Counter), OBJECT(Counter)});
        EXPECT_EQ("204", agent.write("/900/0/0", "7"));
        Brant_CounterObject_Start(agent.client);
        EXPECT_EQ("205 7", agent.get("/900/0/1"));
        EXPECT_EQ("404", agent.get("/900/0/2"));
        EXPECT_EQ(1, Lwm2mCore_GetObjectNumInstances(agent.core(), 900));
    });
}

TEST(Objects, InstancesHaveTheirOwnDataUpToTheLimitAndComeBackFromFiles) {
    run([] {
        {
            const Agent agent({OBJECT(Counter)});
            EXPECT_EQ("201 /900/5", agent.post("/900", tlv_instance(5, tlv_resource(0, 55))));
            EXPECT_EQ("405", agent.post("/900", tlv_instance(6, tlv_resource(0, 66))));
            make_instance(agent.client, kCounter, 6);
            EXPECT_EQ("404", agent.get("/900/6/0"));
            EXPECT_EQ("205 0", agent.get("/900/0/0"));
        }
        EXPECT_EQ(2, g_torn_down);
        const Agent agent({OBJECT(Counter)});
        EXPECT_EQ("205 55", agent.get("/900/5/1"));
        EXPECT_EQ("202", agent.remove("/900/5"));
        EXPECT_EQ(3, g_torn_down);
        EXPECT_EQ("201 /900/6", agent.post("/900", tlv_instance(6, tlv_resource(0, 66))));
    });
}

TEST(Objects, WhatIsMissingOrTooLongNeverReachesTheObject) {
    run([] {
        const Agent agent({OBJECT(Counter)});
        agent.expect_refusals(900, 0, {{0, std::string(255, 'x'), 500}});
        const void* value = nullptr;
        std::size_t length = 4;
        bool changed = false;
        const Request good{agent.client, lwm2m::kReadValue, 900,     0, 0, 0,
                           &value,       &length,           &changed};
        const auto answer = [&](void (*change)(Request&)) {
            Request request = good;
            change(request);
            return handle(kCounter, request);
        };
        EXPECT_EQ(500, answer([](Request& r) { r.operation = lwm2m::kWriteValue; })) << "no value";
        EXPECT_EQ(500, answer([](Request& r) { r.client = nullptr; }));
        EXPECT_EQ(500, answer([](Request& r) { r.object = 901; }));
        EXPECT_EQ(500, answer([](Request& r) { r.instance = 1; }));
        EXPECT_EQ(500, answer([](Request& r) { r.length = nullptr; }));
        EXPECT_EQ(405, answer([](Request& r) { r.operation = lwm2m::kExecuteResource; }));
        EXPECT_EQ(205, answer([](Request&) {}));
    });
}

}  // namespace

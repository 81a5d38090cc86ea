// The objects that the core's tests ask for.
#pragma once

#include "m2m/lwm2m/testing/testing.h"

namespace testing_lwm2m {

// Object 3, in plain memory.
struct Device {
    std::int64_t level = 0;     // 9
    std::int32_t signal = 0;    // 10, read-only
    double temperature = 0;     // 12
    std::int64_t time = 0;      // 13, not stored
    char zone[8] = "";          // 14
    std::int64_t sources[3]{};  // 6
};
inline Device g_device;

// Object 9000, in the store: up to three instances.
enum Stored {
    kName = 0,
    kCount = 1,
    kNote = 2,
    kList = 3,
    kBlob = 4,
    kFlag = 5,
    kSerial = 6,
    kLink = 7
};

inline void define_objects(TarnStaticClient* client) {
    using namespace lwm2m;
    g_device = {};
    ASSERT_EQ(0, TarnStaticClient_AddObject(client, 3, "Device", 1, 1));
    const auto bind = [&](int id, ResourceType type, Operations operations, auto* base, int count,
                          std::size_t size) {
        ASSERT_EQ(0, TarnStaticClient_AddResourceDefinition(client, 3, id, "value", type, 1, count,
                                                            operations));
        ASSERT_EQ(0, TarnStaticClient_BindResourceData(client, 3, id, base, size, size));
    };
    bind(6, kInteger, kReadWrite, g_device.sources, 3, 8);
    bind(9, kInteger, kReadWrite, &g_device.level, 1, 8);
    bind(10, kInteger, kRead, &g_device.signal, 1, 4);
    bind(12, kFloat, kReadWrite, &g_device.temperature, 1, 8);
    bind(13, kTime, kReadWrite, &g_device.time, 1, 8);
    bind(14, kString, kReadWrite, g_device.zone, 1, 8);
    TarnStaticClient_SetResourceNotStored(client, 3, 13);
    ASSERT_EQ(0, TarnStaticClient_AddInstance(client, 3, 0));

    Lwm2mCoreContext* core = client->core;
    Lwm2mCore_DefineObject(core, "Stored", 9000, 3, 0, &core->store_object_handlers);
    const auto define = [&](Stored id, ResourceType type, int minimum, int maximum = 1,
                            Operations operations = kReadWrite) {
        Lwm2mCore_DefineResource(core, "value", 9000, id, type, maximum, minimum, operations,
                                 &core->store_resource_handlers);
    };
    define(kName, kString, 1);
    define(kCount, kInteger, 1);
    define(kNote, kString, 0);
    define(kList, kInteger, 0, 3);
    define(kBlob, kOpaque, 0);
    define(kFlag, kBoolean, 0);
    define(kSerial, kString, 0, 1, kRead);
    define(kLink, kObjectLink, 0);
}

// Server 101, and both objects.
inline void with_agent(const std::function<void(Agent&)>& body) {
    run([&] {
        provision(lwm2m::kAgentAtt);
        Agent agent({.define = define_objects});
        body(agent);
    });
}

}  // namespace testing_lwm2m

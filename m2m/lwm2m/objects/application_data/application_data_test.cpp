#include "m2m/lwm2m/objects/application_data/application_data.h"

#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

TEST(ApplicationDataObject, CarriesUpTo512BytesForEachInstance) {
    run([] {
        const Agent agent({OBJECT(ApplicationData)});
        EXPECT_EQ(205, agent.read_whole("/33205/0"));
        const std::string bytes = testing_inet::pattern(512);
        EXPECT_EQ("204", agent.write("/33205/0/1", bytes, lwm2m::kOctetStream));
        EXPECT_EQ("500", agent.write("/33205/0/1", bytes + '!', lwm2m::kOctetStream));
        EXPECT_EQ("201 /33205/9", agent.post("/33205", tlv_instance(9, tlv_resource(1, "nine") +
                                                                           tlv_resource(2, -9))));
        EXPECT_EQ("205 " + bytes, agent.get("/33205/0/1", lwm2m::kOctetStream));
        EXPECT_EQ("nine", agent.value(33205, 9, 1));
        EXPECT_EQ("205 -9", agent.get("/33205/9/2"));

        EXPECT_EQ("", agent.value(33205, 0, 0));
        brant_lwm2m_utils_appdata_set(lwm2m::kUplink, "up", 2, 0);
        EXPECT_EQ("up", agent.value(33205, 0, 0));
        agent.expect_refusals(33205, 0, {{0, "down", 405}, {2, "", 500}});
        EXPECT_EQ("500", agent.post("/33205", tlv_instance(10, tlv_resource(1, "no buffer"))));
    });
}

TEST(ApplicationDataObject, IsTheSameAfterARestart) {
    run([] {
        for (const std::string& bytes : {std::string("\1\0\2", 3), std::string("on 1")}) {
            EXPECT_EQ(
                "204",
                Agent({OBJECT(ApplicationData)}).write("/33205/0/1", bytes, lwm2m::kOctetStream));
            brant_lwm2m_utils_appdata_set(lwm2m::kDownlink, nullptr, 0, 0);  // as a restart does
            EXPECT_EQ(bytes, Agent({OBJECT(ApplicationData)}).value(33205, 0, 1));
        }
    });
}

}  // namespace

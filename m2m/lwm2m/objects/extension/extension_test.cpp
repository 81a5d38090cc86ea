#include "m2m/lwm2m/objects/extension/extension.h"

#include "m2m/lwm2m/objects/testing/testing.h"

namespace {

using namespace testing_agent_objects;

TEST(ExtensionObject, TellsOfTheCardAndTheCell) {
    run([] {
        const Agent agent({OBJECT(AttConnExt)});
        EXPECT_EQ("205 89882110000001234567", agent.get("/10308/0/1"));
        EXPECT_EQ("205 001010123456789", agent.get("/10308/0/2"));
        EXPECT_EQ("205 15550001111", agent.get("/10308/0/3"));
        EXPECT_EQ("205 Mode A", agent.get("/10308/0/9"));
        script("set snr 20");
        EXPECT_EQ("205 12", agent.get("/10308/0/7"));
        script("set snr -30");
        EXPECT_EQ("205 7", agent.get("/10308/0/7"));
        agent.expect_reads_take_nothing("/10308/0", 30);
        script("sim out");
        EXPECT_EQ("(500)", agent.value(10308, 0, 2));
    });
}

TEST(ExtensionObject, CanBeReadWholeWithACardThatHoldsNoNumber) {
    run([] {
        const Agent agent({OBJECT(AttConnExt)});
        script("fail dms 36 16");
        EXPECT_EQ(205, agent.read_whole("/10308/0"));
        script("fail dms 36 3");
        EXPECT_EQ("(500)", agent.value(10308, 0, 3)) << "no answer is no empty number";
    });
}

TEST(ExtensionObject, KeepsTheRetrySettingsOfEachInstance) {
    run([] {
        {
            const Agent agent({OBJECT(AttConnExt)});
            EXPECT_EQ("201 /10308/1", agent.post("/10308", tlv_instance(1, tlv_resource(5, 30))));
            agent.expect_refusals(
                10308, 1,
                {{3, "1555", 500}, {4, "", 500}, {4, std::string(255, 0), 500}, {7, raw(9), 500}});
        }
        const Agent agent({OBJECT(AttConnExt)});
        EXPECT_EQ("205 0", agent.get("/10308/0/5"));
        EXPECT_EQ("205 2", agent.get("/10308/1/4"));
        EXPECT_EQ("205 30", agent.get("/10308/1/5"));
        EXPECT_EQ("205 86400", agent.get("/10308/1/6"));
    });
}

}  // namespace

// For tests of who asks an agent: one that has a state machine and some objects, but no network.
// Their TEST_NEEDS are this component and `m2m/lwm2m/testing`.
#pragma once

#include "m2m/lwm2m/client/dynamic.h"
#include "m2m/lwm2m/session/session.h"
#include "m2m/lwm2m/testing/testing.h"

namespace testing_session {

inline constexpr int kObject = 9000;

// Resources 2 to 8 have the type of that number, and a server may read and write them. The host
// keeps 13 (integer), 14 (float), 12 (text), 16 (opaque) and 17 (time). 20 is executed.
inline void define(TarnStaticClient* client) {
    using namespace lwm2m;
    const DynamicObjectDescription object{kObject, "test", 0, 5};
    ASSERT_EQ(0, Brant_DynamicObject_DefineObject(client, &object));
    const auto add = [&](int id, int type, Operations operations) {
        const DynamicResourceDescription resource{kObject, id, ResourceType(type), operations, "r"};
        EXPECT_EQ(0, Brant_DynamicObject_DefineResource(client, &resource));
    };
    for (int type = kString; type <= kObjectLink; ++type) add(type, type, kReadWrite);
    for (const int type : {kString, kInteger, kFloat, kOpaque, kTime}) add(10 + type, type, kRead);
    add(20, kNone, kExecute);
    EXPECT_EQ(0, Brant_DynamicObject_CreateInstance(client, kObject, 0));
}

// The module maker's agent, in a task of its own. It takes a primitive in each turn.
class Agent {
  public:
    Agent() {
        brant_lwm2m_task_mutexes_init();
        lwm2m::register_state_machine();
        testing_lwm2m::provision(lwm2m::kAgentBrn);
        testing_lwm2m::run_in_task([] {});
        task_.begin([this] { live(); });
        while (!is_started_) testing_kernel::sleep_ms(10);
    }
    ~Agent() {
        is_over_ = true;
        task_.wait();
    }

    bool is_stuck = false;  // it takes nothing meanwhile

  private:
    void live() {
        const testing_lwm2m::Agent agent({.id = lwm2m::kAgentBrn, .define = define});
        EXPECT_EQ(0, brant_lwm2m_state_machine_init(agent.client, false));
        for (is_started_ = true; !is_over_; testing_kernel::sleep_ms(testing_lwm2m::kTurnMs)) {
            if (is_stuck) continue;
            lwm2m::Primitive code = lwm2m::kMsgNone;
            void* record = nullptr;
            brant_lwm2m_primitive_get(lwm2m::kAgentBrn, &code, &record);
            brant_lwm2m_state_machine_update(code, record);
        }
        brant_lwm2m_state_machine_deinit();
    }

    testing_agent::Task task_;
    bool is_started_ = false, is_over_ = false;
};

}  // namespace testing_session

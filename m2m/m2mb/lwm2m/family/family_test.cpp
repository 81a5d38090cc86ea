#include "m2m/m2mb/lwm2m/family/family.h"

#include <optional>

#include "m2m/lwm2m/api/api.h"
#include "m2m/lwm2m/session/testing.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/sdk/testing/lines.h"

namespace {

using Lines = std::vector<std::string>;
using testing_kernel::sleep_ms;

std::optional<testing_m2mb::Module> asker;
m2mb_lwm2m_handle* host;
int answers;  // that the host has had

// Returns when its reads are in the queue.
Lines start_asker() {
    testing_module::lines.clear();
    asker.emplace(ASKER_IMAGE);
    while (testing_module::lines.empty() || !testing_module::lines.back().starts_with("taken")) {
        sleep_ms(10);
    }
    return std::exchange(testing_module::lines, {});
}

void with_agent(const std::function<void()>& body) {
    const auto trace = [] { m2mb_trace_enable(TC_M2M_USER); };
    testing_m2mb::run(
        {.starts = {m2mb_lwm2m_register, m2mb_hwTmr_register, m2mb_trace_register, trace}}, [&] {
            testing_module::keep_lines();
            const testing_session::Agent agent;
            const M2MB_LWM2M_CALLBACK count = [](auto, std::uint32_t event, auto...) {
                answers += event < M2MB_LWM2M_RING_IND;
            };
            m2mb_lwm2m_init(&host, count, nullptr);
            body();
            asker.reset();
        });
}

TEST(AgentOfModule, GetsCopiesAndLeavesRoomForTheHost) {
    with_agent([] {
        EXPECT_EQ(start_asker(),
                  (Lines{"refused 0 0 255 -1 -1", "written a", "watched 9000 0", "taken 12"}));
        EXPECT_EQ(1, m2mb_lwm2m_get_stat(host));
        sleep_ms(7000);
        EXPECT_EQ(testing_module::lines, Lines(12, "read abc"));
        EXPECT_EQ(1, answers);
    });
}

TEST(AgentOfModule, ADeafOneDoesNotStopTheAgent) {
    with_agent([] {
        start_asker();
        sleep_ms(7000);
        const m2mb_lwm2m_uri uri{3, testing_session::kObject, 0, 13, 0};
        for (std::int32_t value = 1; value <= 10; ++value) {
            m2mb_lwm2m_set(host, &uri, &value, sizeof value);
            sleep_ms(1500);
        }
        EXPECT_EQ(10, answers);
    });
}

TEST(AgentOfModule, NothingStaysOfOneThatStopsWithRequestsUnderWay) {
    with_agent([] {
        const auto round = [] {
            EXPECT_EQ("taken 12", start_asker().back());
            asker.reset();
            sleep_ms(7000);
            EXPECT_EQ(testing_module::lines, Lines{});
            EXPECT_EQ(lwm2m::kAgentUnset, lwm2m::peek_agent_id(brant_lwm2m_task_self()));
        };
        round();
        round();
        const std::uint32_t free = testing_agent::free_heap();
        round();
        EXPECT_NEAR(free, testing_agent::free_heap(), 32);
    });
}

}  // namespace

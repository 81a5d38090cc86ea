// Who the agents are, and the names that all their layers share.
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/os.h"

// Records of the layers above, which are only pointed at here.
struct Lwm2mCoreContext;
struct TarnStaticClient;

namespace lwm2m {

struct StateMachine;

// As an argument, null is the calling task.
using Task = M2MB_OS_TASK_T*;

enum AgentId : std::uint8_t {
    kAgentBrn = 0,  // the module maker's own; the others are operators'
    kAgentVzw = 1,
    kAgentAtt = 2,
    kAgentTmo = 3,
    kAgentMe2 = 4,
    kAgentMww = 5,
    kAgentCommon = 6,  // none of them in particular
    kAgentUnset = 7,
};
constexpr bool is_agent(int id) { return id >= kAgentBrn && id < kAgentCommon; }

// By the setting OPERATOR.
enum Customization : std::uint8_t {
    kForVzw = 0,
    kForAtt = 1,
    kForTmo = 2,
    kForBrant = 3,
    kForTestfest = 4,
    kForCustom = 5,
};

inline constexpr std::uint16_t kNoId = 0xFFFF;  // in a `ResourcePath`

struct ResourcePath {
    std::uint16_t object;
    std::uint16_t instance;
    std::uint16_t resource;
    std::uint16_t resource_instance;
    bool operator==(const ResourcePath&) const = default;
};
static_assert(sizeof(ResourcePath) == 8);

}  // namespace lwm2m

// "BRN", "VZW", "ATT", "TMO", "ME2", "MWW"; "---" for any other id.
const char* brant_lwm2m_agent_name(int agent);
// The reverse, by the exact name; else `kAgentUnset`.
lwm2m::AgentId brant_lwm2m_agent_of_name(const char* name);

// Inside `api`: the open handles. They are only read and changed between two kernel calls, so they
// have no lock; whoever has waited looks its handle up again.
#pragma once

#include <optional>

#include "m2m/lwm2m/api/requests.h"
#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/list.h"

namespace lwm2m::api {

// What a request needs of its handle.
struct Caller {
    Asker asker;
    std::uint8_t agent = kAgentBrn;
    std::uint8_t target_agent = kAgentBrn;
};
std::optional<Caller> caller_of(const m2mb_lwm2m_handle* handle);  // nothing: it is not open

// Records the calling task as one of the module maker's agent. False: it has no record. Customer
// modules get none, since they could use up the task table.
bool serve_own_agent(Asker asker);

// A request takes a place until it is answered. False: the asker's share is used up.
[[nodiscard]] bool take_place(Asker asker);
void give_place_back(Asker asker);

}  // namespace lwm2m::api

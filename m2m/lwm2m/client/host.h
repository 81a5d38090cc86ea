// The host's way to an agent's resources, and to the custom values of `core/custom.h`. In the
// agent's task. A resource instance of `kNoId` is instance 0.
//
// The objects 0, 1, 2 and 5 are closed to the host, unless LWM2MW_TEST_ACTIVE is set.
#pragma once

#include <cstddef>

#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/model/definitions.h"
#include "m2m/lwm2m/model/monitor.h"

namespace lwm2m::host {

enum Result : int {
    kDone = 0,
    kNotReadable = 1,
    kNotFound = 2,
    kNotWritten = 3,
    kNotExecutable = 4,
    kInternalError = 5,
    kBadArguments = 6,
};

inline constexpr int kNoPath = -5;
inline constexpr int kMonitoredLimit = 6;  // objects, of the host and of each customer module

struct Request {
    AgentId agent;
    ResourcePath path;
};

}  // namespace lwm2m::host

// ---- Resources; each answers a `host::Result`

// The value is good until the next call into the core.
int brant_lwm2m_read(TarnStaticClient* client, const lwm2m::ResourcePath* path, const void** value,
                     std::size_t* length, lwm2m::ResourceType* type);
// The instance goes to its file. An internal write may touch the closed objects. `type` may be
// null.
int brant_lwm2m_write(TarnStaticClient* client, const lwm2m::ResourcePath* path, const void* data,
                      std::size_t length, bool is_internal, lwm2m::ResourceType* type);
int brant_lwm2m_exec(TarnStaticClient* client, const lwm2m::ResourcePath* path);
int brant_lwm2m_get_type(TarnStaticClient* client, const lwm2m::ResourcePath* path,
                         lwm2m::ResourceType* type);

// The same with the client of the request's agent, which a task that is no agent counts as from now
// on. Another agent's task is refused.
// The write refuses what no server may write.
int brant_lwm2m_obj_if_read(const lwm2m::host::Request* request, const void** value,
                            std::size_t* length, lwm2m::ResourceType* type);
int brant_lwm2m_obj_if_write(const lwm2m::host::Request* request, const void* data,
                             std::size_t length, lwm2m::ResourceType* type);
int brant_lwm2m_obj_if_exec(const lwm2m::host::Request* request);

// ---- Custom values

// Of the common item, else that of the module maker's agent; monitoring and all agents' observers
// hear of it. 0, `host::kNoPath`, or -1, also for a size that does not suit the type.
int brant_lwm2m_set_custom(const lwm2m::ResourcePath* path, const void* data, std::size_t length);
// Puts what the directory of `agent`, or the common one, lists on the white list again, with the
// instances that are missing. Answers how many items.
int brant_lwm2m_obj_if_restore_values(int agent, TarnStaticClient* client);

// ---- Monitoring: 0, -1 or -2

// `action` is a `MonitorAction`; only the path's object counts.
int brant_lwm2m_obj_if_set_monitor(const lwm2m::ResourcePath* path, int action,
                                   const lwm2m::Watcher& watcher);
// What the module watches, or with 0 the firmware. Answers how many items got an object, or -1.
int brant_lwm2m_get_monitor_list(lwm2m::ResourcePath (&items)[lwm2m::host::kMonitoredLimit],
                                 std::uint32_t module);

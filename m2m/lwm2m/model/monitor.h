// The objects whose changes the host wants to hear of. One list for the whole module, changed under
// the agents' common mutex.
#pragma once

#include "m2m/lwm2m/base/agent.h"

namespace lwm2m {

enum MonitorAction : int {
    kMonitorOff = 0,
    kMonitorOn = 1,
};
inline constexpr int kNotMonitored = -3;

// A handle. Each ends only its own watches, and each customer module has places of its own.
struct Watcher {
    std::uint32_t handle;
    std::uint32_t module;  // 0: the firmware's, as the host has one
    bool operator==(const Watcher&) const = default;
};

}  // namespace lwm2m

// An object is monitored by the entry (object, 0, 0, 0). One that is there already is success.
// `maximum` counts the objects of the watcher's module.
int brant_lwm2m_set_monitor_status(const lwm2m::ResourcePath* path, int action, int maximum,
                                   const lwm2m::Watcher& watcher);
void brant_lwm2m_forget_watcher(const lwm2m::Watcher& watcher);
void brant_lwm2m_replace_watcher(const lwm2m::Watcher& from, const lwm2m::Watcher& to);
// Puts the objects that the module watches, or with 0 the firmware, into consecutive items, each
// once, and answers how many. -1 also when nothing was ever monitored.
int brant_lwm2m_list_monitored(lwm2m::ResourcePath* items, int capacity, std::uint32_t module);

// After a value was written: sends a copy of the path as `kMonitorInd` to the module maker's agent.
// `kNotMonitored` also when the caller is another agent.
int brant_lwm2m_monitor_notify(const lwm2m::ResourcePath* path);
// False: too many changes wait to be told, and the object's servers are to try again later.
bool brant_lwm2m_monitor_has_room(int object);

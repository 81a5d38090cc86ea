#include "m2m/lwm2m/model/monitor.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_monitor", TC_LWM2M);

using namespace lwm2m;

namespace {

struct Monitored : ListHead {
    ResourcePath path;
};

struct {
    ListHead entries;
    bool was_used = false;
} g;

Monitored* find(const ResourcePath& path) {
    return find_entry<Monitored>(g.entries, [&](const Monitored& one) { return one.path == path; });
}

bool add(const ResourcePath& path, int maximum) {
    g.was_used = true;
    const bool is_new = find(path) == nullptr;
    const int count = ListHead_Count(&g.entries);
    if (!is_new || count >= maximum) {
        AGENT_TRACE(LOG, "Unable to proceed: create option is(%d), list number is (%d) ", is_new,
                    count);
        return !is_new;
    }
    auto entry = m2mb::make<Monitored>();
    if (entry == nullptr) return false;
    entry->path = path;
    ListHead_AddTail(entry.release(), &g.entries);
    return true;
}

int switch_on(const ResourcePath& path, int maximum) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (guard && add(path, maximum)) {
        AGENT_TRACE(LOG, "addResourceToWhiteListMonitor succeeded");
        return 0;
    }
    AGENT_TRACE(ERROR, "addResourceToWhiteListMonitor failed while adding the list element");
    return kFailed;
}

int switch_off(const ResourcePath& path) {
    const Guard guard(brant_lwm2m_common_mutex());
    Monitored* entry = guard ? find(path) : nullptr;
    if (entry == nullptr) return kFailed;
    ListHead_Remove(entry);
    m2mb_os_free(entry);
    return 0;
}

}  // namespace

int brant_lwm2m_set_monitor_status(const ResourcePath* path, int action, int maximum) {
    int result = kBadArgument;
    if (path != nullptr && action == kMonitorOn) result = switch_on(*path, maximum);
    if (path != nullptr && action == kMonitorOff) result = switch_off(*path);
    AGENT_TRACE(LOG, "setActivatedMonStatus is returning (%d)", result);
    return result;
}

// Readers take no lock, here and below: they make no kernel call while they walk the list.
int brant_lwm2m_list_monitored(ResourcePath* items, int capacity) {
    if (!g.was_used) {
        AGENT_TRACE(ERROR, "Ipossible to retrieve data from a non-existing list");
        return kFailed;
    }
    if (items == nullptr) {
        AGENT_TRACE(ERROR, "Invalid parameter");
        return kFailed;
    }
    int count = 0;
    for (const Monitored& entry : entries<Monitored>(g.entries)) {
        if (count < capacity) items[count++].object = entry.path.object;
    }
    return count;
}

int brant_lwm2m_monitor_notify(const ResourcePath* path) {
    if (path == nullptr) return kFailed;
    if (find({path->object, 0, 0, 0}) == nullptr || peek_agent_id() != kAgentBrn) {
        AGENT_TRACE(DEBUG, "Monitoring not active/client is not BRN");
        return kNotMonitored;
    }
    AGENT_TRACE(LOG, "Monitoring active on %d/%d/%d/%d", path->object, path->instance,
                path->resource, path->resource_instance);
    if (!brant_lwm2m_primitive_queue_ready(kAgentBrn)) {
        AGENT_TRACE(ERROR, "Unable to send primitive for monitoring");
        return kFailed;
    }
    auto copy = m2mb::make<ResourcePath>();
    if (copy == nullptr) {
        AGENT_TRACE(ERROR, "Monitoring not possible: heap memory too short");
        return kFailed;
    }
    *copy = *path;
    if (brant_lwm2m_primitive_send(kAgentBrn, kMonitorInd, copy.get()) != 0) {
        AGENT_TRACE(ERROR, "Monitoring not possible: primitive sending failed!");
        return kFailed;
    }
    copy.release();
    return 0;
}

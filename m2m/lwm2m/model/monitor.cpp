#include "m2m/lwm2m/model/monitor.h"

#include <algorithm>

#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_monitor", TC_LWM2M);

using namespace lwm2m;

namespace {

struct Monitored : ListHead {
    ResourcePath path;
    Watcher watcher;
};

struct {
    ListHead entries;
    bool was_used = false;
} g;

template <typename Test>
Monitored* find(const ResourcePath& path, Test is_its) {
    return find_entry<Monitored>(
        g.entries, [&](const Monitored& one) { return one.path == path && is_its(one.watcher); });
}

Monitored* find(const ResourcePath& path, const Watcher& watcher) {
    return find(path, [&](const Watcher& one) { return one == watcher; });
}

void remove(Monitored& entry) {
    ListHead_Remove(&entry);
    m2mb_os_free(&entry);
}

// Once for each path, however many watch it.
template <typename Visit>
int for_each_path(std::uint32_t module, Visit visit) {
    const auto is_its = [=](const Watcher& one) { return one.module == module; };
    int count = 0;
    for (const Monitored& entry : entries<Monitored>(g.entries)) {
        if (find(entry.path, is_its) == &entry) visit(count++, entry.path);
    }
    return count;
}

bool add(const ResourcePath& path, int maximum, const Watcher& watcher) {
    g.was_used = true;
    if (find(path, watcher) != nullptr) return true;
    const auto is_its = [&](const Watcher& one) { return one.module == watcher.module; };
    const int count = for_each_path(watcher.module, [](int, const ResourcePath&) {});
    if (count >= maximum && find(path, is_its) == nullptr) {
        AGENT_TRACE(LOG, "Unable to proceed: list number is (%d) ", count);
        return false;
    }
    auto entry = m2mb::make<Monitored>();
    if (entry == nullptr) return false;
    entry->path = path;
    entry->watcher = watcher;
    ListHead_AddTail(entry.release(), &g.entries);
    return true;
}

int switch_on(const ResourcePath& path, int maximum, const Watcher& watcher) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (guard && add(path, maximum, watcher)) {
        AGENT_TRACE(LOG, "addResourceToWhiteListMonitor succeeded");
        return 0;
    }
    AGENT_TRACE(ERROR, "addResourceToWhiteListMonitor failed while adding the list element");
    return kFailed;
}

int switch_off(const ResourcePath& path, const Watcher& watcher) {
    const Guard guard(brant_lwm2m_common_mutex());
    Monitored* entry = guard ? find(path, watcher) : nullptr;
    if (entry == nullptr) return kFailed;
    remove(*entry);
    return 0;
}

bool is_watched(int object) {
    const ResourcePath entry{static_cast<std::uint16_t>(object), 0, 0, 0};
    return peek_agent_id() == kAgentBrn &&
           find(entry, [](const Watcher&) { return true; }) != nullptr;
}

}  // namespace

int brant_lwm2m_set_monitor_status(const ResourcePath* path, int action, int maximum,
                                   const Watcher& watcher) {
    int result = kBadArgument;
    if (path != nullptr && action == kMonitorOn) result = switch_on(*path, maximum, watcher);
    if (path != nullptr && action == kMonitorOff) result = switch_off(*path, watcher);
    AGENT_TRACE(LOG, "setActivatedMonStatus is returning (%d)", result);
    return result;
}

void brant_lwm2m_forget_watcher(const Watcher& watcher) {
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return;
    for (Monitored& entry : entries<Monitored>(g.entries)) {
        if (entry.watcher == watcher) remove(entry);
    }
}

void brant_lwm2m_replace_watcher(const Watcher& from, const Watcher& to) {
    for (Monitored& entry : entries<Monitored>(g.entries)) {
        if (entry.watcher == from) entry.watcher = to;
    }
}

// Readers take no lock, here and below: they make no kernel call while they walk the list.
int brant_lwm2m_list_monitored(ResourcePath* items, int capacity, std::uint32_t module) {
    if (!g.was_used) {
        AGENT_TRACE(ERROR, "Ipossible to retrieve data from a non-existing list");
        return kFailed;
    }
    if (items == nullptr) {
        AGENT_TRACE(ERROR, "Invalid parameter");
        return kFailed;
    }
    const auto put = [=](int at, const ResourcePath& path) {
        if (at < capacity) items[at].object = path.object;
    };
    return std::min(capacity, for_each_path(module, put));
}

bool brant_lwm2m_monitor_has_room(int object) {
    return !is_watched(object) || brant_lwm2m_news_have_room(kAgentBrn);
}

int brant_lwm2m_monitor_notify(const ResourcePath* path) {
    if (path == nullptr) return kFailed;
    if (!is_watched(path->object)) {
        AGENT_TRACE(DEBUG, "Monitoring not active/client is not BRN");
        return kNotMonitored;
    }
    AGENT_TRACE(LOG, "Monitoring active on %d/%d/%d/%d", path->object, path->instance,
                path->resource, path->resource_instance);
    if (!brant_lwm2m_primitive_queue_ready(kAgentBrn)) {
        AGENT_TRACE(ERROR, "Unable to send primitive for monitoring");
        return kFailed;
    }
    const int result = send_news(kAgentBrn, kMonitorInd, *path);
    if (result == 0) return 0;
    AGENT_TRACE(ERROR, result == kOutOfMemory
                           ? "Monitoring not possible: heap memory too short"
                           : "Monitoring not possible: primitive sending failed!");
    return kFailed;
}

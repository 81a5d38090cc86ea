/*
 * Keeps the table of data-call handles, the lock that guards it and the memory behind it. Clients
 * reach a handle by its value until its release begins, but it stays in its slot until free_handle
 * clears that. Links and their users are found through the same table, so a link counts only while
 * a handle there points to it.
 */
#include "dataservices/netmgr/calls/state.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"

std::array<netmgr_hndl*, kNetmgrHandles> netmgr_store_table;

unsigned netmgr_link_refs(int link, netmgr::Family family) {
    return std::ranges::distance(netmgr::users(link, family));
}

int netmgr_nipd_is_match_link_up(const netmgr_hndl* handle) {
    return std::ranges::any_of(netmgr::links(), [=](const netmgr_link_info* link) {
        // A call that is going down does not count. Only the APN named in the start is compared,
        // not that of a profile, so two empty names match.
        return link->owner != handle && link->calls[netmgr::kNonIp].is_settled() &&
               std::strcmp(link->owner->start.apn, handle->start.apn) == 0;
    });
}

namespace netmgr {
namespace {

StaticMutex service_lock;

}  // namespace

bool initialised;

void lock() {
    MSG(kMsgLow, "LOCK MUTEX %p", &service_lock);
    service_lock.lock();
}

void unlock() {
    MSG(kMsgLow, "UNLOCK MUTEX %p", &service_lock);
    service_lock.unlock();
}

void* allocate(std::size_t size) {
    void* block = heap::malloc(size);
    MSG(kMsgLow, "Allocated memory at location[%p] of size[%d]", block, size);
    return block;
}

void release(void* block) {
    if (block == nullptr) return MSG(kMsgError, "Attempt to free NULL pointer");
    MSG(kMsgLow, "Freeing memory at location[%p]", block);
    heap::free(block);
}

netmgr_hndl* find_handle(dss_handle value) {
    for (netmgr_hndl* handle : netmgr_store_table) {
        if (handle != nullptr && handle->value == value && !handle->release_pending) return handle;
    }
    return nullptr;
}

// The handle must still be in the table, as its slot is written without a test. The client's
// record goes with it.
void free_handle(netmgr_hndl* handle) {
    *std::ranges::find(netmgr_store_table, handle) = nullptr;
    handle->start = {};  // it holds the password
    release(handle->client);
    release(handle);
}

bool is_attached(const netmgr_hndl& handle) {
    if (handle.link != nullptr) return true;
    MSG(kMsgError, "Net manager handle[%p] attached to invalid link id[%d]", &handle, kNoLink);
    return false;
}

bool is_connected(const netmgr_hndl& handle) {
    if (!is_attached(handle)) return false;
    const netmgr_link_info& link = *handle.link;
    // One family is enough: a dual-stack call with IPv4 up and IPv6 still starting is connected.
    if (std::ranges::any_of(kFamilies, [&](Family each) { return link.is_up(each); })) return true;
    MSG(kMsgError, "Net manager data call is not connected for link id[%d]", link.id);
    return false;
}

}  // namespace netmgr

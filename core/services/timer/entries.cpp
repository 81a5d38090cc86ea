/*
 * Hands out timer entries from a fixed array and takes them back, with the free ones chained
 * through `next` as a stack. Taking one fills it from the client's record and writes a handle
 * there, index plus 1, by which the entry is found again. The magic value tells used entries from
 * free ones. The chain and the count have no lock of their own and rely on the caller's mutex.
 */
#include "core/services/timer/entries.h"

#include "core/debugtools/err.h"

namespace {

constexpr std::uint32_t kInUse = 0x0CACACAC;
constexpr std::uint32_t kFree = 0x0BABABAB;

timer_entry entries[kTimerEntries];
timer_entry* first_free;
std::uint32_t free_count;
bool initialised;

void initialise() {
    // Each entry is put in front of the one before, so the last of the array is handed out first:
    // index 63, handle 64.
    for (timer_entry& entry : entries) {
        entry.magic = kFree;
        entry.next = first_free;
        first_free = &entry;
    }
    free_count = kTimerEntries;
    initialised = true;
}

}  // namespace

timer_entry& entry_take(timer_type& client, timer_place* place) {
    if (!initialised) initialise();
    if (first_free == nullptr) ERR_FATAL("timer.c", __LINE__, &client, 0, 0);
    timer_entry& entry = *first_free;
    // Has to be read before the entry is cleared below, or the rest of the chain is lost.
    first_free = entry.next;
    --free_count;
    entry = {};
    entry.magic = kInUse;
    entry.client = &client;
    entry.group = client.group;
    entry.notify = client.notify;
    entry.slave_idx = client.slave_idx;
    entry.use_slave = client.use_slave;
    entry.notified_process =
        client.origin == kTimerOriginModule ? client.process_id : kTimerImageProcess;
    entry.place = place;
    if (place != nullptr) place->armed = true;
    // Starting at 1 keeps a zeroed record, with handle 0, from naming the first entry.
    client.handle = static_cast<std::int32_t>(&entry - entries) + 1;
    return entry;
}

void entry_give(timer_entry& entry) {
    // Pushing an entry that is already free would put it in the chain twice and later serve two
    // clients.
    if (entry.magic != kInUse) ERR_FATAL("timer.c", __LINE__, &entry, entry.magic, 0);
    entry.client->handle = kTimerNoHandle;
    if (entry.place != nullptr) entry.place->armed = false;
    entry.magic = kFree;
    entry.next = first_free;
    first_free = &entry;
    ++free_count;
}

timer_entry* entry_of(const timer_type& client) {
    // The handle of a record that was never defined can be anything.
    timer_entry* entry = entry_at(static_cast<std::uint32_t>(client.handle) - 1);
    // A handle in range can still belong to another client, so the entry must point back to this
    // very record.
    return entry != nullptr && entry->client == &client ? entry : nullptr;
}

// The array is set up by the first `entry_take`; until then the count is still 0.
std::uint32_t entries_free() { return initialised ? free_count : kTimerEntries; }

timer_entry* entry_at(std::uint32_t index) {
    if (index >= kTimerEntries || entries[index].magic != kInUse) return nullptr;
    return &entries[index];
}

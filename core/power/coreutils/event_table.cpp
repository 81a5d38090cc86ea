/*
 * Keeps one linked list of callbacks for each pair of identifier and class, with the list heads in
 * the same heap block as the table and the entries in a pool. Registering puts an entry at the
 * head, which makes the newest the first to be called. Notifying copies a list under the mutex and
 * then calls from the copy with the mutex released, checking before each call that the entry is
 * still registered.
 */
#include "core/power/coreutils/event_table.h"

#include <vector>

#include "core/kernel/mutexes.h"
#include "core/memory/heap.h"
#include "core/power/coreutils/core_pool.h"

namespace {

struct Entry {
    core_event_callback callback;
    void* context;
    Entry* next;

    // Two entries are the same when callback and context agree; the link plays no part, so a
    // search key may carry any.
    bool is(const Entry& other) const {
        return callback == other.callback && context == other.context;
    }
};

constexpr std::uint32_t kEntries = 16;  // in each block of the pool

}  // namespace

struct core_event_table {
    std::uint32_t identifiers;
    core_pool entries;
    kron_mutex_t mutex;
    Entry** lists;  // one for each identifier and class, behind the record
};

namespace {

Entry** list_of(core_event_table* table, std::uint32_t identifier, std::uint32_t priority_class) {
    if (table == nullptr || identifier >= table->identifiers ||
        priority_class >= kCoreEventClasses) {
        return nullptr;
    }
    // The classes of one identifier lie side by side: identifier 1, class 2 is list 1 * 3 + 2 = 5.
    return &table->lists[identifier * kCoreEventClasses + priority_class];
}

// The link to that entry, or the null at the end.
Entry** find(Entry** link, const Entry& wanted) {
    while (*link != nullptr && !(*link)->is(wanted)) link = &(*link)->next;
    // Returning the link rather than the entry lets the caller unlink the head and a later entry
    // in the same way.
    return link;
}

std::uint32_t notify_class(core_event_table* table, std::uint32_t identifier,
                           std::uint32_t priority_class, void* argument) {
    Entry** list = list_of(table, identifier, priority_class);
    if (list == nullptr) return 0;
    // Copies, because a callback may deregister entries, and the pool then overwrites the start of
    // a freed one with its own link.
    std::vector<Entry, heap::Allocator<Entry>> entries;
    {
        Lock lock(table->mutex);
        for (const Entry* entry = *list; entry != nullptr; entry = entry->next) {
            entries.push_back(*entry);
        }
    }
    std::uint32_t called = 0;
    for (const Entry& entry : entries) {
        bool registered;  // an earlier callback may have removed it
        {
            Lock lock(table->mutex);
            // Searched by value, as the original entry may be gone; one that was removed and
            // registered again still counts as present.
            registered = *find(list, entry) != nullptr;
        }
        if (!registered) continue;
        entry.callback(identifier, argument, entry.context);
        ++called;
    }
    return called;
}

}  // namespace

core_event_table* core_event_create(std::uint32_t identifier_count) {
    constexpr std::uint32_t kMost = 0xFFFF;
    if (identifier_count == 0 || identifier_count > kMost) return nullptr;
    // The largest table has 65535 * 3 list heads, so the product stays far inside 32 bits.
    const std::size_t size =
        sizeof(core_event_table) + identifier_count * kCoreEventClasses * sizeof(Entry*);
    // Zeroed memory makes each list start out empty.
    auto* table = static_cast<core_event_table*>(heap::calloc(1, size));
    if (table == nullptr) return nullptr;
    table->identifiers = identifier_count;
    table->lists = reinterpret_cast<Entry**>(table + 1);
    core_pool_init(&table->entries, {sizeof(Entry), kEntries, kEntries});
    kron_pimutex_init(&table->mutex);
    return table;
}

int core_event_register(core_event_table* table, std::uint32_t identifier,
                        core_event_callback callback, std::uint32_t priority_class, void* context) {
    Entry** list = list_of(table, identifier, priority_class);
    if (list == nullptr || callback == nullptr) return 0;
    Lock lock(table->mutex);
    // Serves as the search key and then as the finished entry; its link is read under the mutex,
    // so the head cannot change before the entry is put there.
    const Entry wanted{callback, context, *list};
    if (*find(list, wanted) != nullptr) return 0;
    auto* entry = static_cast<Entry*>(core_pool_alloc(&table->entries));
    if (entry == nullptr) return 0;
    *entry = wanted;
    *list = entry;
    return 1;
}

int core_event_deregister(core_event_table* table, std::uint32_t identifier,
                          core_event_callback callback, std::uint32_t priority_class,
                          void* context) {
    Entry** list = list_of(table, identifier, priority_class);
    if (list == nullptr) return 0;
    Lock lock(table->mutex);
    Entry** link = find(list, {callback, context, nullptr});
    Entry* entry = *link;
    if (entry == nullptr) return 0;
    *link = entry->next;
    core_pool_free(&table->entries, entry);
    return 1;
}

std::uint32_t core_event_notify(core_event_table* table, std::uint32_t identifier, void* argument) {
    std::uint32_t called = 0;
    // Each class is copied only when its turn comes. A callback of class 0 can thus add one to
    // class 1 that this same call reaches, while one added to its own class waits for the next
    // notification.
    for (std::uint32_t i = 0; i < kCoreEventClasses; ++i) {
        called += notify_class(table, identifier, i, argument);
    }
    return called;
}

/*
 * Keeps a table of 64 object references under small ids, shared by all users and guarded by one
 * mutex. Opening retains an object into a free slot, recovering gives the caller a further
 * reference, and closing or taking removes the entry's own. Objects are retained and released only
 * after the mutex is free, as both invoke them. The table exists from the first init to the last
 * matching deinit, and without it lookups find nothing.
 */
#include "core/securemsm/objects/objects.h"

#include <algorithm>
#include <array>

#include "core/kernel/dxi/places.h"
#include "core/kernel/static_mutex.h"
#include "core/memory/owned.h"

namespace {

// Only in_use tells a free entry, because owner 0 is a real owner.
struct drv_obj_entry {
    trix_object object{};
    bool in_use = false;
    std::uint32_t owner = 0;
};
using Table = std::array<drv_obj_entry, kDrvObjSlots>;

// The keymaster has 14 operations for all modules: one that forgets its own must leave some.
constexpr dxi::Places kOfModules{.most = 12, .of_all = 48, .for_newcomers = 8};

constinit StaticMutex g_mutex;
Table* g_table;
std::uint32_t g_users;

drv_obj_entry* find(std::int32_t id) {
    // Unsigned, so ids below the first become huge and one comparison covers both ends: 99 gives
    // 0xFFFFFFFF, 164 gives 64.
    const std::uint32_t index = static_cast<std::uint32_t>(id) - kDrvObjFirstId;
    if (g_table == nullptr || index >= kDrvObjSlots) return nullptr;
    return (*g_table)[index].in_use ? &(*g_table)[index] : nullptr;
}

drv_obj_entry* free_entry(std::uint32_t owner) {
    // The owner's share is checked first, so a module can be refused while slots are free.
    if (g_table == nullptr || !kOfModules.has_room_for(owner, *g_table, &drv_obj_entry::owner)) {
        return nullptr;
    }
    const auto found = std::ranges::find(*g_table, false, &drv_obj_entry::in_use);
    return found != g_table->end() ? &*found : nullptr;
}

// Nobody runs between the two steps, who could close the entry and so end the object.
void unlock_and_retain(trix_object object) {
    const kernel::InterruptLock masked;
    g_mutex.unlock();
    trix_retain(object);
}

// The entry's reference passes to the result without a retain, and the entry becomes free.
trix::Ref remove(drv_obj_entry& entry) { return trix::Ref(std::exchange(entry, {}).object); }

}  // namespace

int drv_obj_table_init() {
    const Lock lock(g_mutex);
    if (g_table == nullptr) g_table = heap::make<Table>().release();
    // A failed init is not counted, so it needs no deinit.
    if (g_table == nullptr) return kTrixNoMemory;
    ++g_users;
    return kTrixOk;
}

void drv_obj_table_deinit() {
    // Outside the block, so that the entries are released and the memory freed without the mutex.
    heap::Owner<Table> table;
    {
        const Lock lock(g_mutex);
        // Does nothing without a user, or while others remain.
        if (g_users == 0 || --g_users != 0) return;
        table.reset(std::exchange(g_table, nullptr));
    }
    // Nobody can find these entries any more, since g_table is null by now.
    for (drv_obj_entry& entry : *table) remove(entry);
}

int drv_obj_open(trix_invoke_fn invoke, void* context, std::uint32_t owner, std::int32_t* id) {
    g_mutex.lock();
    drv_obj_entry* entry = free_entry(owner);
    if (entry == nullptr) {
        g_mutex.unlock();
        return kTrixNoSlots;
    }
    *entry = {{invoke, context}, true, owner};
    *id = kDrvObjFirstId + (entry - g_table->data());
    // The object is passed by value, so the entry is not read after the unlock.
    unlock_and_retain(entry->object);
    return kTrixOk;
}

int drv_obj_recover(std::int32_t id, trix_object* object) {
    std::uint32_t owner;
    return drv_obj_recover_owned(id, object, &owner);
}

int drv_obj_recover_owned(std::int32_t id, trix_object* object, std::uint32_t* owner) {
    g_mutex.lock();
    const drv_obj_entry* entry = find(id);
    if (entry == nullptr) {
        g_mutex.unlock();
        return kTrixBadObject;
    }
    *object = entry->object;
    *owner = entry->owner;
    unlock_and_retain(*object);
    return kTrixOk;
}

trix::Ref drv_obj_of(std::uint32_t owner, std::int32_t id) {
    trix_object object;
    std::uint32_t its_owner;
    if (drv_obj_recover_owned(id, &object, &its_owner) != kTrixOk) return {};
    // Takes over the reference just obtained, so that it is released when the owner is another.
    trix::Ref held(object);
    return its_owner == owner ? std::move(held) : trix::Ref();
}

int drv_obj_close(std::int32_t id, std::uint32_t owner) {
    // Declared before the lock because destruction runs in reverse order.
    trix::Ref removed;  // released when the lock is free again
    const Lock lock(g_mutex);
    drv_obj_entry* entry = find(id);
    if (entry == nullptr || entry->owner != owner) return kTrixError;
    removed = remove(*entry);
    return kTrixOk;
}

trix::Ref drv_obj_take(std::uint32_t owner) {
    const Lock lock(g_mutex);
    if (g_table == nullptr) return {};
    for (drv_obj_entry& entry : *g_table) {
        // Without in_use, owner 0 would match every free entry.
        if (entry.in_use && entry.owner == owner) return remove(entry);
    }
    return {};
}

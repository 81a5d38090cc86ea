/*
 * Keeps the state that outlives a single request in two fixed tables of 16 slots, one for open
 * operations and one for use records, plus one buffer. Both tables own their records through raw
 * pointers. A record enters under a random handle once a free slot is found, and clearing the slot
 * frees it. Operations are looked up by handle, use records by scanning for their key id. The
 * buffer is only remembered here, until it is handed back once.
 */
#include "keymaster/handles/handles.h"

#include <utility>

#include "keymaster/services/services.h"
#include "platform/secure/tabase/device.h"

using namespace km;

namespace {

constexpr std::size_t kSlots = 16;
constexpr std::size_t kSlotsForModules = 14;

// Owns its records, each under a random handle. It has no destructor, since nothing may run when
// the application is mapped or unmapped.
template <typename T>
struct Table {
    struct Slot {
        std::uint64_t handle;  // 0: free
        T* record;

        // The slot is zeroed before the record is destroyed, so it already counts as free by then.
        // On a free slot this does nothing, which lets the callers clear slots without looking.
        void clear() { Ptr<T> freed(std::exchange(*this, {}).record); }
    };

    Slot* find(std::uint64_t handle) {
        // Searching for 0 gives the first free slot, which is how add() finds room.
        Slot* slot = std::ranges::find(slots, handle, &Slot::handle);
        return slot != std::end(slots) ? slot : nullptr;
    }

    std::uint64_t add(Ptr<T>& record) {
        Slot* slot = find(0);
        if (slot == nullptr) {
            KM_LOG("free handle not found");
            return 0;
        }
        const std::uint64_t handle = random_id();
        // A 0 from random_id() must not be stored, because the slot would look free while it owned
        // a record. The record is released only after this check, so on failure the caller still
        // owns it.
        if (handle == 0) {
            KM_FAILURE(kPlatformFailure);
            return 0;
        }
        *slot = {handle, record.release()};
        return handle;
    }

    Slot slots[kSlots];
};

constinit Table<KeyContext> g_operations{};
constinit Table<UseRecord> g_uses{};
constinit MutableBytes g_shared_buffer;

bool limits_nothing(const UseRecord& record, std::uint64_t now_ms) {
    // With last_use_ms 1000 and interval_ms 500, an uncounted record can go from 1500 on. A
    // counted one is kept however old it is.
    return record.uses == 0 && now_ms >= record.last_use_ms + record.interval_ms;
}

void log_buffer_failure(MutableBytes buffer, const char* message) {
    KM_LOG("addr: %lu", reinterpret_cast<unsigned long>(buffer.data()));
    KM_LOG("len: %u", buffer.size());
    KM_LOG("%s", message);
}

}  // namespace

UseRecord* km::find_use_record(std::uint64_t key_id) {
    for (const auto& slot : g_uses.slots) {
        if (slot.record != nullptr && slot.record->key_id == key_id) return slot.record;
    }
    return nullptr;
}

int km::add_use_record(const UseRecord& record, std::uint64_t now_ms) {
    for (auto& slot : g_uses.slots) {
        // This may free a record that find_use_record() returned earlier, so such a pointer must
        // not be used after this call.
        if (slot.record != nullptr && limits_nothing(*slot.record, now_ms)) slot.clear();
    }
    Ptr<UseRecord> copy = make<UseRecord>();
    if (!copy) return kNoMemory;
    *copy = record;
    return g_uses.add(copy) != 0 ? kOk : kTooManyOperations;
}

void km::keep_shared_buffer(MutableBytes buffer) { g_shared_buffer = buffer; }

void km::return_shared_buffer() {
    // Emptying the global first makes a second call do nothing.
    const MutableBytes buffer = std::exchange(g_shared_buffer, {});
    if (buffer.empty()) return;
    if (vault_prepare_shared_buf_for_nosecure_read(buffer.data(), buffer.size()) != 0) {
        log_buffer_failure(buffer, "Error preparing buffer for NS read");
    }
    // Deregistering is tried even when the preparation failed; both failures are only logged.
    if (vault_deregister_shared_buffer(buffer.data()) != 0) {
        log_buffer_failure(buffer, "Error deregistering buffer");
    }
}

std::uint64_t km_add_handle(Ptr<KeyContext>& context) {
    const auto is_of_module = [](const auto& slot) {
        return slot.record != nullptr && !slot.record->is_of_firmware();
    };
    // Firmware contexts skip this test. With 14 module operations open, a fifteenth is refused
    // although two slots are free, and those stay for the firmware.
    if (!context->is_of_firmware() &&
        std::ranges::count_if(g_operations.slots, is_of_module) >= int{kSlotsForModules}) {
        KM_LOG("no handle is left for a customer module");
        return 0;
    }
    // add() empties the pointer when it succeeds, so the reference is taken beforehand to write
    // the handle into the context. On failure the context gets handle 0.
    KeyContext& added = *context;
    return added.handle = g_operations.add(context);
}

KeyContext* km_handle_find(std::uint64_t handle) {
    const auto* slot = g_operations.find(handle);
    return slot != nullptr ? slot->record : nullptr;
}

void km_handle_release(std::uint64_t handle) {
    if (auto* slot = g_operations.find(handle)) slot->clear();
}

void km_handle_tables_free() {
    for (auto& slot : g_operations.slots) slot.clear();
    for (auto& slot : g_uses.slots) slot.clear();
}

// What the named registries of this folder share.
#pragma once

#include <cstring>
#include <new>

#include "core/kernel/mutexes.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

// The lock of a registry that may be used before anybody has initialised it.
class RegistryLock {
  public:
    kron_mutex_t& get() {
        const kernel::InterruptLock once;
        if (!ready_) kron_pimutex_init(&mutex_);
        ready_ = true;
        return mutex_;
    }

  private:
    kron_mutex_t mutex_{};
    bool ready_ = false;
};

// A record that starts with a copy of its name, in one block of the default heap. Null when memory
// runs out.
template <typename Record>
Record* make_named(const char* name) {
    const std::size_t length = std::strlen(name) + 1;
    auto* block = static_cast<char*>(heap::malloc(sizeof(Record) + length));
    if (block == nullptr) return nullptr;
    auto* record = new (block) Record{};
    record->name = static_cast<char*>(std::memcpy(block + sizeof(Record), name, length));
    return record;
}

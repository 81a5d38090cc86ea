// The kernel's side of its objects. A control block in the caller's memory only names a record, by
// number and generation, so a block that was overwritten or deleted finds nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>

#include "platform/kernel/kernel.h"
#include "platform/kernel/thread_list.h"

namespace kernel {

enum class Kind : std::uint32_t {
    kThread = 0x54485245,
    kFlags = 0x464C4147,
    kMutex = 0x4D555458,
    kSemaphore = 0x53454D41,
    kQueue = 0x51554555,
    kTimer = 0x54494D45,
    kBytePool = 0x42595445,
    kBlockPool = 0x424C4F43,
};

struct Record {
    Record() = default;
    Record(const Record&) = delete;
    Record& operator=(const Record&) = delete;
    virtual ~Record() = default;

    // Whether taking the block for a new object would break something that still runs.
    virtual bool in_use() const { return !waiters.empty(); }
    // After a waiter has left, or has become more or less urgent.
    virtual void waiters_changed() {}

    Kind kind{};
    std::uint32_t number = 0;
    std::uint32_t generation = 0;
    void* block = nullptr;
    const char* name = nullptr;
    ThreadList waiters;
};

namespace records {

// Checks and zeroes the block, then names the new record in it.
Status enter(std::unique_ptr<Record> record, Kind kind, const char* name, void* block,
             std::size_t given_size, std::size_t size);
void remove(Record& record);

// The first words of every control block.
struct Mark {
    Kind kind;
    std::uint32_t number;
    std::uint32_t generation;
};

extern Record* const* by_number;
extern std::uint32_t count;

// Null when there is no such record of that kind.
inline Record* at(std::uint32_t number, Kind kind) {
    Record* record = number < count ? by_number[number] : nullptr;
    return record != nullptr && record->kind == kind ? record : nullptr;
}

inline Record* find(const void* block, Kind kind) {
    if (block == nullptr) return nullptr;
    Mark mark;
    std::memcpy(&mark, block, sizeof mark);
    Record* record = mark.kind == kind ? at(mark.number, kind) : nullptr;
    const bool same =
        record != nullptr && record->generation == mark.generation && record->block == block;
    return same ? record : nullptr;
}

}  // namespace records

template <class R>
R* find(const void* block) {
    return static_cast<R*>(records::find(block, R::kKind));
}

template <class Block, class R>
Status enter(Block* block, std::unique_ptr<R> record, const char* name, std::size_t given_size) {
    return records::enter(std::move(record), R::kKind, name, block, given_size, sizeof(Block));
}

// Why `find` found nothing.
inline Status not_found(const void* block) { return block == nullptr ? kNullArgument : kBadObject; }

}  // namespace kernel

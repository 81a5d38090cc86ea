/*
 * Keeps the kernel's objects in numbered slots and writes the number, with a generation, into the
 * caller's control block, so that a lookup goes by number instead of by pointer. `enter` first
 * clears out a record that still claims the block, then takes a number and publishes the new
 * record under it. `remove` undoes this and hands the number back for reuse.
 */
#include "platform/kernel/records.h"

#include <cstring>
#include <unordered_map>
#include <vector>

namespace kernel::records {
namespace {

// Never destroyed: objects outlive the statics of whoever made them.
struct Tables {
    std::vector<Record*> records;  // by number
    std::vector<std::uint32_t> generations;
    std::vector<std::uint32_t> free_numbers;
    std::unordered_map<const void*, Record*> by_block;
};
Tables& tables() {
    static Tables& all = *new Tables;
    return all;
}

std::uint32_t take_number() {
    Tables& all = tables();
    if (all.free_numbers.empty()) {
        all.records.push_back(nullptr);
        all.generations.push_back(0);
        // Growing may move the array, and the inline `at` reads it through this pointer, so both
        // are set again after each push.
        by_number = all.records.data();
        count = all.records.size();
        return count - 1;
    }
    const std::uint32_t number = all.free_numbers.back();
    all.free_numbers.pop_back();
    return number;
}

// Memory that was freed with a live object in it is used again: the old object goes, unless a
// thread would be lost with it.
bool make_room(const void* block) {
    const auto old = tables().by_block.find(block);
    if (old == tables().by_block.end()) return true;
    if (old->second->in_use()) return false;
    remove(*old->second);
    return true;
}

}  // namespace

Record* const* by_number;
std::uint32_t count;

Status enter(std::unique_ptr<Record> record, Kind kind, const char* name, void* block,
             std::size_t given_size, std::size_t size) {
    if (block == nullptr) return kNullArgument;
    if (given_size != size) return kBadSize;
    if (!make_room(block)) return kBadObject;

    record->kind = kind;
    record->number = take_number();
    // Number 3, freed at generation 1, comes back with generation 2: an old mark no longer matches
    // in `find`.
    record->generation = ++tables().generations[record->number];
    record->block = block;
    record->name = name != nullptr ? name : "";
    tables().by_block[block] = record.get();

    std::memset(block, 0, size);
    const Mark mark{kind, record->number, record->generation};
    std::memcpy(block, &mark, sizeof mark);
    tables().records[mark.number] = record.release();
    return kSuccess;
}

void remove(Record& record) {
    tables().by_block.erase(record.block);
    tables().records[record.number] = nullptr;
    tables().free_numbers.push_back(record.number);
    delete &record;
}

}  // namespace kernel::records

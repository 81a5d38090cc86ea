// What the application keeps between requests: open operations, and how often limited keys were
// used. The ids of keys that can be revoked are in key_ids.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "keymaster/context/context.h"

namespace km {

struct UseRecord {
    std::uint64_t key_id;
    std::uint64_t last_use_ms;  // of uptime
    std::uint64_t interval_ms;  // 0: none is asked for
    std::uint32_t uses;         // 0: they are not counted
};

UseRecord* find_use_record(std::uint64_t key_id);
// First drops the records that limit nothing any more.
[[nodiscard]] int add_use_record(const UseRecord& record, std::uint64_t now_ms);

// A buffer of the other world that stays registered until the application shuts down.
void keep_shared_buffer(MutableBytes buffer);
void return_shared_buffer();

}  // namespace km

// Takes the context over, unless the answer is 0: all 16 places are taken, or those 14 that
// customer modules get.
[[nodiscard]] std::uint64_t km_add_handle(km::Ptr<km::KeyContext>& context);
km::KeyContext* km_handle_find(std::uint64_t handle);
void km_handle_release(std::uint64_t handle);  // frees the context

void km_handle_tables_free();

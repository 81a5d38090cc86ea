// Work items handed to a deferred-service worker: posted from any thread, run one at a time in the
// order of posting.
#pragma once

#include <cstdint>

struct CoreObjectQueue;

// 0 on success; anything else is fatal. The item is a heap block and is freed afterwards.
using core_object_handler = int (*)(void* item);

inline constexpr std::uint32_t kCoreObjectWorkers = 10;

CoreObjectQueue* core_object_queue_create(core_object_handler handler);  // no memory: fatal

// 0, or -1 when there is no memory or the deferred service is not up; the item stays the caller's.
int core_object_queue_post(CoreObjectQueue* queue, void* item);

std::uint32_t core_object_queue_workers(const CoreObjectQueue* queue);

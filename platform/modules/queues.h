// Queues that the firmware makes for a module, so that it can answer.
#pragma once

#include <cstdint>

#include "platform/kernel/kernel.h"

namespace modules {

// The module can use the queue like one of its own, and it is deleted with the others when the
// module stops: whoever waits there then gets `kernel::kDeleted`. The name must live as long. `id`
// 0: a queue of the firmware.
kernel::Status create_queue(std::uint32_t id, kernel::Queue* queue, const char* name,
                            std::uint32_t message_words, void* area, std::uint32_t area_bytes);
// Also when the module has deleted it, or overwritten its block.
void delete_queue(std::uint32_t id, kernel::Queue* queue);

}  // namespace modules

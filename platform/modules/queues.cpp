/*
 * Puts a kernel queue made by the firmware among a running module's items, and takes it out again.
 * Creation asks the kernel first and enters the queue under its block's address only if the module
 * still runs. Deletion looks the entry up anew, as the module may have ended or deleted the queue
 * meanwhile.
 */
#include "platform/modules/queues.h"

#include <cstring>

#include "platform/modules/module.h"

namespace modules {

kernel::Status create_queue(std::uint32_t id, kernel::Queue* queue, const char* name,
                            std::uint32_t message_words, void* area, std::uint32_t area_bytes) {
    const kernel::Status status =
        kernel::queue_create(queue, name, message_words, area, area_bytes, sizeof *queue);
    if (status != kernel::kSuccess || id == 0) return status;
    Module* module = find_module(id);
    if (module == nullptr || module->state != Module::State::kRunning) {
        kernel::queue_delete(queue);
        return kernel::kDeleted;
    }
    auto item = std::make_unique<Item>();
    item->kind = Kind::kQueue;
    item->block = reinterpret_cast<std::uint32_t>(queue);
    item->given_name = name;
    item->size = message_words * sizeof(std::uint32_t);
    // The start of the block as the kernel left it, so that `delete_queue` can put it back.
    std::memcpy(item->mark.data(), queue, sizeof item->mark);
    module->items[item->block] = std::move(item);
    return kernel::kSuccess;
}

void delete_queue(std::uint32_t id, kernel::Queue* queue) {
    if (id == 0) {
        kernel::queue_delete(queue);
        return;
    }
    const auto block = reinterpret_cast<std::uint32_t>(queue);
    Module* module = find_module(id);
    // While a module ends, all its objects go together.
    while (module != nullptr && module->state == Module::State::kEnding &&
           module->items.contains(block)) {
        // The module is looked up again after each sleep, since the old pointer may not outlive
        // it.
        kernel::thread_sleep(1);
        module = find_module(id);
    }
    if (module == nullptr) return;
    const auto found = module->items.find(block);
    if (found == module->items.end()) return;
    std::memcpy(queue, found->second->mark.data(), sizeof found->second->mark);
    module->items.erase(found);
    kernel::queue_delete(queue);
}

}  // namespace modules

#include <algorithm>
#include <array>

#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/task.h"

namespace {

struct Entry {
    diag_idle_function function = nullptr;
    std::uint32_t argument = 0;
};

kron_mutex_t mutex;
std::array<Entry, 10> entries;
bool running = false;

}  // namespace

void diag::idle_init() { osal_init_mutex(&mutex); }

bool diag_idle_processing_register(diag_idle_function function, std::uint32_t argument) {
    if (function == nullptr) return false;
    {
        const Lock lock(mutex);
        auto place = std::ranges::find(entries, function, &Entry::function);
        if (place == entries.end()) {
            place = std::ranges::find(entries, nullptr, &Entry::function);
            if (place == entries.end()) return false;
            *place = {function, argument};
        }
    }
    diag_request_drain();
    return true;
}

bool diag_idle_processing_unregister(diag_idle_function function, std::uint32_t argument) {
    const Lock lock(mutex);
    for (Entry& entry : entries) {
        if (entry.function != function || entry.argument != argument) continue;
        entry = {};
        return true;
    }
    return false;
}

void diag_idle_processing_run() {
    if (running) return;
    running = true;
    for (const Entry& entry : entries) {
        const Lock lock(mutex);
        if (entry.function != nullptr) entry.function(entry.argument);
    }
    running = false;
}

#include "core/kernel/dxi/dxi.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/mutexes.h"
#include "platform/log/log.h"

namespace {

constexpr std::uint32_t kFirstId = 0x10000;
constexpr std::uint32_t kSlots = 1255;
constexpr std::int32_t kRefused = -1;
constexpr std::int32_t kNobody = 29;

// A slot is written once and never cleared, so `kron_dxi_dispatch` reads it without the mutex.
struct {
    kron_mutex_t mutex;
    kron_dxi_handler slots[kSlots];
    std::uint32_t failures;
} g;

bool is_block(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler) {
    return handler != nullptr && count <= kSlots && first >= kFirstId &&
           first <= kFirstId + kSlots - count;
}

// Slots in front of the first one that is taken stay written.
int claim(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler) {
    Lock lock(g.mutex);
    for (std::uint32_t slot = first - kFirstId; count > 0; ++slot, --count) {
        if (g.slots[slot] != nullptr) return kRefused;
        g.slots[slot] = handler;
    }
    return 0;
}

void kron_dxi_register_static(const kron_dxi_block* blocks) {
    for (std::uint32_t row = 0; blocks[row].ids.first != 0; ++row) {
        const kron_dxi_block& block = blocks[row];
        const int result = kron_dxi_register_quiet(block.ids.first, block.ids.count, block.handler);
        if (result != 0 && row < 32) g.failures |= std::uint32_t{1} << row;
    }
}

}  // namespace

void kron_dxi_init(const kron_dxi_block* blocks) {
    kron_pimutex_init(&g.mutex);
    std::fill(std::begin(g.slots), std::end(g.slots), nullptr);
    g.failures = 0;
    kron_dxi_register_static(blocks);
    // Modules have their callbacks wrapped by the services that take them: it has no requests.
    kron_dxi_register_quiet(dxi::kModuleCallbackIds.first, dxi::kModuleCallbackIds.count,
                            dxi::handler<dxi::always<kRefused>>);
}

std::uint32_t kron_dxi_failures() { return g.failures; }

int kron_dxi_register(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler) {
    if (!is_block(first, count, handler)) return kRefused;
    const int result = claim(first, count, handler);
    log_line("DXI registered \nStart ID - %u \nEnd ID - %u ", first, first + count);
    return result;
}

int kron_dxi_register_quiet(std::uint32_t first, std::uint32_t count, kron_dxi_handler handler) {
    return is_block(first, count, handler) ? claim(first, count, handler) : kRefused;
}

std::int32_t kron_dxi_dispatch(std::uint32_t index, std::uint32_t p0, std::uint32_t p1,
                               std::uint32_t p2) {
    if (index >= kSlots) return kRefused;
    const kron_dxi_handler handler = g.slots[index];
    if (handler == nullptr) return kNobody;
    if (p2 == 0) return kRefused;

    std::uint32_t w[10] = {};
    if (p2 != kDxiNoWords) {
        if (!dxi_module_may_use(p2, sizeof w, false)) return kRefused;
        std::memcpy(w, reinterpret_cast<const void*>(p2), sizeof w);
    }
    return handler(index + kFirstId, p0, p1, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7], w[8],
                   w[9]);
}

// Which log codes the host wants.
#include <array>
#include <bitset>

#include "core/services/diag/log/log.h"
#include "core/services/diag/masks/mask_commands.h"
#include "core/services/diag/signals/diag_signals.h"

namespace {

constexpr std::size_t kItems = 4000;
std::array<std::bitset<kItems>, 16> wanted;  // by equipment

constexpr unsigned equipment(std::uint16_t code) { return code >> 12; }
constexpr unsigned item(std::uint16_t code) { return code & 0xFFF; }

mask_range range(std::size_t index) {
    const auto first = static_cast<std::uint16_t>(index << 12);
    return {first, static_cast<std::uint16_t>(first + kItems - 1)};
}
bool get_built(std::uint16_t code, std::uint32_t* mask) {
    *mask = item(code) < kItems;
    return item(code) < kItems;
}
bool get(std::uint16_t code, std::uint32_t* mask) {
    const bool known = get_built(code, mask);
    if (known) *mask = wanted[equipment(code)][item(code)];
    return known;
}
bool set(std::uint16_t code, std::uint32_t mask) {
    if (item(code) >= kItems) return false;
    wanted[equipment(code)][item(code)] = mask != 0;
    return true;
}
void set_all(std::uint32_t mask) {
    for (auto& items : wanted) mask != 0 ? items.set() : items.reset();
}
void changed() { diag_masks_changed(kDiagLogMasks); }

constexpr mask_set kMasks{
    .range_count = 16,
    .range = range,
    .get = get,
    .get_built = get_built,
    .set = set,
    .set_all = set_all,
    .changed = changed,
};

}  // namespace

const mask_set& log_mask_set() { return kMasks; }

std::uint8_t log_status(std::uint16_t code) {
    std::uint32_t mask;
    return get(code, &mask) && mask != 0;
}

void* log_mask_command(const void* request, std::uint16_t length) {
    return mask_command(kMasks, request, length, 0);
}
void* log_stream_mask_command(const void* request, std::uint16_t length) {
    return mask_stream_command(kMasks, request, length);
}

#include "core/services/diag/msg_service/masks.h"

#include <algorithm>
#include <array>

#include "core/services/diag/signals/diag_signals.h"

namespace msg_masks {
namespace {

constexpr std::array<mask_range, kRanges> kBuilt = {{
    {0, 129},       {500, 506},     {1000, 1007},   {2000, 2008},   {3000, 3014},
    {4000, 4010},   {4500, 4584},   {4600, 4616},   {5000, 5036},   {5500, 5517},
    {6000, 6081},   {6500, 6521},   {7000, 7003},   {7100, 7111},   {7200, 7201},
    {8000, 8000},   {8500, 8531},   {9000, 9008},   {9400, 9424},   {9500, 9521},
    {10200, 10210}, {10251, 10255}, {10300, 10300}, {10350, 10377}, {10400, 10415},
}};
constexpr std::uint32_t kBuiltLevels = 0x1F;
constexpr std::uint32_t kIdsInRange = 200;

std::array<mask_range, kRanges> ranges = kBuilt;
std::array<std::array<std::uint32_t, kIdsInRange>, kRanges> masks;
bool some_wanted = false;

// The place of the last range that begins at or before the id; the first one begins at 0.
std::size_t place_of(std::uint16_t id) {
    static std::size_t latest = 0;
    const std::size_t guess = latest;
    if (ranges[guess].first <= id && id <= ranges[guess].last) return guess;
    const auto next = std::ranges::upper_bound(ranges, id, {}, &mask_range::first);
    return latest = next - ranges.begin() - 1;
}

std::uint32_t last_possible(std::size_t place) {
    const std::uint32_t own = ranges[place].first + kIdsInRange - 1;
    return place + 1 == kRanges ? own : std::min<std::uint32_t>(own, ranges[place + 1].first - 1);
}

}  // namespace

mask_range range(std::size_t index) { return ranges[index]; }

bool get(std::uint16_t id, std::uint32_t* mask) {
    const std::size_t place = place_of(id);
    const bool known = id <= ranges[place].last;
    *mask = known ? masks[place][id - ranges[place].first] : 0;
    return known;
}

bool get_built(std::uint16_t id, std::uint32_t* mask) {
    const bool known = id <= kBuilt[place_of(id)].last;
    *mask = known ? kBuiltLevels : 0;
    return known;
}

bool is_wanted(std::uint16_t id, std::uint32_t level) {
    std::uint32_t mask;
    return some_wanted && get(id, &mask) && (mask & level) != 0;
}

bool set(std::uint16_t id, std::uint32_t mask) {
    const std::size_t place = place_of(id);
    if (id > last_possible(place)) return false;
    ranges[place].last = std::max(ranges[place].last, id);
    masks[place][id - ranges[place].first] = mask;
    return true;
}

void set_all(std::uint32_t mask) {
    for (auto& of_range : masks) of_range.fill(mask);
}

void changed() {
    some_wanted = std::ranges::any_of(masks, [](const auto& of_range) {
        return std::ranges::any_of(of_range, [](std::uint32_t mask) { return mask != 0; });
    });
    diag_masks_changed(kDiagMsgMasks);
}

}  // namespace msg_masks

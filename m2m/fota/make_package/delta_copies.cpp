#include "m2m/fota/make_package/delta_copies.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

#include "platform/bytes/bytes.h"

namespace fota::delta {
namespace {

constexpr std::uint32_t kRunSize = 12;

// Where each run of the old image stands first. Of a large image only every few are kept: a hit
// is extended backwards too.
class RunTable {
  public:
    explicit RunTable(std::string_view image)
        : places_(std::bit_ceil(std::clamp(2 * image.size(), 256u, kMostPlaces)), kNowhere) {
        const std::size_t stride = 1 + image.size() / (kMostPlaces / 2);
        for (std::size_t at = 0; at + kRunSize <= image.size(); at += stride) {
            std::uint32_t& place = places_[slot(&image[at])];
            place = std::min(place, at);
        }
    }
    std::uint32_t find(const char* run) const { return places_[slot(run)]; }  // a guess

  private:
    static constexpr std::uint32_t kMostPlaces = 1 << 22, kNowhere = UINT32_MAX;

    std::size_t slot(const char* run) const {
        std::uint32_t words[kRunSize / 4], hash = 0;
        std::memcpy(words, run, kRunSize);
        for (const std::uint32_t word : words) hash = std::rotl((hash ^ word) * 0x9E3779B1, 15);
        return hash & (places_.size() - 1);
    }

    std::vector<std::uint32_t> places_;
};

// As far as the equal bytes outweigh the others.
std::uint32_t likeness(std::string_view a, std::string_view b) {
    constexpr int kPenalty = 2, kPatience = 48;
    std::uint32_t best = 0;
    int debt = 0;
    for (std::uint32_t i = 0; i < std::min(a.size(), b.size()) && debt < kPatience; ++i) {
        debt = a[i] == b[i] ? std::max(debt - 1, 0) : debt + kPenalty;
        if (debt == 0) best = i + 1;
    }
    return best;
}

// An instruction with a displacement, or a pointer.
struct Reference {
    std::int64_t target, value;
};

std::int32_t signed_field(std::uint32_t word, int low, int bits) {
    return static_cast<std::int32_t>(word << (32 - low - bits)) >> (32 - bits);
}

std::uint32_t with_field(std::uint32_t word, int low, int bits, std::uint32_t value) {
    const std::uint32_t mask = ((1u << bits) - 1) << low;
    return (word & ~mask) | (value << low & mask);
}

bool is_arm_branch(std::uint32_t word) { return (word >> 25 & 7) == 5; }

std::optional<Reference> branch_at(FixupRegion::Kind kind, std::string_view before,
                                   std::uint32_t word, std::int64_t position) {
    const auto relative = [&](int ahead, std::int64_t value) {
        return Reference{position + ahead + value, value};
    };
    if (kind == FixupRegion::kX86) {
        const std::uint8_t last = before.empty() ? 0 : before.back();
        const bool is_conditional = last >> 4 == 8 && before.size() > 1 && before.end()[-2] == 0x0F;
        if (last == 0xE8 || last == 0xE9 || is_conditional) {
            return relative(0, static_cast<std::int32_t>(word));
        }
    } else if (kind == FixupRegion::kThumb) {
        if ((word >> 11 & 31) == 30 && (word >> 27 | 2) == 31) {
            return relative(4, signed_field(word, 0, 11) * 4096 + (word >> 16 & 2047) * 2ll);
        }
    } else if (is_arm_branch(word)) {
        return relative(8, signed_field(word, 0, 24) * 4 + (word >> 24 == 0xFB ? 2 : 0));
    } else if ((word & 0x0F5F0000) == 0x051F0000) {
        return relative(8, (word & 0xFFC) * (word >> 23 & 1 ? 1ll : -1ll));
    }
    return {};
}

std::uint32_t with_displacement(FixupRegion::Kind kind, std::uint32_t word, std::int32_t value) {
    if (kind == FixupRegion::kX86) return value;
    if (kind == FixupRegion::kThumb) {
        return with_field(with_field(word, 0, 11, value >> 12), 16, 11, value >> 1);
    }
    if (!is_arm_branch(word)) {
        return with_field(with_field(word, 23, 1, value >= 0), 2, 10, std::abs(value) >> 2);
    }
    return with_field(word >> 28 == 15 ? with_field(word, 24, 1, value >> 1) : word, 0, 24,
                      value >> 2);
}

std::uint32_t fixed(const FixupRegion& region, Copy copy, std::string_view before,
                    std::uint32_t word) {
    const bool is_pointer = region.kind == FixupRegion::kPointers;
    const auto reference = is_pointer
                               ? Reference{word, word}
                               : branch_at(region.kind, before, word, copy.from + before.size());
    if (!reference) return word;
    const std::uint32_t target = reference->target;
    if (!is_pointer && target >= copy.from && target < copy.from + copy.length) return word;
    const auto record = std::find_if(region.shifts.rbegin(), region.shifts.rend(),
                                     [&](const auto& each) { return each.start <= target; });
    if (record == region.shifts.rend() || target > record->end) return word;
    if (is_pointer) return target == record->end ? word : word - record->shift;
    return with_displacement(region.kind, word,
                             reference->value + record->shift - copy.to + copy.from);
}

}  // namespace

std::vector<Copy> find_copies(std::string_view old_image, std::string_view new_image) {
    const RunTable table(old_image);
    std::vector<Copy> copies;
    std::uint32_t covered = 0, moved = 0;
    for (std::uint32_t to = 0; to + kRunSize <= new_image.size(); ++to) {
        const auto is_hit = [&](std::uint32_t from) {
            return from < old_image.size() &&
                   old_image.substr(from, kRunSize) == new_image.substr(to, kRunSize);
        };
        std::uint32_t from = to - moved;  // mostly it goes on as before
        if (!is_hit(from) && !is_hit(from = table.find(&new_image[to]))) continue;
        while (to > covered && from > 0 && old_image[from - 1] == new_image[to - 1]) --from, --to;
        copies.push_back({from, to, likeness(old_image.substr(from), new_image.substr(to))});
        moved = to - from;
        covered = to + copies.back().length;
        to = covered - 1;
    }
    return copies;
}

std::string copied_bytes(std::string_view old_image, Copy copy,
                         const std::vector<FixupRegion>& regions) {
    std::string bytes(old_image.substr(copy.from, copy.length));
    const auto region =
        std::ranges::find_if(regions, [&](const auto& each) { return each.end > copy.from; });
    if (region == regions.end() || copy.from + copy.length + 3 < region->start) return bytes;
    const std::uint32_t step = region->kind == region->kX86   ? 1
                               : region->kind == region->kArm ? 4
                                                              : 2;
    for (std::uint32_t at = 0; at + 4 <= bytes.size(); ++at) {
        if ((copy.from + at) % step != 0) continue;
        const std::uint32_t word = ByteReader(&bytes[at], 4).le32();
        ByteWriter(&bytes[at], 4).le32(fixed(*region, copy, {bytes.data(), at}, word));
    }
    return bytes;
}

}  // namespace fota::delta

#include "m2m/fota/installer/fixup.h"

#include <algorithm>

#include "m2m/fota/installer/arena.h"
#include "platform/bytes/bytes.h"

// Displacements are signed, but all sums here are unsigned and wrap around.

namespace installer {
namespace {

using Region = Fixups::Region;
using Shift = Fixups::Shift;

enum Kind : std::uint8_t { kNone = 0, kThumb = 4, kArm = 5 };  // 1 to 3: pointers; 6 and up: x86
constexpr std::uint32_t kWordSize = 4;

bool load_table(Stream& in, std::span<Shift>* table) {
    const std::uint32_t count = in.le16();
    const std::uint32_t size = in.le32();
    in.le16();  // entries of the index, which a binary search can do without
    const std::uint32_t columns = count * sizeof(Shift);
    if (size < columns || size > in.left()) return fail(kBadFormat);
    if (!in.skip(size - columns) || !allocate(table, count)) return false;
    for (const auto column : {&Shift::shift, &Shift::start, &Shift::end}) {
        for (Shift& record : *table) record.*column = in.le32();
    }
    return ok() && (std::ranges::is_sorted(*table, {}, &Shift::start) || fail(kBadFormat));
}

std::uint32_t sign_extended(std::uint32_t value, unsigned bits) {
    const std::uint32_t sign = 1u << (bits - 1);
    return ((value & (2 * sign - 1)) ^ sign) - sign;
}

// One copied range. Each function answers the word as it should now be.
struct Filter {
    const Region& region;
    Bytes bytes;
    std::uint32_t start, moved;

    std::optional<std::uint32_t> redirected(std::uint32_t from, std::uint32_t displacement) const {
        const std::uint32_t target = from + displacement;
        if (target - start < bytes.size()) return {};  // it has moved with the branch
        const auto shift = region.shift_at(target, 1);
        if (!shift) return {};
        return displacement + *shift - moved;
    }

    std::uint32_t pointer(std::uint32_t word, std::uint32_t) const {
        return word - region.shift_at(word, 0).value_or(0);
    }

    std::uint32_t thumb(std::uint32_t word, std::uint32_t position) const {
        constexpr std::uint32_t kField = 0x7FF;
        if ((word & 0xE800F800) != 0xE800F000) return word;
        const std::uint32_t halves = (word & kField) << 11 | (word >> 16 & kField);
        const auto now = redirected(position + 4, sign_extended(halves << 1, 23));
        if (!now) return word;
        return (word & 0xF800F800) | (*now >> 12 & kField) | (*now >> 1 & kField) << 16;
    }

    std::uint32_t arm(std::uint32_t word, std::uint32_t position) const {
        if ((word & 0x0E000000) == 0x0A000000) return arm_branch(word, position);
        return (word & 0x0F5F0000) == 0x051F0000 ? arm_load(word, position) : word;
    }

    std::uint32_t arm_branch(std::uint32_t word, std::uint32_t position) const {
        constexpr std::uint32_t kField = 0xFFFFFF, kHalfBit = 1 << 24;
        const bool is_exchange = word >> 28 == 0xF;
        const std::uint32_t half = is_exchange && (word & kHalfBit) != 0 ? 2 : 0;
        const auto now = redirected(position + 8, sign_extended(word << 2, 26) + half);
        if (!now) return word;
        if (is_exchange) word = (word & ~kHalfBit) | ((*now & 2) != 0 ? kHalfBit : 0);
        return (word & ~kField) | (*now >> 2 & kField);
    }

    std::uint32_t arm_load(std::uint32_t word, std::uint32_t position) const {
        constexpr std::uint32_t kField = 0xFFC, kUpBit = 1 << 23;
        const std::uint32_t offset = word & kField;
        const auto now = redirected(position + 8, (word & kUpBit) != 0 ? offset : -offset);
        if (!now) return word;
        const bool is_up = static_cast<std::int32_t>(*now) >= 0;
        return (word & ~(kField | kUpBit)) | (is_up ? kUpBit | (*now & kField) : -*now & kField);
    }

    std::uint32_t x86(std::uint32_t word, std::uint32_t position) const {
        const std::uint32_t at = position - start;
        const bool is_call = at >= 1 && (bytes[at - 1] & 0xFE) == 0xE8;
        const bool is_jump = at >= 2 && bytes[at - 2] == 0x0F && (bytes[at - 1] & 0xF0) == 0x80;
        return is_call || is_jump ? redirected(position, word).value_or(word) : word;
    }

    void run(std::uint32_t (Filter::*fixed)(std::uint32_t, std::uint32_t) const,
             std::uint32_t step) const {
        for (std::uint32_t at = -start % step; at + kWordSize <= bytes.size(); at += step) {
            const Bytes place = bytes.subspan(at, kWordSize);
            ByteWriter(place).le32((this->*fixed)(ByteReader(place).le32(), start + at));
        }
    }
};

}  // namespace

std::optional<std::uint32_t> Region::shift_at(std::uint32_t position, std::uint32_t reach) const {
    for (const std::span<Shift> table : tables) {
        const auto after = std::ranges::upper_bound(table, position, {}, &Shift::start);
        if (after != table.begin() && position < std::uint64_t{after[-1].end} + reach) {
            return after[-1].shift;
        }
    }
    return {};
}

bool Fixups::kv_fixup_tables_load(Stream& in) {
    const std::uint32_t first = in.position();
    std::uint32_t count = 0;
    while (in.u8() != 0) ++count;
    if (!ok() || !allocate(&regions_, count)) return false;
    in.seek(first);
    for (Region& region : regions_) {
        const std::uint8_t descriptor = in.u8();
        region.kind = descriptor >> 4;
        if (!allocate(&region.tables, descriptor & 0xF)) return false;
    }
    in.skip(1);
    for (Region& region : regions_) {
        in.le32();  // the start flag
        for (std::span<Shift>& table : region.tables) {
            if (!load_table(in, &table)) return false;
        }
    }
    for (Region& region : regions_) {
        region.end = in.le32();
        region.start = in.le32();
        in.le32();  // the length
    }
    return ok() && (std::ranges::is_sorted(regions_, {}, &Region::end) || fail(kBadFormat));
}

void Fixups::kv_branch_fixup(Bytes bytes, std::uint32_t old_position, std::uint32_t moved) const {
    const auto region = std::ranges::upper_bound(regions_, old_position, {}, &Region::end);
    if (region == regions_.end() || region->kind == kNone) return;
    if (old_position + bytes.size() + kWordSize - 1 < region->start) return;
    const Filter filter{*region, bytes, old_position, moved};
    if (region->kind < kThumb) return filter.run(&Filter::pointer, 2);
    if (region->kind == kThumb) return filter.run(&Filter::thumb, 2);
    if (region->kind == kArm) return filter.run(&Filter::arm, 4);
    filter.run(&Filter::x86, 1);
}

}  // namespace installer

// The headers and sections of a delta, as the installer holds them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "m2m/fota/installer/stream.h"
#include "m2m/fota/package/delta_header.h"

namespace installer {

struct Header : kv_delta_header {
    static constexpr std::uint32_t kSize = 116, kShortSize = 28;

    // Of the section's image. The signatures skip excluded bytes.
    std::uint32_t old_size, new_size, expected_old_sig, expected_new_sig;
    std::uint32_t length;  // in the delta
};

// Both merge the header's flag words into the context's.
[[nodiscard]] bool decode_header(std::span<const std::uint8_t, Header::kSize> bytes, Header* out);
[[nodiscard]] bool read_header(std::uint64_t offset, Header* out);

struct Range {
    std::uint32_t begin, end;

    std::uint32_t size() const { return end - begin; }
    bool empty() const { return begin >= end; }
    Range operator&(Range other) const {
        return {std::max(begin, other.begin), std::min(end, other.end)};
    }
};

// The bytes of `part` in a buffer that stands for the positions from `origin` on.
inline Bytes slice(Bytes buffer, std::uint32_t origin, Range part) {
    return buffer.subspan(part.begin - origin, part.size());
}

// Ranges that keep what the device has there. They are sorted and do not overlap.
struct Excluded {
    std::span<const Range> ranges;

    // Both stop at the first call that answers false.
    template <typename Visit>
    bool each_inside(Range whole, const Visit& visit) const {
        auto range = std::ranges::upper_bound(ranges, whole.begin, {}, &Range::end);
        for (; !whole.empty() && range != ranges.end() && range->begin < whole.end; ++range) {
            if (!visit(*range & whole)) return false;
        }
        return true;
    }
    template <typename Visit>
    bool each_outside(Range whole, const Visit& visit) const {
        Range rest = whole;
        const auto up_to = [&](Range inside) {
            const Range before{rest.begin, inside.begin};
            rest.begin = inside.end;
            return before.empty() || visit(before);
        };
        return each_inside(whole, up_to) && (rest.empty() || visit(rest));
    }

    bool touches(Range whole) const {
        return !each_inside(whole, [](Range) { return false; });
    }
    bool covers(Range whole) const {
        return each_outside(whole, [](Range) { return false; });
    }
    std::uint32_t head() const;                       // how many bytes at the front are excluded
    std::uint32_t trimmed(std::uint32_t size) const;  // without those at the end
};

enum StreamNumber { kInsertStream, kDiffStream, kCommandStream, kPlanStream, kStreamCount };

struct Section : Header {
    std::uint64_t offset;  // in the delta
    std::uint32_t start_sector;
    Excluded excluded;
    std::span<std::uint16_t> internal_buffers;  // sectors, from `start_sector` on
    StreamPlace streams[kStreamCount];

    std::uint32_t total_buffers() const { return numBuffers + numInternalBuffers; }
    std::uint32_t compression_type() const { return flags & kCompressionType; }
    std::uint32_t old_sectors() const { return pieces(old_size, sector_size); }
    std::uint32_t new_sectors() const { return pieces(new_size, sector_size); }
    std::uint32_t sectors() const { return std::max(old_sectors(), new_sectors()); }
    std::uint64_t next_offset() const { return offset + (std::uint64_t{delta_size} + 3) / 4 * 4; }

    Range bytes_of(std::uint32_t sector) const {
        return {sector * sector_size, (sector + 1) * sector_size};
    }
    // These two may be empty.
    Range old_bytes_of(std::uint32_t sector) const { return bytes_of(sector) & Range{0, old_size}; }
    Range new_bytes_of(std::uint32_t sector) const { return bytes_of(sector) & Range{0, new_size}; }
};

// Reads what follows the section's header into the arena.
[[nodiscard]] bool read_tail(Section* section);

// Whether the old and the new image share bytes that are not excluded.
bool kv_section_trimmed_overlap(const Section& section);

void trace_compression_type(std::uint32_t type);

}  // namespace installer

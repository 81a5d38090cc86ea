// How the bytes of the new image come about: segments that are copied from the old one and then
// changed run by run, and between them bytes that are inserted.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/fixup.h"
#include "m2m/fota/installer/format.h"

namespace installer {

class Recipe {
  public:
    enum class Run : std::uint8_t { kUnchanged, kDiff, kInsert };

    // How far each stream has been read at one position of the new image.
    struct Place {
        std::uint32_t position = 0;
        std::uint32_t insert = 0, diff = 0;
        std::uint32_t segment = 0;
        std::uint32_t command = 0;  // from the segment's first
        std::uint32_t run_left = 0;
        Run run = Run::kUnchanged;
        bool is_diff_next = false;
    };

    Stream inserts, diffs, commands;

    // The other streams are open. `start` is the place of the image's first byte.
    [[nodiscard]] bool load(Stream& plan, std::uint32_t segment_count, std::uint32_t old_size,
                            std::uint32_t new_size, Excluded excluded, Place* start);

    // Calls `visit(old bytes, new bytes)` for what is copied from `from` on, up to `end`.
    template <typename Visit>
    bool each_copy(const Place& from, std::uint32_t end, const Visit& visit) const {
        for (auto segment = segments_.begin() + from.segment; segment->to < end; ++segment) {
            const Range to = Range{segment->to, segment->end()} & Range{from.position, end};
            if (to.empty()) continue;
            const std::uint32_t source = segment->from + (to.begin - segment->to);
            if (!visit(Range{source, source + to.size()}, to)) return false;
        }
        return true;
    }

    void kv_skip_streams(Place* place, std::uint32_t end);
    // `out` stands for the bytes from `from` on, and holds those that are copied.
    [[nodiscard]] bool kv_apply_streams(const Place& from, Bytes out);

  private:
    struct Segment {
        std::uint32_t from, to, length;
        std::uint32_t first_command;
        std::uint32_t end() const { return to + length; }
    };

    bool read_segments(Stream& plan, std::uint32_t old_size, std::uint32_t new_size);
    template <typename Visit>
    bool advance(Place* place, std::uint32_t end, const Visit& visit);

    std::span<Segment> segments_;  // and one more, behind every image
    Excluded excluded_;
    Fixups fixups_;
};

}  // namespace installer

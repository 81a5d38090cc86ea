// Makes deltas (docs/delta-format.md). It shares nothing with the installer but the header record,
// so that a misreading of the format on one side shows.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace fota {

// How far stretches of the old image have moved, for the branches and pointers in one region of it.
struct FixupRegion {
    enum Kind : std::uint8_t { kPointers = 1, kThumb = 4, kArm = 5, kX86 = 6 };
    struct Shift {
        std::int32_t shift;  // branches add it, pointers subtract it
        std::uint32_t start, end;
    };

    Kind kind;
    std::uint32_t start, end;
    std::vector<Shift> shifts;  // sorted
};

struct DeltaOptions {
    enum Coding : std::uint8_t { kStored = 0, kLzma = 1, kIndexed = 255 };
    struct Range {
        std::uint32_t start, length;
    };

    Coding coding = kLzma;
    bool streams_front_to_back = false;
    bool verify_unchanged = true;
    bool marks = false;  // they take the last buffer
    bool fail_safe = false;
    std::uint16_t internal_buffers = 0;              // in the sectors behind both images
    std::vector<std::uint32_t> section_starts = {};  // the first sectors of all but the first
    // Sorted. A sector with excluded bytes must begin inside the old image, and needs a buffer.
    std::vector<Range> excluded = {};
    std::vector<FixupRegion> fixups = {};  // sorted; for a delta of one section
    // The raw deflate streams in the two images, sorted. With them a delta has one section, and
    // neither excluded ranges, nor fix-ups, nor the fail-safe layout.
    std::vector<Range> old_blocks = {}, new_blocks = {};
    std::uint32_t run_flags = 0, delta_flags = 0;  // further ones
};

std::string write_delta(std::string_view old_image, std::string_view new_image,
                        std::uint32_t sector_size, std::uint32_t buffers,
                        DeltaOptions options = {});

void sign_delta(std::string& delta);  // again, after a test has changed it

}  // namespace fota

// The plan of a section: in which order its sectors are rewritten, and what the buffers hold
// meanwhile. A "position" is a place in that order.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/blocks.h"
#include "m2m/fota/installer/format.h"
#include "m2m/fota/installer/recipe.h"

namespace installer {

// A buffer holds old bytes from the position `first` on, and up to `end`.
struct BackupRecord {
    std::uint32_t buffer;
    std::uint32_t first, end;
    std::uint32_t sector;
    Range bytes;  // of the image; in the buffer they keep their offset in the sector
};

struct Plan {
    explicit Plan(const Section& of) : section(of) {}

    const Section& section;
    std::uint32_t count = 0;  // of positions
    // Behind these follow the sectors that stay.
    std::span<std::uint16_t> sector_by_order, order_by_sector;
    std::span<std::span<BackupRecord>> schedule;  // by buffer
    std::span<std::uint32_t> old_sigs, new_sigs;  // by sector
    Recipe recipe;
    // Where the making of each new sector begins: at its first byte, or at that byte's block.
    std::span<Recipe::Place> places;
    BlockTable old_blocks{section.old_size}, new_blocks{section.new_size};
    BlockWorkshop workshop;

    Bytes work;        // a sector
    Bytes spare;       // another, for excluded bytes and the fail-safe copy
    Bytes ram_copies;  // of the buffers in use; empty when the arena is too small

    bool has_signatures() const { return section.total_buffers() != 0; }
    bool saves_backups() const { return has_signatures() && !is_set(kNoBackups); }
    bool has_marks() const { return saves_backups() && is_set(kMarks); }
    bool is_fail_safe() const { return saves_backups() && is_set(kFailSafe); }
    // Without backups, excluded bytes wait in RAM while their sector is written.
    bool preserves_in_ram() const { return is_set(kNoBackups) && is_set(kMarks); }

    // Whether the old bytes of `sector` can be read from the image while `position` is made.
    bool is_in_image(std::uint32_t sector, std::uint32_t position) const;
    const BackupRecord* record_at(std::uint32_t buffer, std::uint32_t position) const;
    // The record with that old byte at that position. The buffer with the marks has none.
    const BackupRecord* holder(std::uint32_t byte, std::uint32_t position) const;
    // The record that saves the excluded bytes of the sector at that position.
    const BackupRecord* keeper(std::uint32_t position) const;

    // Calls `visit(bytes, record)` for the pieces of the old image's `bytes`; the record is null
    // for those in the image. A byte that nobody has is `kBadFormat`.
    template <typename Visit>
    bool each_source(Range bytes, std::uint32_t position, const Visit& visit) const {
        while (!bytes.empty()) {
            const std::uint32_t sector = bytes.begin / section.sector_size;
            Range piece = bytes & section.bytes_of(sector);
            const BackupRecord* record = nullptr;
            if (!is_in_image(sector, position)) {
                record = holder(piece.begin, position);
                if (record == nullptr) return fail(kBadFormat);
                piece = piece & record->bytes;
            }
            if (!visit(piece, record)) return false;
            bytes.begin = piece.end;
        }
        return true;
    }
};

// Builds the plan in the arena, with all the memory that its use takes, and proves that it can be
// carried out: what it names is there, and its streams can be decoded. `work` is set.
[[nodiscard]] bool kv_section_plan(Plan* plan);

}  // namespace installer

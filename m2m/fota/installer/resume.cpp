#include "m2m/fota/installer/resume.h"

#include "m2m/fota/installer/storage.h"
#include "m2m/fota/installer/verify.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

Resume complete(const Plan& plan) { return {2 * plan.count, plan.count}; }
Resume amid(std::uint32_t position) { return {2 * position + 1, position + 1}; }
std::optional<Resume> unless_failed(std::optional<Resume> resume) {
    return ok() ? resume : std::nullopt;
}

std::optional<std::uint32_t> mark_in(const Section& section, std::uint32_t buffer) {
    std::uint8_t bytes[kMarkSize] = {};
    if (!read_backup(section, buffer, section.sector_size - kMarkSize, bytes)) return {};
    ByteReader in(bytes, sizeof bytes);
    if (!std::ranges::equal(in.bytes(sizeof kMarkTag), kMarkTag)) return {};
    const std::uint32_t number = in.le16();
    return number < vcmG.num_sections ? std::optional(number) : std::nullopt;
}

// Sections may differ in their number of buffers, and so leave marks in several.
std::optional<std::uint32_t> latest_mark(const Section& section) {
    std::optional<std::uint32_t> latest;
    for (std::uint32_t buffer = 0; buffer < section.total_buffers(); ++buffer) {
        latest = std::max(latest, mark_in(section, buffer));
    }
    return latest;
}

// Into `plan.work`.
bool read_saved_sector(const Plan& plan, std::uint32_t position) {
    if (plan.is_fail_safe()) return read_fail_safe_copy(plan, position);
    const Section& section = plan.section;
    const std::uint32_t sector = plan.sector_by_order[position];
    return read_backup(section, plan.keeper(position)->buffer, 0, plan.work) &&
           kv_old_range_sig(section, plan.work, section.old_bytes_of(sector), 0, false) ==
               plan.old_sigs[sector];
}

// Whether the excluded bytes of the image look as if they had been erased since `plan.work` was.
bool has_lost_bytes(const Plan& plan, Range whole) {
    bool differs = false, is_unreadable = false;
    const bool only_where_blank = plan.section.excluded.each_inside(whole, [&](Range part) {
        const Bytes now = slice(plan.spare, whole.begin, part);
        const Bytes saved = slice(plan.work, whole.begin, part);
        is_unreadable = !read_source(plan.section, part.begin, now);
        differs = differs || !std::ranges::equal(now, saved);
        return !is_unreadable && std::ranges::equal(now, saved, [](auto is, auto was) {
            return is == was || is == kBlank;
        });
    });
    return is_unreadable || (differs && only_where_blank);
}

}  // namespace

std::optional<Resume> Scout::kv_resume_point(const Plan& plan) {
    if (!plan.has_signatures()) return Resume{};

    if (const auto changed =
            is_set(kVerifyUnchanged) ? find_changed_bystander(plan) : std::nullopt) {
        const auto verdict = plan.has_marks() ? kv_backup_find(plan, true) : std::nullopt;
        if (verdict || !ok()) return unless_failed(verdict);
        trace(
            "Kivra: Error in position 0x%x, sector number 0x%x - expected signature 0x%08x, "
            "calculated signature 0x%08x\n",
            plan.section.bytes_of(changed->sector).begin, changed->sector,
            plan.old_sigs[changed->sector], changed->signature);
        fail(kCorruptImage, "Kivra: Current app is corrupt or mismatch in delta base version\n");
        return {};
    }

    trace_if(kVerbose, "Kivra: %s", "match sectors to base version\n");
    const std::uint32_t old_from = kv_old_order_scan(plan);
    trace_if(kVerbose, "Kivra: %s", "match sectors to new version\n");
    const std::uint32_t done = kv_new_order_scan(plan);
    if (!ok() || done == plan.count) return unless_failed(complete(plan));

    if (plan.has_marks() && (done < old_from || old_from == 0)) {
        const auto verdict = kv_backup_find(plan, done < old_from);
        if (verdict || !ok()) return unless_failed(verdict);
    }
    if (old_from <= done) return Resume{2 * done + (plan.is_fail_safe() && done != 0), old_from};
    if (old_from == done + 1) return amid(done);
    const std::uint32_t sector = plan.sector_by_order[done];
    fail(kCorruptImage, "Kivra: Source signature error in order %d, sectorIndex %d, offset %u\n",
         done, sector, plan.section.bytes_of(sector).begin);
    return {};
}

std::optional<Resume> Scout::find_lost_excluded_bytes(const Plan& plan) {
    const Section& section = plan.section;
    if (!vcmG.uses_backups || !plan.saves_backups()) return {};
    for (std::uint32_t position = 0; position < plan.count; ++position) {
        const Range whole = section.bytes_of(plan.sector_by_order[position]);
        if (!section.excluded.touches(whole) || !read_saved_sector(plan, position) ||
            !has_lost_bytes(plan, whole)) {
            continue;
        }
        // The buffer may hold a twin of this sector; then the sectors around it disagree.
        if (kv_old_order_scan(plan) <= position + 1 && kv_new_order_scan(plan) >= position) {
            return amid(position);
        }
    }
    return {};
}

std::optional<Resume> Scout::kv_backup_find(const Plan& plan, bool must_exist) {
    const auto marked = latest_mark(plan.section);
    if (!marked && must_exist) {
        fail(kNoBackupMark, "Kivra: Cannot find 'KVLT' in backup 0x%08x\n", kNoBackupMark);
    }
    if (!marked || marked == vcmG.current_section) return {};
    if (marked < vcmG.current_section) {
        if (const std::uint32_t old_from = kv_old_order_scan(plan)) {
            note_corrupted(plan, old_from - 1);
        }
        return Resume{};
    }
    if (const std::uint32_t done = kv_new_order_scan(plan); done < plan.count) {
        note_corrupted(plan, done);
    }
    return complete(plan);
}

void Scout::note_corrupted(const Plan& plan, std::uint32_t position) {
    const std::uint32_t sector = plan.section.start_sector + plan.sector_by_order[position];
    if (corrupted_sector_.value_or(sector) != sector) {
        trace("Kivra: two sectors corrupted: %08x and %08x\n", *corrupted_sector_, sector);
    }
    corrupted_sector_ = sector;
}

bool read_fail_safe_copy(const Plan& plan, std::uint32_t position) {
    const Section& section = plan.section;
    const std::uint32_t sector = plan.sector_by_order[position];
    const std::uint32_t last = section.total_buffers() - 1;
    const bool is_read =
        plan.has_marks()
            ? mark_in(section, last) == vcmG.current_section &&
                  read_backup(section, last - 1, section.sector_size - kMarkSize, plan.work)
            : read_backup(section, last, 0, plan.work);
    return is_read && kv_new_range_sig(section, plan.work, section.new_bytes_of(sector), 0,
                                       false) == plan.new_sigs[sector];
}

}  // namespace installer

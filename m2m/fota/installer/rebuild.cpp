#include "m2m/fota/installer/rebuild.h"

#include <utility>

#include "m2m/fota/installer/progress.h"
#include "m2m/fota/installer/storage.h"
#include "m2m/fota/installer/verify.h"

namespace installer {
namespace {

// ---- The buffers

Bytes ram_copy(const Plan& plan, std::uint32_t buffer) {
    return plan.ram_copies.subspan(buffer * vcmG.sector_size, vcmG.sector_size);
}

// What lies behind the old image may never have been written, or only by half.
void read_what_is_there(const Section& section, Range bytes, Bytes out) {
    for (Range rest = bytes; !rest.empty();) {
        const std::uint32_t block_end = (rest.begin / vcmG.block_size + 1) * vcmG.block_size;
        const Range piece = rest & Range{0, block_end};
        const Bytes place = slice(out, bytes.begin, piece);
        if (!read_source(section, piece.begin, place)) std::ranges::fill(place, kBlank);
        rest.begin = piece.end;
    }
}

bool read_old_bytes(const Section& section, Range bytes, Bytes out) {
    const Range inside = bytes & Range{0, section.old_size};
    const Range behind = bytes & Range{section.old_size, UINT32_MAX};
    if (!behind.empty()) read_what_is_there(section, behind, slice(out, bytes.begin, behind));
    return inside.empty() || read_source(section, inside.begin, slice(out, bytes.begin, inside)) ||
           fail(kFailure);
}

bool save(const Plan& plan, const BackupRecord& record) {
    const Bytes data = plan.ram_copies.empty() ? plan.work : ram_copy(plan, record.buffer);
    const std::uint32_t origin = plan.section.bytes_of(record.sector).begin;
    std::ranges::fill(data, kBlank);
    return read_old_bytes(plan.section, record.bytes, slice(data, origin, record.bytes)) &&
           write_backup(plan.section, record.buffer, data);
}

bool kv_backups_save(const Plan& plan, std::uint32_t position) {
    for (std::uint32_t buffer = 0; buffer < plan.schedule.size(); ++buffer) {
        const BackupRecord* const record = plan.record_at(buffer, position);
        if (record != nullptr && record->first == position && !save(plan, *record)) return false;
    }
    return true;
}

// Brings the buffers to where the run goes on. The others may be half written, and are not read.
bool kv_backups_to_ram(const Plan& plan, Resume resume) {
    for (std::uint32_t buffer = 0; buffer < plan.schedule.size(); ++buffer) {
        const BackupRecord* const record = plan.record_at(buffer, resume.step / 2);
        if (record == nullptr || 2 * record->first >= resume.step) continue;
        if (record->first >= resume.old_from) {
            if (!save(plan, *record)) return false;
        } else if (!plan.ram_copies.empty() &&
                   !read_backup(plan.section, buffer, 0, ram_copy(plan, buffer))) {
            return fail(kFailure);
        }
    }
    return true;
}

bool read_saved(const Plan& plan, const BackupRecord& record, Range bytes, Bytes out) {
    const std::uint32_t offset = bytes.begin % vcmG.sector_size;
    if (vcmG.operation == kPlanOnly) return read_old_bytes(plan.section, bytes, out);
    if (plan.ram_copies.empty()) {
        return read_backup(plan.section, record.buffer, offset, out) || fail(kFailure);
    }
    std::ranges::copy(ram_copy(plan, record.buffer).subspan(offset, out.size()), out.begin());
    return true;
}

// ---- A sector, in `plan.work`

bool read_old(const Plan& plan, std::uint32_t position, Range bytes, Bytes out) {
    return plan.each_source(bytes, position, [&](Range piece, const BackupRecord* record) {
        const Bytes place = slice(out, bytes.begin, piece);
        if (record != nullptr) return read_saved(plan, *record, piece, place);
        return read_source(plan.section, piece.begin, place) || fail(kFailure);
    });
}

bool open_old_block(Plan& plan, std::uint32_t position, const Block& block) {
    BlockWorkshop& shop = plan.workshop;
    if (std::exchange(shop.opened, &block) == &block) return true;
    const Bytes stored = shop.old_stored.first(block.stored.size());
    return read_old(plan, position, block.stored, stored) &&
           (shop.codec.inflate_whole(block.type, stored, shop.old_open.first(block.open.size())) ||
            fail(kBadBlock));
}

bool read_old_laid_open(Plan& plan, std::uint32_t position, Range bytes, Bytes out) {
    return plan.old_blocks.each_piece(&Block::open, bytes, [&](Range piece, const Block* block) {
        const Bytes place = slice(out, bytes.begin, piece);
        if (block == nullptr) {
            return read_old(plan, position, plan.old_blocks.stored_of(piece, nullptr), place);
        }
        if (!open_old_block(plan, position, *block)) return false;
        std::ranges::copy(slice(plan.workshop.old_open, block->open.begin, piece), place.begin());
        return true;
    });
}

// The bytes of the new image, laid open, from `from` on.
bool make_bytes(Plan& plan, std::uint32_t position, const Recipe::Place& from, Bytes out) {
    const auto copy = [&](Range source, Range to) {
        return read_old_laid_open(plan, position, source, slice(out, from.position, to));
    };
    return plan.recipe.each_copy(from, from.position + out.size(), copy) &&
           plan.recipe.kv_apply_streams(from, out);
}

// Into the workshop. A block over several sectors is made once.
bool kv_compressed_section_apply(Plan& plan, std::uint32_t position, const Recipe::Place& from,
                                 const Block& block) {
    BlockWorkshop& shop = plan.workshop;
    if (std::exchange(shop.made, &block) == &block) return true;
    const Bytes open = shop.new_open.first(block.open.size());
    const Bytes stored = shop.new_stored.first(block.stored.size());
    if (!make_bytes(plan, position, from, open)) return false;
    if (!shop.codec.deflate_whole(block.type, open, stored)) return fail(kBadBlock);
    plan.new_blocks.patch(block, stored);
    return true;
}

bool fill_tail(const Plan& plan, std::uint32_t position, Range whole) {
    Range tail = whole & Range{plan.section.new_size, UINT32_MAX};
    if (tail.empty()) return true;
    std::ranges::fill(slice(plan.work, whole.begin, tail), kBlank);
    if (!plan.has_marks() || plan.schedule.size() < 2) return true;
    const BackupRecord* const record = plan.record_at(0, position);
    if (record == nullptr) return true;
    tail = tail & record->bytes;
    return tail.empty() || read_saved(plan, *record, tail, slice(plan.work, whole.begin, tail));
}

bool keep_excluded(const Plan& plan, std::uint32_t position, Range whole) {
    const Section& section = plan.section;
    if (!section.excluded.touches(whole)) return true;
    const BackupRecord* const record = plan.keeper(position);
    return section.excluded.each_inside(whole, [&](Range part) {
        const Bytes place = slice(plan.work, whole.begin, part);
        if (record != nullptr) return read_saved(plan, *record, part, place);
        read_what_is_there(section, part, place);
        return true;
    });
}

bool kv_sector_rebuild(Plan& plan, std::uint32_t position) {
    const std::uint32_t sector = plan.sector_by_order[position];
    const Range whole = plan.section.bytes_of(sector), bytes = plan.section.new_bytes_of(sector);
    Recipe::Place place = plan.places[sector];
    const auto make_piece = [&](Range piece, const Block* block) {
        const Bytes out = slice(plan.work, whole.begin, piece);
        plan.recipe.kv_skip_streams(&place, plan.new_blocks.to_open(piece.begin));
        if (block == nullptr) return make_bytes(plan, position, place, out);
        if (!kv_compressed_section_apply(plan, position, place, *block)) return false;
        std::ranges::copy(slice(plan.workshop.new_stored, block->stored.begin, piece), out.begin());
        return true;
    };
    return plan.new_blocks.each_piece(&Block::stored, bytes, make_piece) &&
           fill_tail(plan, position, whole) && keep_excluded(plan, position, whole);
}

// An update compares its first sector, any other run each.
bool is_as_signed(const Plan& plan, std::uint32_t sector) {
    const Section& section = plan.section;
    const bool is_dry = vcmG.operation == kDryRun || vcmG.operation == kPlanOnly;
    if (!plan.has_signatures() || !(std::exchange(vcmG.is_first_write, false) || is_dry)) {
        return true;
    }
    const Range bytes = section.new_bytes_of(sector);
    const std::uint32_t sig = *kv_new_range_sig(section, plan.work, bytes, 0, false);
    const std::uint32_t expected = plan.new_sigs[sector];
    if (sig == expected) return true;
    if (is_dry) {
        return fail(kNotNewImage,
                    "Kivra: Mismatch in signature - curr_sect 0x%08x, wr_sz 0x%08x, addr 0x%08x, "
                    "calculated 0x%08x, expected 0x%08x\n",
                    sector, bytes.size(), bytes.begin, sig, expected);
    }
    return fail(kNotNewImage,
                "Kivra: Mismatch in signature, first sector. curr_sect 0x%08x et->start_sect "
                "0x%08x, et->end_sect 0x%08x calculated 0x%08x expected 0x%08x\n",
                sector, section.start_sector, section.start_sector + section.new_sectors(), sig,
                expected);
}

bool write_target(const Plan& plan, std::uint32_t sector) {
    const Section& section = plan.section;
    if (plan.preserves_in_ram() && section.excluded.covers(section.bytes_of(sector))) return true;
    if (is_set(kSkipTargetWrites)) return true;
    if (!ok() || !is_as_signed(plan, sector)) return false;
    return vcmG.operation == kDryRun || write_sector(section, sector, plan.work);
}

// ---- The fail-safe layout saves the new sector in place of old ones

bool write_fail_safe_copy(const Plan& plan) {
    const std::uint32_t last = plan.section.total_buffers() - 1;
    if (!plan.has_marks()) return write_backup(plan.section, last, plan.work);
    std::ranges::fill(plan.spare, kBlank);
    std::ranges::copy(plan.work.first(kMarkSize), plan.spare.last(kMarkSize).begin());
    if (!write_backup(plan.section, last - 1, plan.spare)) return false;
    std::ranges::copy(plan.work.subspan(kMarkSize), plan.spare.begin());
    return write_backup(plan.section, last, plan.spare);
}

bool make_fail_safe(Plan& plan, std::uint32_t position, Resume resume) {
    // A copy that was cut can have the right signature and still lack excluded bytes.
    const Range whole = plan.section.bytes_of(plan.sector_by_order[position]);
    const bool may_use_copy = 2 * position < resume.step &&
                              (position < resume.old_from || !plan.section.excluded.touches(whole));
    if (may_use_copy && read_fail_safe_copy(plan, position)) return true;
    return kv_sector_rebuild(plan, position) && write_fail_safe_copy(plan);
}

bool make(Plan& plan, std::uint32_t position, Resume resume) {
    if (plan.is_fail_safe()) return make_fail_safe(plan, position, resume);
    const bool is_saved = 2 * position < resume.step;
    return (is_saved || kv_backups_save(plan, position)) && kv_sector_rebuild(plan, position);
}

bool kv_sector_loop(Plan& plan, Resume resume) {
    for (std::uint32_t position = resume.step / 2; position < plan.count; ++position) {
        if (!make(plan, position, resume) || !write_target(plan, plan.sector_by_order[position])) {
            return false;
        }
        progress.now.half_steps = 2 * (position + 1);
        if (!kv_progress_update()) return false;
    }
    return true;
}

// An update that was cut finds its place by these.
bool has_right_old_signatures(const Plan& plan) {
    if (!plan.has_signatures()) return true;
    if (kv_old_order_scan(plan) == 0 &&
        !(is_set(kVerifyUnchanged) && find_changed_bystander(plan))) {
        return ok();
    }
    return fail(kNotOldImage, "Kivra: Mismatch in signatures of the old sectors\n");
}

}  // namespace

bool kv_section_apply(Plan& plan, Resume resume) {
    progress.now.bytes_at_work = plan.section.new_size;
    progress.now.half_steps_total = 2 * plan.count;
    progress.now.half_steps = resume.step;
    if (!kv_progress_update()) return false;
    if (resume.step >= 2 * plan.count) return true;
    return kv_backups_to_ram(plan, resume) && kv_sector_loop(plan, resume);
}

bool preview_section(Plan& plan) {
    if (is_set(kSkipTargetWrites)) return true;
    if (!has_right_old_signatures(plan)) return false;
    for (std::uint32_t sector = 0; sector < plan.section.new_sectors(); ++sector) {
        const std::uint32_t position = plan.order_by_sector[sector];
        if (position < plan.count &&
            !(kv_sector_rebuild(plan, position) && write_target(plan, sector))) {
            return false;
        }
    }
    return true;
}

}  // namespace installer

#include "m2m/fota/installer/plan.h"

#include <utility>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/storage.h"

namespace installer {
namespace {

constexpr std::uint16_t kUnlisted = 0xFFFF;

// ---- Reading it

bool read_order(Plan& plan, Stream& in) {
    const Section& section = plan.section;
    if (section.sectors() >= kUnlisted) return fail(kBadFormat);
    if (!allocate(&plan.sector_by_order, section.sectors()) ||
        !allocate(&plan.order_by_sector, section.sectors())) {
        return false;
    }
    std::ranges::fill(plan.order_by_sector, kUnlisted);
    std::uint32_t listed = 0;
    const auto list = [&](std::uint32_t sector) {
        plan.order_by_sector[sector] = listed;
        plan.sector_by_order[listed++] = sector;
    };
    for (std::int64_t sector = -1; plan.has_signatures();) {
        const std::int32_t step = in.z();
        if (step == 0) break;
        sector += step;
        if (sector < 0 || sector >= section.new_sectors() ||
            plan.order_by_sector[sector] != kUnlisted) {
            return fail(kBadFormat);
        }
        list(sector);
    }
    plan.count = plan.has_signatures() ? listed : section.new_sectors();
    for (std::uint32_t sector = 0; sector < section.sectors(); ++sector) {
        if (plan.order_by_sector[sector] == kUnlisted) list(sector);
    }
    return ok();
}

// Takes the buffer's records from the front of `room`.
bool read_records(Plan& plan, Stream& in, std::uint32_t buffer, std::span<BackupRecord>* room) {
    const Section& section = plan.section;
    std::size_t used = 0;
    std::uint32_t position = in.u();
    if (position > plan.count) return fail(kBadFormat);
    while (ok() && position < plan.count) {
        const std::uint32_t step = in.u();
        std::uint64_t count = section.sector_size, offset = 0, distance = 0;
        if (step > 1) {
            count = in.u();
            if (count == 0) break;
            offset = in.u();
            distance = in.u();
        }
        if (used == room->size() || step > plan.count - position ||
            offset + count > section.sector_size || position + distance >= section.sectors()) {
            return fail(kBadFormat);
        }
        const std::uint32_t sector = plan.sector_by_order[position + distance];
        const std::uint32_t begin = section.bytes_of(sector).begin + offset;
        const Range bytes{begin, static_cast<std::uint32_t>(begin + count)};
        (*room)[used++] = {buffer, position, position + step, sector, bytes};
        position += step;
    }
    plan.schedule[buffer] = room->first(used);
    *room = room->subspan(used);
    return ok();
}

bool kv_order_build(Plan& plan, Stream& in, std::uint32_t record_count) {
    if (!kick_watchdog_if(kKickWhileSigning) || !read_order(plan, in)) return false;
    if (is_set(kFailSafe)) return kick_watchdog_if(kKickWhileSigning);

    std::span<BackupRecord> room;
    if (!allocate(&room, record_count) || !allocate(&plan.schedule, plan.section.total_buffers())) {
        return false;
    }
    for (std::uint32_t buffer = 0; buffer < plan.schedule.size(); ++buffer) {
        if (!read_records(plan, in, buffer, &room)) return false;
    }
    if (in.u() != record_count) return fail(kBadFormat);  // a marked record
    if (!plan.saves_backups()) plan.schedule = {};
    return kick_watchdog_if(kKickWhileSigning);
}

bool kv_sector_sigs_load(Plan& plan, Stream& in) {
    const Section& section = plan.section;
    if (!kick_watchdog_if(kKickWhileSigning) || !allocate(&plan.old_sigs, section.sectors()) ||
        !allocate(&plan.new_sigs, section.new_sectors())) {
        return false;
    }
    std::ranges::fill(plan.old_sigs, UINT32_MAX);
    if (!plan.has_signatures()) return true;
    const auto load = [&](std::span<std::uint32_t> sigs, std::uint32_t of_whole_image) {
        for (std::uint32_t& sig : sigs) sig = sigs.size() == 1 ? of_whole_image : in.le32();
    };
    load(plan.old_sigs.first(section.old_sectors()), section.expected_old_sig);
    load(plan.new_sigs, section.expected_new_sig);
    return ok();
}

// The streams hold bytes only for the sectors that are rewritten, and in their order. Answers the
// place behind the last.
Recipe::Place put_in_update_order(Plan& plan) {
    Recipe::Place running = plan.places.front();
    for (std::size_t sector = 0; sector + 1 < plan.places.size(); ++sector) {
        Recipe::Place& place = plan.places[sector];
        place.insert = plan.places[sector + 1].insert - place.insert;
        place.diff = plan.places[sector + 1].diff - place.diff;
    }
    for (const std::uint16_t sector : plan.sector_by_order.first(plan.count)) {
        Recipe::Place& place = plan.places[sector];
        running.insert += std::exchange(place.insert, running.insert);
        running.diff += std::exchange(place.diff, running.diff);
    }
    return running;
}

// Excluded ranges cannot lie in a block.
bool lay_open_excluded(const Plan& plan, Excluded* excluded) {
    const std::span<const Range> stored = plan.section.excluded.ranges;
    std::span<Range> open;
    if (!allocate(&open, stored.size())) return false;
    for (std::size_t i = 0; i < stored.size(); ++i) {
        const auto is_plain = [](Range, const Block* block) { return block == nullptr; };
        if (!plan.new_blocks.each_piece(&Block::stored, stored[i], is_plain))
            return fail(kBadFormat);
        const std::uint32_t size = plan.section.new_size;
        open[i] = plan.new_blocks.open_of(
            {std::min(stored[i].begin, size), std::min(stored[i].end, size)}, nullptr);
    }
    *excluded = {open};
    return true;
}

bool kv_copy_lists_build(Plan& plan, Stream& in, std::uint32_t segment_count) {
    const Section& section = plan.section;
    Recipe& recipe = plan.recipe;
    Recipe::Place place;
    Excluded excluded;
    if (!lay_open_excluded(plan, &excluded) ||
        !recipe.load(in, segment_count, plan.old_blocks.open_size(), plan.new_blocks.open_size(),
                     excluded, &place) ||
        !allocate(&plan.places, section.new_sectors() + 1)) {
        return false;
    }
    for (std::uint32_t sector = 0; sector < section.new_sectors(); ++sector) {
        plan.places[sector] = place;
        recipe.kv_skip_streams(&place, plan.new_blocks.to_open(section.new_bytes_of(sector).end));
    }
    plan.places.back() = place;
    if (!is_set(kStreamsFrontToBack)) place = put_in_update_order(plan);
    return recipe.inserts.prove(place.insert) && recipe.diffs.prove(place.diff);
}

// Reads the block tables, which stand before the insert bytes.
bool kv_compressed_section_prepare(Plan& plan) {
    constexpr std::uint32_t kSupported[] = {4, 6, 7, 8, 13, 15, 17, 18}, kWrapped[] = {7, 17};
    constexpr std::uint32_t kNoCheckpoints = 0xFFFFFFFF;
    const std::uint32_t type = plan.section.compression_type();
    trace_compression_type(type);
    if (!std::ranges::binary_search(kSupported, type)) {
        return fail(kUnsupportedCompression, "Kivra: Unsupported compression type %d\n", type);
    }
    if (!is_set(kStreamsFrontToBack)) return fail(kBadFormat);
    Stream& in = plan.recipe.inserts;
    const bool is_wrapped = std::ranges::binary_search(kWrapped, type);
    if (plan.new_blocks.load(in, is_wrapped) && plan.old_blocks.load(in, is_wrapped) &&
        plan.workshop.allocate_for(plan.old_blocks, plan.new_blocks)) {
        return in.le32() == kNoCheckpoints || fail(kBadFormat);
    }
    if (vcmG.last_error == kNoRam) vcmG.last_error = kNoMemory;
    return false;
}

bool kv_plan_build(Plan& plan) {
    const StreamPlace* const streams = plan.section.streams;
    Recipe& recipe = plan.recipe;
    Stream in;
    if (!recipe.commands.open_whole(streams[kCommandStream]) || !in.open(streams[kPlanStream]) ||
        !recipe.inserts.open(streams[kInsertStream]) || !recipe.diffs.open(streams[kDiffStream])) {
        return false;
    }
    if (plan.section.compression_type() != 0 && !kv_compressed_section_prepare(plan)) return false;
    const std::uint32_t segment_count = recipe.commands.le32();
    const std::uint32_t record_count = recipe.commands.le16();
    return ok() && kv_order_build(plan, in, record_count) && kv_sector_sigs_load(plan, in) &&
           kv_copy_lists_build(plan, in, segment_count);
}

// ---- Proving it

bool has_room_for_its_layout(const Plan& plan) {
    const Section& section = plan.section;
    if (plan.has_marks() && section.sector_size < kMarkSize) return false;
    if (!is_set(kFailSafe)) return true;
    return plan.saves_backups() && section.total_buffers() > (plan.has_marks() ? 1 : 0);
}

bool is_marked(const Plan& plan, std::uint32_t position) {
    if (!plan.has_marks() || plan.is_fail_safe()) return true;
    const BackupRecord* const record = plan.record_at(plan.schedule.size() - 1, position);
    return record != nullptr && record->first == position;
}

bool keeps_excluded_bytes(const Plan& plan, std::uint32_t position) {
    const Section& section = plan.section;
    const std::uint32_t sector = plan.sector_by_order[position];
    if (!section.excluded.touches(section.bytes_of(sector))) return true;
    if (plan.preserves_in_ram() || plan.is_fail_safe()) return true;
    // After a power cut only the old signature tells whose bytes a buffer holds.
    return sector < section.old_sectors() && plan.keeper(position) != nullptr;
}

bool finds_its_sources(const Plan& plan, std::uint32_t position) {
    const std::uint32_t sector = plan.sector_by_order[position];
    const auto is_there = [&](Range source, Range) {
        return plan.old_blocks.each_piece(
            &Block::open, source, [&](Range open, const Block* block) {
                return plan.each_source(plan.old_blocks.stored_of(open, block), position,
                                        [](Range, const BackupRecord*) { return true; });
            });
    };
    std::uint32_t end = 0;
    plan.new_blocks.each_piece(&Block::stored, plan.section.new_bytes_of(sector),
                               [&](Range piece, const Block* block) {
                                   end = plan.new_blocks.open_of(piece, block).end;
                                   return true;
                               });
    return plan.recipe.each_copy(plan.places[sector], end, is_there);
}

bool can_be_carried_out(const Plan& plan) {
    if (!has_room_for_its_layout(plan)) return fail(kBadFormat);
    for (std::uint32_t position = 0; position < plan.count; ++position) {
        if (!is_marked(plan, position) || !keeps_excluded_bytes(plan, position) ||
            !finds_its_sources(plan, position)) {
            return fail(kBadFormat);
        }
    }
    return true;
}

bool allocate_buffers(Plan& plan) {
    const Section& section = plan.section;
    const bool needs_spare = !section.excluded.ranges.empty() || plan.is_fail_safe();
    if (needs_spare && !allocate_buffer(&plan.spare, section.sector_size)) return false;

    std::uint64_t in_use = plan.schedule.size();
    while (in_use != 0 && plan.schedule[in_use - 1].empty()) --in_use;
    const std::uint64_t size = in_use * section.sector_size;
    if (size == 0) return true;
    if (size + kSpareBytes <= free_memory().size()) return allocate_buffer(&plan.ram_copies, size);
    return vcmG.operation != kDryRun || fail(kNoRamForDryRun);
}

}  // namespace

bool Plan::is_in_image(std::uint32_t sector, std::uint32_t position) const {
    const std::uint32_t own = order_by_sector[sector];
    if (!has_signatures()) return own >= count;  // it may be run twice
    return is_fail_safe() ? own >= position : own > position;
}

const BackupRecord* Plan::record_at(std::uint32_t buffer, std::uint32_t position) const {
    const std::span<BackupRecord> records = schedule[buffer];
    const auto after = std::ranges::upper_bound(records, position, {}, &BackupRecord::first);
    return after != records.begin() && position < after[-1].end ? &after[-1] : nullptr;
}

const BackupRecord* Plan::holder(std::uint32_t byte, std::uint32_t position) const {
    for (std::uint32_t buffer = 0; buffer + has_marks() < schedule.size(); ++buffer) {
        const BackupRecord* const record = record_at(buffer, position);
        if (record != nullptr && record->bytes.begin <= byte && byte < record->bytes.end) {
            return record;
        }
    }
    return nullptr;
}

const BackupRecord* Plan::keeper(std::uint32_t position) const {
    const Range whole = section.bytes_of(sector_by_order[position]);
    for (std::uint32_t buffer = 0; buffer + has_marks() < schedule.size(); ++buffer) {
        const BackupRecord* const record = record_at(buffer, position);
        if (record != nullptr && record->first == position && record->bytes.begin == whole.begin &&
            record->bytes.end == whole.end) {
            return record;
        }
    }
    return nullptr;
}

bool kv_section_plan(Plan* plan) {
    return kv_plan_build(*plan) && can_be_carried_out(*plan) && allocate_buffers(*plan);
}

}  // namespace installer

#include "m2m/fota/installer/engine.h"

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/progress.h"
#include "m2m/fota/installer/rebuild.h"
#include "m2m/fota/installer/storage.h"
#include "m2m/fota/installer/verify.h"

namespace installer {
namespace {

constexpr std::uint32_t kMostSections = 0xFFFF;  // a mark has 16 bits for the number
constexpr std::uint32_t kSectionsOwnFlags = kStreamsFrontToBack | kFailSafe;

bool kv_engine_init() {
    const Services& services = *vcmG.device.services;
    if (services.write_block == nullptr) {
        return fail(kNoCallback, "Kivra: Got NULL function pointer [0x%08x]\n", kNoCallback);
    }
    if (services.read_image == nullptr) {
        return fail(kNoCallback, "Kivra: No read func or image pointer [0x%08x]\n", kNoCallback);
    }
    kv_progress_reset();
    trace_if(kVerbose, "Kivra: Init start version [%d] OK\n", kProtocolVersion);
    return true;
}

void trace_section(const Section& section) {
    trace_if(kVerbose,
             "Kivra: Delta parameters - deltaSig 0x%08x, deltaSize 0x%08x, numBuffers 0x%08x, "
             "numInternalBuffers 0x%08x, version 0x%08x\n, newOffset 0x%08x, newSize 0x%08x, "
             "oldOffset 0x%08x, oldSize 0x%08x, sector_size 0x%08x\n",
             section.delta_sig, section.delta_size, section.numBuffers, section.numInternalBuffers,
             section.ver, section.newOffset, section.newSize, section.oldOffset, section.oldSize,
             section.sector_size);
}

class Engine {
  public:
    Engine(std::uint32_t start_address, Bytes ram, std::span<const std::uint32_t> backup_blocks)
        : start_address_(start_address), ram_(ram), backup_blocks_(backup_blocks) {}

    bool run(std::uint32_t operation);

  private:
    struct Finding {
        Resume resume;
        bool is_judged = false;  // sector by sector
    };

    bool uses_backup_blocks() const { return vcmG.uses_backups && vcmG.backup_file == kNoFile; }
    void trace_start() const;
    bool check_backup_blocks() const;
    bool check_backup_space(std::uint32_t buffers) const;
    bool check_geometry();
    bool prepare(std::uint32_t operation);

    bool read_section(std::uint64_t offset, Section* section) const;
    bool place_section(Section* section) const;
    template <typename Visit>
    bool visit_section(const char* pass, std::uint32_t number, std::uint64_t* offset,
                       const Visit& visit) const;
    template <typename Visit>
    bool each_section(const char* pass, const Visit& visit) const;
    bool survey();

    bool build(Plan* plan) const;
    bool verify(const Section& section, bool as_new) const;
    bool scout(const Section& section);
    bool judge(const Plan& plan);
    bool scout_pass();
    bool blank_buffers() const;
    bool update(const Section& section);
    bool update_pass();
    bool rehearse() const;

    const std::uint32_t start_address_;
    const Bytes ram_;
    const std::span<const std::uint32_t> backup_blocks_;

    Header main_{};
    std::uint32_t partition_sectors_ = 0;
    std::uint32_t most_buffers_ = 0;
    Bytes work_;
    std::span<Finding> findings_;
    Scout scout_;
    bool is_untouched_ = true;  // the old image of every section is whole
};

// ---- The delta as a whole

void Engine::trace_start() const {
    const DeltaFlag options[] = {kKickWhileSigning, kWatchdogOption2, kKickWhilePlanning};
    for (int i = 0; i < 3; ++i) {
        if (is_set(options[i])) trace("WatchDog option %d is set\n", i + 1);
    }
    if (!is_set(kVerbose)) return;
    trace("Kivra: Starting update. version: %s\n", kVersionText);
    trace("Kivra: Protocol versions are: UPI %d, delta %d, scout %d, delta scout %d\n",
          kProtocolVersion, main_.ver, kScoutVersion, main_.scout_ver);
    trace("Kivra: Core is supported\n");
    trace("Kivra: OEM parameters. Start address 0x%08x, RAM <0x%08x,0x%08x>", start_address_,
          reinterpret_cast<std::uintptr_t>(ram_.data()), ram_.size());
    trace("bckbuffer <");
    for (std::size_t i = 0; uses_backup_blocks() && i < backup_blocks_.size(); ++i) {
        trace("%s0x%08x", i == 0 ? "" : ", ", backup_blocks_[i]);
    }
    trace(">, NumBuff=0x%08x, Op=0x%08x\n", backup_blocks_.size(), vcmG.operation);
    trace("Kivra: Delta parameters - ");
    trace(" deltaSig 0x%08x", main_.delta_sig);
    trace(" deltaSize 0x%08x", main_.delta_size);
    trace(" numBuffers 0x%08x", main_.numBuffers);
    trace(" numInternalBuffers 0x%08x", main_.numInternalBuffers);
    trace(" version %d\n", main_.ver);
    trace(" newOffset 0x%08x", main_.newOffset);
    trace(" newSize 0x%08x", main_.newSize);
    trace(" oldOffset 0x%08x", main_.oldOffset);
    trace(" oldSize 0x%08x", main_.oldSize);
    trace(" sector_size 0x%08x", main_.sector_size);
    trace(" dwNumOfDeltas 0x%08x\n", main_.dwNumOfDeltas);
}

bool Engine::check_backup_blocks() const {
    if (!uses_backup_blocks()) return true;
    if (backup_blocks_.size() < main_.numBuffers) {
        return fail(kTooFewBackupBlocks,
                    "Kivra: Number of buffer do not match - delta created with = %d, given = %d\n",
                    main_.numBuffers, backup_blocks_.size());
    }
    for (std::size_t i = 0; i < backup_blocks_.size(); ++i) {
        if (backup_blocks_[i] % vcmG.block_size == 0) continue;
        return fail(kBackupUnaligned,
                    "Kivra: Backup sector %d at address 0x%08x is not block size aligned\n", i,
                    backup_blocks_[i]);
    }
    return true;
}

// A plan pass asks too, since it is the rehearsal of an update.
bool Engine::check_backup_space(std::uint32_t buffers) const {
    const std::uint64_t needed = std::uint64_t{buffers} * vcmG.sector_size;
    if (!uses_backup_blocks() && vcmG.operation != kPlanOnly) return true;
    if (needed <= std::uint64_t{backup_blocks_.size()} * vcmG.block_size) return true;
    return fail(kNoBackupSpace,
                "Kivra: Not enough backup space - backups on device: %d, backup size: %08x, "
                "required space: at least %08x\n",
                backup_blocks_.size(), vcmG.block_size, static_cast<std::uint32_t>(needed));
}

bool Engine::check_geometry() {
    if (vcmG.sector_size == 0 || vcmG.sector_size % vcmG.block_size != 0) {
        return fail(kWrongBlockSize,
                    "Kivra: Error in sector size match. delta created with sector size 0x%08x, "
                    "given 0x%08x as the number of blocks and g_block_sz is 0x%08x\n",
                    vcmG.sector_size, backup_blocks_.size(), vcmG.block_size);
    }
    if (!check_backup_space(main_.numBuffers)) return false;
    if (start_address_ % vcmG.block_size != 0) {
        return fail(kStartUnaligned, "Kivra: rom_start_address is NOT sector aligned\n");
    }
    std::uint32_t size = 0;
    if (!check(vcmG.device.services->partition_size(vcmG.device.user, &size))) return false;
    partition_sectors_ = size / vcmG.sector_size;
    return true;
}

// ---- Its sections

bool Engine::read_section(std::uint64_t offset, Section* section) const {
    vcmG.delta_flags = main_.runtype_flags;
    if (!read_header(offset, section)) return false;
    section->offset = offset;
    vcmG.run_flags = (vcmG.run_flags & kDeviceBits) | (main_.flags & ~kSectionsOwnFlags) |
                     (section->flags & kSectionsOwnFlags);

    if (is_set(kFailSafe) && section->compression_type() != 0) {
        return fail(kFailSafeCompressed,
                    "Kivra: This UPI does not support IFS on compressed images\n");
    }
    if (uses_backup_blocks() && backup_blocks_.size() < section->numBuffers) {
        return fail(kTooFewBackupBlocks,
                    "Kivra: Number of supplied buffer 0x%08x is smaller than expected in delta "
                    "0x%08x\n",
                    backup_blocks_.size(), section->numBuffers);
    }
    if (section->dwNumOfDeltas != 1) {
        return fail(kBadFragmentCount,
                    "Kivra: Number of fragments in section 0x%08x is not valid 0x%08x\n",
                    vcmG.current_section, section->dwNumOfDeltas);
    }
    if (section->sector_size != vcmG.sector_size) {
        return fail(kWrongBlockSize,
                    "Kivra: Block size mismatch - vcmG.sectorSz 0x%08x, g_block_sz 0x%08x, "
                    "num_blocks_in_sect, 0x%08x\n",
                    section->sector_size, vcmG.block_size, vcmG.sector_size / vcmG.block_size);
    }
    if (offset + section->delta_size > main_.size()) return fail(kBadFormat);
    return check_backup_space(section->numBuffers) && place_section(section) && read_tail(section);
}

bool Engine::place_section(Section* section) const {
    const std::uint32_t size = section->sector_size;
    if (start_address_ % size != 0) {
        return fail(kBadParameter, "Kivra: dwStartAddress %08x is not sector aligned.\n",
                    start_address_);
    }
    const std::uint32_t unit = is_set(kOffsetsInSectors) ? 1 : size;
    const std::uint64_t first = std::uint64_t{start_address_ / size} + section->oldOffset / unit;
    if (section->oldOffset != section->newOffset || section->oldOffset % unit != 0 ||
        first + section->sectors() > partition_sectors_) {
        return fail(kBadFormat);
    }
    section->start_sector = first;
    return true;
}

// What a visit allocates is given back behind it. `*offset` goes on to the next section.
template <typename Visit>
bool Engine::visit_section(const char* pass, std::uint32_t number, std::uint64_t* offset,
                           const Visit& visit) const {
    const ArenaScope scope;
    vcmG.current_section = number;
    if (pass != nullptr) {
        trace_if(kVerbose, "Kivra: %s delta %d out of %d\n", pass, number + 1, vcmG.num_sections);
    }
    Section section{};
    if (!read_section(*offset, &section)) return false;
    if (pass != nullptr) trace_section(section);
    *offset = section.next_offset();
    return visit(section) && ok();
}

template <typename Visit>
bool Engine::each_section(const char* pass, const Visit& visit) const {
    std::uint64_t offset = (main_.flags & kSeveralSections) != 0 ? Header::kSize : 0;
    for (std::uint32_t number = 0; number < vcmG.num_sections; ++number) {
        if (!visit_section(pass, number, &offset, visit)) return false;
    }
    return true;
}

// Adds up the sizes, and makes sure that no sector has two uses.
bool Engine::survey() {
    const ArenaScope scope;
    std::span<Range> extents;
    if (!allocate(&extents, vcmG.num_sections)) return false;
    const bool is_read = each_section(nullptr, [&](const Section& section) {
        if (section.sectors() != 0) {
            extents[vcmG.current_section] = {section.start_sector,
                                             section.start_sector + section.sectors()};
        }
        progress.now.bytes_total += section.new_size;
        most_buffers_ = std::max(most_buffers_, section.total_buffers());
        return true;
    });
    if (!is_read) return false;
    progress.now.sectors_total = std::max(1u, pieces(progress.now.bytes_total, vcmG.sector_size));

    std::ranges::sort(extents, {}, &Range::end);
    const auto overlap = [](Range a, Range b) { return a.end > b.begin; };
    if (std::ranges::adjacent_find(extents, overlap) != extents.end()) return fail(kBadFormat);
    return each_section(nullptr, [&](const Section& section) {
        std::ranges::sort(section.internal_buffers);
        std::uint64_t free_from = 0;
        for (const std::uint16_t number : section.internal_buffers) {
            const std::uint64_t sector = std::uint64_t{section.start_sector} + number;
            const auto next = std::ranges::upper_bound(extents, sector, {}, &Range::end);
            if (sector < free_from || sector >= partition_sectors_ ||
                (next != extents.end() && next->begin <= sector)) {
                return fail(kBadFormat);
            }
            free_from = sector + 1;
        }
        return true;
    });
}

// ---- The passes

bool Engine::build(Plan* plan) const {
    plan->work = work_;
    return kv_section_plan(plan);
}

bool Engine::verify(const Section& section, bool as_new) const {
    if (as_new) {
        return kv_new_image_check(section, work_) ||
               fail(kNotNewImage, "Kivra: Image is not B, delta section %d\n",
                    vcmG.current_section);
    }
    return kv_old_image_check(section, work_) ||
           fail(kNotOldImage, "Kivra: Image is not A, delta section %d\n", vcmG.current_section);
}

bool Engine::judge(const Plan& plan) {
    const auto resume = scout_.kv_resume_point(plan);
    if (resume) findings_[vcmG.current_section] = {*resume, true};
    return resume.has_value();
}

bool Engine::scout(const Section& section) {
    // Of several plans, none may turn out wrong when the first has been carried out.
    const bool is_one_of_several = vcmG.num_sections > 1;
    const bool is_planned = is_one_of_several || !section.excluded.ranges.empty();
    Plan plan(section);
    if (is_planned && !build(&plan)) return false;
    if (const auto resume = is_planned ? Scout::find_lost_excluded_bytes(plan) : std::nullopt) {
        findings_[vcmG.current_section] = {*resume, true};
        is_untouched_ = false;
        return true;
    }
    if (!kv_old_image_check(section, work_)) {
        is_untouched_ = false;
        return ok() && (is_planned || build(&plan)) && judge(plan);
    }
    // An old image that the update does not overwrite tells nothing by being whole.
    const bool tells_nothing =
        is_one_of_several && !kv_section_trimmed_overlap(section) && !is_set(kNoBackups);
    return !tells_nothing || judge(plan);
}

bool Engine::scout_pass() {
    if (!each_section("Scout", [&](const Section& section) { return scout(section); })) {
        return false;
    }
    if (is_untouched_) {  // whatever marks there are belong to another update
        std::ranges::fill(findings_, Finding{});
        return true;
    }
    // A section that has only grown is finished and whole at once. Doing it again would overwrite
    // the buffers of a later one.
    const auto look_again = [&](const Section& section) {
        Plan plan(section);
        return findings_[vcmG.current_section].is_judged || (build(&plan) && judge(plan));
    };
    if (!std::ranges::all_of(findings_, &Finding::is_judged) &&
        !each_section("Scout", look_again)) {
        return false;
    }
    return !scout_.has_found_corruption() ||
           fail(kCorruptImage, "Kivra: Current app is corrupt or mismatch in delta base version\n");
}

// No mark of another update may be found after a power cut.
bool Engine::blank_buffers() const {
    return is_set(kSkipBackupWrites) || (blank_backup_blocks(work_, most_buffers_) &&
                                         each_section(nullptr, [&](const Section& section) {
                                             return blank_internal_buffers(section, work_);
                                         }));
}

bool Engine::update(const Section& section) {
    Plan plan(section);
    if (!build(&plan) || !kv_section_apply(plan, findings_[vcmG.current_section].resume)) {
        return false;
    }
    progress.now.bytes_done += section.new_size;
    progress.now.bytes_at_work = 0;
    return kv_progress_update();
}

bool Engine::update_pass() {
    progress.now.sectors_verified = progress.now.sectors_total;
    if (!each_section("Updating", [&](const Section& section) { return update(section); })) {
        return false;
    }
    return !vcmG.uses_backups || each_section(nullptr, [&](const Section& section) {
        return blank_internal_buffers(section, work_);
    });
}

// Proves every plan, and shows what comes of it, from the partition's front to its back.
bool Engine::rehearse() const {
    struct Place {
        std::uint32_t start_sector, number, offset;
    };
    std::span<Place> places;
    if (!allocate(&places, vcmG.num_sections)) return false;
    const auto note_place = [&](const Section& section) {
        places[vcmG.current_section] = {section.start_sector, vcmG.current_section,
                                        static_cast<std::uint32_t>(section.offset)};
        return section.offset <= UINT32_MAX || fail(kBadFormat);
    };
    if (!each_section(nullptr, note_place)) return false;
    std::ranges::sort(places, {}, &Place::start_sector);

    const bool has_preview = vcmG.device.services->preview != nullptr;
    const auto make = [&](const Section& section) {
        Plan plan(section);
        return build(&plan) && (!has_preview || preview_section(plan));
    };
    const auto blank = [&](const Section& section) {
        return blank_internal_buffers(section, work_);
    };
    for (const Place& place : places) {
        std::uint64_t offset = place.offset;
        if (!visit_section("Scout", place.number, &offset, make)) return false;
    }
    return !has_preview || each_section(nullptr, blank);
}

// Checks the delta as a whole, and what the device offers for it.
bool Engine::prepare(std::uint32_t operation) {
    vcmG.operation = operation;
    vcmG.uses_backups = operation == kUpdate || operation == kUpdateWithoutScout;
    vcmG.sector_size = main_.sector_size;
    if (vcmG.backup_file != kNoFile) vcmG.block_size = main_.sector_size;
    if (uses_backup_blocks()) vcmG.backup_table = backup_blocks_;
    trace_start();

    if (!check_backup_blocks() || !kv_engine_init()) return false;
    if (operation > kPlanOnly) {
        return fail(kBadOperation, "Kivra: Invalid operation number %d\n", operation);
    }
    if (!check_geometry()) return false;
    if (operation == kReverseUpdate) {
        return fail(kNoReverseUpdate,
                    "Kivra: Cannot do reverse update as UPI does not support it\n");
    }
    if ((main_.flags & kSeveralSections) != 0) vcmG.num_sections = main_.dwNumOfDeltas;
    if (vcmG.num_sections == 0 || vcmG.num_sections > kMostSections) return fail(kBadFormat);
    return survey() && allocate_buffer(&work_, vcmG.sector_size);
}

bool Engine::run(std::uint32_t operation) {
    const bool wants_new = operation == kVerifyNew;
    if (wants_new || operation == kVerifySource) operation = kVerifyOld;
    if (!read_header(0, &main_)) return false;
    if (main_.newSize == 0) return true;
    if (operation == kUpdate && is_set(kNoScout)) operation = kUpdateWithoutScout;
    if (!prepare(operation)) return false;

    if (operation == kVerifyOld) {
        return each_section("Scout", [&](const Section& each) { return verify(each, wants_new); });
    }
    if (operation == kPlanOnly) return rehearse();
    if (!allocate(&findings_, vcmG.num_sections)) return false;
    const auto prove_plan = [&](const Section& section) {
        Plan plan(section);
        return build(&plan);
    };
    if (operation != kUpdateWithoutScout && !scout_pass()) return false;
    if (is_untouched_ && vcmG.uses_backups) {
        const bool is_proved = operation == kUpdate && vcmG.num_sections > 1;  // by the scout
        if (!(is_proved || each_section(nullptr, prove_plan)) || !blank_buffers()) return false;
    }
    return update_pass();
}

}  // namespace

Result kv_image_update_start(const Device& device, std::uint32_t start_address, Bytes ram,
                             std::span<const std::uint32_t> backup_blocks, std::uint32_t operation,
                             FileHandle backup_file) {
    vcmG = {.device = device,
            .run_flags = vcmG.run_flags & kDeviceBits,
            .backup_table = {},
            .backup_file = backup_file};
    if (backup_file == kNoFile &&
        (device.services->block_size(device.user, &vcmG.block_size) != kOk ||
         vcmG.block_size == 0)) {
        fail(kWrongBlockSize, "Kivra: Error getting block size\n");
    } else if (operation == kCheckRun) {
        fail(kBadOperation);
    } else {
        mal_create(ram.data(), ram.size());
        if (Engine(start_address, ram, backup_blocks).run(operation)) kv_progress_update();
        mal_free_all();
    }
    return vcmG.last_error;
}

}  // namespace installer

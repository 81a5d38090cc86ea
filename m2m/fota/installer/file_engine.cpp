#include "m2m/fota/installer/file_engine.h"

#include <algorithm>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/control.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/progress.h"
#include "m2m/fota/installer/signature.h"

namespace installer {
namespace {

constexpr std::int64_t kEndOfList = 0x0FFFFFFF'FFFFFFFF;
constexpr std::uint32_t kRegionCountBits = 0xFFFFFF;
constexpr unsigned kKindShift = 30;

// Bytes that a signature leaves out.
struct Exception {
    enum Side : std::uint32_t { kSource = 1, kTarget = 2 };
    std::uint64_t start, length;
    std::uint32_t sides;
};

// `base + step`, if so many bytes lie there in a file of that size.
bool place_in(std::uint64_t size, std::uint64_t base, std::int64_t step, std::uint64_t length,
              std::uint64_t* start) {
    *start = base + static_cast<std::uint64_t>(step);
    return (*start <= size && length <= size - *start) || fail(kBadFormat);
}

class FileEngine {
  public:
    FileEngine(const FilePair& files, const FileDelta& delta, Bytes buffers)
        : files_(files),
          delta_(delta),
          buffer_(buffers.first(header_.sector_size)),
          io_(files, buffers.last(header_.sector_size)) {}

    bool run(std::uint32_t operation, std::uint64_t available_slots);

  private:
    bool has(DeltaFlag flag) const { return (header_.runtype_flags & flag) != 0; }
    std::uint32_t region_count() const { return header_.dwNumOfDeltas & kRegionCountBits; }

    void trace_start(std::uint32_t operation) const;
    bool read_exceptions();
    Result kv_file_sig_check(Exception::Side side) const;
    bool find_resume_point();
    bool read_regions();
    bool read_order();
    template <typename Visit>
    bool each_gap(const Visit& visit) const;
    bool copy(std::uint64_t from, std::uint64_t to, std::uint64_t length);
    bool make(const Region& region, bool only_reads);
    bool make_all();

    const FilePair& files_;
    const FileDelta& delta_;
    const kv_delta_header& header_ = delta_.header;
    const Bytes buffer_;
    FileIo io_;
    bool is_in_place_ = false;

    Stream body_;
    std::span<Exception> exceptions_;
    std::span<Region> by_target_, by_order_;
    std::optional<std::uint32_t> resume_at_;
};

void FileEngine::trace_start(std::uint32_t operation) const {
    if ((header_.flags & kTraceFiles) == 0) return;
    trace("Kivra: Starting update. version: %s\n", kVersionText);
    trace("Kivra: Protocol versions UPI %d delta %d. Scout versions UPI %d scout %d\n",
          kProtocolVersion, header_.ver, kScoutVersion, header_.scout_ver);
    trace("Kivra: OEM parameters. RAM <0x%08x, 0x%08x>, Operation %d\n",
          reinterpret_cast<std::uintptr_t>(free_memory().data()), free_memory().size(), operation);
    trace("Kivra: Delta parameters: delta sig 0x%08x, delta size 0x%x%x, sector 0x%08x\n",
          header_.delta_sig, header_.delta_sizeH, header_.delta_size, header_.sector_size);
}

// Leaves `body_` behind the list.
bool FileEngine::read_exceptions() {
    if (!body_.open(delta_.rest)) return false;
    std::uint64_t count = 0;
    for (; ok() && body_.z64() != kEndOfList; ++count) body_.z64();
    if (!ok()) return false;
    if (count * sizeof(Exception) > free_memory().size()) return fail(kGeneralFailure);
    if (!allocate(&exceptions_, count)) return false;
    body_.seek(0);
    std::uint64_t end = 0;
    for (Exception& exception : exceptions_) {
        const std::int64_t gap = body_.z64(), word = body_.z64();
        exception.length = word / 4;
        exception.sides = word % 4;
        if (gap < 0 || word < 0 || !place_in(INT64_MAX, end, gap, word / 4, &exception.start)) {
            return fail(kBadFormat);
        }
        end = exception.start + exception.length;
    }
    body_.z64();
    return ok();
}

// A file that ends too early differs.
Result FileEngine::kv_file_sig_check(Exception::Side side) const {
    const bool is_source = side == Exception::kSource;
    const std::uint64_t size = is_source ? files_.source_size : files_.target_size;
    const std::uint32_t expected = is_source ? delta_.source_sig : delta_.target_sig;
    std::uint32_t sig = 0;
    std::uint64_t at = 0;
    bool is_read = true;
    const auto sign_up_to = [&](std::uint64_t end) {
        for (end = std::min(end, size); is_read && at < end;) {
            const Bytes piece = buffer_.first(std::min<std::uint64_t>(buffer_.size(), end - at));
            is_read = KV_ReadFile(is_source ? files_.source : files_.target, at, piece) == kOk &&
                      count_verified_sector();
            sig = kv_signature(piece, sig);
            at += piece.size();
        }
    };
    kv_crc_select(has(kCastagnoli));
    for (const Exception& exception : exceptions_) {
        if ((exception.sides & side) == 0) continue;
        sign_up_to(exception.start);
        at = exception.start + exception.length;
    }
    sign_up_to(size);
    kv_crc_select(0);
    if (is_read && sig == expected) return kOk;
    trace(is_source ? "Kivra: Source signature 0x%08x and CRC 0x%08x mismatch\n"
                    : "Kivra: Target signature 0x%08x and CRC 0x%08x mismatch\n",
          expected, sig);
    return is_source ? kNotOldImage : kNotNewImage;
}

// For a file that is neither source nor target.
bool FileEngine::find_resume_point() {
    const auto record = is_in_place_ ? io_.read_resume_record() : std::nullopt;
    if (!record) return fail(kNotOldImage);
    if (record->state == ResumeRecord::kOnlyStarted) {
        return io_.restore_first_chunk() && check(kv_file_sig_check(Exception::kSource));
    }
    resume_at_ = record->index;
    return true;
}

bool FileEngine::read_regions() {
    if (!has(kStoredBody) && !body_.open({delta_.rest.offset + body_.position(), body_.left(),
                                          StreamPlace::kOpenLzma})) {
        return false;
    }
    if (!allocate(&by_target_, region_count()) || !allocate(&by_order_, region_count())) {
        return false;
    }
    std::uint64_t target_end = 0, source_end = 0;
    for (Region& region : by_target_) {
        const std::int64_t step = body_.z64();
        const std::uint32_t word = body_.le32();
        region.kind = static_cast<Region::Kind>(word >> kKindShift);
        region.length = word & ((1u << kKindShift) - 1);
        if (!ok() || region.kind > Region::kRebuild ||
            !place_in(files_.target_size, target_end, step, region.length, &region.target)) {
            return fail(kBadFormat);
        }
        target_end = region.target + region.length;
        if (region.kind == Region::kInsert) continue;
        region.source_length = region.kind == Region::kRebuild ? body_.le32() : region.length;
        if (!place_in(files_.source_size, source_end, body_.z64(), region.source_length,
                      &region.source)) {
            return false;
        }
        source_end = region.source + region.source_length;
    }
    return read_order();
}

bool FileEngine::read_order() {
    for (Region& region : by_order_) region.order = UINT32_MAX;
    for (Region& region : by_target_) {
        region.order = body_.w();
        if (region.order >= by_order_.size() || by_order_[region.order].order != UINT32_MAX) {
            return fail(kBadFormat);
        }
        by_order_[region.order] = region;
    }
    body_.le32();  // how many of the last read nothing: the plan of the slots sees that itself

    std::ranges::sort(by_target_, {},
                      [](const Region& each) { return std::pair(each.target, each.length); });
    const auto is_in_source = [&](std::uint64_t begin, std::uint64_t end) {
        return begin < end && end + header_.newOffset <= files_.source_size &&
               (!is_in_place_ || header_.newOffset == 0);
    };
    return (each_gap(is_in_source) || fail(kBadFormat)) && ok();
}

// Calls `visit(begin, end)` for what no region makes. Regions that overlap give `begin > end`.
template <typename Visit>
bool FileEngine::each_gap(const Visit& visit) const {
    std::uint64_t end = 0;
    for (const Region& region : by_target_) {
        if (region.target != end && !visit(end, region.target)) return false;
        end = region.target + region.length;
    }
    return end == files_.target_size || visit(end, files_.target_size);
}

bool FileEngine::copy(std::uint64_t from, std::uint64_t to, std::uint64_t length) {
    for (std::uint64_t done = 0; done < length; done += buffer_.size()) {
        const Bytes piece = buffer_.first(std::min<std::uint64_t>(buffer_.size(), length - done));
        if (!io_.kv_source_read(from + done, piece) || !io_.kv_target_write(to + done, piece)) {
            return false;
        }
    }
    return true;
}

// With `only_reads` its part of the delta is passed over, and neither file is touched.
bool FileEngine::make(const Region& region, bool only_reads) {
    if (region.kind == Region::kCopy) {
        return only_reads || copy(region.source, region.target, region.length);
    }
    if (region.kind == Region::kRebuild) {
        return rebuild_region(body_, region, only_reads ? nullptr : &io_, buffer_);
    }
    for (std::uint32_t done = 0; done < region.length;) {
        const Bytes piece = buffer_.first(std::min(buffer_.size(), region.length - done));
        if (!body_.read(piece)) return false;
        if (!only_reads && !io_.kv_target_write(region.target + done, piece)) return false;
        done += piece.size();
    }
    return true;
}

bool FileEngine::make_all() {
    if (is_in_place_ && !(io_.plan(by_order_, header_.numBuffers) && (resume_at_ || io_.begin()))) {
        return false;
    }
    progress.now.half_steps_total = by_order_.size();
    for (const Region& region : by_order_) {
        if (resume_at_ >= region.order) {
            io_.replay(region.order);
        } else if (is_in_place_ && !io_.kv_resume_record_write(region.order)) {
            return false;
        }
        progress.now.half_steps = region.order;
        if (!kv_progress_update() || !make(region, resume_at_ > region.order)) return false;
    }
    if (is_in_place_) return io_.finish();
    return !has(kNoBackups) || each_gap([&](std::uint64_t begin, std::uint64_t end) {
        return copy(header_.newOffset + begin, begin, end - begin);
    });
}

bool FileEngine::run(std::uint32_t operation, std::uint64_t available_slots) {
    if (operation == kUpdateUnchecked) operation = kUpdateWithoutScout;
    trace_start(operation);
    if (!read_exceptions()) return false;
    if (operation == kVerifyNew) return check(kv_file_sig_check(Exception::kTarget));
    if (operation == kVerifyOld || operation == kVerifySource) {
        return check(kv_file_sig_check(Exception::kSource));
    }

    is_in_place_ =
        operation != kDump && !has(kNoBackups) && files_.source_size != 0 && region_count() != 0;
    if (is_in_place_ && available_slots < header_.numBuffers) {
        return fail(kNoBackupSpace, "Kivra: Not enough backup, needed %d, given %d\n",
                    header_.numBuffers, static_cast<std::uint32_t>(available_slots));
    }
    if (operation != kDump && operation != kUpdateWithoutScout &&
        kv_file_sig_check(Exception::kSource) != kOk) {
        if (kv_file_sig_check(Exception::kTarget) == kOk) return ok();
        if (!find_resume_point()) return false;
    }
    if (!read_regions()) return false;

    // A body that turns out damaged halfway would cost the only copy of the file.
    if (operation == kDump || is_in_place_) {
        const std::uint32_t first = body_.position();
        if (!std::ranges::all_of(by_order_, [&](const Region& each) { return make(each, true); })) {
            return false;
        }
        body_.seek(first);
    }
    return operation == kDump || (make_all() && check(KV_SyncFile(files_.target)));
}

}  // namespace

bool kv_update_engine(const FilePair& files, const FileDelta& delta, std::uint32_t operation,
                      std::uint64_t available_slots) {
    const ArenaScope scope;
    Bytes buffers;
    if (delta.header.sector_size == 0) return fail(kBadFormat);
    return allocate_buffer(&buffers, 2ull * delta.header.sector_size) &&
           FileEngine(files, delta, buffers).run(operation, available_slots);
}

}  // namespace installer

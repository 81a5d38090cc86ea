#include "m2m/fota/installer/file_io.h"

#include <algorithm>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/files.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

enum Slot : std::uint32_t { kInTheFile = 0, kOldFirst = 1, kNewFirst = 2, kFirstFree = 3 };
constexpr std::uint8_t kMarker[19] = "KV-RESUME-RECORD-1";
constexpr std::uint8_t kStamp[4] = {};

}  // namespace

bool FileIo::kv_source_read(std::uint64_t position, Bytes out) {
    if (regions_.empty()) return check(KV_ReadFile(files_.source, position, out));
    while (!out.empty()) {
        const std::uint32_t first = position / chunk_size(), offset = position % chunk_size();
        const std::uint32_t slot = slot_of_[first];
        std::uint32_t size = chunk_size() - offset;
        for (std::uint32_t more = 1; size < out.size(); ++more, size += chunk_size()) {
            if (slot_of_[first + more] != (slot == kInTheFile ? kInTheFile : slot + more)) break;
        }
        const Bytes piece = out.first(std::min(size, out.size()));
        if (!check(slot == kInTheFile
                       ? KV_ReadFile(files_.source, position, piece)
                       : KV_ReadFile(files_.temporary, slot_position(slot) + offset, piece))) {
            return false;
        }
        position += piece.size();
        out = out.subspan(piece.size());
    }
    return true;
}

bool FileIo::kv_target_write(std::uint64_t position, std::span<const std::uint8_t> data) {
    if (!regions_.empty() && position < chunk_size()) {
        const auto head = data.first(std::min<std::size_t>(data.size(), chunk_size() - position));
        if (!check(KV_WriteFile(files_.temporary, slot_position(kNewFirst) + position, head))) {
            return false;
        }
        position += head.size();
        data = data.subspan(head.size());
    }
    return data.empty() || check(KV_WriteFile(files_.target, position, data));
}

std::optional<ResumeRecord> FileIo::read_resume_record() const {
    std::uint8_t bytes[ResumeRecord::kSize];
    if (files_.temporary == kNoFile || KV_ReadFile(files_.temporary, 0, bytes) != kOk) return {};
    ByteReader in(bytes, sizeof bytes);
    const ResumeRecord record{in.le32(), static_cast<std::int32_t>(in.le32())};
    if (!std::ranges::equal(in.bytes(sizeof kMarker), kMarker)) return {};
    return record;
}

bool FileIo::restore_first_chunk() {
    return check(KV_ReadFile(files_.temporary, slot_position(kOldFirst), old_chunk(0))) &&
           check(KV_WriteFile(files_.target, 0, old_chunk(0))) && check(KV_SyncFile(files_.target));
}

bool FileIo::plan(std::span<const Region> regions, std::uint32_t slots) {
    const std::uint64_t chunks = (files_.source_size + chunk_size() - 1) / chunk_size();
    if (slots < kFirstFree || chunk_size() < ResumeRecord::kSize) return fail(kBadFormat);
    if (!allocate(&slot_of_, chunks) || !allocate(&read_until_, chunks) ||
        !allocate(&free_from_, slots)) {
        return false;
    }
    regions_ = regions;
    for (const Region& region : regions) {
        const std::uint64_t end = region.source + region.source_length;
        for (auto at = region.source; at < end; at += chunk_size() - at % chunk_size()) {
            read_until_[at / chunk_size()] = region.order + 1;
        }
    }
    forget_slots();
    for (std::uint32_t index = 0; index < regions.size(); ++index) {
        if (!take_slots(index, false)) return false;
    }
    forget_slots();
    return true;
}

bool FileIo::begin() {
    std::ranges::fill(chunk_, 0);
    const auto stamp = std::span(kStamp).first(std::min(sizeof kStamp, old_chunk(0).size()));
    return check(KV_ReadFile(files_.source, 0, old_chunk(0))) &&
           check(KV_WriteFile(files_.temporary, slot_position(kOldFirst), chunk_)) &&
           check(KV_WriteFile(files_.temporary, slot_position(kNewFirst), chunk_)) &&
           write_record({0, ResumeRecord::kOnlyStarted}) &&
           check(KV_WriteFile(files_.target, 0, stamp));
}

bool FileIo::kv_resume_record_write(std::uint32_t index) {
    return check(KV_SyncFile(files_.target)) &&
           (index == ResumeRecord::kAllDone || take_slots(index, true)) &&
           write_record({index, static_cast<std::int32_t>(highest_slot_)});
}

bool FileIo::finish() {
    const Bytes first = chunk_.first(std::min<std::uint64_t>(chunk_size(), files_.target_size));
    return kv_resume_record_write(ResumeRecord::kAllDone) &&
           check(KV_ReadFile(files_.temporary, slot_position(kNewFirst), first)) &&
           check(KV_WriteFile(files_.target, 0, first));
}

Bytes FileIo::old_chunk(std::uint64_t number) const {
    return chunk_.first(
        std::min<std::uint64_t>(chunk_size(), files_.source_size - number * chunk_size()));
}

void FileIo::forget_slots() {
    std::ranges::fill(slot_of_, kInTheFile);
    std::ranges::fill(free_from_, 0);
    slot_of_[0] = kOldFirst;
    highest_slot_ = kNewFirst;
}

// A cut during these saves makes the region before run again, so that one's slots stay too.
bool FileIo::take_slots(std::uint32_t index, bool saves) {
    const Region& region = regions_[index];
    const std::uint64_t end = std::min(region.target + region.length, files_.source_size);
    for (auto at = region.target; at < end; at += chunk_size() - at % chunk_size()) {
        const std::uint32_t chunk = at / chunk_size();
        if (slot_of_[chunk] != kInTheFile || read_until_[chunk] <= index) continue;
        std::uint32_t slot = kFirstFree;
        while (slot < free_from_.size() && free_from_[slot] > index) ++slot;
        if (slot == free_from_.size()) {
            return fail(kNoBackupSpace, "Kivra: Not enough backup, needed %d, given %d\n", slot + 1,
                        slot);
        }
        free_from_[slot] = read_until_[chunk] + 1;
        slot_of_[chunk] = slot;
        highest_slot_ = std::max(highest_slot_, slot);
        if (saves &&
            !(check(KV_ReadFile(files_.source, slot_position(chunk), old_chunk(chunk))) &&
              check(KV_WriteFile(files_.temporary, slot_position(slot), old_chunk(chunk))))) {
            return false;
        }
    }
    return true;
}

bool FileIo::write_record(ResumeRecord record) {
    std::uint8_t bytes[ResumeRecord::kSize] = {};
    ByteWriter out(bytes, sizeof bytes);
    out.le32(record.index);
    out.le32(record.state);
    out.bytes(kMarker);
    return check(KV_SyncFile(files_.temporary)) &&
           check(KV_WriteFile(files_.temporary, 0, bytes)) && check(KV_SyncFile(files_.temporary));
}

}  // namespace installer

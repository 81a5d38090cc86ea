// The files of one update, as its regions read and write them.
//
// In place, source and target are one file, and a temporary one holds slots of a chunk each:
//
//     0      the resume record: which region is next
//     1      the old first chunk
//     2      the new first chunk, which reaches the file last
//     3 ...  old chunks that were overwritten and are still read
//
// Until then the file begins with four zeros, so that nobody takes it for whole.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "m2m/fota/installer/data_stream.h"

namespace installer {

struct FilePair {
    FileHandle source = kNoFile, target = kNoFile, temporary = kNoFile;
    std::uint64_t source_size = 0, target_size = 0;
};

struct Region {
    enum Kind : std::uint32_t { kInsert = 0, kCopy = 1, kRebuild = 2 };

    std::uint64_t target, source;
    std::uint32_t length, source_length;
    Kind kind;
    std::uint32_t order;
};

struct ResumeRecord {
    static constexpr std::uint32_t kSize = 50, kAllDone = 0x7FFFFFFF;
    static constexpr std::int32_t kOnlyStarted = -1;

    std::uint32_t index;
    std::int32_t state;  // else the highest slot that is filled
};

class FileIo : public FileAccess {
  public:
    FileIo(const FilePair& files, Bytes chunk) : files_(files), chunk_(chunk) {}

    bool kv_source_read(std::uint64_t position, Bytes out) override;
    bool kv_target_write(std::uint64_t position, std::span<const std::uint8_t> data) override;

    // ---- In place

    std::optional<ResumeRecord> read_resume_record() const;
    [[nodiscard]] bool restore_first_chunk();

    // Fails when the slots will not do. `regions` are in the order of their making, and stay.
    [[nodiscard]] bool plan(std::span<const Region> regions, std::uint32_t slots);
    [[nodiscard]] bool begin();
    // Before each region: saves what it overwrites, and notes that it is next. For the regions up
    // to that of the resume record, `replay` finds the slots without writing.
    [[nodiscard]] bool kv_resume_record_write(std::uint32_t index);
    void replay(std::uint32_t index) { take_slots(index, false); }
    [[nodiscard]] bool finish();

  private:
    std::uint32_t chunk_size() const { return chunk_.size(); }
    std::uint64_t slot_position(std::uint32_t slot) const {
        return std::uint64_t{slot} * chunk_size();
    }
    Bytes old_chunk(std::uint64_t number) const;
    void forget_slots();
    bool take_slots(std::uint32_t index, bool saves);
    bool write_record(ResumeRecord record);

    const FilePair files_;
    const Bytes chunk_;
    std::span<const Region> regions_;      // none unless it is in place
    std::span<std::uint32_t> slot_of_;     // by source chunk; 0: it is in the file
    std::span<std::uint32_t> read_until_;  // by source chunk: the region behind its last reader
    std::span<std::uint32_t> free_from_;   // by slot: the region that may take it
    std::uint32_t highest_slot_ = 0;
};

}  // namespace installer

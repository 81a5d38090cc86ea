#include "m2m/fota/installer/partitions.h"

#include <cstdio>
#include <cstring>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/checks.h"
#include "m2m/fota/installer/engine.h"
#include "m2m/fota/installer/file_update.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/installer.h"
#include "m2m/fota/installer/progress.h"
#include "m2m/fota/installer/tree_record.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr std::uint32_t kMostParts = 26;  // each has a letter

// The delta of one partition.
struct Part {
    std::uint64_t base;
    bool is_tree;
    const kv_partition_data* partition;
};

std::span<const kv_partition_data> partitions_of(const kv_device_data& data) {
    return {data.partitions, data.partition_count};
}

Path folder_of(const kv_device_data& data, std::uint32_t part) {
    const char letter[] = {static_cast<char>('a' + part), '\0'};
    return {data.temporary_path, letter};
}

// A finished image must leave the backups of a later one alone, so each has its own file.
bool update_image(const kv_device_data& data, const Part& part, std::uint32_t number,
                  std::uint32_t operation) {
    const auto run = [&](FileHandle file) {
        return kv_image_update_start(
                   data.device, part.partition->start_address, {data.ram, data.ram_size},
                   {data.backup_blocks, data.backup_count}, operation, file) == kOk;
    };
    const bool writes = operation == kUpdate || operation == kUpdateWithoutScout;
    if (!writes || data.temporary_path == nullptr) return run(kNoFile);
    char suffix[12] = "";
    if (number != 0) std::snprintf(suffix, sizeof suffix, "%u", number);
    const Path path(data.temporary_path, "/fw_backup", suffix);
    File file;
    // After a failure the next run needs the file.
    return check(file.open(path, Access::kReadWrite)) && run(file) && check(file.close()) &&
           check(KV_DeleteFile(path));
}

bool kv_update_fs_partition(const kv_device_data& data, std::span<const Part> parts,
                            std::uint32_t operation) {
    for (std::uint32_t number = 0; number < parts.size(); ++number) {
        const Part& part = parts[number];
        delta_base = part.base;
        if (part.is_tree) {
            const char* const from = part.partition->source_root;
            const char* const to = part.partition->target_root;
            const Path folder = folder_of(data, number);
            kv_fs_update(data.device, {from, to != nullptr ? to : from, folder},
                         {data.ram, data.ram_size}, operation);
        } else {
            update_image(data, part, number, operation);
        }
        if (!ok()) return false;
        ++progress.sections_done;
        kv_progress_reset();
    }
    return true;
}

// ---- Finding the parts

class Parts {
  public:
    explicit Parts(const kv_device_data& data) : data_(data) {}
    std::span<const Part> all() const { return {parts_, count_}; }

    // The deltas of the raw partitions follow each other; only the first has been checked.
    bool find_images(Header header) {
        for (const kv_partition_data& partition : partitions_of(data_)) {
            if (partition.kind == kFileSystem) continue;
            if (count_ != 0 && !read_checked_header(data_.operation, &header)) return false;
            if (!add(header, &partition)) return false;
        }
        return count_ != 0 ||
               fail(kNoSuchPartition,
                    "Kivra: Error - No FOTA/FS_IMAGE partition data specified in device data\n");
    }

    bool find_chain(Header header) {
        const bool has_names = (header.runtype_flags & kSeveralPartitions) != 0;
        while (!is_name_list(header)) {
            if (!add(header, nullptr)) return false;
            if ((header.runtype_flags & kLastPart) != 0) return match_by_kind();
            if (!read_header(0, &header)) return false;
        }
        return has_names ? match_by_name(header) : match_by_kind();
    }

  private:
    bool add(const Header& header, const kv_partition_data* partition) {
        if (header.size() == 0) return fail(kCorruptDelta, "Kivra: One of the delta sizes is 0\n");
        if (count_ == kMostParts) return fail(kBadFormat);
        parts_[count_++] = {delta_base, (header.runtype_flags & kFileTree) != 0, partition};
        delta_base += header.size();
        return true;
    }

    static bool suits(const kv_partition_data& partition, const Part& part) {
        return (partition.kind == kFileSystem) == part.is_tree;
    }
    static bool refuse(std::uint32_t number, const char* name) {
        return fail(kNoSuchPartition,
                    "Kivra: Error - Partition Number %d (%s) not found in the device data\n",
                    number, name);
    }

    bool match_by_kind() {
        std::uint32_t matched = 0;
        for (const kv_partition_data& partition : partitions_of(data_)) {
            if (matched < count_ && suits(partition, parts_[matched])) {
                parts_[matched++].partition = &partition;
            }
        }
        return matched == count_ || refuse(matched, "");
    }

    bool match_by_name(const Header& list) {
        const ArenaScope scope;
        Stream lengths, names;
        if (!lengths.open({0, list.delta_size}) || !names.open({0, list.delta_size})) return false;
        lengths.seek(kNameListOffset);
        if (lengths.le32() != count_) return fail(kBadFormat);
        names.seek(lengths.position() + 4 * count_);
        for (std::uint32_t number = 0; number < count_; ++number) {
            std::uint8_t bytes[256] = {};
            const char* const name = reinterpret_cast<const char*>(bytes);
            const std::uint32_t length = lengths.le32();
            if (length >= sizeof bytes || !names.read({bytes, length})) return fail(kBadFormat);
            for (const kv_partition_data& partition : partitions_of(data_)) {
                if (partition.name != nullptr && std::strcmp(partition.name, name) == 0 &&
                    suits(partition, parts_[number])) {
                    parts_[number].partition = &partition;
                }
            }
            if (parts_[number].partition == nullptr) return refuse(number, name);
        }
        return ok();
    }

    const kv_device_data& data_;
    Part parts_[kMostParts];
    std::uint32_t count_ = 0;
};

// ---- Several partitions: none is touched before all are known to fit

bool is_marked(const char* marker, std::uint32_t delta_sig) {
    File file;
    std::uint8_t word[4];
    return file.open(marker, Access::kRead) == kOk && KV_ReadFile(file, 0, word) == kOk &&
           ByteReader(word, sizeof word).le32() == delta_sig;
}

bool mark(const char* marker, std::uint32_t delta_sig) {
    File file;
    std::uint8_t word[4];
    ByteWriter(word, sizeof word).le32(delta_sig);
    return check(file.open(marker, Access::kWrite)) && check(KV_WriteFile(file, 0, word)) &&
           check(file.close());
}

// After a verification that has failed. True when there is nothing to do.
bool look_for_target(const kv_device_data& data, std::span<const Part> parts) {
    if (vcmG.last_error == kNotOldImage) {
        take_error();
        trace("Kivra: Error in verifying source. Check if target...\n");
        if (kv_update_fs_partition(data, parts, kVerifyNew)) {
            trace("Kivra: Input is already target\n");
        } else {
            take_error();
            fail(kNotOldImage, "Kivra: Input is neither source nor target\n");
        }
    }
    for (std::uint32_t number = 0; number < parts.size(); ++number) {
        remove_tree_record(folder_of(data, number));
        KV_DeleteFolder(folder_of(data, number));
    }
    return ok();
}

bool update_together(const kv_device_data& data, std::span<const Part> parts,
                     std::uint32_t delta_sig) {
    const Path marker(data.temporary_path, "/update_started");
    std::uint32_t operation = kUpdate;
    if (!is_marked(marker, delta_sig)) {
        progress.sections_expected *= 2;
        if (!kv_update_fs_partition(data, parts, kVerifySource))
            return look_for_target(data, parts);
        if (!mark(marker, delta_sig)) return false;
        operation = kUpdateWithoutScout;
    }
    return kv_update_fs_partition(data, parts, operation) && check(KV_DeleteFile(marker));
}

}  // namespace

bool kv_update_partitions(const kv_device_data& data) {
    kv_progress_reset_all();
    Header header;
    if (!read_header(0, &header)) return false;
    if (!is_set(kLittleEndian)) {
        return fail(kWrongByteOrder,
                    "Kivra: Inconsistent endinanness between this computer, client and delta.\n");
    }
    if (!is_image_delta(header) && data.temporary_path == nullptr) {
        return fail(kBadParameter,
                    "Kivra: Error - Temp path cannot be NULL in file system update\n");
    }
    Parts parts(data);
    if (!(is_image_delta(header) ? parts.find_images(header) : parts.find_chain(header)))
        return false;
    progress.sections_expected = parts.all().size();

    const bool is_together =
        parts.all().size() > 1 && data.operation == kUpdate && data.temporary_path != nullptr;
    if (!(is_together ? update_together(data, parts.all(), header.delta_sig)
                      : kv_update_fs_partition(data, parts.all(), data.operation))) {
        return false;
    }
    progress.sections_done = progress.sections_expected = 1;
    return kv_progress_update();
}

}  // namespace installer

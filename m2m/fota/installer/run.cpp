// A run: first the information pass, which proves the delta whole, then the update pass.
#include <cstring>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/checks.h"
#include "m2m/fota/installer/engine.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/installer.h"
#include "m2m/fota/installer/progress.h"

namespace installer {
namespace {

constexpr std::uint32_t kLeastRam = 65540;
constexpr std::uint32_t kLeastRamToTest = 65792;

// ---- The information pass

void dump(const kv_delta_header& header) {
    using H = kv_delta_header;
    enum Form { kHex, kDecimal };
    static constexpr struct {
        const char* name;
        std::uint32_t H::*word;
        Form form;
    } kFields[] = {
        {"delta_sig", &H::delta_sig, kHex},
        {"delta_size", &H::delta_size, kDecimal},
        {"ver", &H::ver, kHex},
        {"scout_ver", &H::scout_ver, kHex},
        {"flags", &H::flags, kHex},
        {"runtype_flags", &H::runtype_flags, kHex},
        {"delta_sizeH", &H::delta_sizeH, kDecimal},
        {"dwNumOfBufferSectors", &H::numBuffers, kDecimal},
        {"dwNumOfExcludes", &H::dwNumOfExcludes, kDecimal},
        {"dwNumOfFrags", &H::dwNumOfDeltas, kDecimal},
        {"dwNumOfInnrBufferSectors", &H::numInternalBuffers, kDecimal},
        {"oldOffset", &H::oldOffset, kHex},
        {"newOffset", &H::newOffset, kHex},
        {"oldSize", &H::oldSize, kHex},
        {"newSize", &H::newSize, kHex},
        {"sector_size", &H::sector_size, kHex},
        {"page_size", &H::page_size, kHex},
        {"ram_size", &H::ram_size, kHex},
        {"z_del_sz", &H::z_del_sz, kHex},
        {"to_z_sz", &H::to_z_sz, kHex},
        {"del_sig", &H::del_sig, kHex},
        {"bg_ram_use", &H::bg_ram_use, kHex},
        {"vm_only_ram_use", &H::vm_only_ram_use, kHex},
    };
    trace("FOTA partition delta dump\n");
    for (const auto& field : kFields) {
        trace(
            field.form == kHex ? "Kivra: Delta Info: %s - 0x%x\n" : "Kivra: Delta Info: %s - %d\n",
            field.name, header.*field.word);
    }
}

std::uint32_t ram_for(const kv_delta_header& header, std::uint32_t operation) {
    if (operation != kVerifyOld && operation != kVerifyNew) return header.ram_size;
    return std::max(0x20000u, header.numBuffers + 0x10000);
}

bool read_checked_header(std::uint32_t operation, Header* header) {
    if (!read_header(0, header) || !refuse_file_system_image(*header)) return false;
    if (!kv_check_versions(*header, free_memory().size() >= kLeastRamToTest, operation)) {
        trace("Kivra: Delta is corrupted!\n");
        return false;
    }
    return header->size() != 0 || fail(kCorruptDelta, "Kivra: Delta size is 0\n");
}

bool kv_delta_info_report(kv_delta_report* report, const kv_device_data& data) {
    Header header;
    if (!read_checked_header(data.operation, &header)) return false;
    if (!is_image_delta(header)) return fail(kFailure);
    if (data.operation == kDump) dump(header);
    report->ram_size = ram_for(header, data.operation);
    return true;
}

// ---- The update pass

bool update_image(kv_device_data data, const kv_partition_data& partition) {
    const bool writes = data.operation == kUpdate || data.operation == kUpdateWithoutScout;
    const char* path = nullptr;
    FileHandle file = kNoFile;
    if (writes && data.temporary_path != nullptr) {
        path = kv_path_join(&data, data.temporary_path, "/fw_backup");
        if (path == nullptr) return fail(kNoRam);
        if (!check(KV_OpenFile(path, Access::kReadWrite, &file))) return false;
    }
    kv_image_update_start(data.device, partition.start_address, {data.ram, data.ram_size},
                          {data.backup_blocks, data.backup_count}, data.operation, file);
    // After a failure the next run needs the file.
    return (file == kNoFile || (check(KV_CloseFile(file, Access::kReadWrite)) && ok() &&
                                check(KV_DeleteFile(path)))) &&
           ok();
}

// The deltas of the raw partitions follow each other.
bool kv_update_fs_partition(const kv_device_data& data, Header header) {
    if (!is_image_delta(header)) {
        if (data.temporary_path != nullptr) return fail(kFailure);
        return fail(kBadParameter,
                    "Kivra: Error - Temp path cannot be NULL in file system update\n");
    }
    bool is_first = true;
    for (const kv_partition_data& partition : std::span(data.partitions, data.partition_count)) {
        if (partition.kind == kFileSystem) continue;
        if (!is_first && !read_checked_header(data.operation, &header)) return false;
        if (!update_image(data, partition)) return false;
        delta_base += header.size();
        is_first = false;
    }
    return !is_first ||
           fail(kNoSuchPartition,
                "Kivra: Error - No FOTA/FS_IMAGE partition data specified in device data\n");
}

bool kv_update_partitions(const kv_device_data& data) {
    kv_progress_reset_all();
    Header header;
    if (!read_header(0, &header)) return false;
    if (!is_set(kLittleEndian)) {
        return fail(kWrongByteOrder,
                    "Kivra: Inconsistent endinanness between this computer, client and delta.\n");
    }
    if (!kv_update_fs_partition(data, header)) return false;
    ++progress.sections_done;
    return kv_progress_update();
}

}  // namespace
}  // namespace installer

using namespace installer;

Result kv_installer_start(kv_device_data* data) {
    delta_base = 0;
    return kv_installer_entry(data, data->ram, data->ram_size, nullptr);
}

Result kv_installer_entry(kv_device_data* data, std::uint8_t* ram, std::uint32_t size,
                          kv_delta_report* report) {
    if (data->operation != kCheckRun) vcmG = {};
    vcmG.device = data->device;
    vcmG.last_error = kOk;
    if (report == nullptr && data->operation != kCheckRun && data->operation != kDump) {
        std::uint32_t required = 0;
        if (!check(kv_ram_size_required(&required, data))) return vcmG.last_error;
        if (data->ram_size < required) {
            fail(kNoRam, "Kivra: Not enough RAM, minimum required 0x%08x\n", required);
            return kNoRam;
        }
    }
    if (ram == nullptr) return kBadParameter;
    std::memset(ram, 0, size);
    mal_create(ram, size);

    kv_device_data own = *data;
    own.ram = ram;
    own.ram_size = size;
    report != nullptr ? kv_delta_info_report(report, own) : kv_update_partitions(own);
    return vcmG.last_error;
}

Result kv_ram_size_required(std::uint32_t* size, kv_device_data* data) {
    vcmG.device = data->device;
    if (data->ram_size < kLeastRam && data->operation != kDump) {
        trace("Kivra: Device data parameter ui32RamSize cannot be less than 0x%x\n", kLeastRam);
        return kCorruptDelta;
    }
    std::uint8_t small[256];
    const Bytes ram = data->ram != nullptr ? Bytes(data->ram, data->ram_size) : small;
    kv_delta_report report{};
    const Result result = kv_installer_entry(data, ram.data(), ram.size(), &report);
    *size = report.ram_size;
    return result;
}

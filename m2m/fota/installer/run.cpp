// A run: first the information pass, which proves the delta whole, then the update pass.
#include <cstring>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/checks.h"
#include "m2m/fota/installer/file_update.h"
#include "m2m/fota/installer/installer.h"
#include "m2m/fota/installer/partitions.h"
#include "m2m/fota/installer/tree_tables.h"

namespace installer {
namespace {

constexpr std::uint32_t kLeastRam = 65540;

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

bool report_part(kv_delta_report* report, const kv_device_data& data, const Header& header) {
    std::uint64_t ram = 0;
    if ((header.runtype_flags & kFileTree) != 0) {
        TreeInfo info;
        if (!read_tree_info(&info)) return false;
        const bool verifies = data.operation == kVerifyOld || data.operation == kVerifyNew;
        ram = info.ram_size + (verifies ? 0 : (info.min_alloc_ram_use + 1ull) * kRamUnit);
        if (data.operation == kDump) {
            kv_fs_update(data.device, {"", "", ""}, {data.ram, data.ram_size}, kDump);
        }
    } else if (!is_name_list(header)) {
        ram = ram_for(header, data.operation);
        if (data.operation == kDump) dump(header);
    }
    report->ram_size = std::clamp<std::uint64_t>(ram, report->ram_size, UINT32_MAX);
    return ok();
}

bool kv_delta_info_report(kv_delta_report* report, const kv_device_data& data) {
    *report = {};
    for (Header header;; delta_base += header.size()) {
        if (!read_checked_header(data.operation, &header) || !report_part(report, data, header)) {
            return false;
        }
        if (is_image_delta(header) || (header.runtype_flags & kLastPart) != 0) return true;
    }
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
    const std::uint64_t base = delta_base;
    report != nullptr ? kv_delta_info_report(report, own) : kv_update_partitions(own);
    delta_base = base;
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

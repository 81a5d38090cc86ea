// The delta installer rebuilds an image in place from the old one and a delta
// (docs/delta-format.md). Nothing but the flash outlives a run: after a power cut the same call
// finds out how far it had come.
//
//     run.cpp       checks versions and signature; partitions.cpp hands each image to
//     engine.cpp    which goes over the sections twice: to scout, and to update
//     format.cpp    reads headers and sections, and stream.cpp the streams in them
//     plan.cpp      order, buffers and copy segments of a section, checked whole
//     resume.cpp    where to go on, from the signatures of verify.cpp and the backup marks
//     rebuild.cpp   saves buffers and makes sectors, with the filter of fixup.cpp
//     blocks.cpp    the deflated blocks inside an image, which codec.cpp opens and closes
//     storage.cpp   the way to the device's blocks
//
// It also updates trees of files, on a device that has the services of files.h:
//
//     tree.cpp         checks the tree and runs the phases, by tree_tables.cpp and tree_record.cpp
//     file_update.cpp  one file, in the calling task or in one of workers.cpp
//     file_engine.cpp  its regions: file_io.cpp keeps what is overwritten, control.cpp rebuilds
//                      and data_stream.cpp reads and writes what is compressed
//
// The state is global: one call at a time.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/device.h"
#include "m2m/fota/package/delta_header.h"

struct kv_delta_report {
    std::uint32_t ram_size;
};

struct kv_section_report {  // sizes are without excluded bytes at the end
    std::uint32_t old_offset, old_size, new_offset, new_size, ram_size;
    bool operator==(const kv_section_report&) const = default;
};

installer::Result kv_installer_start(kv_device_data* data);
// With a report, the delta is only checked and described; `kDump` then traces its header.
installer::Result kv_installer_entry(kv_device_data* data, std::uint8_t* ram, std::uint32_t size,
                                     kv_delta_report* report);
// Checks versions and signature on the way. It can do without the RAM pointer.
installer::Result kv_ram_size_required(std::uint32_t* size, kv_device_data* data);

// ---- File trees

struct kv_fs_roots {
    const char* old_root;
    const char* new_root;   // the same text for an update in place
    const char* temporary;  // a folder for the records; its parent exists
};

struct kv_fs_options {
    // In the background only files change, each in one move. That call ends well at a file that
    // cannot be made, and `kFinishBackground` does the rest; it needs a device with workers.
    enum Mode : std::uint32_t { kOrdinary = 0, kNoMirror = 2, kBackground = 3 };

    Mode mode = kOrdinary;
    const char* entry = nullptr;  // only this one
    // Behind the updated file that the delta names.
    installer::Result (*in_update)(void* user) = nullptr;
};

// `kDump` lists the actions. The delta's signature is not checked here.
installer::Result kv_fs_update(const installer::Device& device, const kv_fs_roots& roots,
                               std::span<std::uint8_t> ram, std::uint32_t operation,
                               const kv_fs_options& options = {});
// All that a worker process does.
installer::Result kv_fs_worker_request(const installer::Device& device,
                                       std::span<const char* const> arguments);

// ---- Questions about a delta. None checks its signature.

std::uint32_t kv_upi_version();
std::uint32_t kv_scout_version();
const char* kv_build_tag();

// 0, or 1 when the header cannot be read.
int kv_delta_is_reverse(const installer::Device& device, bool* is_reverse);
int kv_delta_old_size(const installer::Device& device, std::uint32_t* size);
int kv_delta_new_size(const installer::Device& device, std::uint32_t* size);
int kv_section_buffers_get(const installer::Device& device, std::uint32_t* buffers,
                           std::uint32_t* sector_size);
// 0 when the header cannot be read.
std::uint32_t kv_delta_version(const installer::Device& device, std::span<std::uint8_t> ram);
std::uint32_t kv_delta_scout_version(const installer::Device& device, std::span<std::uint8_t> ram);

// Of a delta for one file system.
installer::Result kv_delta_partition_name_get(const installer::Device& device,
                                              std::span<char> name);
// The number of sections of an image delta, or a code.
std::uint32_t kv_report_sections(const kv_device_data& data, std::span<kv_section_report> sections);
// Unpacks the LZMA stream at `offset` of the delta. `*data` lies in `ram`.
installer::Result kv_stream_to_ram(const installer::Device& device, std::uint32_t offset,
                                   std::uint32_t size, std::span<std::uint8_t> ram,
                                   std::span<const std::uint8_t>* data);

// The text is taken from the front of the device data's RAM. Null when it does not fit.
const char* kv_path_join(kv_device_data* data, const char* folder, const char* name);
// The backups of files go to the folder "a" in `folder`. Answers that path, or null.
const char* kv_backup_folder_first(const char* folder);

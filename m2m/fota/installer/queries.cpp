// Questions about a delta, outside a run.
#include <cstdio>
#include <cstring>
#include <optional>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/checks.h"
#include "m2m/fota/installer/installer.h"
#include "platform/bytes/bytes.h"

using namespace installer;

namespace {

char g_backup_folder[1024];

void begin(const Device& device, Bytes ram = {}) {
    vcmG = {};
    vcmG.device = device;
    delta_base = 0;
    mal_create(ram.data(), ram.size());
}

std::optional<Header> first_header(const Device& device, Bytes ram = {}) {
    begin(device, ram);
    Header header;
    return read_header(0, &header) ? std::optional(header) : std::nullopt;
}

int get_word(const Device& device, std::uint32_t kv_delta_header::*word, std::uint32_t* out) {
    const auto header = first_header(device);
    if (header) *out = *header.*word;
    return header ? 0 : 1;
}

std::uint32_t get_version(const Device& device, Bytes ram, std::uint32_t kv_delta_header::*word) {
    const auto header = first_header(device, ram);
    if (!header) trace("Kivra: KV_GetDelta failed\n");
    return header ? *header.*word : 0;
}

bool read_partition_name(std::span<char> name) {
    // The last part is no more than the list of names, and may be shorter than a whole header.
    std::uint8_t bytes[kNameListOffset + 8];
    std::uint32_t kinds = 0;
    for (;;) {
        if (!read_delta(0, bytes)) return false;
        ByteReader in(bytes, sizeof bytes);
        in.skip(offsetof(kv_delta_header, delta_size));
        const std::uint32_t size = in.le32();
        in.skip(offsetof(kv_delta_header, runtype_flags) - offsetof(kv_delta_header, ver));
        const std::uint32_t flags = in.le32();
        kinds |= flags;
        if ((flags & kLastPart) != 0) break;
        if ((flags & kFileTree) == 0 || size == 0) {
            kinds = 0;
            break;
        }
        delta_base += size;
    }
    ByteReader list(bytes + kNameListOffset, sizeof bytes - kNameListOffset);
    const std::uint32_t count = list.le32(), length = list.le32();
    if ((kinds & kFileTree) == 0 || count != 1) {
        return fail(kFailure, "Kivra: Delta is not one-partition PT_FS\n");
    }
    if (length >= name.size()) return fail(kFailure, "Partition name is too large\n");
    name[length] = '\0';
    return read_delta(sizeof bytes, {reinterpret_cast<std::uint8_t*>(name.data()), length});
}

std::uint32_t kv_delta_sections_report(std::span<kv_section_report> out, const Header& main) {
    const bool has_several = (main.flags & kSeveralSections) != 0;
    const std::uint32_t count = has_several ? main.dwNumOfDeltas : 1;
    if (count > out.size()) {
        fail(kBadParameter, "Kivra: Array too small to store %d sections\n", count);
        return kBadParameter;
    }
    std::uint64_t offset = has_several ? Header::kSize : 0;
    for (kv_section_report& report : out.first(count)) {
        const ArenaScope scope;
        Section section{};
        section.offset = offset;
        if (!read_header(offset, &section) || !read_tail(&section)) return vcmG.last_error;
        report = {section.oldOffset, section.excluded.trimmed(section.oldSize), section.newOffset,
                  section.excluded.trimmed(section.newSize), section.ram_size};
        offset = section.next_offset();
    }
    return count;
}

}  // namespace

std::uint32_t kv_upi_version() { return kProtocolVersion; }
std::uint32_t kv_scout_version() { return kScoutVersion; }
const char* kv_build_tag() { return kVersionText; }

int kv_delta_is_reverse(const Device& device, bool* is_reverse) {
    std::uint32_t flags = 0;
    const int result = get_word(device, &kv_delta_header::runtype_flags, &flags);
    *is_reverse = (flags & kReverseDelta) != 0;
    return result;
}

int kv_delta_old_size(const Device& device, std::uint32_t* size) {
    return get_word(device, &kv_delta_header::oldSize, size);
}

int kv_delta_new_size(const Device& device, std::uint32_t* size) {
    return get_word(device, &kv_delta_header::newSize, size);
}

int kv_section_buffers_get(const Device& device, std::uint32_t* buffers,
                           std::uint32_t* sector_size) {
    return get_word(device, &kv_delta_header::numBuffers, buffers) |
           get_word(device, &kv_delta_header::sector_size, sector_size);
}

std::uint32_t kv_delta_version(const Device& device, Bytes ram) {
    return get_version(device, ram, &kv_delta_header::ver);
}

std::uint32_t kv_delta_scout_version(const Device& device, Bytes ram) {
    return get_version(device, ram, &kv_delta_header::scout_ver);
}

Result kv_delta_partition_name_get(const Device& device, std::span<char> name) {
    begin(device);
    read_partition_name(name);
    delta_base = 0;
    return vcmG.last_error;
}

std::uint32_t kv_report_sections(const kv_device_data& data,
                                 std::span<kv_section_report> sections) {
    const auto header = first_header(data.device, {data.ram, data.ram_size});
    if (!header || !refuse_file_system_image(*header)) return vcmG.last_error;
    if (is_image_delta(*header)) return kv_delta_sections_report(sections, *header);
    trace("\nKivra: Cannot report sections on a PT_FS delta\n");
    return kFailure;
}

Result kv_stream_to_ram(const Device& device, std::uint32_t offset, std::uint32_t size, Bytes ram,
                        std::span<const std::uint8_t>* data) {
    begin(device, ram);
    Stream stream;
    if (stream.open_whole({offset, size, StreamPlace::kLzma})) *data = stream.whole();
    return vcmG.last_error;
}

const char* kv_path_join(kv_device_data* data, const char* folder, const char* name) {
    if (folder == nullptr || name == nullptr) return folder != nullptr ? folder : name;
    char* const text = reinterpret_cast<char*>(data->ram);
    const std::uint32_t size =
        std::snprintf(text, data->ram_size, "%s%s%s", folder, name[0] == '/' ? "" : "/", name) + 1;
    if (size > data->ram_size) return nullptr;
    data->ram += size;
    data->ram_size -= size;
    return text;
}

const char* kv_backup_folder_first(const char* folder) {
    const std::size_t length =
        std::snprintf(g_backup_folder, sizeof g_backup_folder, "%s/a", folder);
    return length < sizeof g_backup_folder ? g_backup_folder : nullptr;
}

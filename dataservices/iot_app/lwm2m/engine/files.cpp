#include "dataservices/iot_app/lwm2m/engine/files.h"

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/kinds.h"
#include "dataservices/iot_app/lwm2m/engine/observe.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/support/support.h"
#include "dataservices/location/lwm2m/lwm2m.h"
#include "platform/flash/files.h"

IOTAPP_LOG_SOURCE("liblwm2m");

namespace lwm2m_client {
namespace {

constexpr int kFileMode = 0644, kFolderMode = 0755;

}  // namespace

void make_folder() {
    efs_mkdir("/datatx", kFolderMode);
    efs_mkdir("/datatx/lwm2m", kFolderMode);
}

bool file_exists(const char* path) {
    efs_stat_buf status;
    return efs_stat(path, &status) == 0;
}

bool replace_file(const char* path, std::span<const std::uint8_t> content) {
    const flash::FileReserve reserve;
    const void* const bytes = content.empty() ? static_cast<const void*>("") : content.data();
    return efs_put(path, bytes, content.size(), kEfsCreate | kEfsDirectories, kFileMode) == 0;
}

bool replace_observers(const char* path, std::span<const std::uint8_t> content) {
    return replace_file(path, content) ||
           (efs_unlink(kStatusFile) == 0 && replace_file(path, content));
}

File::File(const char* path, std::uint32_t efs_flags)
    : descriptor_(efs_open(path, efs_flags, kFileMode)) {
    if (is_open() || (efs_flags & kEfsCreate) == 0) return;
    const flash::FileReserve reserve;
    make_folder();
    descriptor_ = efs_open(path, efs_flags, kFileMode);
}

File::~File() {
    if (is_open()) efs_close(descriptor_);
}

File::Read File::read(std::span<std::uint8_t> record) {
    const int length = efs_read(descriptor_, record.data(), record.size());
    if (length < 0) return Read::kFailed;
    return static_cast<std::size_t>(length) == record.size() ? Read::kWhole : Read::kEnd;
}

bool File::write(std::span<const std::uint8_t> bytes) {
    const flash::FileReserve reserve;
    return efs_write(descriptor_, bytes.data(), bytes.size()) == static_cast<int>(bytes.size());
}

bool File::write_record(std::uint32_t index, std::span<const std::uint8_t> record) {
    return efs_lseek(descriptor_, index * record.size(), 0) >= 0 && write(record);
}

}  // namespace lwm2m_client

int write_stringTlv_to_file(ByteWriter* file, std::uint32_t tag, const void* value,
                            std::size_t length) {
    if (file == nullptr || value == nullptr) {
        LWM2M_LOG(ERROR, "null args passed");
        return 0;
    }
    if (!file->ok() || file->left() < lwm2m_client::kTaggedHeaderSize) {
        LWM2M_LOG(ERROR, "failed to store persistent value of tag[%d]", static_cast<int>(tag));
        return 0;
    }
    if (length > UINT8_MAX || file->left() < lwm2m_client::kTaggedHeaderSize + length) {
        LWM2M_LOG(ERROR, "failed to store persistent value of tag[%d]length[%d]",
                  static_cast<int>(tag), static_cast<int>(length));
        return 0;
    }
    file->le32(tag);
    file->u8(length);
    file->bytes(value, length);
    return 1;
}

int read_stringTlv_from_file(int descriptor, std::uint32_t* tag, std::uint8_t* length,
                             char** value) {
    if (tag == nullptr || length == nullptr || value == nullptr) {
        LWM2M_LOG(ERROR, "null args passed");
        return -1;
    }
    *value = nullptr;
    std::uint8_t tag_bytes[sizeof *tag];
    const int got = efs_read(descriptor, tag_bytes, sizeof tag_bytes);
    if (got == 0) return 0;
    if (got != sizeof tag_bytes) {
        LWM2M_LOG(ERROR, "failed to read persistent value of res/resource_id");
        return -1;
    }
    *tag = ByteReader(tag_bytes).le32();
    if (efs_read(descriptor, length, 1) != 1) {
        LWM2M_LOG(ERROR, "failed to read persistent value of device res/length");
        return -1;
    }
    auto* const bytes = static_cast<char*>(lwm2m_calloc(*length + 1, 1));
    if (bytes == nullptr) {
        LWM2M_LOG(ERROR, "read_stringTlv_from_file/memory allocate failure");
        return -1;
    }
    if (*length != 0 && efs_read(descriptor, bytes, *length) != *length) {
        LWM2M_LOG(ERROR, "failed to read persistent value of device res/value");
        lwm2m_free(bytes);
        return -1;
    }
    *value = bytes;
    return 1;
}

void lwm2m_remove_persistence_files() {
    efs_unlink(lwm2m_client::kVersionFile);
    for (const lwm2m_client::ObjectKind& kind : lwm2m_client::kObjectKinds) {
        if (kind.file != nullptr && !kind.outlives_reset) efs_unlink(kind.file);
        if (kind.marker != nullptr) efs_unlink(kind.marker);
    }
    for (const char* path :
         {lwm2m_client::kStatusFile, lwm2m_client::kSimFile, lwm2m_client::kObservationFile,
          lwm2m_client::kPositionFile, lwm2m_client::kRegisteredObjectsFile}) {
        efs_unlink(path);
    }
    m2m_location_forget();  // or it would be stored again
}

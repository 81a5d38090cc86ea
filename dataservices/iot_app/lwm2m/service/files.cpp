// The instances that applications have created, and their wish for a new bootstrap.
#include <span>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/service/registry.h"

// Keeps two small files in flash: a list of object and instance pairs that grows by appending, and
// one 32-bit word for the wish for a new bootstrap. The list has neither header nor count, so
// appending, loading and dropping all rely on the same record layout. A missing file is an
// ordinary case when reading and gives an empty list or 0. The creation of instances stores a pair
// before the client makes the instance, and drops it again if that fails.
IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;

namespace {

// Two 16-bit ids, low byte first: object 10 with instance 1 lies in flash as 0A 00 01 00. Another
// size would misread the files that devices already have.
constexpr std::size_t kRecordSize = 4;

// Anything but a whole record or the clean end of the file counts as a failure. What was read
// until then stays in the list, and the caller has to free it.
int load_objects(File& file, registered_extobj_info** list) {
    std::uint8_t record[kRecordSize];
    File::Read got;
    while ((got = file.read(record)) == File::Read::kWhole) {
        ByteReader in(record);
        const std::uint16_t object_id = in.le16();
        const std::uint16_t instance_id = in.le16();
        if (!add_to_list(list, object_id, instance_id))
            return REFUSE(LWM2M_NO_MEMORY, "Resource allocation failure for object information\n");
        SERVICE_LOG(HIGH, "Successfully loaded the application object[%d/%d]", object_id,
                    instance_id);
    }
    if (got == File::Read::kEnd) return LWM2M_OK;
    return REFUSE(LWM2M_FAILED, "Failed to read the persisted application object information");
}

int no_rebootstrap_file(int result) {
    return REFUSE(result, "Failed to open application re-bootstrap persistence [%s] file",
                  kRebootstrapFile);
}

}  // namespace

// Appends without looking for the same pair; `Creation::store` does that first.
int lwm2m_app_store_obj_persistence(std::uint16_t object_id, std::uint16_t instance_id) {
    File file(kApplicationObjectsFile, kEfsWrite | kEfsCreate | kEfsAppend);
    if (!file.is_open()) {
        return REFUSE(LWM2M_FAILED, "Failed to open application object persistence [%s] file",
                      kApplicationObjectsFile);
    }
    std::uint8_t record[kRecordSize];
    ByteWriter out(record);
    out.le16(object_id);
    out.le16(instance_id);
    if (!file.write(record)) {
        return REFUSE(LWM2M_FAILED, "Failed to persist the application object[%d/%d]", object_id,
                      instance_id);
    }
    SERVICE_LOG(HIGH, "Successfully stored the application object[%d/%d]", object_id, instance_id);
    return LWM2M_OK;
}

int lwm2m_app_drop_obj_persistence(std::uint16_t object_id, std::uint16_t instance_id) {
    efs_stat_buf status;
    if (efs_stat(kApplicationObjectsFile, &status) != 0) return LWM2M_OK;
    // The extra byte keeps the request above zero for an empty file, so that null can be taken for
    // a lack of memory.
    const heap::Ptr<std::uint8_t> bytes(static_cast<std::uint8_t*>(heap::malloc(status.size + 1)));
    if (bytes == nullptr) return LWM2M_FAILED;
    const int size = efs_get(kApplicationObjectsFile, bytes.get(), status.size);
    if (size < 0) return LWM2M_FAILED;
    ByteReader in(std::span(bytes.get(), size));
    ByteWriter out(std::span(bytes.get(), size));  // it never overtakes the reader
    // A torn record at the end is not copied. Of 10 bytes, two records are kept and 2 bytes
    // remain, so 8 differs from 10 below and the file is rewritten even if no pair matched.
    while (in.left() >= kRecordSize) {
        const std::uint16_t object = in.le16();
        const std::uint16_t instance = in.le16();
        // With `kNoId` as the object, the pairs of all objects that are not the client's go, and
        // `instance_id` does not count.
        const bool goes = object_id == kNoId ? !is_client_object(object)
                                             : object == object_id && instance == instance_id;
        if (goes) continue;
        out.le16(object);
        out.le16(instance);
    }
    if (out.size() == std::size_t(size)) return LWM2M_OK;  // nothing has gone
    return replace_file(kApplicationObjectsFile, out.written()) ? LWM2M_OK : LWM2M_FAILED;
}

int lwm2m_app_load_obj_persistence(registered_extobj_info** out) {
    *out = nullptr;
    File file(kApplicationObjectsFile, kEfsRead);
    if (!file.is_open()) {
        return REFUSE(LWM2M_OK, "Failed to open application object persistence [%s] file\n",
                      kApplicationObjectsFile);
    }
    const int result = load_objects(file, out);
    // A partial list is freed and `*out` is null again, so the caller has something to free only
    // on success.
    if (result != 0) deleteExtObjInfoList(std::exchange(*out, nullptr));
    return result;
}

int lwm2m_app_store_rebootstrap(std::uint32_t value) {
    File file(kRebootstrapFile, kEfsWrite | kEfsCreate | kEfsTruncate);
    if (!file.is_open()) return no_rebootstrap_file(LWM2M_FAILED);
    std::uint8_t bytes[sizeof value];
    ByteWriter(bytes).le32(value);
    if (!file.write(bytes))
        return REFUSE(LWM2M_FAILED, "Failed to persist the application re-bootstrap information");
    SERVICE_LOG(HIGH, "Successfully stored the application re-bootstrap information");
    return LWM2M_OK;
}

int lwm2m_app_load_rebootstrap(std::uint32_t* out) {
    *out = 0;
    File file(kRebootstrapFile, kEfsRead);
    // Without the file there is no wish: the answer is success with 0. A file that is too short is
    // a failure, also with 0.
    if (!file.is_open()) return no_rebootstrap_file(LWM2M_OK);
    std::uint8_t bytes[sizeof *out];
    if (file.read(bytes) != File::Read::kWhole)
        return REFUSE(LWM2M_FAILED,
                      "Failed to read the persisted application re-bootstrap information");
    *out = ByteReader(bytes).le32();
    SERVICE_LOG(HIGH, "Successfully loaded the application re-bootstrap information");
    return LWM2M_OK;
}

// The client's formats, for the objects of applications.
#include <algorithm>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/engine/discover.h"
#include "dataservices/iot_app/lwm2m/service/copier.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

constexpr std::uint16_t kValueFormats[] = {LWM2M_CONTENT_TEXT, LWM2M_CONTENT_OPAQUE,
                                           LWM2M_CONTENT_TLV, kLwm2mContentJson};

const lwm2m_write_attributes* shown_attributes;  // the caller's, while its links are encoded

template <class Record>
lwm2m_uri path_named(const Record& record) {
    lwm2m_uri path = path_of(record.object_id);
    const auto take = [&](lwm2m_uri_flag flag, std::uint16_t& to, std::uint16_t id) {
        if ((record.obj_mask & flag) == 0) return;
        path.flags |= flag;
        to = id;
    };
    take(LWM2M_URI_INSTANCE, path.instance_id, record.instance_id);
    take(LWM2M_URI_RESOURCE, path.resource_id, record.resource_id);
    take(LWM2M_URI_RESOURCE_INSTANCE, path.resource_instance_id, record.resource_instance_id);
    return path;
}

void lwm2m_set_extobj_write_attr(const lwm2m_write_attributes* list) {
    shown_attributes = list;
    for (const lwm2m_write_attributes& entry : each(list)) {
        SERVICE_LOG(HIGH, "lwm2m_set_extobj_write_attr:add attr of flag[%d]/obj[%d/%d/%d]",
                    entry.obj_mask, entry.object_id, entry.instance_id, entry.resource_id);
    }
}

struct Encoding {
    const lwm2m_obj_info* path;
    const lwm2m_value* values;
    std::uint32_t count;
    std::uint16_t format;
    std::uint8_t** payload;
    std::uint32_t* length;

    bool is_bare_object() const {
        return format == LWM2M_CONTENT_LINK && (path->obj_mask & LWM2M_URI_INSTANCE) == 0 &&
               (values == nullptr || count == 0);
    }
};

// The length of the new payload, or a failure.
int serialize(const Encoding& job, std::uint8_t** out) {
    if (!job.path || !job.payload || !job.length ||
        (!job.is_bare_object() && (job.values == nullptr || job.count == 0))) {
        return REFUSE(LWM2M_BAD_PARAMETER,
                      "Invalid parameters - obj_info[0x%x], in_dec_data/size[0x%x/0x%x], "
                      "out_enc_data/len[0x%x/0x%x]",
                      to_word(job.path), to_word(job.values), job.count, to_word(job.payload),
                      to_word(job.length));
    }
    lwm2m_uri path = path_named(*job.path);
    if (job.is_bare_object()) {
        const int length = discover_object_link(context(), &path, out);
        return length > 0 ? length : LWM2M_FAILED;
    }
    const auto [mask, object, instance, resource, part] = *job.path;
    std::uint16_t format = job.format;
    SERVICE_LOG(
        HIGH, " Extensible object encoding request for object[%d/%d/%d/%d] and encoding type[0x%x]",
        object, instance, resource, part, format);
    if (format != LWM2M_CONTENT_LINK && std::ranges::count(kValueFormats, format) == 0)
        return REFUSE(LWM2M_UNSUPPORTED, "Encoding type[0x%x] not supported currently", format);
    const int length = value_serialize(&path, job.count, job.values, &format, out);
    if (length <= 0) {
        return REFUSE(LWM2M_FAILED,
                      " Encoding extensible object[%d/%d/%d/%d] with encoding type[0x%x] failed",
                      object, instance, resource, part, format);
    }
    SERVICE_LOG(HIGH,
                " Encoded extensible object[%d/%d/%d/%d] successfully with encoding "
                "type[0x%x],size[%d]\n",
                object, instance, resource, part, format, length);
    return length;
}

int encode(const lwm2m_app_ctx& application, const Encoding& job) {
    std::uint8_t* bytes = nullptr;
    const int length = serialize(job, &bytes);
    heap::Ptr<std::uint8_t> own(bytes);
    if (length < 0) return length;
    if (application.module == 0) {
        *job.payload = own.release();
    } else {
        SERVICE_LOG(HIGH, "lwm2m_common_data_copy_to_uspace handle[0x%x]", application.handle);
        Copier copier = Copier::for_application(application);
        bytes = copier.bytes(bytes, length);
        if (const int error = copier.hand_over()) return error;
        *job.payload = bytes;
    }
    *job.length = length;
    return LWM2M_OK;
}

// The number of the new records, or a failure.
int parse(const lwm2m_obj_info& named, const std::uint8_t* payload, std::uint32_t length,
          std::uint16_t format, lwm2m_value** out) {
    const auto [mask, object, instance, resource, part] = named;
    SERVICE_LOG(
        HIGH, " Extensible object decoding request for object[%d/%d/%d/%d] and decoding type[0x%x]",
        object, instance, resource, part, format);
    if (std::ranges::count(kValueFormats, format) == 0)
        return REFUSE(LWM2M_UNSUPPORTED, "Decoding type[0x%x] not supported currently", format);
    const lwm2m_uri path = path_named(named);
    const int count = value_parse(&path, payload, length, format, out);
    if (count <= 0) {
        return REFUSE(LWM2M_FAILED,
                      " Decoding extensible object[%d/%d/%d/%d] with decoding type[0x%x] failed",
                      object, instance, resource, part, format);
    }
    SERVICE_LOG(HIGH,
                " Decoded extensible object[%d/%d/%d/%d] successfully with decoding type[0x%x]",
                object, instance, resource, part, format);
    return count;
}

// Frees the client's array, and leaves its copy in `*values`.
int lwm2m_flat_data_copy_to_uspace(const lwm2m_app_ctx& application, lwm2m_value** values,
                                   int count) {
    Copier copier = Copier::for_application(application);
    value_array_free(count, std::exchange(*values, copier.values(*values, count)));
    return copier.hand_over();
}

int no_handle() { return REFUSE(LWM2M_BAD_PARAMETER, "Invalid parameters - handle[0x%x]", 0); }

}  // namespace

const lwm2m_attributes* lwm2m_findByUri_extobj_attr(const lwm2m_uri* path) {
    static lwm2m_attributes found;
    if (path == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), nullptr;
    SERVICE_LOG(HIGH, "lwm2m_findByUri_extobj_attr:source uriP of flag[%d]/obj[%d/%d/%d]",
                path->flags, path->object_id, path->instance_id, path->resource_id);
    for (const lwm2m_write_attributes& it : each(shown_attributes)) {
        lwm2m_uri named = path_named(it);
        named.flags &= ~LWM2M_URI_RESOURCE_INSTANCE;
        named.resource_instance_id = 0;
        if (named != *path) continue;
        SERVICE_LOG(HIGH, "lwm2m_findByUri_extobj_attr:%x,toSetClear[%d,%d]/MinMax[%d,%d]/>%g,<%g",
                    to_word(&it), it.set, it.clear, it.pmin, it.pmax, it.greater_than,
                    it.less_than);
        found = {it.set, it.clear, it.pmin, it.pmax, it.greater_than, it.less_than, it.step};
        return &found;
    }
    return nullptr;
}

int dxi_Net_LWM2M_Encode_Data(lwm2m_handle handle, const lwm2m_obj_info* path,
                              const lwm2m_value* values, std::uint32_t count,
                              const lwm2m_write_attributes* attributes, std::uint16_t format,
                              std::uint8_t** payload, std::uint32_t* length) {
    if (handle == 0) return no_handle();
    SERVICE_LOG(HIGH, " Encode LWM2M data for handle[0x%x]", handle);
    return with_application(handle, [&](lwm2m_app_ctx& application) {
        if (format == LWM2M_CONTENT_LINK) lwm2m_set_extobj_write_attr(attributes);
        const int result = encode(application, {path, values, count, format, payload, length});
        lwm2m_set_extobj_write_attr(nullptr);
        return result;
    });
}

int dxi_Net_LWM2M_Decode_Data(lwm2m_handle handle, const lwm2m_obj_info* path,
                              const std::uint8_t* payload, std::uint32_t length,
                              std::uint16_t format, lwm2m_value** values, std::uint32_t* count) {
    if (handle == 0) return no_handle();
    SERVICE_LOG(HIGH, " Decode LWM2M data for handle[0x%x]", handle);
    return with_application(handle, [&](lwm2m_app_ctx& application) -> int {
        if (!path || !payload || length == 0 || !values || !count) {
            return REFUSE(LWM2M_BAD_PARAMETER,
                          "Invalid parameters - obj_info[0x%x], in_dec_data/len[0x%x/0x%x], "
                          "out_enc_data/size[0x%x/0x%x]",
                          to_word(path), to_word(payload), length, to_word(values), to_word(count));
        }
        lwm2m_value* records = nullptr;
        const int parsed = parse(*path, payload, length, format, &records);
        if (parsed < 0) return parsed;
        if (application.module != 0) {
            if (const int error = lwm2m_flat_data_copy_to_uspace(application, &records, parsed))
                return error;
        }
        *values = records;
        *count = parsed;
        return LWM2M_OK;
    });
}

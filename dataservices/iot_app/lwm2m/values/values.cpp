#include "dataservices/iot_app/lwm2m/values/values.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstdio>

#include "dataservices/iot_app/lwm2m/values/inner.h"
#include "dataservices/iot_app/lwm2m/values/tlv.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"
#include "platform/bytes/bytes.h"

IOTAPP_LOG_SOURCE("data");

using namespace values;

namespace {

constexpr std::size_t kLongestLinkText = 9;

void set_buffer(lwm2m_value_type type, const void* bytes, std::size_t length, lwm2m_value* record) {
    if (record == nullptr) return;
    record->value.buffer = {};
    const bool is_set = length == 0 || value_set_bytes(record, bytes, length);
    record->type = is_set ? type : LWM2M_TYPE_UNDEFINED;
}

void set_container(lwm2m_value_type type, lwm2m_value* children, std::size_t count,
                   lwm2m_value& record) {
    record.type = type;
    record.value.children = {children != nullptr ? count : 0, children};
}

template <typename Value>
int give(Value* out, std::type_identity_t<Value> value) {
    *out = value;
    return 1;
}

int read_flag(std::string_view text, bool* out) {
    if (text.size() != 1) return 0;
    if (text[0] == '0' || text[0] == 0) return give(out, false);
    return text[0] == '1' || text[0] == 1 ? give(out, true) : 0;
}

bool begins(std::string_view word, std::string_view text) {
    return std::ranges::equal(word.substr(0, text.size()), text, {}, {},
                              [](unsigned char letter) { return std::tolower(letter); });
}

int read_link(std::string_view text, std::uint32_t* out) {
    const std::size_t colon = text.find(':');
    std::uint16_t object, instance;
    if (text.size() > kLongestLinkText || colon == text.npos ||
        !read_id(text.substr(0, colon), &object) || !read_id(text.substr(colon + 1), &instance)) {
        return 0;
    }
    return give(out, std::uint32_t{object} << 16 | instance);
}

int to_base64(std::string_view bytes, std::uint8_t** out) {
    const std::size_t length = utils_base64Length(bytes.size());
    *out = length != 0 ? static_cast<std::uint8_t*>(lwm2m_malloc(length)) : nullptr;
    return *out != nullptr ? utils_base64Encode(bytes.data(), bytes.size(), *out, length) : 0;
}

bool names(const lwm2m_uri* path, lwm2m_uri_flag level) {
    return path != nullptr && path->has(level);
}

}  // namespace

int (*value_link_serializer)(lwm2m_uri*, int, const lwm2m_value*, std::uint8_t**);

bool values::read_id(std::string_view text, std::uint16_t* id) {
    std::int64_t number;
    if (!utils_parseInt(text.data(), text.size(), &number)) return false;
    *id = number;
    return *id == number;
}

lwm2m_value* value_array_new(int count) {
    if (count < 1) return nullptr;
    return static_cast<lwm2m_value*>(lwm2m_calloc(count, sizeof(lwm2m_value)));
}

int value_array_free(int count, lwm2m_value* array) {
    for (int i = 0; array != nullptr && i < count; ++i) value_clear(&array[i]);
    lwm2m_free(array);
    return count;
}

void value_clear(lwm2m_value* record) {
    if (record == nullptr) return;
    auto& value = record->value;
    if (record->is_container()) value_array_free(value.children.count, value.children.array);
    if (record->has_buffer()) lwm2m_free(value.buffer.bytes);
    record->type = LWM2M_TYPE_UNDEFINED;
    value = {};
}

int value_set_bytes(lwm2m_value* record, const void* bytes, std::size_t length) {
    std::uint8_t* copy;
    if (record == nullptr || bytes == nullptr || !hand_out(text_at(bytes, length), &copy)) return 0;
    record->value.buffer = {length, copy};
    return 1;
}

void value_set_string(const char* text, lwm2m_value* record) {
    value_set_text(text, text != nullptr ? std::strlen(text) : 0, record);
}

void value_set_text(const void* bytes, std::size_t length, lwm2m_value* record) {
    set_buffer(LWM2M_TYPE_STRING, bytes, length, record);
}

void value_set_opaque(const void* bytes, std::size_t length, lwm2m_value* record) {
    set_buffer(LWM2M_TYPE_OPAQUE, bytes, length, record);
}

void value_set_int(std::int64_t value, lwm2m_value* record) {
    if (record == nullptr) return;
    record->type = LWM2M_TYPE_INTEGER;
    record->value.integer = value;
}

void value_set_float(double value, lwm2m_value* record) {
    if (record == nullptr) return;
    record->type = LWM2M_TYPE_FLOAT;
    record->value.number = value;
}

void value_set_bool(bool value, lwm2m_value* record) {
    if (record == nullptr) return;
    record->type = LWM2M_TYPE_BOOLEAN;
    record->value.boolean = value;
}

void value_set_objlink(std::uint32_t link, lwm2m_value* record) {
    if (record == nullptr) return;
    record->type = LWM2M_TYPE_OBJECT_LINK;
    record->value.link = link;
}

void value_set_children(lwm2m_value* children, std::size_t count, lwm2m_value* record) {
    if (record == nullptr || children == nullptr || count == 0) return;
    const lwm2m_value_type first = children[0].type;
    if (first == LWM2M_TYPE_OBJECT_INSTANCE) {
        set_container(LWM2M_TYPE_OBJECT, children, count, *record);
    } else if (first >= LWM2M_TYPE_MULTIPLE_RESOURCE && first <= LWM2M_TYPE_OBJECT_LINK) {
        set_container(LWM2M_TYPE_OBJECT_INSTANCE, children, count, *record);
    }
}

void value_set_instances(lwm2m_value* children, std::size_t count, lwm2m_value* record) {
    if (record != nullptr) set_container(LWM2M_TYPE_MULTIPLE_RESOURCE, children, count, *record);
}

int value_get_int(const lwm2m_value* record, std::int64_t* out) {
    if (record == nullptr || out == nullptr) return 0;
    if (record->type == LWM2M_TYPE_INTEGER) return give(out, record->value.integer);
    if (!record->has_buffer()) return 0;
    const std::string_view text = text_of(*record);
    if (record->type == LWM2M_TYPE_STRING) return utils_parseInt(text.data(), text.size(), out);

    ByteReader in(text);
    switch (text.size()) {
        case 1:
            return give(out, std::int8_t(in.u8()));
        case 2:
            return give(out, std::int16_t(in.be16()));
        case 4:
            return give(out, std::int32_t(in.be32()));
        case 8:
            return give(out, in.be64());
        default:
            *out = 0;
            return 0;
    }
}

int value_get_float(const lwm2m_value* record, double* out) {
    if (record == nullptr || out == nullptr) return 0;
    if (record->type == LWM2M_TYPE_FLOAT) return give(out, record->value.number);
    if (record->type == LWM2M_TYPE_INTEGER) return give(out, record->value.integer);
    if (!record->has_buffer()) return 0;
    const std::string_view text = text_of(*record);
    if (record->type == LWM2M_TYPE_STRING) return utils_textToFloat(text.data(), text.size(), out);

    *out = 0;
    ByteReader in(text);
    if (text.size() == sizeof(float)) return give(out, std::bit_cast<float>(in.be32()));
    return text.size() == sizeof(double) ? give(out, std::bit_cast<double>(in.be64())) : 0;
}

int value_get_bool(const lwm2m_value* record, bool* out) {
    if (record == nullptr || out == nullptr) return 0;
    if (record->type == LWM2M_TYPE_BOOLEAN) return give(out, record->value.boolean != 0);
    if (!record->has_buffer()) return 0;
    const std::string_view text = text_of(*record);
    if (record->type == LWM2M_TYPE_OPAQUE) *out = false;
    if (record->type == LWM2M_TYPE_OPAQUE || text.size() < 2) return read_flag(text, out);
    if (begins("true", text)) return give(out, true);
    return begins("false", text) ? give(out, false) : 0;
}

int value_get_objlink(const lwm2m_value* record, std::uint32_t* out) {
    if (record == nullptr || out == nullptr) return 0;
    if (record->type == LWM2M_TYPE_OBJECT_LINK) return give(out, record->value.link);
    if (!record->has_buffer()) return 0;
    const std::string_view text = text_of(*record);
    if (record->type == LWM2M_TYPE_STRING) return read_link(text, out);
    *out = 0;
    return text.size() == sizeof *out ? give(out, ByteReader(text).be32()) : 0;
}

int value_to_text(const lwm2m_value* record, std::uint8_t** out) {
    if (record == nullptr || out == nullptr) return 0;
    *out = nullptr;
    switch (const auto& value = record->value; record->type) {
        case LWM2M_TYPE_STRING:
            return hand_out(text_of(*record), out);
        case LWM2M_TYPE_OPAQUE:
            return to_base64(text_of(*record), out);
        case LWM2M_TYPE_INTEGER:
            return utils_formatIntAlloc(value.integer, out);
        case LWM2M_TYPE_FLOAT:
            return utils_floatToTextAlloc(value.number, out);
        case LWM2M_TYPE_BOOLEAN:
            return hand_out(value.boolean != 0 ? "1" : "0", out);
        case LWM2M_TYPE_OBJECT_LINK: {
            char text[12];
            std::snprintf(text, sizeof text, "%u:%u", value.link >> 16, value.link & 0xFFFF);
            return hand_out(text, out);
        }
        default:
            return 0;
    }
}

int value_parse(const lwm2m_uri* path, const void* payload, std::size_t length,
                std::uint16_t format, lwm2m_value** out) {
    if (out == nullptr) return 0;
    *out = nullptr;
    if (format == LWM2M_CONTENT_TLV) return tlv_decode(payload, length, out);
    if (format != LWM2M_CONTENT_TEXT && format != LWM2M_CONTENT_OPAQUE) return 0;
    if (!names(path, LWM2M_URI_RESOURCE)) return 0;

    lwm2m_value* record = value_array_new(1);
    set_buffer(format == LWM2M_CONTENT_TEXT ? LWM2M_TYPE_STRING : LWM2M_TYPE_OPAQUE, payload,
               length, record);
    if (record == nullptr || record->type == LWM2M_TYPE_UNDEFINED) {
        lwm2m_free(record);
        return 0;
    }
    record->id = path->resource_id;
    *out = record;
    return 1;
}

int value_serialize(lwm2m_uri* path, int count, const lwm2m_value* records, std::uint16_t* format,
                    std::uint8_t** out) {
    if (format == nullptr || out == nullptr || (records == nullptr && count != 0)) return 0;
    *out = nullptr;
    const bool is_single =
        count == 1 && names(path, LWM2M_URI_RESOURCE) && !records->is_container();
    if (!is_single && (*format == LWM2M_CONTENT_TEXT || *format == LWM2M_CONTENT_OPAQUE)) {
        *format = LWM2M_CONTENT_TLV;
    }
    switch (*format) {
        case LWM2M_CONTENT_TEXT:
            return value_to_text(records, out);
        case LWM2M_CONTENT_OPAQUE:
            if (records->type == LWM2M_TYPE_OPAQUE) return hand_out(text_of(*records), out);
            LWM2M_LOG(HIGH, "Opaque format reserved for opaque resources.");
            return 0;
        case LWM2M_CONTENT_LINK:
            if (value_link_serializer == nullptr) return 0;
            return value_link_serializer(path, count, records, out);
        case LWM2M_CONTENT_TLV:
            return tlv_encode(names(path, LWM2M_URI_RESOURCE_INSTANCE), count, records, out);
        default:
            return 0;
    }
}

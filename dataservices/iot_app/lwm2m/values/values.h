// The values of resources, as the platform's LwM2M client and its objects exchange them: arrays of
// records. An array owns the buffers and the children of its records. What a call hands out is
// freed with `value_array_free` or `lwm2m_free`.
//
// Beside this file: tlv.h and json.h, the formats; uri.h, paths; utils.h, numbers and texts.
#pragma once

#include <cstddef>
#include <cstdint>

#include "dataservices/iot_app/lwm2m/values/uri.h"

enum lwm2m_value_type : std::uint8_t {
    LWM2M_TYPE_UNDEFINED = 0,
    LWM2M_TYPE_OBJECT = 1,
    LWM2M_TYPE_OBJECT_INSTANCE = 2,
    LWM2M_TYPE_MULTIPLE_RESOURCE = 3,
    LWM2M_TYPE_STRING = 4,
    LWM2M_TYPE_OPAQUE = 5,
    LWM2M_TYPE_INTEGER = 6,
    LWM2M_TYPE_FLOAT = 7,
    LWM2M_TYPE_BOOLEAN = 8,
    LWM2M_TYPE_OBJECT_LINK = 9,
};

enum lwm2m_content_format : std::uint16_t {
    LWM2M_CONTENT_TEXT = 0,
    LWM2M_CONTENT_LINK = 40,
    LWM2M_CONTENT_OPAQUE = 42,
    LWM2M_CONTENT_TLV = 11542,
    LWM2M_CONTENT_UNSUPPORTED = 0xFFFE,
};

struct lwm2m_value {
    bool is_container() const {
        return type >= LWM2M_TYPE_OBJECT && type <= LWM2M_TYPE_MULTIPLE_RESOURCE;
    }
    bool has_buffer() const { return type == LWM2M_TYPE_STRING || type == LWM2M_TYPE_OPAQUE; }

    lwm2m_value_type type;
    std::uint16_t id;
    union alignas(8) {
        std::int64_t integer;
        double number;
        std::uint8_t boolean;
        std::uint32_t link;  // the object in the high half, the instance in the low one
        struct {
            std::uint32_t length;
            std::uint8_t* bytes;  // not terminated; null for length 0
        } buffer;
        struct {
            std::uint32_t count;
            lwm2m_value* array;
        } children;
    } value;

    // Zero but in the first record of a write that came in blocks.
    std::uint8_t block1_more;
    std::uint32_t block1_number;
    std::uint16_t block1_size;
    std::uint32_t block1_offset;
    std::uint32_t size1;
};
static_assert(sizeof(lwm2m_value) == 40 && offsetof(lwm2m_value, value) == 8);

// ---- Records. A null record is ignored, or fails the call. A setter frees nothing.

lwm2m_value* value_array_new(int count);  // zeroed; null for a count below 1
int value_array_free(int count, lwm2m_value* array);
void value_clear(lwm2m_value* record);  // frees what it owns, and leaves it undefined

// Copies, and leaves the type alone. 1, or 0 without bytes or memory.
int value_set_bytes(lwm2m_value* record, const void* bytes, std::size_t length);
// These leave the record undefined when the copy fails.
void value_set_string(const char* text, lwm2m_value* record);
void value_set_text(const void* bytes, std::size_t length, lwm2m_value* record);
void value_set_opaque(const void* bytes, std::size_t length, lwm2m_value* record);

void value_set_int(std::int64_t value, lwm2m_value* record);
void value_set_float(double value, lwm2m_value* record);
void value_set_bool(bool value, lwm2m_value* record);
void value_set_objlink(std::uint32_t link, lwm2m_value* record);

// Takes the array, and becomes an object or an instance by the first child. When that is an object
// or undefined, nothing happens.
void value_set_children(lwm2m_value* children, std::size_t count, lwm2m_value* record);
// Takes the array, and becomes a multiple resource.
void value_set_instances(lwm2m_value* children, std::size_t count, lwm2m_value* record);

// 1 or 0. They also read a string as text and an opaque value as TLV has it. A failure leaves
// `*out` alone, except that an opaque value zeroes it.
int value_get_int(const lwm2m_value* record, std::int64_t* out);
int value_get_float(const lwm2m_value* record, double* out);
int value_get_bool(const lwm2m_value* record, bool* out);
int value_get_objlink(const lwm2m_value* record, std::uint32_t* out);  // a text of 9 at most

// The length of the new text, which is not terminated; 0 when there is none. Opaque gives base64.
int value_to_text(const lwm2m_value* record, std::uint8_t** out);

// ---- Payloads

// The number of records; 0 on failure. Text and opaque need the path of a resource.
int value_parse(const lwm2m_uri* path, const void* payload, std::size_t length,
                std::uint16_t format, lwm2m_value** out);
// The payload's length; 0 on failure and for an empty value. Text and opaque turn into TLV unless
// one plain resource is asked for.
int value_serialize(lwm2m_uri* path, int count, const lwm2m_value* records, std::uint16_t* format,
                    std::uint8_t** out);

// What `value_serialize` answers for the link format, which needs the client's attributes. That
// format fails while this is null.
extern int (*value_link_serializer)(lwm2m_uri* path, int count, const lwm2m_value* records,
                                    std::uint8_t** out);

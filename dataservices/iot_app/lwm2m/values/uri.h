// Paths of the platform's LwM2M client: from a request, from a text, and to a text.
#pragma once

#include <cstddef>
#include <cstdint>

struct coap_option_node;

enum lwm2m_uri_flag : std::uint32_t {
    LWM2M_URI_OBJECT = 0x01,
    LWM2M_URI_INSTANCE = 0x02,
    LWM2M_URI_RESOURCE = 0x04,
    LWM2M_URI_RESOURCE_INSTANCE = 0x08,
    LWM2M_URI_ROOT = 0x10,
    LWM2M_URI_REGISTRATION = 0x20,  // "rd"
    LWM2M_URI_BOOTSTRAP = 0x40,     // "bs"
};

// Files hold it as it is. An id without its flag is 0.
struct lwm2m_uri {
    bool has(lwm2m_uri_flag flag) const { return (flags & flag) != 0; }
    bool operator==(const lwm2m_uri&) const = default;

    std::uint32_t flags;
    std::uint16_t object_id, instance_id, resource_id, resource_instance_id;
};
static_assert(sizeof(lwm2m_uri) == 12);

// A new record, for `lwm2m_free`; null when the segments are no path. `alternate_path`, with its
// slash, may be null.
lwm2m_uri* uri_decode(const char* alternate_path, const coap_option_node* segments);

// The number of characters used; 0 when the text is no path.
int uri_from_text(const char* text, std::size_t length, lwm2m_uri* out);

// Up to the resource, with a final slash and no terminator; a null path is "/". The length, or -1.
// `depth`, if given, gets the number of ids written.
int uri_to_text(const lwm2m_uri* path, char* buffer, std::size_t size, int* depth);

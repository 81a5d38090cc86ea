// The host may use object and resource ids of its own (side A) for those that servers see (side B).
// A line of the file is "30000-3303:1-5700,2-5701".
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "dataservices/iot_app/lwm2m/values/values.h"

struct lwm2m_id_map_entry {
    lwm2m_id_map_entry* next;
    std::uint16_t a, b;
    std::uint8_t kind;  // `LWM2M_URI_OBJECT` or `LWM2M_URI_RESOURCE`
    lwm2m_id_map_entry* resources;
};

enum lwm2m_id_direction : std::uint8_t { kToHost = 0, kToServer = 1 };

namespace lwm2m_at {

inline constexpr char kIdMapFile[] = "/datatx/lwm2m_id_map.txt";
inline constexpr std::size_t kLongestMapLine = 128;  // that can be written

void unload_id_map();

}  // namespace lwm2m_at

// All answer 0 or an `lwm2m_at::Error`.

int lwm2m_id_map_load();  // a missing file is an empty table; after a failure there is none
int lwm2m_id_map_parse_line(std::string_view line, lwm2m_id_map_entry* entry);
void lwm2m_id_map_free(lwm2m_id_map_entry* list);

// An id that the table does not know stays; one that it knows only on the other side is a conflict.
int lwm2m_id_map_translate(const lwm2m_id_map_entry* list, std::uint16_t* id,
                           lwm2m_id_direction direction);
int lwm2m_id_map_object(std::uint16_t* id, lwm2m_id_direction direction);
int lwm2m_id_map_uri(lwm2m_uri* path, lwm2m_id_direction direction);
// `object_id` is not yet translated.
int lwm2m_id_map_resources(std::uint16_t object_id, lwm2m_id_direction direction,
                           std::span<lwm2m_value> values);

// The first line begins a new file, and the one that closes it puts it in place of the old one. A
// failure leaves the old one.
int lwm2m_id_map_write(std::string_view line, bool closes);

// The TLV format of OMA LwM2M (content format 11542).
#pragma once

#include <cstddef>
#include <cstdint>

#include "dataservices/iot_app/lwm2m/values/values.h"

std::size_t tlv_header_size(std::uint16_t id, std::size_t length);
// The buffer has room for `tlv_header_size`, which is the result.
std::size_t tlv_write_header(std::uint8_t* buffer, bool is_resource_instance, lwm2m_value_type type,
                             std::uint16_t id, std::size_t length);
// The size of the whole entry; 0 when it is not all there.
std::size_t tlv_read_header(const void* buffer, std::size_t size, lwm2m_value_type* type,
                            std::uint16_t* id, std::size_t* offset, std::size_t* length);

// The number of records at the top; 0 on failure. Values come as opaque records. An entry that is
// cut short ends its level; an empty container, or a third one within each other, fails the whole.
int tlv_decode(const void* buffer, std::size_t size, lwm2m_value** out);

// 0 when a record is an object, undefined, or an empty container.
std::size_t tlv_encoded_size(int count, const lwm2m_value* records);
int tlv_encode(bool is_resource_instance, int count, const lwm2m_value* records,
               std::uint8_t** out);

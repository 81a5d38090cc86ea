/*
 * Converts between trees of values and the binary TLV format, in which a head with kind, id and
 * length precedes the value. Decoding goes over the bytes twice, to count the entries and then to
 * fill an array of that size, and descends into containers. Encoding first computes the whole
 * size, which also checks the records, and then writes into a buffer of exactly that size. Both
 * steps take their lengths from value_length, so they agree.
 */
#include "dataservices/iot_app/lwm2m/values/tlv.h"

#include <bit>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "dataservices/iot_app/lwm2m/values/inner.h"
#include "platform/coap/tlv.h"

IOTAPP_LOG_SOURCE("tlv");

using namespace values;
using namespace tlv_kit;

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr int kMostContainers = 2;  // a multiple resource in an object instance

// The value is a view into the input; for a container it holds the entries of its children.
struct Entry {
    lwm2m_value_type type;
    std::uint16_t id;
    Bytes value;
};

void write_number(ByteWriter& out, std::uint64_t number, unsigned width) {
    while (width-- != 0) out.u8(number >> 8 * width);
}

// ---- Decoding

std::optional<Entry> read_entry(ByteReader& in) {
    const Head head = Head::read(in);
    const Bytes value = in.bytes(head.length);
    // Covers the end of the input as well as an entry cut short, so the callers see both as no
    // further entry.
    if (!in.ok()) return {};
    switch (head.holds) {
        case kInstance:
            return Entry{LWM2M_TYPE_OBJECT_INSTANCE, head.id, value};
        case kMultipleResource:
            return Entry{LWM2M_TYPE_MULTIPLE_RESOURCE, head.id, value};
        default:
            // The format does not say how a plain value is to be read, so the bytes stay opaque.
            return Entry{LWM2M_TYPE_OPAQUE, head.id, value};
    }
}

int decode(Bytes bytes, int containers_left, lwm2m_value** out);

bool decode_entry(const Entry& entry, int containers_left, lwm2m_value& record) {
    record.id = entry.id;
    if (entry.type == LWM2M_TYPE_OPAQUE) {
        value_set_opaque(entry.value.data(), entry.value.size(), &record);
        return true;
    }
    // Bounds the recursion: an instance may hold a multiple resource, but a container inside that
    // is refused.
    if (containers_left == 0) return false;
    record.type = entry.type;
    auto& children = record.value.children;
    children.count = decode(entry.value, containers_left - 1, &children.array);
    // An empty container and a malformed one both give 0, and either makes the whole decoding
    // fail.
    return children.count != 0;
}

int decode(Bytes bytes, int containers_left, lwm2m_value** out) {
    int count = 0;
    // Counts up to the first entry that cannot be read; bytes from there on are left out of the
    // result.
    for (ByteReader in(bytes); read_entry(in);) ++count;
    lwm2m_value* const records = value_array_new(count);
    if (records == nullptr) return 0;

    ByteReader in(bytes);
    for (lwm2m_value& record : std::span(records, count)) {
        // There is an entry for each record, since this reader repeats the steps of the counting
        // one.
        if (decode_entry(*read_entry(in), containers_left, record)) continue;
        value_array_free(count, records);
        return 0;
    }
    *out = records;
    return count;
}

// ---- Encoding

struct Number {
    std::uint64_t bits;
    unsigned width;
};

// For the types from integer on.
Number number_of(const lwm2m_value& record) {
    const auto& value = record.value;
    if (record.type == LWM2M_TYPE_BOOLEAN) return {value.boolean != 0, 1};
    if (record.type == LWM2M_TYPE_OBJECT_LINK) return {value.link, 4};
    if (record.type == LWM2M_TYPE_FLOAT) {
        // Four bytes when the magnitude fits a float, even if digits are lost. 1e39, infinity and
        // NaN, for which the comparison is false, take eight.
        return std::fabs(value.number) <= std::numeric_limits<float>::max()
                   ? Number{std::bit_cast<std::uint32_t>(static_cast<float>(value.number)), 4}
                   : Number{std::bit_cast<std::uint64_t>(value.number), 8};
    }
    // The smallest signed width that holds the number: -128 takes one byte, 200 already two.
    const unsigned width = std::in_range<std::int8_t>(value.integer)    ? 1
                           : std::in_range<std::int16_t>(value.integer) ? 2
                           : std::in_range<std::int32_t>(value.integer) ? 4
                                                                        : 8;
    // The cast keeps the two's complement, so the low bytes carry the sign: -2 in one byte is
    // 0xFE.
    return {static_cast<std::uint64_t>(value.integer), width};
}

// Nothing for a record that cannot be encoded, which differs from 0, the valid length of an empty
// text. Containers recurse through tlv_encoded_size, where 0 means failure or no children.
std::optional<std::size_t> value_length(const lwm2m_value& record) {
    if (record.type < LWM2M_TYPE_OBJECT_INSTANCE || record.type > LWM2M_TYPE_OBJECT_LINK) return {};
    if (record.has_buffer()) return record.value.buffer.length;
    if (!record.is_container()) return number_of(record).width;
    const auto children = children_of(record);
    const std::size_t size = tlv_encoded_size(children.size(), children.data());
    return size != 0 ? std::optional(size) : std::nullopt;
}

// Run this only after tlv_encoded_size has accepted the records: the length is used below without
// a check.
void encode(ByteWriter& out, bool as_instances, std::span<const lwm2m_value> records) {
    for (const lwm2m_value& record : records) {
        std::uint8_t header[kLongestHead];
        out.bytes(header, tlv_write_header(header, as_instances && !record.is_container(),
                                           record.type, record.id, *value_length(record)));
        if (record.is_container()) {
            // Children of a multiple resource get the heads of resource instances, and the flag is
            // handed on to deeper levels.
            encode(out, as_instances || record.type == LWM2M_TYPE_MULTIPLE_RESOURCE,
                   children_of(record));
        } else if (record.has_buffer()) {
            out.text(text_of(record));
        } else {
            const Number number = number_of(record);
            write_number(out, number.bits, number.width);
        }
    }
}

int missing_argument() {
    LWM2M_LOG(ERROR, "Passed  Argument is NULL");
    return 0;
}

}  // namespace

std::size_t tlv_header_size(std::uint16_t id, std::size_t length) {
    // The kind takes the same room in the head whichever it is, so kResource stands in for all of
    // them.
    return Head{kResource, id, length}.size();
}

// The buffer needs room for the head alone; kLongestHead bytes are enough. The value is left to
// the caller.
std::size_t tlv_write_header(std::uint8_t* buffer, bool is_resource_instance, lwm2m_value_type type,
                             std::uint16_t id, std::size_t length) {
    if (buffer == nullptr) return missing_argument();
    const Head head{is_resource_instance                   ? kResourceInstance
                    : type == LWM2M_TYPE_OBJECT_INSTANCE   ? kInstance
                    : type == LWM2M_TYPE_MULTIPLE_RESOURCE ? kMultipleResource
                                                           : kResource,
                    id, length};
    ByteWriter out(buffer, head.size());
    head.write(out);
    return out.size();
}

// The results are set only on success, which needs the whole value to be within `size`, not just
// the head. Returns the length of head and value, so a caller can step to the next entry.
std::size_t tlv_read_header(const void* buffer, std::size_t size, lwm2m_value_type* type,
                            std::uint16_t* id, std::size_t* offset, std::size_t* length) {
    if (!buffer || !type || !id || !offset || !length) return missing_argument();
    ByteReader in(buffer, size);
    const auto entry = read_entry(in);
    if (!entry) return 0;
    *type = entry->type;
    *id = entry->id;
    *length = entry->value.size();
    *offset = size - in.left() - *length;
    return *offset + *length;
}

int tlv_decode(const void* buffer, std::size_t size, lwm2m_value** out) {
    // Cleared before the other checks, so a caller finds null after a failure.
    if (out != nullptr) *out = nullptr;
    if (buffer == nullptr || out == nullptr) return missing_argument();
    return decode({static_cast<const std::uint8_t*>(buffer), size}, kMostContainers, out);
}

std::size_t tlv_encoded_size(int count, const lwm2m_value* records) {
    if (records == nullptr) return missing_argument();
    // 64 bits wide, so that the sum cannot wrap before it is compared with the limit below.
    std::uint64_t size = 0;
    for (int i = 0; i < count; ++i) {
        const auto length = value_length(records[i]);
        if (!length || *length > kLongestValue) return 0;
        size += tlv_header_size(records[i].id, *length) + *length;
    }
    // The limit comes from tlv_encode, which returns the size as an int.
    return size <= INT32_MAX ? size : 0;
}

int tlv_encode(bool is_resource_instance, int count, const lwm2m_value* records,
               std::uint8_t** out) {
    if (out != nullptr) *out = nullptr;
    if (records == nullptr || out == nullptr) {
        LWM2M_LOG(ERROR, " Passed  Argument is NULL");
        return 0;
    }
    const std::size_t size = tlv_encoded_size(count, records);
    if (size != 0) *out = static_cast<std::uint8_t*>(lwm2m_malloc(size));
    // Null for records that cannot be encoded as well as for lack of memory. Otherwise the caller
    // owns the buffer.
    if (*out == nullptr) return 0;
    ByteWriter writer(*out, size);
    encode(writer, is_resource_instance, std::span(records, count));
    return size;
}

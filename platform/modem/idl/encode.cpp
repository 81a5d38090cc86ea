#include "platform/modem/idl/coding.h"
#include "platform/modem/idl/structure.h"

namespace pcx_idl {
namespace {

void write_count(std::uint32_t count, std::uint32_t most, ByteWriter& out) {
    if (most > 0xFF) {
        out.le16(static_cast<std::uint16_t>(count));
    } else {
        out.u8(static_cast<std::uint8_t>(count));
    }
}

bool write_text(const std::uint8_t* text, std::uint32_t most, bool counted, ByteWriter& out) {
    const void* end = std::memchr(text, 0, most + 1);
    if (end == nullptr) return false;
    const auto length = static_cast<std::uint32_t>(static_cast<const std::uint8_t*>(end) - text);
    if (counted) write_count(length, most, out);
    out.bytes(text, length);
    return true;
}

bool write_values(const Field& field, const std::uint8_t* structure, ByteWriter& out) {
    const bool counted = writes_count(field);
    const std::uint8_t* value = structure + field.at;
    if (field.value == Value::kText && field.count == Count::kFixed) {
        return write_text(value, field.size - 1, counted, out);
    }

    const std::uint32_t count = count_of(field, structure);
    if (count > field.most) return false;
    if (counted) write_count(count, field.most, out);
    if (field.value == Value::kNumber) {
        out.bytes(value, count * field.size);
        return true;
    }
    for (std::uint32_t i = 0; i < count; ++i, value += field.size) {
        const bool written = field.value == Value::kText
                                 ? write_text(value, field.size - 1, true, out)
                                 : encode(field.group, value, out);
        if (!written) return false;
    }
    return true;
}

bool write_element(const Field& field, const std::uint8_t* structure, ByteWriter& out) {
    out.u8(field.tag);
    const std::size_t length_at = out.size();
    out.le16(0);
    const std::size_t begin = out.size();
    if (!write_values(field, structure, out) || !out.ok()) return false;
    const std::size_t length = out.size() - begin;
    ByteWriter(out.written().subspan(length_at, 2)).le16(static_cast<std::uint16_t>(length));
    return length <= 0xFFFF;
}

}  // namespace

bool encode(std::span<const Field> fields, const void* structure, ByteWriter& out) {
    const auto* bytes = static_cast<const std::uint8_t*>(structure);
    const bool failed = has_failed(fields, bytes);
    for (const Field& field : fields) {
        if (field.presence == Presence::kInGroup) {
            if (!write_values(field, bytes, out)) return false;
            continue;
        }
        if (field.presence == Presence::kRequired && failed) continue;
        if (field.presence == Presence::kOptional && bytes[field.present_at] == 0) continue;
        if (!write_element(field, bytes, out)) return false;
    }
    return out.ok();
}

}  // namespace pcx_idl

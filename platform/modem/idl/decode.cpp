#include "platform/modem/idl/coding.h"
#include "platform/modem/idl/structure.h"

namespace pcx_idl {
namespace {

std::uint32_t read_count(std::uint32_t most, ByteReader& in) {
    return most > 0xFF ? in.le16() : in.u8();
}

bool read_text(std::uint8_t* text, std::uint32_t most, bool counted, ByteReader& in) {
    const std::size_t length = counted ? read_count(most, in) : in.left();
    return length <= most && in.copy(text, length);
}

bool read_values(const Field& field, ByteReader& in, std::uint8_t* structure) {
    const bool counted = writes_count(field);
    std::uint8_t* value = structure + field.at;
    if (field.value == Value::kText && field.count == Count::kFixed) {
        return read_text(value, field.size - 1, counted, in);
    }

    std::uint32_t count = 0;
    if (counted) {
        count = read_count(field.most, in);
    } else if (field.count == Count::kRest) {
        count = static_cast<std::uint32_t>(in.left());
    } else {
        count = count_of(field, structure);
    }
    if (count > field.most) return false;
    if (counted || field.count == Count::kRest) {
        std::memcpy(structure + field.count_at, &count, sizeof count);
    }
    if (field.value == Value::kNumber) return in.copy(value, count * field.size);
    for (std::uint32_t i = 0; i < count; ++i, value += field.size) {
        const bool read = field.value == Value::kText ? read_text(value, field.size - 1, true, in)
                                                      : decode(field.group, in, value);
        if (!read) return false;
    }
    return true;
}

// The elements of a message come in any order; as a rule in that of the description.
class Elements {
  public:
    explicit Elements(std::span<const Field> fields) : fields_(fields) {}

    bool read(ByteReader& in, std::uint8_t* structure) {
        while (in.left() != 0) {
            const std::uint8_t tag = in.u8();
            ByteReader value(in.bytes(in.le16()));
            if (!in.ok()) return false;
            const std::size_t place = find(tag);
            if (place == fields_.size()) continue;
            const std::uint64_t bit = std::uint64_t{1} << place;
            if ((seen_ & bit) != 0) return false;
            seen_ |= bit;

            const Field& field = fields_[place];
            if (!read_values(field, value, structure) || value.left() != 0) return false;
            if (field.presence == Presence::kOptional) structure[field.present_at] = 1;
        }
        return complete(has_failed(fields_, structure));
    }

  private:
    std::size_t find(std::uint8_t tag) {
        for (std::size_t looked = 0; looked < fields_.size(); ++looked) {
            if (next_ == fields_.size()) next_ = 0;
            if (fields_[next_++].tag == tag) return next_ - 1;
        }
        return fields_.size();
    }

    bool complete(bool failed) const {
        for (std::size_t i = 0; i < fields_.size(); ++i) {
            const Presence presence = fields_[i].presence;
            const bool needed =
                presence == Presence::kResult || (presence == Presence::kRequired && !failed);
            if (needed && (seen_ >> i & 1) == 0) return false;
        }
        return true;
    }

    std::span<const Field> fields_;
    std::size_t next_ = 0;
    std::uint64_t seen_ = 0;
};

}  // namespace

bool decode(std::span<const Field> fields, ByteReader& in, void* structure) {
    auto* bytes = static_cast<std::uint8_t*>(structure);
    if (fields.empty() || fields[0].presence != Presence::kInGroup) {
        return Elements(fields).read(in, bytes);
    }
    for (const Field& field : fields) {
        if (!read_values(field, in, bytes)) return false;
    }
    return true;
}

}  // namespace pcx_idl
